// Where words end: spaces between the clumps of each line, and the words that lie between them.
//
// The clumps come from the lines' blocking records and return to their region in reading order, with a space clump for
// each break. Each line ends with one that is marked CLUMP::LINE_END; or CLUMP::TAB, when the next piece of text stands
// beside it and not below.
#pragma once

#include <span>

#include "host/base/lists.h"
#include "host/base/types.h"

namespace zenk {

struct CLUMP;
struct POLY_REGN;

void word_breaks_by_strategy(std::span<POLY_REGN* const> regions);
void region_word_breaks(POLY_REGN& region);
// Where the reference boxes of the page say so. Test runs see by it what wrong breaks cost.
void word_breaks_from_reference(std::span<POLY_REGN* const> regions);

// Makes the region's words from its clumps; the last one is empty.
void words_from_spaces(POLY_REGN& region);

// Takes the spaces out of words set wide, letter by letter, from `first` to the end of its line. `width_sum` and
// `count` are of the single letters that stand in a row: up to 1.25 times their mean width a space is none.
// Typed letters, of which each takes a cell of `pitch`, are joined all or none.
void join_letter_spaced_runs(f64 width_sum, i32 count, CLUMP& first, DLIST<CLUMP>& clumps, i32 pitch = 0);

}  // namespace zenk
