/*
 * Reworks glyphs as rows of 64 bits, by shifts and masks, and finds ways through their white
 * parts. Functions that change or make a glyph set its size, level and bits only, so profiles have
 * to be built anew afterwards. Closing gaps and judging a band of ink read profiles, which must
 * have been built from the present bits. Column 0 stays at the highest bit throughout, and bits
 * beyond the width are kept clear, since the right edge is measured from there.
 */
#include "Engine/classifiers/glyphs/glyph_shapes.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <numbers>

#include "Engine/classifiers/glyphs/chain_measures.h"
#include "host/base/bit_rows.h"
#include "host/base/log.h"

namespace zenk {
namespace {

// The bits are not set here: the caller has to fill each row up to the height.
GLYPH_PROFILES blank_of(i32 height, i32 width, i32 level) {
  GLYPH_PROFILES glyph;
  glyph.height = height, glyph.width = width, glyph.level = level;
  return glyph;
}

// Each bit of the result is set where one of two neighbours is.
u64 halved(u64 row) {
  constexpr u64 EVEN = 0xaaaaaaaaaaaaaaaa;
  // Each pair is joined in its left bit, and the steps below push these bits together into the
  // upper half: 01001100 becomes 1010, followed by zeros.
  u64 bits = (row | row << 1) & EVEN;
  bits = (bits | bits << 1) & 0xcccccccccccccccc;
  bits = (bits | bits << 2) & 0xf0f0f0f0f0f0f0f0;
  bits = (bits | bits << 4) & 0xff00ff00ff00ff00;
  bits = (bits | bits << 8) & 0xffff0000ffff0000;
  return (bits | bits << 16) & 0xffffffff00000000;
}

u64 moved(u64 row, i32 columns) { return columns >= 0 ? row >> columns : row << -columns; }

GLYPH_PLACE inside(const GLYPH_PROFILES& glyph, GLYPH_PLACE at) {
  return {std::clamp(at.row, 0, glyph.height - 1), std::clamp(at.column, 0, glyph.width - 1)};
}

}  // namespace

bool glyph_set_size(GLYPH_PROFILES& glyph, i32 height, i32 width) {
  if (height <= 0 || width <= 0) return false;
  // A side of exactly 64 is halved too, so 100 by 64 ends as 50 by 32 at level 1. When one side is
  // down to 1 and the other is still too long, the answer is false; the level has changed by then,
  // the size has not.
  for (glyph.level = 0; height >= GLYPH_SIDE || width >= GLYPH_SIDE; ++glyph.level) {
    if (height == 1 || width == 1) return false;
    height = (height + 1) / 2, width = (width + 1) / 2;
  }
  glyph.height = height, glyph.width = width;
  return true;
}

GLYPH_PROFILES glyph_copy_rect(const GLYPH_PROFILES& glyph, i32 y0, i32 x0, i32 y1, i32 x1) {
  y0 = std::clamp(y0, 0, glyph.height - 1), y1 = std::clamp(y1, y0, glyph.height - 1);
  x0 = std::clamp(x0, 0, glyph.width - 1), x1 = std::clamp(x1, x0, glyph.width - 1);
  GLYPH_PROFILES part = blank_of(y1 - y0 + 1, x1 - x0 + 1, glyph.level);
  // Clears what lay to the right of the rectangle and would now stand beyond the part's width.
  const u64 columns = ~u64{0} << (GLYPH_SIDE - part.width);
  for (i32 row = 0; row < part.height; ++row) part.bits[row] = glyph.bits[y0 + row] << x0 & columns;
  return part;
}

bool glyph_crop(GLYPH_PROFILES& glyph) {
  u64 columns = 0;
  i32 first = -1, last = -1;
  for (i32 row = 0; row < glyph.height; ++row) {
    if (!glyph.bits[row]) continue;
    if (first < 0) first = row;
    last = row, columns |= glyph.bits[row];
  }
  if (first < 0) return false;
  const i32 left = std::countl_zero(columns);
  // The joined rows tell the outermost columns: ink in columns 3 to 7 leaves 3 zeros in front and
  // 56 behind, so the width is 5.
  glyph.height = last - first + 1, glyph.width = GLYPH_SIDE - left - std::countr_zero(columns);
  // Rows move up or stay, so none is overwritten before it is read.
  for (i32 row = 0; row < glyph.height; ++row) glyph.bits[row] = glyph.bits[first + row] << left;
  return true;
}

GLYPH_PROFILES glyph_transpose(const GLYPH_PROFILES& glyph) {
  GLYPH_PROFILES turned = blank_of(glyph.width, glyph.height, glyph.level);
  // Rows below the glyph must be 0 here, or they would turn into ink on the right of the result.
  u64 block[GLYPH_SIDE] = {};
  std::copy_n(glyph.bits.begin(), glyph.height, block);
  transpose(block);
  std::copy_n(block, turned.height, turned.bits.begin());
  return turned;
}

bool glyph_reduce_to_fit(GLYPH_PROFILES& glyph, i32 most_rows, i32 most_columns) {
  // Both limits must be at least 1, since a side of 1 is halved to 1 again. A glyph that fits
  // already is returned as it is, without being cropped.
  while (glyph.height > most_rows || glyph.width > most_columns) {
    glyph.height = (glyph.height + 1) / 2, glyph.width = (glyph.width + 1) / 2, ++glyph.level;
    for (i32 row = 0; row < glyph.height; ++row) glyph.bits[row] = halved(glyph.bits[2 * row]);
    // Ink that stood only in the dropped rows is gone now, so even a glyph that had some may end
    // up empty.
    if (!glyph_crop(glyph)) return false;
  }
  return true;
}

GLYPH_PROFILES glyph_shear(const GLYPH_PROFILES& glyph, i32 degrees) {
  constexpr i32 STEEPEST = 89, ERROR_STEEP = 2201;
  if (std::abs(degrees) > STEEPEST) s_halt(ERROR_STEEP, "A glyph cannot be slanted that much");
  const f64 slope = std::tan(degrees * std::numbers::pi / 180);
  const auto shift = [&](i32 row) { return static_cast<i32>(std::lround(row * slope)); };
  GLYPH_PROFILES source = blank_of(glyph.height, glyph.width, glyph.level);
  std::copy_n(glyph.bits.begin(), glyph.height, source.bits.begin());
  for (;;) {
    // `right` is one past the last inked column. It starts below any place that a row can be moved
    // to: at 89 degrees row 63 moves by about 3609 columns, less than 4096.
    i32 left = GLYPH_SIDE, right = -GLYPH_SIDE * GLYPH_SIDE;
    for (i32 row = 0; row < source.height; ++row) {
      if (!source.bits[row]) continue;
      left = std::min(left, std::countl_zero(source.bits[row]) + shift(row));
      right = std::max(right, GLYPH_SIDE - std::countr_zero(source.bits[row]) + shift(row));
    }
    // The limits are the halved size, so this is a single halving of both sides, which keeps the
    // slant. The shifts depend on the rows and are measured again.
    if (right - left >= GLYPH_SIDE) {
      glyph_reduce_to_fit(source, (source.height + 1) / 2, (source.width + 1) / 2);
      continue;
    }
    source.width = std::max(right - left, 1);
    // Taking off `left` puts the leftmost ink at column 0. As the width is below 64, no row with
    // ink is shifted by 64 or more, which would be undefined.
    for (i32 row = 0; row < source.height; ++row)
      if (source.bits[row]) source.bits[row] = moved(source.bits[row], shift(row) - left);
    return source;
  }
}

bool glyph_close_gaps(GLYPH_PROFILES& glyph, GLYPH_SIDE_OF side, bool again) {
  const bool is_left = side == GLYPH_SIDE_OF::left;
  const EDGE_PROFILE& profile = is_left ? glyph.left : glyph.right;
  const POINT_CHAIN& notch = profile.notch;
  // 128ths of a pixel.
  const i32 size = std::max(profile.count, profile.range);
  // With the test of the rows below, 1792 lets a gap span 5 rows, 2304 lets it span 6, and the cap
  // of 3328 lets it span 9. The middle term takes over from the 1792 at a size of 25 and reaches
  // the cap at 45.
  const i32 most = std::min(std::max(again ? 2304 : 1792, (9728 * size - 9664) / 128), 3328);
  bool is_closed = false;
  for (const i32 peak : chain_peaks(notch)) {
    // The walls are sought from the deepest point outward, at the nearest points that are at least
    // 2 less deep. At most three pieces may lie between them, the first rising and the last
    // falling by 60 degrees or more.
    const i32 mouth = notch.y[peak] - 2;
    const i32 from = last_index_at_most(notch.y, 0, peak - 1, mouth);
    const i32 to = first_index_at_most(notch.y, peak + 1, notch.segs(), mouth);
    constexpr i32 STEEP = 60;
    if (from < 0 || to < 0 || to - from > 3 || notch.angle[from] < STEEP || notch.angle[to - 1] > -STEEP) continue;
    const i32 rows = notch.x[to] - notch.x[from];
    if (512 * rows > most * 3 / 2) continue;
    // One pixel of ink for each row, on the line between the two walls.
    const i32 y0 = notch.x[from], x0 = profile[y0], x1 = profile[notch.x[to]];
    // Both walls get a pixel, too: from 4 to 10 over 3 rows the columns are 4, 6, 8 and 10. A row
    // without ink has the width as its value, hence the clamp.
    for (i32 i = 0; i <= rows; ++i) {
      const i32 column = std::clamp(x0 + div_round((x1 - x0) * i, rows), 0, glyph.width - 1);
      // Samples of the right side count from the right: 4 in a glyph of width 20 is column 15. The
      // profile itself is not touched, so later bays are still judged by the old one.
      glyph.bits[y0 + i] |= GLYPH_PROFILES::column_bit(is_left ? column : glyph.width - 1 - column);
    }
    is_closed = true;
  }
  return is_closed;
}

GLYPH_PLACE bitmap_diagonal_probe(const GLYPH_PROFILES& glyph, GLYPH_PLACE from, WAY_UP up, WAY_SIDE side) {
  GLYPH_PLACE at = inside(glyph, from);
  const i32 down = up == WAY_UP::down ? 1 : -1, aside = side == WAY_SIDE::right ? 1 : -1;
  // The outside counts as ink, so the border stops the walk like a stroke.
  const auto is_ink = [&](i32 row, i32 column) {
    return row < 0 || row >= glyph.height || column < 0 || column >= glyph.width || glyph.has_ink(row, column);
  };
  for (;;) {
    const bool beside = is_ink(at.row, at.column + aside), ahead = is_ink(at.row + down, at.column);
    const bool diagonal = is_ink(at.row + down, at.column + aside);
    if (beside && ahead) return at;
    const i32 rows = down > 0 ? glyph.height - 1 - at.row : at.row;
    const i32 columns = aside > 0 ? glyph.width - 1 - at.column : at.column;
    // With only the diagonal blocked, the walk goes where more room is left. If one straight way
    // is blocked as well, it takes the other. No step leads back, so the loop ends.
    const bool goes_ahead = !diagonal || (!ahead && (beside || rows > columns));
    if (!diagonal || !goes_ahead) at.column += aside;
    if (goes_ahead) at.row += down;
  }
}

GLYPH_PLACE bitmap_edge_trace(const GLYPH_PROFILES& glyph, GLYPH_PLACE from, WAY_UP up, std::vector<i32>* track) {
  GLYPH_PLACE at = inside(glyph, from);
  const i32 step = up == WAY_UP::down ? 1 : -1, middle = (glyph.width - 1) / 2;
  for (i32 next = at.row + step; next >= 0 && next < glyph.height; next += step) {
    if (glyph.has_ink(next, at.column)) {
      // The sidestep and the step to the next row are made together, so the new column has to be
      // free in both rows.
      const auto is_blocked = [&](i32 column) {
        return column < 0 || column >= glyph.width || glyph.has_ink(at.row, column) || glyph.has_ink(next, column);
      };
      const bool left = is_blocked(at.column - 1), right = is_blocked(at.column + 1);
      if (left && right) return at;
      // With both sides free the walk heads for the middle: at width 9 that is column 4, so column
      // 3 goes right and column 4 goes left.
      const bool goes_right = left || (!right && at.column < middle);
      at.column += goes_right ? 1 : -1;
    }
    at.row = next;
    if (track) track->push_back(at.column);
  }
  return at;
}

bool ink_band_is_thin(const INK_PROFILE& ink, i32 y0, i32 y1, INK_BESIDE beside, i32 kind, bool knows_even) {
  constexpr i32 SHARP = -80;
  y0 = std::clamp(y0, 0, ink.count - 1), y1 = std::clamp(y1, y0, ink.count - 1);
  i32 sum = 0;
  for (i32 row = y0; row <= y1; ++row) sum += ink.sample[row];
  const i32 mean = div_round(sum, y1 - y0 + 1);
  const bool is_flat = knows_even && range_min(ink.sample, y0, y1) == range_max(ink.sample, y0, y1);

  const POINT_CHAIN& c = ink.fit;
  // A `from` of 0 means that `to` is used, so the search behind a row cannot start at row 0.
  const i32 first = beside.from ? chain_first_x_at_least(c, beside.from) : 0;
  const i32 last = beside.from ? c.segs() : chain_last_x_at_most(c, beside.to);
  if (first < 0 || last < first) return false;
  const i32 peak = range_argmax(c.y, first, last);
  const bool at_end = beside.from ? peak == c.segs() : peak == 0;
  // A band of equal rows next to a peak inside the chain needs that peak to be sharp, a turn of
  // -80 degrees or beyond. A peak at the outer end is exempt.
  if (is_flat && !at_end && c.turn[peak] > SHARP) return false;
  const i32 least = is_flat || kind == 1 ? 1 : 2;
  // A mean of 4 against a peak of 6 passes for kind 1 or equal rows, but not otherwise, as 6 is
  // not above 4 + 2. A mean of 10 against 13 is 77 percent, enough for kind 2 but not for kind 3.
  return c.y[peak] > mean + least && percent_of(mean, c.y[peak]) < (kind == 3 ? 75 : 82);
}

}  // namespace zenk
