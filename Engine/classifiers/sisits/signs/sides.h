// What signs and foreign letters are told by.
#pragma once

#include "Engine/classifiers/sisits/records/measure.h"

namespace zenk {

// The first point behind `from` where a side stops turning one way; its last point when it does so to the end.
inline i32 turning_point(const POINT_CHAIN& side, i32 from = 0) {
  const i32 point = first_index_at_most(side.turn, from + 1, side.segs() - 1, 0);
  return point < 0 ? side.segs() : point;
}

// Bays that are more than dents.
inline i32 bays_deeper_than(const POINT_CHAIN& notch, i32 depth) {
  const PEAKS bays = chain_peaks(notch);
  return static_cast<i32>(std::count_if(bays.begin(), bays.end(), [&](i32 bay) { return notch.y[bay] > depth; }));
}
inline i32 depth_of_dent(i32 length) { return length < 16 ? 1 : (length + 16) / 32; }

// The deepest bay of a side.
struct BAY {
  i32 count = 0;             // of bays deeper than a pixel
  i32 at = 0;                // point
  i32 place = 0, depth = 0;  // percent of the side's length, and of the letter as seen from there
};
// `from_zero`: 1 when the last row is 100 percent.
inline BAY bay_of(const EDGE_PROFILE& side, i32 from_zero) {
  const i32 at = chain_peak_point(side.notch);
  return {bays_deeper_than(side.notch, 1), at, percent_of(side.notch.x[at], side.count - from_zero),
          percent_of(side.notch.y[at], side.range - from_zero)};
}

// Some rows of the letter from above and from below: what lies within its bowls shows there.
inline EDGE_PROFILE top_of_rows(const GLYPH_VIEWS& glyph, i32 from, i32 to) {
  GLYPH_PROFILES part = glyph_copy_rect(glyph.across, 0, from, glyph.width() - 1, to);
  edge_profile_left(part);
  return part.left;
}
inline EDGE_PROFILE bottom_of_rows(const GLYPH_VIEWS& glyph, i32 from, i32 to) {
  GLYPH_PROFILES part = glyph_copy_rect(glyph.across, 0, from, glyph.width() - 1, to);
  edge_profile_right(part);
  return part.right;
}

}  // namespace zenk
