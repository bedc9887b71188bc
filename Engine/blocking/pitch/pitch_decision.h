// Tells typewriting and dot-matrix print from proportional type, region by region and with the page's own votes.
#pragma once

#include <memory>
#include <span>
#include <vector>

#include "Engine/blocking/records/region_blocking.h"

namespace zenk {

using TEXT_BLOCKS = std::span<POLY_REGN* const>;

// Marks regions of dot-matrix print and of spaced letters (POLY_REGN::DOT_MATRIX, SPACED).
void detect_dot_matrix(TEXT_BLOCKS regions, i32 x_resolution);

// Finds the pitch of every region, and decides whether it is fixed: marks region and lines (FIXED_PITCH), and cuts the
// lines into cells. With `dot_matrix_only` other regions stay as they are.
void detect_fixed_pitch(TEXT_BLOCKS regions, i32 x_resolution, bool dot_matrix_only = false);

// Regions parted where their text size changes, so that each size has a pitch of its own; whole ones without `by_size`.
struct PITCH_SUBSETS {
  std::vector<POLY_REGN*> regions;                 // each region, then its further pieces
  std::vector<std::unique_ptr<POLY_REGN>> pieces;  // hold lines of the regions for a while
};
void split_regions_by_pitch(TEXT_BLOCKS regions, PITCH_SUBSETS& subsets, bool by_size = true);
// Gives all lines back. The pitch of a piece stays with its first line (LINE_REC::line_ext).
void merge_regions_by_pitch(PITCH_SUBSETS& subsets);

// What the reference boxes inside the region say, for those who test the engine on pages that are known: how many there
// are of fixed pitch, which they tell, or minus how many of proportional type. NO_VERDICT when there are none, or both.
i32 reference_pitch_verdict(const POLY_REGN& region, i32& pitch);
// Logs how often that and the pitch kind of the regions agree.
void count_pitch_stats(TEXT_BLOCKS regions);

// 0 no evidence; 1 fixed pitch, 3 surely; 2 proportional, 4 surely.
u32 pitch_class(const BK_REGN& text);

}  // namespace zenk
