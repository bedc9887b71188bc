/*
 * Looks for three parallel legs in a glyph and, where something closes the gaps between them
 * below, cuts off the part above so that the gaps open downwards. Both functions only read the
 * glyph. The rule of m needs the first to hold, and turns to the second when the bays of the foot
 * do not show two gaps.
 */
#include "Engine/classifiers/sisits/letters/three_legs.h"

#include "Engine/classifiers/sisits/records/verdict.h"

namespace zenk {

bool has_even_legs(const GLYPH_VIEWS& glyph) {
  const i32 width = glyph.width();
  const u64 row = glyph.upright.bits[std::min(glyph.rows(70), glyph.height() - 1)];
  struct STROKE {
    i32 from = 0, to = 0;
    i32 thickness() const { return to - from; }
  } strokes[3];
  i32 count = 0, at = 0;
  for (u64 left = row; left; ++count) {
    at = std::countl_zero(left);
    if (count == 3) return false;
    // Column 0 is the top bit: for a row 0110... at is 1, and the first paper bit behind it gives
    // end 3.
    const u64 behind = ~left & ~u64{0} >> at;
    const i32 end = std::min(std::countl_zero(behind), width);
    strokes[count] = {at, end};
    // Shifting a 64-bit value by 64 is undefined, so ink that reaches the last bit is a case of
    // its own.
    left &= end == GLYPH_SIDE ? 0 : ~u64{0} >> end;
  }
  if (count != 3) return false;
  const auto differ = [&](i32 a, i32 b, i32 most) {
    return std::abs(a - b) > 1 && percent_of(std::abs(a - b), width - 1) > most;
  };
  const auto& [first, second, third] = strokes;
  return !differ(second.from - first.to, third.from - second.to, 8) &&
         !differ(first.thickness(), second.thickness(), 10) && !differ(first.thickness(), third.thickness(), 15);
}

std::optional<GLYPH_PROFILES> part_above_feet(const GLYPH_VIEWS& glyph, i32 height) {
  if (chain_mean_abs_angle(glyph.bottom().fit) > 30) return {};
  const std::span<const i32> runs(glyph.upright.runs.runs);
  i32 row = height - 2;
  while (row > 2 && !(runs[row] == 3 && runs[row - 1] == 3 && runs[row - 2] == 3)) --row;
  if (percent_of(row + 2, height - 1) < 60) return {};
  const RUN_SHARES above = glyph.row_runs(0, row - 1);
  if (above.share[3] < 30 || is_outside(above.pos[3], 35, 72) || above.share[2] > 45) return {};
  GLYPH_PROFILES part = glyph_copy_rect(glyph.across, 0, 0, glyph.width() - 1, row);
  edge_profile_right(part);
  return part;
}

}  // namespace zenk
