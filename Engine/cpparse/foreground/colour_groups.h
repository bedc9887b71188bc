// One colour for all words that were printed in it.
//
// Each word has its colour with an error of its own. Words whose colours are close make a group, the group takes their
// mean, and greys that stand for black or white become so.
#pragma once

#include <span>

#include "Engine/cpparse/foreground/printed_items.h"

namespace zenk {

void consolidate_words(std::span<PrintedItem> words, const PALETTE& palette);
// The same for the cells of a table. `zone_colour`, 0x00BBGGRR, is what cells near it take; from NO_COLOUR on: none.
void consolidate_cells(std::span<PrintedItem> cells, u32 zone_colour);

// The entry of the palette, or the grey, that is nearest to a colour.
RGB8 foreground_best_color(RGB8 colour, const PALETTE& palette);

// What a colour would be on white. Old paper is yellow, and a camera sees it darker: print has that tone, too. On a
// ground that is no paper, colours stay as they are.
RGB8 as_on_white(RGB8 text, RGB8 ground);

// How far the components of a colour lie apart, and those of two colours from each other.
i32 chroma(RGB8 c);
i32 largest_difference(RGB8 a, RGB8 b);
i32 squared_distance(RGB8 a, RGB8 b);
// Whether two colours are one as far as their chromas tell, which counts where one is plainly coloured.
bool chromas_agree(i32 own, i32 group, i32 limit);

}  // namespace zenk
