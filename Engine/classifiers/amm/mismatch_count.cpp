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
  const i32 own = i - (columns - bitmap.row_words()) / 2;
  if (own < 0 || own >= bitmap.row_words()) return {};
  return {bitmap.words.data() + static_cast<std::ptrdiff_t>(own) * bitmap.height, row, row + bitmap.height};
}

// Looks at a part that is given in rows of a, and in columns of the wider one, which has `columns`.
i32 spend(AMM_DIFFERENCE kind, const AMM_BITMAP& a, const AMM_BITMAP& b, i32 b_row, const AMM_BITMAP::EXTENT& part,
          i32 columns, i32 budget) {
  for (i32 i = part.left; i < part.right && budget >= 0; ++i)
    budget = amm_spend_on_column(kind, column_of(a, i, columns, 0), column_of(b, i, columns, b_row), part.top,
                                 part.bottom, budget);
  return budget;
}

AMM_BITMAP::EXTENT moved(const AMM_BITMAP::EXTENT& extent, i32 rows, i32 words) {
  return {extent.top + rows, extent.bottom + rows, extent.left + words, extent.right + words};
}

// The row of a that b's row 0 lies on.
i32 row_of(const AMM_BITMAP& a, i32 t, const AMM_BITMAP& b) { return a.rows() / 2 - b.rows() / 2 - t; }

// Combines the planes word by word; the new one has room for both.
template <class COMBINE>
void update(AMM_BITMAP& plane, i32 t, const AMM_BITMAP& sample, u32 outside_plane, u32 outside_sample,
            COMBINE combine) {
  AMM_BITMAP result;
  result.width = std::max(plane.width, sample.width);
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
  explicit SHIFTS(f32 offset) : nearest(static_cast<i32>(std::floor(offset + 0.5f))) {
    second = offset >= static_cast<f32>(nearest) ? nearest + 1 : nearest - 1;
  }
};

f32 row_offset(f32 centroids, f32 fractions) {
  constexpr f32 FARTHEST = 3;  // beyond it the centroids differ for another reason than the line's place
  return std::abs(centroids) > FARTHEST ? fractions : centroids;
}

}  // namespace

i32 amm_budget_and(const AMM_BITMAP& a, i32 t, const AMM_BITMAP& b, i32 budget) {
  return spend(AMM_DIFFERENCE::BOTH, a, b, row_of(a, t, b), a.ink, a.row_words(), budget);
}

i32 amm_budget_and_not(const AMM_BITMAP& a, i32 t, const AMM_BITMAP& b, i32 budget) {
  const i32 b_row = row_of(a, t, b);
  return spend(AMM_DIFFERENCE::ONLY_FIRST, a, b, b_row, moved(b.ink, b_row, 0), b.row_words(), budget);
}

i32 amm_budget_xor(const AMM_BITMAP& a, i32 t, const AMM_BITMAP& b, i32 budget) {
  const i32 b_row = row_of(a, t, b), columns = std::max(a.row_words(), b.row_words());
  const AMM_BITMAP::EXTENT in_a = moved(a.ink, 0, (columns - a.row_words()) / 2),
                           in_b = moved(b.ink, b_row, (columns - b.row_words()) / 2);
  const AMM_BITMAP::EXTENT both{std::min(in_a.top, in_b.top), std::max(in_a.bottom, in_b.bottom),
                                std::min(in_a.left, in_b.left), std::max(in_a.right, in_b.right)};
  return spend(AMM_DIFFERENCE::ONE, a, b, b_row, both, columns, budget);
}

i32 amm_count_and(const AMM_BITMAP& a, i32 t, const AMM_BITMAP& b) { return ALL - amm_budget_and(a, t, b, ALL); }
i32 amm_count_and_not(const AMM_BITMAP& a, i32 t, const AMM_BITMAP& b) {
  return ALL - amm_budget_and_not(a, t, b, ALL);
}
i32 amm_count_xor(const AMM_BITMAP& a, i32 t, const AMM_BITMAP& b) { return ALL - amm_budget_xor(a, t, b, ALL); }

ZENK_WIDE i32 amm_bitmap_popcount(const AMM_BITMAP& bitmap) {
  i32 count = 0;
  for (const u32 word : bitmap.words) count += std::popcount(word);
  return count;
}

void amm_plane_add_ink(AMM_BITMAP& plane, i32 t, const AMM_BITMAP& sample) {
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
  const bool likely = sample.x_phase - phase.x >= 0.5f;
  return {{{shifts.nearest, likely}, {shifts.second, likely}, {shifts.second, !likely}, {shifts.nearest, !likely}}};
}

i32 amm_mismatch_count(const AMM_SAMPLE& sample, const AMM_BITMAP& core, const AMM_BITMAP& background,
                       const AMM_PHASE& phase, i32 limit) {
  i32 least = std::numeric_limits<i32>::max();
  for (const AMM_ALIGNMENT& alignment : amm_alignments(sample, phase)) {
    const i32 budget = std::min(limit, least);  // each need only beat the ones before it
    const AMM_BITMAP& bitmap = alignment.bitmap(sample);
    i32 left = amm_budget_and(core, alignment.t, bitmap, budget);
    if (left >= 0) left = amm_budget_and_not(background, alignment.t, bitmap, left);
    least = std::min(least, budget - left);
    if (!amm_four_alignments) break;
  }
  return least;
}

i32 amm_sample_mismatch(const AMM_SAMPLE& a, const AMM_SAMPLE& b, i32 limit) {
  if (std::abs(a.ink - b.ink) >= limit) return limit;  // so many pixels differ in any position
  // The one that lies better on its pixels stays; the other is tried in its positions.
  const auto off_pixel = [](const AMM_SAMPLE& sample) { return std::min(sample.x_phase, 1 - sample.x_phase); };
  const bool b_stays = off_pixel(a) >= off_pixel(b);
  const AMM_SAMPLE &still = b_stays ? b : a, &moved = b_stays ? a : b;
  const bool still_second = still.x_phase > 0.5f;
  const AMM_BITMAP& bitmap = still_second ? still.second : still.first;
  const AMM_PHASE phase{still.x_phase - (still_second ? 1.0f : 0.0f), still.y_fraction, still.centroid_y};
  for (const AMM_ALIGNMENT& alignment : amm_alignments(moved, phase)) {
    limit = std::min(limit, limit - amm_budget_xor(bitmap, alignment.t, alignment.bitmap(moved), limit));
    if (!amm_four_alignments) break;
  }
  return limit;
}

}  // namespace zenk
