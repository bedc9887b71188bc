// What blocking does once a page is to be read: letters that touch are cut apart, and fixed pitch is found.
//
// To be written; until then the clumps stay as blocking has left them.
#pragma once

#include <span>
#include <vector>

#include "host/image/image.h"

namespace zenk {

struct POLY_REGN;

// `classifier` is the number of the one to read letters with; 16 none.
void vectchop_regions(std::span<POLY_REGN* const> text_blocks, const PIXELS& image, i32 classifier);

// Text of one pitch, taken out of its block for a while.
using PITCH_SUBSETS = std::vector<POLY_REGN*>;
void split_regions_by_pitch(std::span<POLY_REGN* const> text_blocks, PITCH_SUBSETS& subsets);
void detect_fixed_pitch(const PITCH_SUBSETS& subsets, i32 x_res);
void eggslice_dot_matrix_regions(const PITCH_SUBSETS& subsets, const PIXELS& image, i32 classifier);
void merge_regions_by_pitch(std::span<POLY_REGN* const> text_blocks, PITCH_SUBSETS& subsets);

void count_pitch_stats(std::span<POLY_REGN* const> text_blocks);

}  // namespace zenk
