// The words that the letters of a region's lines stand in, and the sizes that words got.
#pragma once

#include <span>
#include <unordered_map>

#include "Core/ocrclass/records/word_lattice.h"
#include "Engine/blocking/records/region_blocking.h"

namespace zenk {

// Sets the word of each base box of the region. One whose clump stands in no word goes with the letters before it;
// without words each line is one.
void find_words_of_letters(const POLY_REGN& region);

// Sets the levels of letters and clumps by the sizes of their words (BK_LINE::size_candidates). Letters whose levels
// change lose their candidates.
void apply_refined_positions(std::span<POLY_REGN* const> text_regions);

}  // namespace zenk
