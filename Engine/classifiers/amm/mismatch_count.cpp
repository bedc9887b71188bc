#include "Engine/classifiers/amm/mismatch_count.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <limits>
#include <utility>

#include "host/base/wide_code.h"
#include "thresholds/amm_thresholds.h"

namespace zenk {

namespace {

constexpr i32 ALL = 1 << 30;  // more than any two letters differ

// For each byte the weights of its runs of set bits.
constexpr auto RUN_WEIGHTS = [] {
  constexpr std::array<i32, 9> BY_LENGTH{0, 0, 4, 9, 16, 32, 64, 128, 255};
  std::array<u8, 256> weights{};
  for (std::size_t byte = 0; byte < weights.size(); ++byte) {
    i32 sum = 0;
    std::size_t run = 0;
    for (u32 bit = 0x100; bit != 0; bit >>= 1) {
      const bool is_set = byte & (bit >> 1);
      if (!is_set) sum += BY_LENGTH[run];
      run = is_set ? run + 1 : 0;
    }
    weights[byte] = static_cast<u8>(sum);
  }
  return weights;
}();

i32 weight_of_runs(u32 word) {
  return RUN_WEIGHTS[word & 0xff] + RUN_WEIGHTS[word >> 8 & 0xff] + RUN_WEIGHTS[word >> 16 & 0xff] +
         RUN_WEIGHTS[word >> 24];
}

// A column of words of a bitmap, by the rows of the area that is looked at.
struct COLUMN {
  const u32* words;  // null: the bitmap does not reach this far to the side
  i32 stride, offset, rows;

  COLUMN(const AMM_BITMAP& bitmap, i32 column, i32 columns, i32 first_row)
      : stride(bitmap.row_words()), offset(first_row), rows(bitmap.rows()) {
    const i32 own = column - (columns - stride) / 2;
    words = own >= 0 && own < stride ? bitmap.words.data() + own : nullptr;
    if (!words) rows = 0;
  }
  // The rows that lie in the bitmap.
  i32 first() const { return -offset; }
  i32 last() const { return rows - offset; }
  const u32* word(i32 row) const { return words + static_cast<std::ptrdiff_t>(row + offset) * stride; }
  bool reaches(i32 row) const { return static_cast<u32>(row + offset) < static_cast<u32>(rows); }
  u32 at(i32 row, u32 outside = ~0u) const { return reaches(row) ? *word(row) : outside; }
};

// The part to look at, in rows of a, and in columns of words of the wider one, which has `columns`.
struct AREA {
  AMM_BITMAP::EXTENT part;
  i32 columns;
};

// Each column of words goes down on its own: the row above it is one word then, and no memory is written. Rows in which
// both bitmaps lie, and these are nearly all, are read without a question.
template <class COMBINE>
[[gnu::always_inline]] inline i32 spend(const AMM_BITMAP& a, const AMM_BITMAP& b, i32 b_offset, const AREA& area,
                                        i32 budget, COMBINE combine) {
  for (i32 i = area.part.left; i < area.part.right; ++i) {
    const COLUMN in_a(a, i, area.columns, 0), in_b(b, i, area.columns, b_offset);
    const i32 first = std::max(in_a.first(), in_b.first()), last = std::min(in_a.last(), in_b.last());
    u32 above = 0;
    for (i32 row = area.part.top; row < area.part.bottom;) {
      const bool in_both = row >= first && row < last;
      const u32 *word_a = in_both ? in_a.word(row) : nullptr, *word_b = in_both ? in_b.word(row) : nullptr;
      const i32 end = in_both ? std::min(last, area.part.bottom) : row + 1;
      for (; row < end; ++row) {
        const u32 differing = in_both ? combine(*word_a, *word_b) : combine(in_a.at(row), in_b.at(row));
        budget -= std::popcount(differing) + weight_of_runs(differing & above);
        if (budget < 0) return budget;
        above = differing;
        if (in_both) word_a += in_a.stride, word_b += in_b.stride;
      }
    }
  }
  return budget;
}

AMM_BITMAP::EXTENT moved(const AMM_BITMAP::EXTENT& extent, i32 rows, i32 words) {
  return {extent.top + rows, extent.bottom + rows, extent.left + words, extent.right + words};
}

// The row of b that lies on a's row 0.
i32 offset_of(const AMM_BITMAP& a, i32 t, const AMM_BITMAP& b) { return b.rows() / 2 - a.rows() / 2 + t; }

// Combines the planes word by word; the new one has room for both.
template <class COMBINE>
void update(AMM_BITMAP& plane, i32 t, const AMM_BITMAP& sample, u32 outside_plane, u32 outside_sample,
            COMBINE combine) {
  AMM_BITMAP result;
  result.width = std::max(plane.width, sample.width);
  result.height = std::max(plane.rows(), sample.rows() + 2 * std::abs(t));
  const i32 columns = AMM_BITMAP::row_words(result.width);
  result.words.resize(static_cast<std::size_t>(columns) * static_cast<std::size_t>(result.height));
  const i32 plane_offset = offset_of(result, 0, plane), sample_offset = offset_of(result, t, sample);
  for (i32 i = 0; i < columns; ++i) {
    const COLUMN own(plane, i, columns, plane_offset), other(sample, i, columns, sample_offset);
    for (i32 row = 0; row < result.height; ++row)
      result.words[row * columns + i] = combine(own.at(row, outside_plane), other.at(row, outside_sample));
  }
  plane = std::move(result);
}

// Of a plane in which set bits are ink.
AMM_BITMAP::EXTENT extent_of_ink(const AMM_BITMAP& plane) {
  const i32 columns = plane.row_words();
  AMM_BITMAP::EXTENT ink{plane.rows(), 0, columns, 0};
  for (i32 row = 0; row < plane.rows(); ++row)
    for (i32 i = 0; i < columns; ++i)
      if (plane.words[row * columns + i] != 0)
        ink = {std::min(ink.top, row), row + 1, std::min(ink.left, i), std::max(ink.right, i + 1)};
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

ZENK_WIDE i32 amm_budget_and(const AMM_BITMAP& a, i32 t, const AMM_BITMAP& b, i32 budget) {
  return spend(a, b, offset_of(a, t, b), {a.ink, a.row_words()}, budget, [](u32 x, u32 y) { return x & y; });
}

ZENK_WIDE i32 amm_budget_and_not(const AMM_BITMAP& a, i32 t, const AMM_BITMAP& b, i32 budget) {
  const i32 offset = offset_of(a, t, b);
  return spend(a, b, offset, {moved(b.ink, -offset, 0), b.row_words()}, budget, [](u32 x, u32 y) { return x & ~y; });
}

ZENK_WIDE i32 amm_budget_xor(const AMM_BITMAP& a, i32 t, const AMM_BITMAP& b, i32 budget) {
  const i32 offset = offset_of(a, t, b), columns = std::max(a.row_words(), b.row_words());
  const AMM_BITMAP::EXTENT in_a = moved(a.ink, 0, (columns - a.row_words()) / 2),
                           in_b = moved(b.ink, -offset, (columns - b.row_words()) / 2);
  const AMM_BITMAP::EXTENT both{std::min(in_a.top, in_b.top), std::max(in_a.bottom, in_b.bottom),
                                std::min(in_a.left, in_b.left), std::max(in_a.right, in_b.right)};
  return spend(a, b, offset, {both, columns}, budget, [](u32 x, u32 y) { return x ^ y; });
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
