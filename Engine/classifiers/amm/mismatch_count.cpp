/*
 * Counts the weighted pixels in which bitmaps differ, and keeps a prototype's planes up to date.
 * Whatever the sizes, bitmaps are laid middle on middle in a common frame of word columns, and
 * only whole rows are shifted. A sample is tried in up to four positions at once, each with a
 * budget of its own; `spend` walks the columns that may hold ink and stops when no budget is left.
 * The best position is the one with the most left over. Sample bitmaps have paper set while a core
 * plane has ink set, which decides the operation that each comparison needs.
 */
#include "Engine/classifiers/amm/mismatch_count.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <limits>
#include <utility>

#include "Engine/classifiers/amm/differing_rows.h"
#include "host/base/wide_code.h"
#include "thresholds/amm_thresholds.h"

namespace zenk {

namespace {

constexpr i32 ALL = 1 << 30;  // more than any two letters differ

// The column of a bitmap that lies on column i of `columns`. Its row 0 lies on `row` of the others.
AMM_COLUMN column_of(const AMM_BITMAP& bitmap, i32 i, i32 columns, i32 row) {
  // Half the difference in words is the margin on each side: in a frame of 5, a bitmap of 3 has
  // its column 0 at i = 1, and i = 0 gives an empty column.
  const i32 own = i - (columns - bitmap.row_words()) / 2;
  if (own < 0 || own >= bitmap.row_words()) return {};
  return {bitmap.words.data() + static_cast<std::ptrdiff_t>(own) * bitmap.height, row, row + bitmap.height};
}

AMM_BITMAP::EXTENT moved(const AMM_BITMAP::EXTENT& extent, i32 rows, i32 words) {
  return {extent.top + rows, extent.bottom + rows, extent.left + words, extent.right + words};
}
AMM_BITMAP::EXTENT around(const AMM_BITMAP::EXTENT& a, const AMM_BITMAP::EXTENT& b) {
  return {std::min(a.top, b.top), std::max(a.bottom, b.bottom), std::min(a.left, b.left), std::max(a.right, b.right)};
}

// The row of a that b's row 0 lies on.
i32 row_of(const AMM_BITMAP& a, i32 t, const AMM_BITMAP& b) { return a.rows() / 2 - b.rows() / 2 - t; }

// Charges all four positions in one walk. Extents are first moved into the frame of a's rows and
// the widest bitmap's columns, as they are kept in each bitmap's own.
AMM_BUDGETS spend(AMM_DIFFERENCE kind, const AMM_BITMAP& a, const AMM_POSITIONS& b, AMM_BUDGETS budgets) {
  i32 columns = a.row_words();
  for (const AMM_RAISED& one : b) columns = std::max(columns, one.bitmap->row_words());
  const auto place = [&](const AMM_BITMAP& bitmap, i32 row) {
    return moved(bitmap.ink, row, (columns - bitmap.row_words()) / 2);
  };
  std::array<i32, 4> rows;
  for (std::size_t k = 0; k < b.size(); ++k) rows[k] = row_of(a, b[k].t, *b[k].bitmap);
  // Where there may be ink: elsewhere nothing differs.
  AMM_BITMAP::EXTENT part = kind == AMM_DIFFERENCE::ONLY_FIRST ? place(*b[0].bitmap, rows[0]) : place(a, 0);
  // Pixels set in both can only lie where a has ink set, so b's extents matter to the other two
  // kinds alone. They are joined over all positions, since one range of rows serves all four.
  if (kind != AMM_DIFFERENCE::BOTH)
    for (std::size_t k = 0; k < b.size(); ++k) part = around(part, place(*b[k].bitmap, rows[k]));
  for (i32 i = part.left; i < part.right && !amm_all_spent(budgets); ++i) {
    AMM_COLUMNS of_b;
    for (std::size_t k = 0; k < b.size(); ++k) of_b[k] = column_of(*b[k].bitmap, i, columns, rows[k]);
    amm_spend_on_columns(kind, column_of(a, i, columns, 0), of_b, part.top, part.bottom, budgets);
  }
  return budgets;
}

i32 count(AMM_DIFFERENCE kind, const AMM_BITMAP& a, i32 t, const AMM_BITMAP& b) {
  // A budget below 0 is spent from the start, so only the first of the four equal positions is
  // counted.
  constexpr i32 UNUSED = -1;
  const AMM_RAISED raised{&b, t};
  return ALL - spend(kind, a, {raised, raised, raised, raised}, {ALL, UNUSED, UNUSED, UNUSED})[0];
}

// The positions point into the sample, which must outlive them.
AMM_POSITIONS positions_of(const AMM_SAMPLE& sample, const std::array<AMM_ALIGNMENT, 4>& alignments) {
  AMM_POSITIONS positions;
  for (std::size_t k = 0; k < positions.size(); ++k) positions[k] = {&alignments[k].bitmap(sample), alignments[k].t};
  return positions;
}

// For the positions that are tried.
AMM_BUDGETS budgets_of(i32 budget) {
  // With the threshold off only the first alignment is tried, which is why the most likely one
  // must come first.
  const i32 others = amm_four_alignments ? budget : -1;
  return {budget, others, others, others};
}

// Combines the planes word by word; the new one has room for both.
template <class COMBINE>
void update(AMM_BITMAP& plane, i32 t, const AMM_BITMAP& sample, u32 outside_plane, u32 outside_sample,
            COMBINE combine) {
  AMM_BITMAP result;
  result.width = std::max(plane.width, sample.width);
  // Grows by t at both ends to keep the middle in place. A sample of 12 rows raised by 2 needs 16
  // and begins at row 0; lowered by 2 it begins at row 4.
  result.height = std::max(plane.rows(), sample.rows() + 2 * std::abs(t));
  const i32 columns = AMM_BITMAP::row_words(result.width);
  result.words.resize(static_cast<std::size_t>(columns) * static_cast<std::size_t>(result.height));
  const i32 plane_row = row_of(result, 0, plane), sample_row = row_of(result, t, sample);
  u32* to = result.words.data();
  for (i32 i = 0; i < columns; ++i) {
    const AMM_COLUMN own = column_of(plane, i, columns, plane_row), other = column_of(sample, i, columns, sample_row);
    for (i32 row = 0; row < result.height; ++row)
      *to++ = combine(own.at(row, outside_plane), other.at(row, outside_sample));
  }
  plane = std::move(result);
}

// Of a plane in which set bits are ink.
AMM_BITMAP::EXTENT extent_of_ink(const AMM_BITMAP& plane) {
  const i32 columns = plane.row_words();
  // Starts inside out: a plane without ink keeps left at `columns` and right at 0, and a walk over
  // it visits nothing.
  AMM_BITMAP::EXTENT ink{plane.rows(), 0, columns, 0};
  for (i32 i = 0; i < columns; ++i)
    for (i32 row = 0; row < plane.rows(); ++row)
      if (plane.word(i, row) != 0)
        ink = {std::min(ink.top, row), std::max(ink.bottom, row + 1), std::min(ink.left, i), i + 1};
  return ink;
}

// The two whole rows next to an offset, the nearest one first.
struct SHIFTS {
  i32 nearest, second;
  // Floor, as a cast would round negative offsets wrongly. 1.3 gives rows 1 and 2, 1.7 gives 2 and
  // 1, and -0.3 gives 0 and -1.
  explicit SHIFTS(f32 offset) : nearest(static_cast<i32>(std::floor(offset + 0.5f))) {
    second = offset >= static_cast<f32>(nearest) ? nearest + 1 : nearest - 1;
  }
};

f32 row_offset(f32 centroids, f32 fractions) {
  constexpr f32 FARTHEST = 3;  // beyond it the centroids differ for another reason than the line's place
  return std::abs(centroids) > FARTHEST ? fractions : centroids;
}

}  // namespace

AMM_BUDGETS amm_budget_and(const AMM_BITMAP& a, const AMM_POSITIONS& b, const AMM_BUDGETS& budgets) {
  return spend(AMM_DIFFERENCE::BOTH, a, b, budgets);
}
AMM_BUDGETS amm_budget_and_not(const AMM_BITMAP& a, const AMM_POSITIONS& b, const AMM_BUDGETS& budgets) {
  return spend(AMM_DIFFERENCE::ONLY_FIRST, a, b, budgets);
}
AMM_BUDGETS amm_budget_xor(const AMM_BITMAP& a, const AMM_POSITIONS& b, const AMM_BUDGETS& budgets) {
  return spend(AMM_DIFFERENCE::ONE, a, b, budgets);
}

i32 amm_count_and(const AMM_BITMAP& a, i32 t, const AMM_BITMAP& b) { return count(AMM_DIFFERENCE::BOTH, a, t, b); }
i32 amm_count_and_not(const AMM_BITMAP& a, i32 t, const AMM_BITMAP& b) {
  return count(AMM_DIFFERENCE::ONLY_FIRST, a, t, b);
}
i32 amm_count_xor(const AMM_BITMAP& a, i32 t, const AMM_BITMAP& b) { return count(AMM_DIFFERENCE::ONE, a, t, b); }

ZENK_WIDE i32 amm_bitmap_popcount(const AMM_BITMAP& bitmap) {
  // Counts set bits, which in a sample's bitmap are paper, margin included.
  i32 count = 0;
  for (const u32 word : bitmap.words) count += std::popcount(word);
  return count;
}

void amm_plane_add_ink(AMM_BITMAP& plane, i32 t, const AMM_BITMAP& sample) {
  // Ink beyond an existing plane is not taken in, as earlier samples had none there. Only an empty
  // plane reads as all set and so becomes the sample's ink.
  update(plane, t, sample, plane.empty() ? ~0u : 0u, ~0u, [](u32 ink, u32 paper) { return ink & ~paper; });
  plane.ink = extent_of_ink(plane);
}

void amm_plane_intersect(AMM_BITMAP& plane, i32 t, const AMM_BITMAP& other, u32 outside) {
  update(plane, t, other, plane.empty() ? ~0u : outside, outside, [](u32 a, u32 b) { return a & b; });
  plane.ink = outside == 0 ? extent_of_ink(plane) : AMM_BITMAP::EXTENT{0, plane.rows(), 0, plane.row_words()};
}

f32 amm_row_offset(const AMM_SAMPLE& sample, const AMM_PHASE& phase) {
  return row_offset(sample.centroid_y - phase.centroid_y, sample.y_fraction - phase.y_fraction);
}

std::array<AMM_ALIGNMENT, 4> amm_alignments(const AMM_SAMPLE& sample, const AMM_PHASE& phase) {
  const SHIFTS shifts(amm_row_offset(sample, phase));
  // The second bitmap is anchored one pixel further right, which takes 1 off the phase. At 0.9
  // against 0.2 it is off by 0.3 instead of 0.7.
  const bool likely = sample.x_phase - phase.x >= 0.5f;
  return {{{shifts.nearest, likely}, {shifts.second, likely}, {shifts.second, !likely}, {shifts.nearest, !likely}}};
}

i32 amm_mismatch_count(const AMM_SAMPLE& sample, const AMM_BITMAP& core, const AMM_BITMAP& background,
                       const AMM_PHASE& phase, i32 limit) {
  const AMM_POSITIONS positions = positions_of(sample, amm_alignments(sample, phase));
  AMM_BUDGETS left = amm_budget_and(core, positions, budgets_of(limit));
  // What the core left over is carried on to the background, so each position pays for both kinds
  // of error from one budget.
  if (!amm_all_spent(left)) left = amm_budget_and_not(background, positions, left);
  // With a limit of 100 and 30, -4, 55 and 12 left, the result is 45.
  return limit - std::ranges::max(left);
}

i32 amm_sample_mismatch(const AMM_SAMPLE& a, const AMM_SAMPLE& b, i32 limit) {
  if (std::abs(a.ink - b.ink) >= limit) return limit;  // so many pixels differ in any position
  // The one that lies better on its pixels stays; the other is tried in its positions.
  const auto off_pixel = [](const AMM_SAMPLE& sample) { return std::min(sample.x_phase, 1 - sample.x_phase); };
  const bool b_stays = off_pixel(a) >= off_pixel(b);
  const AMM_SAMPLE &still = b_stays ? b : a, &moved = b_stays ? a : b;
  const bool still_second = still.x_phase > 0.5f;
  const AMM_BITMAP& bitmap = still_second ? still.second : still.first;
  // Relative to the second bitmap the anchor lies one pixel further left: a phase of 0.8 becomes
  // -0.2.
  const AMM_PHASE phase{still.x_phase - (still_second ? 1.0f : 0.0f), still.y_fraction, still.centroid_y};
  const AMM_POSITIONS positions = positions_of(moved, amm_alignments(moved, phase));
  // Unlike a prototype's count this one stops at `limit`, even when every budget is overdrawn.
  return limit - std::max(std::ranges::max(amm_budget_xor(bitmap, positions, budgets_of(limit))), 0);
}

}  // namespace zenk
