// Writes the letters of compared items into a debug window, beside the place that they are about.
#pragma once

#include "Engine/truth/texts/diff_items.h"

namespace zenk {

class MANWIN;
struct DIFF_PAGE;

// Into the row above (1) or at (0) the bottom of the item's box, or of its partners' boxes.
void draw_item_text(const DIFF_PAGE& page, MANWIN& window, const DIFF_ITEM& item, i32 row, bool at_partner);
void draw_item_texts(const DIFF_PAGE& page, MANWIN& window, const DIFF_ITEMS& items);

}  // namespace zenk
