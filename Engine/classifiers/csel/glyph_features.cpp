/*
 * Turns a letter's bitmap into the small numbers that shapes are compared by. glyph_features()
 * first finds the box around the ink; the later steps work inside that box, and some divide by its
 * size, so a bitmap without ink leaves before them. The cells, the holes and the width against the
 * height need no lines of text. Zone, top, bottom and the width against the x-height follow when
 * the lines are usable.
 */
#include "Engine/classifiers/csel/glyph_features.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <vector>

#include "Core/ocrclass/letters/glyph_bits.h"
#include "host/base/merging_sets.h"
#include "host/base/scratch.h"
#include "host/base/wide_code.h"

namespace zenk {
namespace {

constexpr i32 FEATURE_WORD_BITS = 32;

// The glyph's rows, whose leftmost pixel is the highest bit of the first word.
struct BIT_ROWS {
  const u32* words;
  i32 stride;  // words

  explicit BIT_ROWS(const GLYPH_BITS& glyph)
      : words(glyph.rows.data()), stride((glyph.width + FEATURE_WORD_BITS - 1) / FEATURE_WORD_BITS) {}
  const u32* row(i32 y) const { return words + static_cast<std::size_t>(y) * stride; }
  // Reads row y - 1, so y must not be the first row of the bitmap.
  bool is_like_above(i32 y) const {  // as many rows of a letter are
    for (i32 i = 0; i < stride; ++i)
      if (row(y)[i] != row(y - 1)[i]) return false;
    return true;
  }
};

// The first pixel in [from, to) that is ink, or paper; else `to`.
template <bool INK>
i32 find_pixel(const u32* row, i32 from, i32 to) {
  for (i32 x = from; x < to; x = (x / FEATURE_WORD_BITS + 1) * FEATURE_WORD_BITS) {
    const u32 word = INK ? row[x / FEATURE_WORD_BITS] : ~row[x / FEATURE_WORD_BITS];
    // The shift drops the pixels left of x, so the zeros in front count from x. A match may lie
    // behind `to`, hence the minimum.
    if (const u32 rest = word << x % FEATURE_WORD_BITS) return std::min(x + std::countl_zero(rest), to);
  }
  return to;
}

bool is_ink(const u32* row, i32 x) {
  return row[x / FEATURE_WORD_BITS] << x % FEATURE_WORD_BITS >> (FEATURE_WORD_BITS - 1);
}

inline i32 count_ink(const u32* row, i32 from, i32 to) {
  // An empty span must leave here: with `to` at 0 the shift for the tail would be by 32 bits.
  if (from >= to) return 0;
  const i32 first = from / FEATURE_WORD_BITS, last = (to - 1) / FEATURE_WORD_BITS;
  // From 30 to 34, the head keeps the last 2 bits of word 0 and the tail the first 2 of word 1.
  const u32 head = ~u32{0} >> from % FEATURE_WORD_BITS,
            tail = ~u32{0} << (FEATURE_WORD_BITS - 1 - (to - 1) % FEATURE_WORD_BITS);
  if (first == last) return std::popcount(row[first] & head & tail);
  i32 count = std::popcount(row[first] & head) + std::popcount(row[last] & tail);
  for (i32 i = first + 1; i < last; ++i) count += std::popcount(row[i]);
  return count;
}

void find_ink_box(const GLYPH_BITS& glyph, const BIT_ROWS& rows, GLYPH_FEATURES& features) {
  i32 left = glyph.width, right = 0, top = glyph.height, bottom = 0;
  SCRATCH<512> scratch;
  std::pmr::vector<u32> columns(static_cast<std::size_t>(rows.stride), scratch.memory());  // the ink of all rows
  for (i32 y = 0; y < glyph.height; ++y) {
    u32 any = 0;
    for (i32 i = 0; i < rows.stride; ++i) any |= rows.row(y)[i], columns[i] |= rows.row(y)[i];
    if (any) top = std::min(top, y), bottom = y + 1;
  }
  if (bottom == 0) return;
  left = find_pixel<true>(columns.data(), 0, glyph.width);
  // Goes by whole words from the right, so bits behind the glyph's width must be paper. When the
  // second of two words is 0xf0000000, this gives 64 - 28 = 36, one behind the last ink.
  for (i32 i = rows.stride; i-- > 0 && right == 0;)
    if (const u32 word = columns[i]) right = (i + 1) * FEATURE_WORD_BITS - std::countr_zero(word);
  features.left = static_cast<i16>(left), features.top = static_cast<i16>(top);
  features.width = static_cast<i16>(right - left), features.height = static_cast<i16>(bottom - top);
}

// Borders of cells run through pixels. With a pixel as 5 units wide and 8 high they lie on whole units.
ZENK_WIDE void measure_cells(const BIT_ROWS& rows, GLYPH_FEATURES& features) {
  // The box measures 5 * width by 8 * height units, so a cell is width by height units, whatever
  // the size of the letter.
  constexpr i32 ROWS = GLYPH_FEATURES::ROWS, COLUMNS = GLYPH_FEATURES::COLUMNS, FULL = 50;
  const i32 width = features.width, height = features.height, left = features.left;
  std::array<i64, GLYPH_FEATURES::CELLS> ink{};  // in units
  i64* of_cells = ink.data();
  i32 units_left = height;  // of this row of cells
  std::array<i32, COLUMNS> of_row{};
  for (i32 y = 0; y < height; ++y) {
    const u32* row = rows.row(features.top + y);
    if (y == 0 || !rows.is_like_above(features.top + y))
      for (i32 column = 0, before = 0; column < COLUMNS; ++column) {
        // With a width of 7 the first border lies at 7 units: 1 whole pixel and 2 units of the
        // next.
        const i32 border = (column + 1) * width, pixel = left + border / COLUMNS, part = border % COLUMNS;
        // Ink is summed from the left edge, and a cell is the difference of two sums, so a split
        // pixel is shared without loss. The last border has no part, which keeps is_ink() from
        // reading behind the box.
        const i32 up_to = COLUMNS * count_ink(row, left, pixel) + (part && is_ink(row, pixel) ? part : 0);
        of_row[column] = up_to - before;
        before = up_to;
      }
    for (i32 units = ROWS; units > 0;) {
      // A pixel row can feed several rows of cells. With a height of 3, the first one gives 3
      // units to each of the first two and 2 to the third.
      const i32 taken = std::min(units, units_left);
      for (i32 column = 0; column < COLUMNS; ++column) of_cells[column] += i64{taken} * of_row[column];
      units -= taken, units_left -= taken;
      if (units_left == 0) of_cells += COLUMNS, units_left = height;
    }
  }
  // Quotients of whole numbers below 2^53 are never rounded up to the next one.
  const f64 full = f64{1} * width * height;
  // This is 50 * ink / full with halves rounded up: a quarter of ink, 12.5, becomes 13.
  for (std::size_t i = 0; i < ink.size(); ++i)
    features.values[i] = static_cast<u8>(static_cast<i32>((2 * FULL * static_cast<f64>(ink[i]) + full) / (2 * full)));
}

// Patches of paper that ink encloses, as runs of rows that share a column. Those of 1 or 2 pixels are dirt.
u8 count_holes(const BIT_ROWS& rows, const GLYPH_FEATURES& features) {
  constexpr i32 SMALLEST = 3, OUTSIDE = 0;
  struct RUN {
    i32 from, to, patch;
  };
  constexpr std::size_t USUAL_PATCHES = 64, USUAL_RUNS = 16;
  SCRATCH<2048> scratch;
  MERGING_SETS patches(1, scratch.memory());
  std::pmr::vector<i32> sizes(1, scratch.memory());
  std::pmr::vector<RUN> above(scratch.memory()), runs(scratch.memory());
  patches.reserve(USUAL_PATCHES), sizes.reserve(USUAL_PATCHES), above.reserve(USUAL_RUNS), runs.reserve(USUAL_RUNS);
  const i32 left = features.left, right = left + features.width;
  for (i32 y = 0; y < features.height; ++y) {
    const u32* row = rows.row(features.top + y);
    const bool at_edge = y == 0 || y == features.height - 1;
    // A repeated row leaves `above` as it is and counts the same pixels again. The last row must
    // not take this way, since its paper opens to the outside.
    if (!at_edge && y > 1 && rows.is_like_above(features.top + y)) {
      for (const RUN& run : above) sizes[run.patch] += run.to - run.from;
      continue;
    }
    runs.clear();
    std::size_t over = 0;
    for (i32 from = find_pixel<false>(row, left, right); from < right;) {
      const i32 to = find_pixel<true>(row, from, right);
      i32 patch = at_edge || from == left || to == right ? OUTSIDE : -1;
      while (over < above.size() && above[over].to <= from) ++over;
      // `over` does not move here, because a wide run above can touch the next run of this row,
      // too. Runs that meet only at a corner do not join.
      for (std::size_t i = over; i < above.size() && above[i].from < to; ++i) {
        if (patch < 0)
          patch = above[i].patch;
        else
          patches.merge(above[i].patch, patch);
      }
      if (patch < 0) patch = patches.add(), sizes.push_back(0);
      sizes[patch] += to - from;
      runs.push_back({from, to, patch});
      from = find_pixel<false>(row, to, right);
    }
    std::swap(above, runs);
  }
  // A merged set may go by the number of another member, so the outside is looked up and not taken
  // as 0.
  const i32 outside = patches.find(OUTSIDE), count = static_cast<i32>(sizes.size());
  for (i32 i = 0; i < count; ++i)
    if (const i32 patch = patches.find(i); patch != i) sizes[patch] += sizes[i];
  i32 holes = 0;
  for (i32 i = 0; i < count; ++i) holes += i != outside && patches.find(i) == i && sizes[i] >= SMALLEST;
  return static_cast<u8>(std::min(holes, GLYPH_FEATURES::MOST_HOLES));
}

// 128 stands for zero. A square letter gives 128, one twice as wide as high 128 + 12 = 140.
u8 around_middle(i32 value) { return static_cast<u8>(std::clamp(128 + value, 0, 255)); }

// scale * length / unit, rounded, half a unit up.
i32 in_units(i32 length, i32 scale, i32 unit) {
  // Division cuts towards zero, so negative numbers take a way of their own. Length -1, scale 40
  // and unit 15 make -2.67: twice is -65, and -(94 / 30) is -3, where -65 / 30 would be -2. The
  // unit must be above 0.
  const i32 twice = 2 * scale * length + unit;
  return twice >= 0 ? twice / (2 * unit) : -((2 * unit - 1 - twice) / (2 * unit));
}

// A line that was not found stands where it stands in most fonts.
u8 find_zone(const GLYPH_BITS& glyph, const GLYPH_FEATURES& features, i32 x_height) {
  const i32 cap = glyph.cap_line < glyph.x_line ? glyph.cap_line : glyph.x_line - x_height * 2 / 5;
  const i32 descender =
      glyph.descender_line > glyph.baseline ? glyph.descender_line : glyph.baseline + x_height * 2 / 5;
  // The order here makes the numbers of the zone. Of two lines equally near, the earlier one wins.
  const std::array<i32, 4> lines{descender, glyph.baseline, glyph.x_line, cap};
  const auto nearest = [&](i32 y) {
    return std::ranges::min_element(lines, {}, [&](i32 line) { return std::abs(line - y); }) - lines.begin();
  };
  // An 'x' from the x-line down to the baseline gets 4 * 2 + 1 = 9.
  return static_cast<u8>(4 * nearest(features.top) + nearest(features.top + features.height));
}

}  // namespace

GLYPH_FEATURES glyph_features(const GLYPH_BITS& glyph) {
  GLYPH_FEATURES features;
  const BIT_ROWS rows(glyph);
  find_ink_box(glyph, rows, features);
  if (features.width == 0) return features;
  measure_cells(rows, features);
  features.holes = count_holes(rows, features);
  // No ratio of two whole numbers lies so near a half that the last bit of log2 could turn the rounding.
  features.values[GLYPH_FEATURES::WIDE] =
      around_middle(static_cast<i32>(std::lround(12 * std::log2(f64{1} * features.width / features.height))));
  const i32 x_height = glyph.baseline - glyph.x_line;
  // The divisions below need an x-height above 0.
  features.has_lines = glyph.line_flags && x_height > 0;
  if (!features.has_lines) return features;
  features.zone = find_zone(glyph, features, x_height);
  // Top counts upwards from the baseline, bottom downwards. Ink from the x-line to the baseline
  // gives 128 + 40 = 168 and 128.
  const i32 top = glyph.baseline - features.top, bottom = features.top + features.height - glyph.baseline;
  features.values[GLYPH_FEATURES::TOP] = around_middle(in_units(top, 40, x_height));
  features.values[GLYPH_FEATURES::BOTTOM] = around_middle(in_units(bottom, 40, x_height));
  features.values[GLYPH_FEATURES::WIDTH] = static_cast<u8>(std::min(in_units(features.width, 25, x_height), 255));
  return features;
}

}  // namespace zenk
