// The rules of 3, 4, 5 and 6.
#include "Engine/classifiers/sisits/letters/letter_verifiers.h"

namespace zenk {
namespace {

// Counts rows in [from, to) cut into exactly two runs; a row with three is not counted. A `to`
// below `from` is raised to it, so from 10, to 7 is an empty range and gives 0 where std::count
// would otherwise run past its end.
i32 strokes_of_two(const GLYPH_VIEWS& glyph, i32 from, i32 to) {
  const auto rows = glyph.upright.runs.runs.begin();
  return static_cast<i32>(std::count(rows + from, rows + std::max(to, from), 2));
}

// --- 3 ---

// How far the upper or lower end is round.
i32 round_span(const EDGE_PROFILE& end, i32 depth) {
  // Both ends come from the same depth limit, so if one point lies that near the edge, so does the
  // other. A negative `from` means there is none and must be tested before either index is used.
  const i32 from = chain_first_y_at_most(end.coarse, depth), to = chain_last_y_at_most(end.coarse, depth);
  // Zero stands for not round, for no point near the edge and for a span of one point alike;
  // verify_3 refuses on it.
  return from < 0 || !chain_turns_nonneg(end.coarse, from, to) ? 0 : end.coarse.x[to] - end.coarse.x[from];
}

// The right side of a 3 may come in at its waist. `has_waist`: it does.
VERDICT test_right_of_3(const GLYPH_VIEWS& glyph, bool& has_waist) {
  const POINT_CHAIN& right = glyph.right().fit;
  const i32 height = glyph.height();
  if (right.x[chain_low_point(right)] > glyph.rows(104)) return refuse();
  // The flag is set before the early accept because verify_3 needs it either way: without a waist
  // it demands more three-stroke columns when the left side has one bay.
  has_waist = !chain_turns_nonneg_all(right);
  if (!has_waist) return accept('3');
  // The ends of the chain are left out, as a turn needs a segment on both sides.
  const i32 first = first_index_at_most(right.turn, 1, right.segs() - 1, 0);
  const i32 last = std::max(last_index_at_most(right.turn, 1, right.segs() - 1, 0), 0);
  // With no such bend, the last point of the chain stands in for it, so the missing bend is judged
  // as if it lay at the very bottom.
  if (right.x[first < 0 ? right.segs() : first] > glyph.rows(77) || right.x[last] > glyph.rows(77)) return refuse();
  const PEAKS bays = chain_peaks(glyph.right().notch);
  if (bays.count > 1) return refuse();
  if (bays.count == 1) {
    // The peak is found in the notch chain but read in the fit, so the two have to number their
    // points alike. Other rules here index the fit with notch peaks in the same way.
    const i32 bay = bays[0], foot = chain_peak_feet(right, bay).right;
    if (is_outside(percent_of(right.x[bay], height), 20, 55)) return refuse();
    if (percent_of(right.y[bay], glyph.width()) > 60) return refuse();
    if (right.angle[foot] > 35 && percent_of(right.x[foot], height) < 58) return refuse();
  }
  return accept('3');
}

// A middle bar that reaches to the left edge leaves two bays there.
VERDICT test_two_bays_of_3(const GLYPH_VIEWS& glyph, const PEAKS& bays) {
  // Needs exactly two peaks in `bays`, upper one first; verify_3 calls it for no other count.
  const POINT_CHAIN& left = glyph.left().fit;
  const i32 width = glyph.width(), height = glyph.height(), upper = bays[0], lower = bays[1];
  if (percent_of(left.x[upper], height) > 40 || percent_of(left.y[upper], width) < 36) return refuse();
  if (percent_of(left.x[chain_peak_feet(left, upper).right], height) > 60) return refuse();
  if (percent_of(left.x[lower], height) < 40 || percent_of(left.y[lower], width) < 50) return refuse();
  // The middle bar may reach further left than the top does, but by no more than 15 percent of the
  // width. At width 20, a top that starts at 4 and a bar at 0 give -20 and refuse; a bar at 2
  // gives -10 and passes.
  if (percent_of(range_min(left.y, upper, lower) - range_min(left.y, 0, upper), width) < -15) return refuse();
  // Between the two bays a row may not fall into three strokes, however few such rows there are.
  return glyph.row_runs(left.x[upper], left.x[lower] - 1).share[3] ? refuse() : accept('3');
}

// Else one bay leads into both bowls.
VERDICT test_one_bay_of_3(const GLYPH_VIEWS& glyph, i32 bay) {
  const POINT_CHAIN& left = glyph.left().fit;
  const i32 width = glyph.width(), height = glyph.height();
  const auto [from, to] = chain_peak_feet(left, bay);
  // The bay has to span at least a quarter of the height, since it leads into both bowls, and its
  // mouth may not lean outward by more than 10 degrees on average.
  if (chain_mean_angle(left, from, to) < -10 || percent_of(left.x[to] - left.x[from], height) < 25) return refuse();
  i32 bars = 0;  // the first column that cuts three strokes
  while (bars < width && glyph.across.runs.runs[bars] <= 2) ++bars;
  // The probes start halfway to the first column of three strokes. At width 20 with `bars` 8, that
  // is 40 percent and `inside` is 4. If no column has three strokes, `bars` ends at the width and
  // `inside` is the middle.
  const i32 inside = bars / 2;
  if (percent_of(bars, width) < 20 || inside >= left.y[bay]) return refuse();
  // Last point above the bay that is still left of `inside`. As the bay itself is deeper than
  // `inside`, this point lies before it, and the `above + 1` used below stays within the chain.
  const i32 above = std::max(last_index_at_most(left.y, 1, bay, inside), 0);
  if (percent_of(left.x[above], height) < 20) return refuse();
  const GLYPH_PLACE upper =
      bitmap_diagonal_probe(glyph.upright, {left.x[above + 1], inside}, WAY_UP::up, WAY_SIDE::right);
  // The way up must end in the right half without running out at the last column, and must lie
  // right of the left outline in its row. Otherwise the upper bowl is not entered from this bay.
  if (upper.column < width / 2 || upper.column == width - 1 || glyph.left()[upper.row] >= upper.column) return refuse();
  if (upper.row == 0 || percent_of(upper.row, height) > 30) return refuse();
  i32 below = first_index_at_most(left.y, bay, left.segs() - 1, inside);
  if (below < 0) below = left.segs();
  // The lower probe starts from the last point that is still deeper than `inside`, the mirror of
  // the upper start. If the outline does not come back that far, the end of the chain takes its
  // place.
  const i32 start = point_of(left, below - 1).x;
  const GLYPH_PLACE lower = bitmap_diagonal_probe(glyph.upright, {start, inside}, WAY_UP::down, WAY_SIDE::right);
  // Besides ending in the right half, the probe must have moved down by at least a row; otherwise
  // there is no lower bowl to enter.
  return lower.column < width / 2 || lower.column == width - 1 || lower.row <= start ? refuse() : accept('3');
}

// --- 4 ---

// A filled 4 is a triangle on a stem.
VERDICT verify_solid_4(const GLYPH_VIEWS& glyph) {
  const RUN_SHARES &rows = glyph.upright.runs, &columns = glyph.across.runs;
  const POINT_CHAIN &left = glyph.left().fit, &right = glyph.right().fit;
  // Filled ink leaves one stroke almost everywhere, by rows as well as by columns. Shares of 92
  // for one stroke and 6 for two make 98 and are refused.
  for (const RUN_SHARES* runs : {&rows, &columns})
    if (runs->share[1] < 91 || runs->share[1] + runs->share[2] < 99) return refuse();
  const i32 corner = chain_low_point(left), slope = chain_mean_angle(left, 0, corner);
  // The left side must run outward to a corner below the middle and come in again, so the last
  // point may not touch the edge.
  if (deepest_of(glyph.left().notch) || left.x[corner] <= glyph.height() / 2 || left.y[left.segs()] == 0)
    return refuse();
  // The sloping side has to be one straight line: its mean angle is bounded, and so is the spread
  // about that mean.
  if (is_outside(slope, -45, -25) || chain_mean_angle_dev(left, 0, corner, slope) > 5) return refuse();
  if (deepest_of(glyph.right().notch) || right.y[chain_peak_point(right)] > glyph.width() / 4) return refuse();
  // Seen from the top or bottom, x runs over columns and y is the depth. So the same test asks at
  // both ends that the outermost point lies right of the middle and the outline falls back after
  // it.
  for (const EDGE_PROFILE* end : {&glyph.top(), &glyph.bottom()}) {
    const POINT_CHAIN& fit = end->fit;
    if (deepest_of(end->notch) || fit.x[chain_low_point(fit)] <= glyph.width() / 2 || fit.y[fit.segs()] == 0)
      return refuse();
  }
  return accept('4');
}

// The stem below the bar, as the bottom shows it.
struct STEM_OF_4 {
  i32 bar = 0;              // row of most ink
  i32 row = 0, column = 0;  // where its left edge leaves the bar
};

// Finds the bar as the row of most ink, then looks in the bottom outline for the steep step where
// the bar's underside turns into the stem. `stem` is filled along the way and may be half filled
// on a refusal, so it counts after an accept.
VERDICT find_stem_of_4(const GLYPH_VIEWS& glyph, STEM_OF_4& stem) {
  const RUN_SHARES& rows = glyph.upright.runs;
  const POINT_CHAIN &ink = glyph.row_ink(), &bottom = glyph.bottom().fit;
  const i32 width = glyph.width(), height = glyph.height();
  stem.bar = ink.x[chain_peak_point(ink)];
  const i32 place = percent_of(stem.bar, height);
  // Positions are percentages of the height. With the bar at row 14 of 20, `place` is 70:
  // two-stroke rows must centre above 70, and three-stroke rows, if more than 5 percent, at 55 or
  // lower.
  if (is_outside(place, 50, 82) || rows.pos[2] >= place || (rows.share[3] > 5 && rows.pos[3] < place - 15))
    return refuse();
  const i32 lowest = chain_low_point(bottom);
  // The last steep segment left of the lowest point is the stem's left edge. An index of 0 for the
  // lowest point means that nothing lies left of the stem, so there is no bar to find.
  i32 edge = last_index_at_most(bottom.angle, 1, lowest, -41);
  if (lowest == 0 || edge < 0) return refuse();
  // Where two steep segments adjoin, the steeper one is the edge. The test for `edge > 1` keeps
  // the result at 1 or more, so a piece of the bar's underside remains to its left.
  if (edge > 1 && bottom.angle[edge - 1] < bottom.angle[edge]) --edge;
  const i32 depth = bottom.y[edge];
  // Left of the edge the underside must stay about as far up as at the edge. A lower point there
  // would be a second foot, and a steep rise of more than one row a separate part.
  for (i32 k = edge - 1; k >= 0; --k)
    if ((bottom.angle[k] >= 31 && bottom.dy[k] > 1) || bottom.y[k] < GLYPH_VIEWS::part_of(depth, 90)) return refuse();
  // Depth in the bottom view counts upward from the lower edge; this turns it into a row from the
  // top. A height of 20 and a depth of 6 give row 14.
  stem.row = height - depth, stem.column = bottom.x[edge];
  if (ink_of(glyph.upright.ink, stem.row) < div_round(glyph.upright.ink.sample[height / 4], 3)) return refuse();
  if (stem.column > glyph.columns(115) || is_outside(depth, glyph.rows(13), height / 2)) return refuse();
  // Fewer than three columns left of the stem are too short for a useful mean angle, so there the
  // two depths are compared instead.
  if (stem.column >= 3 ? is_outside(chain_mean_angle(bottom, 0, edge), -20, 25)
                       : std::abs(depth - bottom.y[0]) > GLYPH_VIEWS::part_of(bottom.y[0], 26))
    return refuse();
  if (percent_of(range_min(bottom.y, 0, edge), depth) < 70) return refuse();
  // From the corner below the bar, a diagonal up to the right must be stopped by the bar. If it
  // ends above the bar, the bar does not join the stem.
  if (bitmap_diagonal_probe(glyph.upright, {stem.row, stem.column}, WAY_UP::up, WAY_SIDE::right).row < stem.bar)
    return refuse();
  if (run_profile_of_area(glyph.across, 0, 0, width - 1, stem.row).share[3] > 15) return refuse();

  const POINT_CHAIN &below = glyph.bottom().notch, &beside = glyph.left().notch;
  const PEAKS gaps = chain_peaks(below), bays = chain_peaks(beside);
  if (gaps.count > 1 || bays.count > 1) return refuse();
  // A gap in the underside matters when it lies right of the stem's left edge, not too far right,
  // and is more than one row deep. Shallower ones pass as roughness.
  if (gaps.count && gaps[0] > edge && below.x[gaps[0]] < glyph.columns(77) && below.y[gaps[0]] > 1) return refuse();
  return bays.count && beside.x[bays[0]] < stem.row && beside.y[bays[0]] > 2 ? refuse() : accept('4');
}

// How far the right side comes in above the bar, in percent, where the stem begins below an open top.
VERDICT test_right_of_4(const GLYPH_VIEWS& glyph, const STEM_OF_4& stem, i32& step) {
  const POINT_CHAIN &right = glyph.right().fit, &bays = glyph.right().notch, &beside = glyph.left().notch;
  const i32 width = glyph.width();
  const PEAKS found = chain_peaks(bays), on_left = chain_peaks(beside);
  if (found.count == 0) {
    // Here 0 stands for no bay on the left.
    const i32 bay = on_left.count ? on_left[0] : 0;
    if (bay && beside.x[bay] > stem.row && beside.y[bay] > glyph.columns(26)) return refuse();
    if (chain_mean_angle(right, 0, chain_first_x_at_least(right, stem.row)) < -15) return refuse();
  } else {
    if (deepest_of(bays) > glyph.columns(58)) return refuse();
    // `step` is set only if the bay on the right begins above the stem, the rows over its lower
    // foot are mostly one stroke and enough rows below it are two. Otherwise it keeps the 0 that
    // verify_4 gave it. At width 21 a bay of depth 3 gives 15.
    if (bays.x[found[0]] < stem.row) {
      const i32 end = bays.x[chain_peak_feet(bays, found[0]).right];
      if (glyph.row_runs(end, stem.row - 1).share[2] >= 21 && glyph.row_runs(0, end - 1).share[1] >= 81)
        step = percent_of(bays.y[found[0]], width - 1);
      if (point_of(bays, found[0] - 1).angle > 80) return refuse();
    }
  }
  // The last place above the bar where the right side is still in by half the width. If that is
  // more than 40 percent down, the side must come out steeply, at 15 degrees or more on average.
  const i32 far = last_index_at_least(right.y, 0, chain_first_x_at_least(right, stem.bar), width / 2);
  const bool is_late = far > 0 && percent_of(right.x[far], glyph.height()) > 40;
  return is_late && chain_mean_angle(right, 0, far) < 15 ? refuse() : accept('4');
}

// The slope on the left runs from the top to the bar's end.
VERDICT test_slope_of_4(const GLYPH_VIEWS& glyph, const STEM_OF_4& stem, i32 step) {
  const POINT_CHAIN &left = glyph.left().fit, &coarse = glyph.left().coarse, &right = glyph.right().fit;
  const i32 width = glyph.width(), height = glyph.height();
  const i32 bar = chain_first_x_at_least(left, stem.bar);
  // The bar's left end is sought from the bar downward: past it the outline runs in to the stem,
  // so the deepest point bounds the search for the corner.
  i32 end = range_argmax(left.y, bar, left.segs());
  if (end > 0 && left.angle[end] < -30) --end;
  // The sharpest inward turn in that stretch is the corner. The fallback to 0 covers an empty
  // stretch.
  const i32 corner = std::max(range_argmin(left.turn, bar, end), 0);
  i32 last = std::max(last_index_at_most(coarse.y, 1, chain_last_x_at_most(coarse, left.x[corner]), width / 4), 0);
  if (percent_of(coarse.x[last], height) < 40) return refuse();
  // Stays unset for a slope that bends one way over several segments. It is read further down only
  // where `last` is 1, and each path that leaves `last` at 1 has set it.
  MEASURE angle;
  if (!chain_turns_nonpos(coarse, 0, last) || last == 1) {
    // A clear bend about midway, with the part below it nearly upright, ends the slope early: only
    // the part above the bend is then measured. Otherwise the longest segment stands for the slope
    // and has to cover 35 percent of the height.
    const i32 bend = range_argmax(coarse.turn, 1, last - 1);
    if (bend > 0 && coarse.turn[bend] >= 31 && !is_outside(percent_of(coarse.x[bend], coarse.x[last]), 31, 69) &&
        chain_mean_angle(coarse, bend, last - 1) < 3) {
      last = bend;
      angle = MEASURE(coarse.angle[bend - 1]);
    } else {
      const i32 longest = range_argmax(coarse.dx, 0, last);
      if (percent_of(coarse.dx[longest], height) < 35) return refuse();
      angle = MEASURE(coarse.angle[longest]);
    }
    if (is_outside(angle, -52, 2)) return refuse();
  }
  if (chain_mean_angle_dev(coarse, 0, last, chain_angle(coarse, 0, last)) > 19) return refuse();
  const bool is_open = percent_of(deepest_of(glyph.top().notch), height) > 20;
  // A slope of one segment could be a plain upright side. The nearer it is to upright, the smaller
  // the step allowed on the right. At -10 degrees, a glyph 20 wide and 30 high is 150 percent and
  // is refused unless its top is open.
  if (last == 1) {
    if ((angle >= -4 && step > 5) || (angle > -15 && step > 15)) return refuse();
    if (angle > -15 && percent_of(height, width) < 200 && !is_open) return refuse();
  }
  const i32 lean =
      chain_mean_angle(left, 0, corner) + chain_mean_angle(right, 0, chain_first_x_at_least(right, height / 2));
  const i32 outermost = range_argmin(right.y, chain_first_x_at_least(right, height / 3), right.segs());
  const bool is_at_bar = percent_of(abs(point_of(right, outermost).x - stem.bar), height) < 10;
  // The allowed lean depends on the proportions. For width 20 and height 30 it is -360 / 30 = -12,
  // and a quarter of that, -3, where the right side reaches furthest out at the bar. A `lean`
  // above the limit is refused if the top is closed and the step small.
  const i32 most = is_at_bar ? div_round(-18 * width / height, 4) : -18 * width / height;
  return lean > most && !is_open && step < 5 ? refuse() : accept('4');
}

// --- 5 ---

struct BAR_OF_5 {
  i32 steepness = 0;
  i32 start = 0;  // column
};

bool find_bar_of_5(const GLYPH_VIEWS& glyph, BAR_OF_5& bar) {
  // Fills `bar` before the last tests, so its values may be read after true alone.
  const POINT_CHAIN &top = glyph.top().fit, &dips = glyph.top().notch;
  const i32 from = chain_first_y_at_most(top, glyph.rows(32)), to = chain_last_y_at_most(top, glyph.rows(32));
  if (from < 0 || percent_of(top.x[to] - top.x[from], glyph.width()) < 35) return false;
  bar.steepness = chain_mean_abs_angle(top, from, to);
  // Steps back one point from where the top outline first comes near the edge, which gives the
  // column where the bar begins. The fallback to 0 covers a bar that starts at the first point.
  bar.start = top.x[std::max(chain_first_y_at_most(top, glyph.rows(51)) - 1, 0)];
  const PEAKS found = chain_peaks(dips);
  if (found.count == 0) return chain_mean_angle(top, from, to) <= 11 && bar.steepness < 31;
  return std::none_of(found.begin(), found.end(), [&](i32 dip) {
    // A dip within the bar may be 10 percent of the height deep: 3 rows of 30 pass, 4 do not. A
    // dip at or beyond the bar's ends may lie in the first 30 percent of the width. With a dip
    // present, the slope of the bar is not tested.
    const bool is_beside = dip <= from || dip >= to;
    return is_beside ? percent_of(top.x[dip], glyph.width()) > 30 : percent_of(top.y[dip], glyph.height()) > 10;
  });
}

// A 5 has its lower bowl open to the left and a step at its upper right.
struct BAYS_OF_5 {
  i32 left = 0, right = 0;  // points
  FEET left_feet, right_feet;
  i32 left_angle = 0, right_angle = 0;
};

// Asks for one notch on each side, the right one above the left, and measures both. `bays` is
// filled step by step and is complete on an accept; verify_5 and test_corner_of_5 then rely on its
// points, feet and angles.
VERDICT find_bays_of_5(const GLYPH_VIEWS& glyph, BAYS_OF_5& bays) {
  const POINT_CHAIN &left = glyph.left().fit, &right = glyph.right().fit, &coarse = glyph.right().coarse;
  const i32 width = glyph.width(), height = glyph.height();
  const PEAKS on_left = chain_peaks(glyph.left().notch), on_right = chain_peaks(glyph.right().notch);
  if (on_left.count != 1 || on_right.count != 1) return refuse();
  bays.left = on_left[0], bays.right = on_right[0];
  const i32 lower = left.x[bays.left], upper = right.x[bays.right];
  const i32 left_depth = left.y[bays.left], right_depth = right.y[bays.right];
  if (run_profile_of_area(glyph.across, 0, lower, width - 1, height - 1).share[2] > 30) return refuse();
  if (is_outside(percent_of(lower, height), 40, 85) || left_depth == width) return refuse();
  const auto [from, to] = bays.left_feet = chain_peak_feet(glyph.left().notch, bays.left);
  if (percent_of(left.x[from], height) < 20 || percent_of(left.x[from + 1], height) < 30) return refuse();
  // Above the bay the left side must turn one way from where it first comes near the edge, so the
  // upper stem has no second dent.
  if (!chain_turns_nonneg(left, first_index_at_most(left.y, 0, from + 1, glyph.columns(96)), from + 1)) return refuse();
  bays.left_angle = chain_mean_angle_capped(left, from, to);
  if (percent_of(left.x[to] - left.x[from], height) >= 41 && bays.left_angle > 30) return refuse();

  // The middle between both bays must lie in the upper or central part. At height 30, rows 18 and
  // 8 average 13, about 43 percent.
  if (is_outside(percent_of((lower + upper) / 2, height), 25, 60)) return refuse();
  if (is_outside(percent_of(upper, height), 5, 45)) return refuse();
  bays.right_feet = chain_peak_feet(glyph.right().notch, bays.right);
  const i32 end = point_of(right, bays.right_feet.right - 1).x;
  if (percent_of(right.x[bays.right_feet.right], height) < 20 || percent_of(end, height) > 70) return refuse();
  // From the lower foot of the right bay down, the coarse outline must bulge outward: that is the
  // lower bowl.
  if (!chain_turns_nonneg(coarse, chain_last_x_at_most(coarse, end), coarse.segs())) return refuse();
  bays.right_angle = chain_mean_angle_capped(right, bays.right_feet.left, bays.right_feet.right);
  if (bays.right_angle > 25 || percent_of(std::abs(right_depth - left_depth), width) > 50) return refuse();
  return percent_of(left_depth, width) < 50 || percent_of(right_depth, width) < 25 ? refuse() : accept('5');
}

// The upper left corner of a large letter: an s is round there.
VERDICT test_corner_of_5(const GLYPH_VIEWS& glyph, const BAYS_OF_5& bays, i32 strokes_above, i32 strokes_below) {
  constexpr i32 S_OR_5 = look_alikes("sS5");
  const POINT_CHAIN &left = glyph.left().fit, &right = glyph.right().fit;
  // `strokes_above` and `strokes_below` come from verify_5 as percentages of two-stroke rows,
  // above the right bay and below the left one. A start that is not slanted makes a plain 5 if the
  // upper side is straight and few rows above are parted.
  const i32 start = left.angle[0];
  if (start > -30)
    return accept(!fit_span_if_straight(glyph.left(), 0, bays.left_feet.left) || strokes_above >= 10 ? S_OR_5 : '5');
  if (start < -70 && left.turn[1] >= 65) {
    if (strokes_above >= 10) return accept(S_OR_5);
    return accept(glyph.height() < glyph.width() && strokes_below == 0 ? S_OR_5 : '5');
  }
  const i32 corner = first_index_at_least(left.angle, 0, bays.left, 30);
  if (corner > 0) {
    // Takes the stretch after the last strongly slanted segment up to the corner. Angles of -60,
    // -10 and 40 give corner 2 and `from` 1. If the slant runs right up to the corner, nothing is
    // left to measure and the glyph is refused.
    const i32 from = last_index_at_most(left.angle, 0, corner, -50) + 1;
    if (from >= corner) return refuse();
    const i32 bent = chain_mean_angle_dev(left, from, corner, chain_angle(left, from, corner));
    if (bent > 25 || (bent >= 23 && strokes_above)) return refuse();
    const i32 turn = left.turn[corner], angle = left.angle[corner];
    if (angle + turn > 160) return accept('5');
    // The fit can split one corner over two points a few rows apart. When the segment between them
    // is short, the turn before it is added, so 30 and 30 count as 60.
    const i32 before = left.dx[corner - 1] <= glyph.rows(15) ? left.turn[corner - 1] : 0;
    if (turn > 70 || (before + turn >= 56 && angle > 40)) return accept(S_OR_5);
    if (first_index_at_least(left.angle, 0, bays.left, 70) > 0) return accept(S_OR_5);
  }
  if (right.angle[0] > 0 && point_of(left, left.count - 2).angle > 0) return accept(S_OR_5);
  // With no sign of a corner, the angles of the bays decide: the left one must be the smaller, or
  // even the shared answer is refused.
  return bays.left_angle >= bays.right_angle ? refuse() : accept(S_OR_5);
}

// --- 6 ---

struct LOOKS_OF_6 {
  // Gathered with |= in verify_6 and bowl_of_6. It does not refuse at once, because a glyph with
  // the four looks below may still be answered as b or 6.
  bool is_odd = false;  // some of it is that of a b
  bool has_short_top = false, has_flat_foot = false, has_bowl_in_middle = false, has_straight_back = false;
  i32 top = 0;         // where the top ends, percent
  i32 foot = 0;        // column where the foot ends
  i32 foot_angle = 0;  // steepness
};

// The bowl below the opening: how its upper edge rises to the right, at least 1; 0: there is none.
i32 bowl_of_6(const GLYPH_VIEWS& glyph, LOOKS_OF_6& looks) {
  const POINT_CHAIN &left = glyph.left().fit, &right = glyph.right().fit, &bays = glyph.right().notch;
  const i32 width = glyph.width(), height = glyph.height();
  const PEAKS found = chain_peaks(bays);
  if (found.count > 1) return 0;
  // Used where the right side has no notch: the opening then ends just before the side first comes
  // out past the middle, and the part above must be nearly straight up. The index is negative when
  // there is no such part.
  i32 at = chain_first_y_at_most(right, width / 2) - 1, depth = 0;
  FEET feet{0, at};
  if (found.count) {
    at = found[0], depth = bays.y[at], feet = chain_peak_feet(right, at);
    if (!chain_turns_nonneg(right, 0, feet.left)) return 0;
  } else if (at < 0 || chain_mean_abs_angle(right, 0, at) > 10) {
    return 0;
  }
  const i32 row = right.x[at], share = percent_of(depth, width), from_edge = percent_of(right.y[at], width);
  looks.is_odd |= share < 15 || from_edge < 30;
  if (from_edge >= 66 && share < 10) {
    const MEASURE start = point_of(right, chain_first_y_at_most(right, width / 2) - 1).x;
    looks.has_bowl_in_middle = start.is_known() && !is_outside(percent_of(start, height), 40, 60);
  }
  if (!chain_turns_nonneg(right, feet.right, right.segs())) return 0;
  // A shallow opening hides how far the paper reaches inside, so a probe up to the left finds its
  // roof. A deep one needs no probe and is cut at its own row.
  const i32 cut =
      share < 50 ? bitmap_diagonal_probe(glyph.upright, {row, width - depth}, WAY_UP::up, WAY_SIDE::left).row : row;
  const RUN_SHARES above = run_profile_of_area(glyph.across, 0, 0, width - 1, cut);
  // Above the opening there may be few columns of two strokes, and these must lie well to the
  // right, where the end of the top stroke hangs over.
  if (above.share[2] > 20 || (above.share[2] && above.pos[2] < 62)) return 0;
  if (found.count) {
    const i32 deepest = range_argmax_last(bays.y, 0, bays.segs());
    if (bays.y[deepest] > 1 && is_outside(percent_of(right.x[deepest], height), 17, 52)) return 0;
  }
  const i32 cut_top = chain_diagonal_cross_start(left, 0, 0), cut_foot = chain_diagonal_cross_end(left, 0, 0);
  // Compares how much the diagonals cut off at the upper left and the lower left. Cuts of 200 and
  // 600 give 33, which is refused: the top is too square for the foot.
  const i32 rounder = percent_of(cut_top, cut_foot);
  if (cut_top < 300 && rounder < 40) return 0;

  // The part from the opening down is copied, so that closing gaps further on leaves the glyph
  // itself unchanged. `strokes` refers into this copy.
  GLYPH_PROFILES bowl = glyph_copy_rect(glyph.across, 0, row, width - 1, height - 1);
  run_profile_build(bowl);
  const RUN_SHARES& strokes = bowl.runs;
  if (strokes.share[2] < 15 || strokes.share[3] > 20 || strokes.share[4] || is_outside(strokes.pos[2], 30, 70))
    return 0;
  const i32 parted = strokes_of_two(glyph, 0, row);
  // The first pass takes the bowl as it is; if that does not settle it, gaps on the left are
  // closed and the second pass judges the mended copy. The edge is measured anew in each pass
  // because the copy has changed.
  for (const bool is_mended : {false, true}) {
    edge_profile_left(bowl);
    const POINT_CHAIN& edge = bowl.left.fit;
    const PEAKS dips = chain_peaks(bowl.left.notch);
    // An edge without a dip is the best case. With 100, the caller's comparison of three times the
    // bowl with the foot angle holds up to 300.
    if (dips.count == 0) return 100;
    if (dips.count == 1) {
      const i32 dip = dips[0];
      bool is_good = edge.y[dip] <= (height - cut) / 2;
      if (!is_good) {
        auto [from, to] = chain_peak_feet(edge, dip);
        if (to < edge.segs() && chain_mean_abs_angle(edge, to, edge.segs()) < 20 && rounder < 150) return 0;
        // The far foot is pulled in to the first steep fall, so that a long tail of the outline
        // does not widen the mouth.
        if (const i32 fall = first_index_at_most(edge.angle, from, to, -50); fall >= 1) to = fall;
        const i32 mouth = percent_of(edge.x[to] - edge.x[from], looks.foot);
        if (mouth > 12) {
          const i32 half = bowl.width / 2;
          const i32 start = last_index_at_most(bowl.left.sample, 0, edge.x[dip], half);
          const i32 end = first_index_at_most(bowl.left.sample, edge.x[dip], bowl.height - 1, half);
          // Rows strictly between the two places where the edge is near again: start 3 and end 9
          // leave 5. If the edge does not come back, the gap runs to the end of the bowl.
          const i32 gap = (end < 0 ? bowl.height : end) - start - 1;
          if (percent_of(gap, looks.foot) > 12 && rounder >= 201 && parted <= 1 && looks.top >= 71 &&
              percent_of(looks.foot, width) >= 90 && looks.foot_angle < 30)
            return 0;
        }
        is_good = mouth < 31 && percent_of(right.x[feet.left], height) < 16 && parted == 0;
      }
      // The added 1 keeps a level edge, with a mean angle of 0, apart from the 0 that means no
      // bowl.
      if (is_good) return chain_mean_abs_angle(edge, chain_last_x_at_most(edge, width / 2), edge.segs()) + 1;
    }
    if (is_mended || !glyph_close_gaps(bowl, GLYPH_SIDE_OF::left, false)) return 0;
  }
  return 0;
}

}  // namespace

// Judges the right side first, as its waist decides how strictly the left is read, then the bays
// on the left, the roundness of both ends, and last the ways into the bowls of a single bay.
VERDICT verify_3(const GLYPH_VIEWS& glyph) {
  const RUN_SHARES& columns = glyph.across.runs;
  const POINT_CHAIN& left = glyph.left().fit;
  const i32 height = glyph.height();
  if (columns.share[3] >= 21 && columns.pos[3] < 24) return refuse();
  bool has_waist = false;
  if (const VERDICT right = test_right_of_3(glyph, has_waist); !right.answer) return right;
  const PEAKS bays = chain_peaks(glyph.left().notch);
  if (bays.count == 0 || bays.count > 2) return refuse();
  if (bays.count == 1) {
    if (!has_waist && columns.share[3] < 25) return refuse();
    const i32 bend = first_index_at_most(left.turn, 1, left.segs() - 1, 0);
    if (percent_of(left.x[bend < 0 ? left.segs() : bend], height) < 30) return refuse();
    if (is_outside(percent_of(left.x[bays[0]], height), 30, 65)) return refuse();
  } else if (const VERDICT two = test_two_bays_of_3(glyph, bays); !two.answer) {
    return two;
  }
  const i32 top = round_span(glyph.top(), glyph.rows(51)), bottom = round_span(glyph.bottom(), glyph.rows(51));
  // The zero tests come before the division by `bottom`. Spans of 12 and 16 give 75 and pass; 20
  // and 16 give 125 and are refused.
  if (!top || !bottom || is_outside(percent_of(top, bottom), 50, 115)) return refuse();
  return bays.count == 1 ? test_one_bay_of_3(glyph, bays[0]) : accept('3');
}

VERDICT verify_4(const GLYPH_VIEWS& glyph) {
  const RUN_SHARES &rows = glyph.upright.runs, &columns = glyph.across.runs;
  if (percent_of(glyph.width(), glyph.height()) > 140) return refuse();
  // An open 4 shows rows of one and of two strokes in bounded shares and places, and none of zero
  // or four. Whatever misses one of these goes to the rules of the filled form, not to a refusal.
  const bool is_open = !is_outside(rows.share[1], 31, 92) && !is_outside(rows.pos[1], 36, 80) &&
                       !is_outside(rows.share[2], 8, 70) && !is_outside(rows.pos[2], 26, 72) && !rows.share[0] &&
                       !rows.share[4] && !columns.share[4];
  if (!is_open) return verify_solid_4(glyph);
  STEM_OF_4 stem;
  // Written by test_right_of_4 and read by test_slope_of_4, so those two have to run in this
  // order.
  i32 step = 0;
  if (const VERDICT found = find_stem_of_4(glyph, stem); !found.answer) return found;
  if (const VERDICT right = test_right_of_4(glyph, stem, step); !right.answer) return right;
  if (const VERDICT slope = test_slope_of_4(glyph, stem, step); !slope.answer) return slope;
  SHAPE_TEST_OUT shape;
  const POINT_CHAIN& ink = glyph.row_ink();
  // A thin band of ink after the peak's lower foot marks a serif. This sets the style alone and
  // cannot change the answer.
  if (const i32 foot = chain_peak_feet(ink, chain_peak_point(ink)).right; foot < ink.segs()) {
    const i32 row = ink.x[foot];
    if (ink_band_is_thin(glyph.upright.ink, row, row + 1, {.from = row + 1}, 1, glyph.width() < 16))
      shape.style = SHAPE_TEST_OUT::SERIF;
  }
  return accept('4', shape);
}

VERDICT verify_5(const GLYPH_VIEWS& glyph) {
  const RUN_SHARES &rows = glyph.upright.runs, &columns = glyph.across.runs;
  const POINT_CHAIN &left = glyph.left().fit, &right = glyph.right().fit, &ink = glyph.column_ink();
  const POINT_CHAIN &bottom = glyph.bottom().fit, &coarse = glyph.bottom().coarse;
  const i32 width = glyph.width(), height = glyph.height(), half = (height + 1) / 2;
  BAYS_OF_5 bays;
  if (const VERDICT found = find_bays_of_5(glyph, bays); !found.answer) return found;
  if (columns.share[4] > 20 || rows.share[0] || rows.share[1] + rows.share[2] < 85) return refuse();
  BAR_OF_5 bar;
  if (!find_bar_of_5(glyph, bar)) return refuse();
  const i32 from = chain_first_y_at_most(bottom, half), to = chain_last_y_at_most(bottom, half);
  if (from < 0 || percent_of(bottom.x[to] - bottom.x[from], width) < 60) return refuse();
  if (!chain_turns_nonneg(coarse, chain_first_y_at_most(coarse, half), chain_last_y_at_most(coarse, half)))
    return refuse();
  if (bays.left_angle - bays.right_angle > 60) return refuse();
  const i32 rounder = chain_mean_abs_angle(bottom, from, to) - bar.steepness;
  const i32 fullest = chain_peak_point(ink);
  if (ink.y[fullest] == height && ink.x[fullest] > glyph.columns(51) && ink.x[fullest] < glyph.columns(77) &&
      chain_peaks(ink).count > 2)
    return refuse();

  const i32 upper = right.x[bays.right], lower = left.x[bays.left];
  // The earlier bounds on both bays keep `upper` above 0 and `lower` short of the height, so
  // neither percentage divides by zero.
  const i32 parted = strokes_of_two(glyph, 0, upper), above = percent_of(parted, upper);
  const i32 below = percent_of(strokes_of_two(glyph, lower, height), height - lower);
  if (above > 75 || (parted >= 3 && bar.steepness >= 21 && rounder < 10)) return refuse();
  // Packs two measures into one number: the low eight bits hold `rounder`, with a negative value
  // wrapped, and the parted rows start at bit 9 or higher. At level 0, 2 parted rows and a
  // `rounder` of 5 give 1024 + 5 = 1029.
  const i32 detail = parted << (glyph.upright.level + 9) | (rounder & 0xff);
  if (above < 15 && below < 15) {
    const i32 share = percent_of(chain_area(right, bays.right_feet.left, bays.right_feet.right),
                                 chain_area(left, bays.left_feet.left, bays.left_feet.right));
    // A right bay of less than half the left one's area is a clear 5, so the look-alikes are not
    // weighed.
    if (share < 50) return accept('5', {}, detail);
  }
  constexpr i32 LARGE = 14;
  // A narrow glyph, or one whose bar begins well inside, as at column 4 of 20, has no corner that
  // could be judged. The answer then keeps the look-alikes open.
  if (width < LARGE || percent_of(bar.start, width) >= 17) return accept(look_alikes("sS5"), {}, detail);
  const VERDICT corner = test_corner_of_5(glyph, bays, above, below);
  return corner.answer ? accept(corner.answer, {}, detail) : corner;
}

VERDICT verify_6(const GLYPH_VIEWS& glyph) {
  const POINT_CHAIN &left = glyph.left().fit, &top = glyph.top().fit, &bottom = glyph.bottom().fit;
  const POINT_CHAIN &coarse = glyph.bottom().coarse, &ink = glyph.row_ink();
  const i32 width = glyph.width(), height = glyph.height();
  if (percent_of(height, width) < 85 || glyph.upright.runs.share[2] < 15) return refuse();
  if (!chain_turns_nonneg_all(glyph.left().coarse) || deepest_of(glyph.left().notch)) return refuse();
  LOOKS_OF_6 looks;
  looks.is_odd = left.angle[std::max(chain_last_x_at_most(left, 2), 0)] > -2 ||
                 percent_of(left.x[range_argmin_last(left.y, 0, left.segs())], height) > 95;
  // Both means are needed: slopes of 30 and -30 cancel to 0 in the signed one, but the absolute
  // one stays at 30 and shows the bend.
  looks.has_straight_back = chain_mean_abs_angle(left) < 15 && std::abs(chain_mean_angle(left)) < 10;
  if (looks.is_odd && !looks.has_straight_back) return refuse();

  const i32 top_end = chain_last_y_at_most(top, height / 3);
  looks.top = percent_of(point_of(top, top_end).x, width);
  looks.is_odd |= looks.top < 50;
  looks.has_short_top = !is_outside(looks.top, 16, 34);
  if (!chain_turns_nonneg(top, 0, top_end) || looks.top == 0) return refuse();
  looks.foot_angle = chain_mean_abs_angle(bottom);
  looks.is_odd |= looks.foot_angle < 11;
  looks.has_flat_foot = looks.foot_angle < 25;
  looks.foot = point_of(bottom, chain_last_y_at_most(bottom, height / 2)).x;
  if (percent_of(looks.foot, width) < 65) return refuse();
  if (!chain_turns_nonneg(coarse, 0, chain_last_x_at_most(coarse, looks.foot))) return refuse();
  // bowl_of_6 measures against `top`, `foot` and `foot_angle`, so these must be set first. It may
  // in turn set `is_odd` and `has_bowl_in_middle`, so the tests on them come after it.
  const i32 bowl = bowl_of_6(glyph, looks);
  // The upper edge of the bowl must be at least about a third as steep as the foot. For a foot
  // angle of 40, a bowl of 13 gives 39 and is refused, while 14 passes.
  if (bowl == 0 || 3 * bowl < looks.foot_angle) return refuse();
  if (looks.has_short_top && looks.has_flat_foot && looks.has_bowl_in_middle && looks.has_straight_back)
    return accept(look_alikes("b6"));
  // Comes after the shared answer for b and 6; placed before it, it would refuse the odd-looking
  // glyphs which that answer is meant to catch.
  if (looks.is_odd) return refuse();

  // An accent over an o, grown onto it.
  constexpr i32 O_ACUTE = 0xD3;
  const i32 neck = range_argmin_last(ink.y, 1, ink.segs() - 1);
  // Looks below the thinnest row for where the ink begins to shrink again. The least ink after
  // that is the measure for the neck: 2 against 8 is 25 percent, thin enough for a separate mark
  // on top.
  const i32 fall = first_index_at_most(ink.angle, neck, ink.segs(), -1);
  if (neck > 0 && fall >= 0 && fall < ink.segs() - 1 &&
      percent_of(ink.y[neck], ink.y[range_argmin(ink.y, fall, ink.segs() - 1)]) < 27) {
    if (neck < 2) return accept(O_ACUTE);
    if (range_min(ink.turn, 1, neck - 1) > -120) return accept(look_alikes("\xD3\xDB\x36"));
  }
  return accept('6');
}

}  // namespace zenk
