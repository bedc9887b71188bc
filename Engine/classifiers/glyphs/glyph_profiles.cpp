/*
 * Boils the bit rows of a glyph down to numbers for each row: the white in front of the ink on
 * either side, the strokes cut, and the pixels of ink. glyph_profiles_build runs the steps; each
 * reads the size and the bits and writes its own part of the glyph, so their order is free, but
 * size and bits must be set first. Edge samples are smoothed before chains are drawn through them,
 * and the stroke counts of an area are flattened before their shares are taken.
 */
#include "Engine/classifiers/glyphs/glyph_profiles.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "Engine/classifiers/glyphs/chain_measures.h"
#include "host/base/count_ink.h"

namespace zenk {
namespace {

// Dips, and then peaks, of a single sample that is two or three below or above its neighbours together.
void profile_smooth(std::span<i32> samples) {
  const i32 count = static_cast<i32>(samples.size());
  // `before` holds the value from before the pass, so that one correction does not set off the
  // next. The mean is rounded toward the old value: the dip in 5, 4, 6 becomes 5, and so does the
  // peak in 5, 6, 4. The dip in 5, 3, 5 has depth 4 and stays.
  const auto pass = [&](i32 sign) {
    i32 before = count ? samples[0] : 0;  // as it was
    for (i32 i = 1; i + 1 < count; ++i) {
      const i32 value = samples[i], behind = samples[i + 1];
      const i32 depth = sign * (before + behind - 2 * value);
      const bool stands_out = sign * (before - value) > 0 && sign * (behind - value) > 0;
      if (stands_out && (depth == 2 || depth == 3)) samples[i] = (before + behind + (sign < 0 ? 1 : 0)) / 2;
      before = value;
    }
  };
  pass(1), pass(-1);
}

void finish_edge(GLYPH_PROFILES& glyph, EDGE_PROFILE& profile) {
  profile.count = glyph.height, profile.range = glyph.width;
  profile_smooth(std::span(profile.sample).first(glyph.height));
  edge_chains_build(profile);
}

// Strokes of a row, where a gap of one pixel does not part them.
i32 runs_in(u64 row) {
  // A white pixel with ink on both sides is filled, 101 to 111, while 1001 keeps its gap. What is
  // counted then is the left end of each stroke.
  const u64 closed = row | (row << 1 & row >> 1);
  return count_ink(closed & ~(closed >> 1));
}

// A value that neither neighbour shares becomes the smaller one that is not 0.
void profile_flatten_isolated(std::span<i32> values) {
  for (std::size_t i = 0; i < values.size(); ++i) {
    const i32 before = i > 0 ? values[i - 1] : 0, behind = i + 1 < values.size() ? values[i + 1] : 0;
    i32& value = values[i];
    if (value == before || value == behind) continue;
    // Rows further down see this change: 1, 2, 3, 4 becomes 1, 1, 1, 1. Beyond the ends counts as
    // 0, and a value between two zeros becomes 0.
    value = before && behind ? std::min(before, behind) : std::min(value, before ? before : behind);
  }
}

}  // namespace

i32 int_atan_deg(i32 x, i32 y) {
  const auto compute = [](i32 across, i32 up) {
    static const auto TABLE = [] {
      std::array<u8, 257> degrees{};
      for (std::size_t i = 0; i < degrees.size(); ++i)
        degrees[i] = static_cast<u8>(std::lround(std::atan(static_cast<f64>(i) / 256) * 180 / std::numbers::pi));
      return degrees;
    }();
    if (!across && !up) return 0;
    // Dividing the shorter side by the longer keeps the index within 0 to 256: 2 across and 1 up
    // give 128, which is 27 degrees, and 1 across and 2 up give 90 - 27 = 63.
    return across > up ? TABLE[(across / 2 + 256 * up) / across] : 90 - TABLE[(up / 2 + 256 * across) / up];
  };
  // Profiles ask for nothing longer, and often.
  static const auto OF_GLYPH = [&] {
    std::array<std::array<u8, GLYPH_SIDE + 1>, GLYPH_SIDE + 1> angles{};
    for (i32 across = 0; across <= GLYPH_SIDE; ++across)
      for (i32 up = 0; up <= GLYPH_SIDE; ++up) angles[across][up] = static_cast<u8>(compute(across, up));
    return angles;
  }();
  const i32 across = std::abs(x), up = std::abs(y);
  i32 angle = std::max(across, up) <= GLYPH_SIDE ? OF_GLYPH[across][up] : compute(across, up);
  // The table knows one quadrant, so the signs come last: (-2, 1) is 180 - 27 = 153, and (-2, -1)
  // is -153.
  if (x < 0) angle = 180 - angle;
  return y < 0 ? -angle : angle;
}

void edge_profile_left(GLYPH_PROFILES& glyph) {
  for (i32 row = 0; row < glyph.height; ++row)
    glyph.left.sample[row] = std::min(std::countl_zero(glyph.bits[row]), glyph.width);
  finish_edge(glyph, glyph.left);
}

void edge_profile_right(GLYPH_PROFILES& glyph) {
  // Bits to the right of the glyph's width must be clear, or the samples come out too small. An
  // empty row has 64 zeros, which leaves just the width.
  const i32 behind = GLYPH_SIDE - glyph.width;
  for (i32 row = 0; row < glyph.height; ++row)
    glyph.right.sample[row] = std::min(std::countr_zero(glyph.bits[row]) - behind, glyph.width);
  finish_edge(glyph, glyph.right);
}

void run_profile_build(GLYPH_PROFILES& glyph) {
  glyph.runs = run_profile_of_area(glyph, 0, 0, glyph.height - 1, glyph.width - 1);
}

void ink_profile_build(GLYPH_PROFILES& glyph) {
  INK_PROFILE& ink = glyph.ink;
  ink.count = glyph.height, ink.range = glyph.width;
  for (i32 row = 0; row < glyph.height; ++row) ink.sample[row] = count_ink(glyph.bits[row]);
  profile_fit(std::span(ink.sample).first(ink.count), ink.range, ink.fit);
}

void glyph_ink_stats(GLYPH_PROFILES& glyph) {
  i32 ink = 0;
  for (i32 row = 0; row < glyph.height; ++row) ink += count_ink(glyph.bits[row]);
  glyph.ink_percent = percent_of(ink, glyph.width * glyph.height);
  i32 above = 0;
  glyph.ink_median_row = 0;
  // Ends as the number of rows taken until more than half of the ink is above: four rows of 2
  // pixels give 3. Without ink the sum never passes 0, and the result is the height.
  while (glyph.ink_median_row < glyph.height && above <= (ink + 1) / 2)
    above += count_ink(glyph.bits[glyph.ink_median_row++]);
}

void glyph_profiles_build(GLYPH_PROFILES& glyph) {
  edge_profile_left(glyph);
  edge_profile_right(glyph);
  run_profile_build(glyph);
  ink_profile_build(glyph);
  glyph_ink_stats(glyph);
}

RUN_PROFILE run_profile_of_area(const GLYPH_PROFILES& glyph, i32 y0, i32 x0, i32 y1, i32 x1) {
  RUN_PROFILE area;
  y0 = std::max(y0, 0), x0 = std::max(x0, 0), y1 = std::min(y1, glyph.height - 1), x1 = std::min(x1, glyph.width - 1);
  if (y1 < y0 || x1 < x0) return area;
  // Column 0 is bit 63, so columns 2 to 5 are bits 61 to 58. The mask comes before gaps are
  // closed, so ink outside the area cannot close one at its border.
  const u64 columns = ~u64{0} >> x0 & ~u64{0} << (GLYPH_SIDE - 1 - x1);
  area.count = y1 - y0 + 1;
  for (i32 row = 0; row < area.count; ++row) area.runs[row] = runs_in(glyph.bits[y0 + row] & columns);
  const std::span<i32> runs = std::span(area.runs).first(area.count);
  profile_flatten_isolated(runs);
  // Assigns the shares alone; the count and the runs set above stay.
  static_cast<RUN_SHARES&>(area) = run_class_stats(runs);
  return area;
}

RUN_PROFILE run_profile_of_glyph(const GLYPH_PROFILES& glyph) {
  RUN_PROFILE plain;
  plain.count = glyph.height;
  for (i32 row = 0; row < glyph.height; ++row) plain.runs[row] = count_ink(glyph.bits[row] & ~(glyph.bits[row] >> 1));
  static_cast<RUN_SHARES&>(plain) = run_class_stats(std::span(plain.runs).first(plain.count));
  return plain;
}

RUN_SHARES run_class_stats(std::span<const i32> runs) {
  std::array<i32, RUN_SHARES::CLASSES> rows{}, places{};
  const i32 count = static_cast<i32>(runs.size());
  for (i32 i = 0; i < count; ++i) {
    const i32 kind = std::min(runs[i], RUN_SHARES::CLASSES - 1);
    ++rows[kind], places[kind] += i;
  }
  RUN_SHARES shares;
  for (i32 kind = 0; kind < RUN_SHARES::CLASSES; ++kind) {
    if (!rows[kind]) continue;
    shares.share[kind] = percent_of(rows[kind], count);
    // Of ten rows, let rows 4 to 6 cut one stroke: the share is 30, the places add up to 15, their
    // mean is (15 + 1) / 3 = 5, and the position is 50. Classes without rows are skipped above, as
    // this would divide by 0.
    shares.pos[kind] = percent_of((places[kind] + rows[kind] / 2) / rows[kind], count);
  }
  return shares;
}

}  // namespace zenk
