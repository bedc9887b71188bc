// Pictures of words and cells with the colours that were found for them.
#pragma once

#include <span>

#include "Engine/cpparse/foreground/printed_items.h"

namespace zenk {

// Each box is drawn in the item's colour and filled with that of its ground; of cells, with their own.
void show_word_colours(const char* title, const CImage& image, std::span<const PrintedItem> words);
void show_cell_colours(const CPage& page);

}  // namespace zenk
