// What several capitals are told by.
#pragma once

#include <optional>

#include "Engine/classifiers/sisits/records/measure.h"

namespace zenk {

// How deep a side lies between its ends.
inline i32 inner_depth(const POINT_CHAIN& side) {
  return side.count < 3 ? range_max(side.y, 0, side.segs()) : range_max(side.y, 1, side.segs() - 1);
}

// The stem on the left.
struct STEM {
  i32 angle = 0;
  bool is_slanted = false, is_full = false;  // full: some column is
};
struct STEM_LIMITS {
  i32 column = 0;                              // point of the column ink up to which a full column is looked for
  i32 tolerance = 15, least = -25, most = -5;  // of a slanted stem's edge
};
// Empty when no column is full and the edge is not straight or leans too much.
inline std::optional<STEM> find_stem(const GLYPH_VIEWS& glyph, STEM_LIMITS limits) {
  const POINT_CHAIN& left = glyph.left().fit;
  if (percent_of(range_max(glyph.column_ink().y, 0, limits.column), glyph.height()) >= 80) {
    const i32 angle = left.angle[chain_longest_step(left)];
    return STEM{angle, angle < -5, true};
  }
  const RUN edge = chain_straight_run(left, ANY_ANGLE, limits.tolerance, true);
  const i32 angle = chain_angle(left, edge.start, edge.end);
  if (percent_of(edge.length, glyph.height()) < 45 || angle < limits.least || angle > limits.most) return {};
  return STEM{angle, true};
}
// The steepest piece of its edge towards the letter, between the quarters of the height; -1: none.
inline i32 steepest_of_stem(const GLYPH_VIEWS& glyph) {
  const POINT_CHAIN& left = glyph.left().fit;
  const i32 quarter = glyph.height() / 4;
  return range_argmax(left.angle, chain_first_x_at_least(left, quarter),
                      chain_last_x_at_most(left, glyph.height() - quarter));
}

// The rows between rules that touch the letter above and below, with the gaps closed that these left.
inline GLYPH_VIEWS rows_between_rules(const GLYPH_VIEWS& glyph, i32 from, i32 to, bool closes_top) {
  GLYPH_VIEWS part;
  part.across = glyph_copy_rect(glyph.across, 0, from, glyph.width() - 1, to);
  if (!glyph_crop(part.across)) return glyph;
  edge_profile_left(part.across), edge_profile_right(part.across);
  if (closes_top) glyph_close_gaps(part.across, GLYPH_SIDE_OF::left, false);
  glyph_close_gaps(part.across, GLYPH_SIDE_OF::right, false);
  part.upright = glyph_transpose(part.across);
  glyph_views_build(part);
  return part;
}

}  // namespace zenk
