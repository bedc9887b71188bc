// The colours of one word or cell: of its ink, and of what lies around it.
#pragma once

#include "Engine/cpparse/foreground/printed_items.h"

namespace zenk {

// Fills the item's colours and marks. Reads nothing that changes, so that many items can be looked at side by side.
void find_item_colours(const CForeground& foreground, PrintedItem& item);
// The same for a cell, whose colour is that of its ground. `objects` are pictures among the text.
void find_cell_colour(const CForeground& foreground, std::span<const tagRECT> objects, PrintedItem& cell);

// Whether letters stand there dark on light (1) or light on dark (-1); 0 undecided.
i32 letter_inversion(const CImage& ink, const tagRECT& box);

}  // namespace zenk
