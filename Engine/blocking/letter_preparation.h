// What blocking does once a page is to be read: letters that touch are cut apart, and fixed pitch is found.
//
// Fixed pitch is to be written; until then all text counts as proportional.
#pragma once

#include <span>
#include <vector>

#include "host/image/image.h"

namespace zenk {

struct POLY_REGN;

// Finds the places where the letters of all lines may be cut, and cuts there at once where it is sure that two letters
// touch. The lines hold their letters meanwhile (lines_take_clumps). Reports 10 to 50 percent.
void vectchop_regions(std::span<POLY_REGN* const> text_blocks);

// Text of one pitch, taken out of its block for a while.
using PITCH_SUBSETS = std::vector<POLY_REGN*>;
void split_regions_by_pitch(std::span<POLY_REGN* const> text_blocks, PITCH_SUBSETS& subsets);
void detect_fixed_pitch(const PITCH_SUBSETS& subsets, i32 x_res);
void eggslice_dot_matrix_regions(const PITCH_SUBSETS& subsets, const PIXELS& image, i32 classifier);
void merge_regions_by_pitch(std::span<POLY_REGN* const> text_blocks, PITCH_SUBSETS& subsets);

void count_pitch_stats(std::span<POLY_REGN* const> text_blocks);

}  // namespace zenk
