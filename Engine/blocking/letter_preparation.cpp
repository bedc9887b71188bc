#include "Engine/blocking/letter_preparation.h"

namespace zenk {

void vectchop_regions(std::span<POLY_REGN* const>, const PIXELS&, i32) {}

void split_regions_by_pitch(std::span<POLY_REGN* const>, PITCH_SUBSETS&) {}
void detect_fixed_pitch(const PITCH_SUBSETS&, i32) {}
void eggslice_dot_matrix_regions(const PITCH_SUBSETS&, const PIXELS&, i32) {}
void merge_regions_by_pitch(std::span<POLY_REGN* const>, PITCH_SUBSETS&) {}

void count_pitch_stats(std::span<POLY_REGN* const>) {}

}  // namespace zenk
