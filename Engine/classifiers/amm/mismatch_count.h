// How far two letters differ: the pixels in which they do, and more for those that form a blot.
//
// Noise along the edges of print makes thin lines of differing pixels, another letter makes patches: a run of pixels
// that also differ in the row above weighs more the longer it is. These are the loops that amm spends its time in; all
// take what is left to spend, and end when it is gone.
//
// A prototype has two planes: where all its samples had ink, and where all had paper.
#pragma once

#include <array>

#include "Engine/classifiers/amm/differing_rows.h"
#include "Engine/classifiers/amm/glyph_sample.h"
#include "host/base/types.h"

namespace zenk {

inline constexpr i32 NO_MATCH = 9999;

// Place of a prototype's samples within the pixel, on average.
struct AMM_PHASE {
  f32 x = 0, y_fraction = 0, centroid_y = 0;
};

// A bitmap, and how many rows it is raised to lie on another one.
struct AMM_RAISED {
  const AMM_BITMAP* bitmap = nullptr;
  i32 t = 0;
};
using AMM_POSITIONS = std::array<AMM_RAISED, 4>;

// What is left of each budget after the weighted count of pixels set in both a and b, or in a and not in b; below 0
// when it did not suffice. What lies outside a bitmap counts as set: the first looks at a's area, the second at those
// of b.
AMM_BUDGETS amm_budget_and(const AMM_BITMAP& a, const AMM_POSITIONS& b, const AMM_BUDGETS& budgets);
AMM_BUDGETS amm_budget_and_not(const AMM_BITMAP& a, const AMM_POSITIONS& b, const AMM_BUDGETS& budgets);
AMM_BUDGETS amm_budget_xor(const AMM_BITMAP& a, const AMM_POSITIONS& b, const AMM_BUDGETS& budgets);  // at all areas
i32 amm_bitmap_popcount(const AMM_BITMAP& bitmap);

// The whole counts, with b raised by t rows.
i32 amm_count_and(const AMM_BITMAP& a, i32 t, const AMM_BITMAP& b);
i32 amm_count_and_not(const AMM_BITMAP& a, i32 t, const AMM_BITMAP& b);
i32 amm_count_xor(const AMM_BITMAP& a, i32 t, const AMM_BITMAP& b);

// Leaves ink in the plane where the sample has it, too. An empty plane takes all.
void amm_plane_add_ink(AMM_BITMAP& plane, i32 t, const AMM_BITMAP& sample);
// Leaves what is set in the other, too: a sample's paper, or what another prototype has in the same plane. `outside`
// stands for what lies beyond either one: set for paper, clear for ink.
void amm_plane_intersect(AMM_BITMAP& plane, i32 t, const AMM_BITMAP& other, u32 outside = ~0u);

// Rows by which the sample should be raised to lie on samples of that phase.
f32 amm_row_offset(const AMM_SAMPLE& sample, const AMM_PHASE& phase);

// One of the four ways in which a sample may lie on others: the two nearest rows, each with either of its bitmaps.
struct AMM_ALIGNMENT {
  i32 t = 0;
  bool is_second = false;  // uses the sample's second bitmap

  const AMM_BITMAP& bitmap(const AMM_SAMPLE& sample) const { return is_second ? sample.second : sample.first; }
};
// The most likely one first.
std::array<AMM_ALIGNMENT, 4> amm_alignments(const AMM_SAMPLE& sample, const AMM_PHASE& phase);

// Ink on sure paper, and paper on sure ink, in the best of four alignments. Above `limit` when it is more than that.
i32 amm_mismatch_count(const AMM_SAMPLE& sample, const AMM_BITMAP& core, const AMM_BITMAP& background,
                       const AMM_PHASE& phase, i32 limit);
inline i32 amm_mismatch_count_open(const AMM_SAMPLE& sample, const AMM_BITMAP& core, const AMM_BITMAP& background,
                                   const AMM_PHASE& phase) {
  return amm_mismatch_count(sample, core, background, phase, NO_MATCH);
}
i32 amm_sample_mismatch(const AMM_SAMPLE& a, const AMM_SAMPLE& b, i32 limit = NO_MATCH);

}  // namespace zenk
