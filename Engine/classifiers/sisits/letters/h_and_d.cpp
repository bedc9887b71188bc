// The rules of h and d: a tall stem, with an arch on its right or a bowl on its left.
#include "Engine/classifiers/sisits/letters/letter_verifiers.h"

namespace zenk {
namespace {

// --- h ---

// Where the arch leaves the stem, on the right side: the first point of the ascender, and the step down to the
// shoulder.
struct SHOULDER {
  i32 start = 0, fall = 0;  // points
  i32 row = 0, depth = 0;
};

// Here and in the other partial tests accept('h') just means passed: verify_h goes on unless the
// verdict is empty, and builds the final answer itself. shoulder is filled before the last checks,
// so it is of use only after a pass.
VERDICT find_shoulder(const GLYPH_VIEWS& glyph, SHOULDER& shoulder) {
  const POINT_CHAIN& right = glyph.right().fit;
  // About three quarters of the height: 40 rows give (3840 - 32) / 128 = 29.
  const i32 width = glyph.width(), height = glyph.height(), low = (96 * height - 32) / 128;
  const auto bump = chain_find_zigzag(right, -1, 50, glyph.rows(26), glyph.rows(79));
  if (!bump) return refuse();
  shoulder = {bump->first, bump->second, right.x[bump->second], right.y[bump->second]};
  const auto& [start, fall, row, depth] = shoulder;
  // The lower bound keeps some ascender above the shoulder. From 6 rows on it is at least 1, as 13
  // * 6 + 51 = 129, which also keeps the range 0 to row - 1 further down from being empty.
  if (depth == width || row > glyph.rows(79) || row < (13 * height + 51) / 128) return refuse();
  if (right.x[start] > height / 7 || start == fall) return refuse();
  const RUN_SHARES above = glyph.row_runs(0, row - 1);
  if (above.share[2] > 5 || above.share[3] > 5 || glyph.upright.ink.sample[row] > width / 2) return refuse();
  if (right.x[fall + 1] >= low) return refuse();
  i32 turned = 0;
  // The arch has to bend round in one go, so the sum ends at the first turn of 0 or less. Turns of
  // 30, 40, -10 and 50 give 70 and pass; the 50 is not counted.
  for (i32 k = fall + 1; k < right.count && right.x[k] < low && right.turn[k] > 0; ++k) turned += right.turn[k];
  return is_outside(turned, 50, 115) ? refuse() : accept('h');
}

VERDICT test_stem_of_h(const GLYPH_VIEWS& glyph, const SHOULDER& shoulder, i32& angle) {
  const POINT_CHAIN &left = glyph.left().fit, &coarse = glyph.left().coarse, &right = glyph.right().fit;
  const i32 height = glyph.height();
  const POINT second = point_of(left, 1);
  const bool has_serif = left.count > 2 && !is_outside(left.angle[0], -59, -31) && !is_outside(left.turn[1], 61, 99);
  if (has_serif && percent_of(left.dx[0], height) > 15) return refuse();
  if (left.angle[0] < 0 && second.x < height / 2 && second.turn < -20) return refuse();
  // A sharp step towards the left edge between these rows means ink beside the stem, where an h
  // has none. Steps of up to two columns are spared, so that a ragged edge does not refuse the
  // letter.
  for (i32 k = 1; k < left.segs(); ++k)
    if (left.turn[k] < -45 && left.dy[k] < -2 && left.angle[k] < -50 && left.x[k] > glyph.rows(38) &&
        left.x[k] < glyph.rows(90))
      return refuse();

  const POINT_CHAIN* side = &left;
  // The start and end of a run are indexes into the chain it was found on. If the fine outline has
  // no run of 40 percent of the height, the coarse one gets a try, and side has to change with it,
  // or the angle would be taken between the wrong points.
  RUN stem = chain_straight_run(left, ANY_ANGLE, 15, true);
  if (percent_of(stem.length, height) < 40) side = &coarse, stem = chain_straight_run(coarse, ANY_ANGLE, 15, true);
  if (percent_of(stem.length, height) < 40) return refuse();
  angle = chain_angle(*side, stem.start, stem.end);
  const i32 above = chain_mean_angle(right, shoulder.start, shoulder.fall);
  const i32 below = chain_mean_angle(right, shoulder.fall + 1, right.segs());
  if (angle - above > 30 || above > 30) return refuse();
  // Both sides are measured from their own edge, so parallel edges have opposite angles: a left
  // side at -12 and a right leg at 12 add up to 0. With -12 and -20 the sum is -32: the leg
  // spreads too far and the letter is refused.
  if (angle + below < -30 || (angle >= -4 && below > 9)) return refuse();
  return accept('h');
}

// The ends of the legs, or the closed foot of an italic.
struct FEET_OF_H {
  i32 from = 0, to = 0;  // points of the bottom that lie low
  i32 span = 0;          // columns
  bool has_gap = false;
};

VERDICT test_gap_of_h(const GLYPH_VIEWS& glyph, const SHOULDER& shoulder, i32 angle, const FEET_OF_H& feet, SWING gap) {
  const POINT_CHAIN &bottom = glyph.bottom().fit, &bays = glyph.bottom().notch, &right = glyph.right().fit;
  const i32 width = glyph.width(), height = glyph.height(), middle = (height + shoulder.row) / 2;
  const i32 column = (bays.x[gap.first] + bays.x[gap.second]) / 2;
  // The centre of the gap must lie between a quarter and two thirds of the width: for 30 columns,
  // from 7 to 20.
  if (3 * column > 2 * width || column < width / 4) return refuse();
  const i32 ground = std::min(bottom.y[gap.first], bottom.y[gap.second]) - 1;
  const POINT from = point_of(bottom, last_index_at_most(bottom.y, 0, gap.first, ground));
  const POINT to = point_of(bottom, first_index_at_most(bottom.y, gap.second, bottom.segs(), ground));
  // Left out for leaning letters. The left foot may reach into the gap further than it stands out
  // on the other side, but by no more than 17 percent of the width. In 40 columns a stem from 5 to
  // 9 gives end 10. If the foot starts at 4 and from.x is 19, that is 9 inside and 1 outside, and
  // the difference of 8 is 20 percent: refused.
  if (angle > -5) {
    const i32 stem = glyph.left()[middle];
    i32 end = stem;
    while (end < width && glyph.upright.has_ink(middle, end)) ++end;
    const MEASURE foot = from.x - end;
    const i32 serif = stem - bottom.x[feet.from];
    if (foot > 1 && foot > serif && percent_of(foot - serif, width) > 17) return refuse();
  }
  // With no inward turn from the shoulder down, the right side could be the bowl of a b, so only
  // then is the leg tested for curling in at the foot.
  if (chain_turns_nonneg(right, shoulder.fall, right.segs())) {
    const i32 outermost = range_argmin_last(right.y, shoulder.fall, right.segs());
    if (right.x[outermost] < glyph.rows(102) && chain_mean_angle(right, outermost, right.segs()) > 40) return refuse();
    const i32 leg_width = width - glyph.left()[middle] - glyph.right()[middle];
    const bool is_wide = to.x - from.x > 2 && to.x - from.x >= width / 4;
    if (!is_wide && feet.span < leg_width - 1 &&
        chain_mean_angle(right, chain_low_point(right), right.segs()) + angle > 5)
      return refuse();
  }
  return accept('h');
}

VERDICT test_closed_foot_of_h(const GLYPH_VIEWS& glyph, const SHOULDER& shoulder, const FEET_OF_H& feet) {
  const POINT_CHAIN& bottom = glyph.bottom().fit;
  const i32 width = glyph.width(), height = glyph.height(), middle = (height + shoulder.row) / 2;
  const i32 left = glyph.left()[middle], right = glyph.right()[middle];
  if (chain_mean_abs_angle(bottom) > 20 || chain_mean_angle(bottom) > 10) return refuse();
  if (feet.span <= glyph.rows(4) + width - left - right) return refuse();
  if (bottom.x[feet.to] < width - right - 1 || right == 0) return refuse();
  const i32 thin = glyph.upright.ink.sample[height - 1] < 2;
  const i32 cut_left = chain_diagonal_cross_start(bottom, 0, thin),
            cut_right = chain_diagonal_cross_end(bottom, 0, thin);
  return cut_right - cut_left > 256 && percent_of(cut_left, cut_right) < 60 ? refuse() : accept('h');
}

// --- d ---

struct BOWL {
  i32 top = 0;    // row
  i32 least = 0;  // how far the letter's left side stays from its edge above it
};

// The left side comes in above the bowl, and goes out again.
VERDICT d_left_test(const GLYPH_VIEWS& glyph, BOWL& bowl) {
  constexpr i32 STEEP = 50;
  const POINT_CHAIN& fit = glyph.left().fit;
  const i32 width = glyph.width(), height = glyph.height();
  const POINT last = point_of(fit, fit.segs() - 1);
  if (last.dx > glyph.columns(15) && last.turn < 0) return refuse();
  // The coarse outline is tried only if the fine one lacks the step in, the step out or a smooth
  // bowl after it. Once these are found, that chain decides: a limit missed further down refuses
  // at once.
  for (const POINT_CHAIN* chain : {&fit, &glyph.left().coarse}) {
    const POINT_CHAIN& c = *chain;
    const bool starts_inside = int_atan_deg(1, c.y[0]) > STEEP;
    i32 rise = -1;
    // If the side starts inside, rise stays -1, as though the step in lay before the first point.
    // rise + 1 is then point 0, and the search for the step out begins at 1. STEEP + 1 makes the
    // search, which includes its limit, ask for more than 50.
    if (!starts_inside) rise = first_index_at_least(c.angle, 0, c.segs() - 1, STEEP + 1);
    if (!starts_inside && rise < 0) continue;
    const i32 fall = first_index_at_most(c.angle, std::max(rise + 1, 1), c.segs() - 1, -STEEP - 1);
    if (fall < 0 || !chain_turns_nonneg(c, fall, c.segs())) continue;
    bowl.top = c.x[fall];
    if (point_of(c, fall + 1).turn > 84) return refuse();
    // The bowl may start between an eighth and three fifths of the height: at rows 5 to 24 of 40.
    if (5 * bowl.top > 3 * height || 8 * bowl.top < height) return refuse();
    if (7 * c.x[rise + 1] > height || rise + 1 == fall) return refuse();
    if (c.y[fall] < width / 2 || c.y[fall] == width) return refuse();
    if (glyph.row_runs(bowl.top, c.x[chain_low_point(c)]).share[3] > 33) return refuse();
    bowl.least = range_min(c.y, 0, fall);
    return bowl.least >= (width + 2) / 4 ? accept('d') : refuse();
  }
  return refuse();
}

VERDICT d_right_test(const GLYPH_VIEWS& glyph, i32& slant) {
  const POINT_CHAIN &right = glyph.right().fit, &coarse = glyph.right().coarse;
  const i32 width = glyph.width(), height = glyph.height(), stem = chain_longest_step(right);
  if (percent_of(right.dx[stem], height) < 27 || right.y[stem] > glyph.columns(42)) return refuse();
  // Seen from the right, a lean to the right gives a positive angle, so it serves as the slant
  // without the change of sign that h needs for its left side.
  slant = right.angle[stem];
  if (is_outside(slant, -13, 30) || chain_mean_angle_dev(right, slant) > 22) return refuse();
  const POINT end = point_of(right, stem + 1);
  if (end.x < glyph.rows(77) && percent_of(abs(range_min(right.y, stem, right.segs()) - end.y), width) > 26)
    return refuse();
  const i32 rough = chain_longest_step(coarse);
  if (rough > 1 && percent_of(coarse.x[rough - 1], height) > 10) return refuse();
  if (percent_of(deepest_of(glyph.right().notch), width) > 35) return refuse();
  const i32 bend = range_argmax(right.turn, 0, right.segs());
  if (right.turn[bend] > 120 && right.x[bend] < glyph.rows(90)) return refuse();
  if (bend > 2 && range_max(right.turn, 0, bend - 2) > 95) return refuse();
  for (i32 k = 0; k < right.segs(); ++k)
    if (right.turn[k] > 80 && right.dy[k] >= 2 && right.x[k] > glyph.rows(42) && right.x[k] < glyph.rows(86))
      return refuse();
  const bool is_outermost_low = right.x[chain_low_point(right)] >= height / 3;
  return is_outermost_low || percent_of(right.y[stem], width) < 21 ? accept('d') : refuse();
}

// The bowl's top is round up to the stem, which stands out of it.
VERDICT d_top_test(const GLYPH_VIEWS& glyph, const BOWL& bowl) {
  const POINT_CHAIN &top = glyph.top().fit, &dips = glyph.top().notch;
  const i32 width = glyph.width(), height = glyph.height();
  const i32 highest = chain_low_point(top);
  // highest is the point with the least y, as y counts down from the top. Before it, the last
  // point that is still as low as the bowl's top row ends the outline of the bowl; what follows
  // belongs to the stem.
  i32 end = last_index_at_least(top.y, 0, highest, bowl.top);
  if (end > 0 && percent_of(top.dx[end - 1], width - 1) < 15 && top.angle[end - 1] < 1) --end;
  if (!chain_turns_nonneg(top, 0, end)) return refuse();
  const POINT stem_end = point_of(top, chain_last_y_at_most(top, glyph.rows(38)));
  if (bowl.least < glyph.columns(51) && stem_end.x > height - bowl.top - 1) return refuse();
  if (percent_of(chain_area_all(dips), height * width) > 15) return refuse();
  const PEAKS found = chain_peaks(dips);
  if (found.count > 2 || (found.count == 2 && percent_of(dips.y[found[1]], height) > 7)) return refuse();
  if (found.count == 0) return accept('d');

  const i32 dip = found[0];
  // A dip that reaches below the middle of the letter is allowed only as a narrow slit near the
  // stem: it starts at 43 percent of the width or later and is at most 22 percent wide.
  if (top.y[dip] > height / 2) {
    const POINT from = point_of(dips, last_index_at_most(dips.y, 0, dip, 2));
    const POINT to = point_of(dips, first_index_at_most(dips.y, dip, dips.segs(), 2));
    if (percent_of(from.x, width - 1) < 43 || percent_of(to.x - from.x, width - 1) > 22) return refuse();
  }
  if (top.y[dip] < glyph.rows(90)) {
    const GLYPH_PLACE ground =
        bitmap_diagonal_probe(glyph.upright, {top.y[dip] - 1, top.x[dip]}, WAY_UP::down, WAY_SIDE::right);
    if (ground.row > height / 2 && glyph.upright.runs.share[3] > 10) return refuse();
  }
  return accept('d');
}

}  // namespace

VERDICT verify_h(const GLYPH_VIEWS& glyph) {
  const RUN_SHARES& rows = glyph.upright.runs;
  const POINT_CHAIN &right = glyph.right().fit, &top = glyph.top().fit, &dips = glyph.top().notch;
  const POINT_CHAIN &bottom = glyph.bottom().fit, &bays = glyph.bottom().notch;
  const i32 width = glyph.width(), height = glyph.height();
  if (is_outside(rows.share[1], 16, 64) || is_outside(rows.pos[1], 6, 44)) return refuse();
  if (is_outside(rows.share[2], 26, 89) || is_outside(rows.pos[2], 51, 81)) return refuse();
  if (rows.share[3] >= 40 || rows.share[4] >= 5 || percent_of(height, width) < 80) return refuse();
  SHOULDER shoulder;
  if (const VERDICT found = find_shoulder(glyph, shoulder); !found.answer) return found;
  const auto& [start, fall, row, depth] = shoulder;
  i32 angle = 0;
  if (const VERDICT stem = test_stem_of_h(glyph, shoulder, angle); !stem.answer) return stem;
  if (run_profile_of_area(glyph.across, 0, row, width - 1, height - 1).share[3] > 15) return refuse();

  // The left leg reaches the bottom.
  const auto is_thin = [&](i32 y) { return glyph.upright.ink.sample[y] < 2; };
  // Rows at the bottom with an ink count below 2 are taken as frayed ends. The leg may stop that
  // many rows plus two above the lowest one, so a single such row allows a distance of 3.
  i32 thin_rows = 0;
  while (thin_rows < height && is_thin(height - 1 - thin_rows)) ++thin_rows;
  const i32 leg = first_index_at_most(glyph.bottom().sample, 0, width - 1, thin_rows + 2);
  if (leg < 0 || leg > glyph.columns(26)) return refuse();
  const i32 highest = range_argmax(glyph.bottom().sample, leg, width - 1);
  if (height < width && 3 * highest < 2 * width &&
      run_profile_of_area(glyph.across, highest, row, width - 1, height - 1).share[3] > 10)
    return refuse();

  if (const PEAKS found = chain_peaks(dips); found.count) {
    const i32 dip = found.back();
    if (top.y[dip] == height) return refuse();
    if (dips.y[dip] > 1 && dips.x[dip] > glyph.columns(90) && top.y[dip] < glyph.rows(90)) return refuse();
  } else if (run_sequence_code(std::span(glyph.upright.runs.runs).first(height), glyph.rows(13)) == 01212) {
    return refuse();
  }
  const i32 head = chain_first_y_at_most(top, row / 3);
  if (head >= 0 && top.x[head] > glyph.columns(38) && chain_mean_angle(top, 0, head) > -30) return refuse();

  SHAPE_TEST_OUT shape{.slant = -angle};
  const i32 end = bitmap_edge_trace(glyph.upright, {row, width - depth}, WAY_UP::down).row;
  if (fall - start > 1) {
    bool is_bent = right.turn[fall] < -120;
    for (i32 k = fall - 1; k >= 1; --k) is_bent |= right.turn[k] < -50 && right.angle[k - 1] + angle > 30;
    if (is_bent && end <= row + 2) return refuse();
    if (is_bent) shape.style = SHAPE_TEST_OUT::ITALIC;
  }
  if (end > row + GLYPH_VIEWS::part_of(height - row, 77)) return refuse();
  const i32 foot = chain_last_y_at_most(bottom, 1);
  if (foot > 0 && bottom.dx[foot] > 2 && !is_outside(bottom.angle[foot], 31, 49)) {
    const RUN_SHARES columns = glyph.column_runs(bottom.x[foot], bottom.x[foot] + bottom.dx[foot]);
    if (columns.share[2] >= 31 && angle > -4) return refuse();
    shape.style = SHAPE_TEST_OUT::ITALIC;
  }

  FEET_OF_H feet;
  const i32 low = GLYPH_VIEWS::part_of(height - (height + row) / 2, 26);
  // A negative result, for no point found, becomes 0, so that the next line does not index before
  // the start of the chain.
  feet.from = std::max(chain_first_y_at_most(bottom, low), 0), feet.to = std::max(chain_last_y_at_most(bottom, low), 0);
  feet.span = bottom.x[feet.to] - bottom.x[feet.from] + 1;
  const auto gap = chain_find_zigzag(bays, 0, 40, 1, width);
  // has_gap takes in the test of the optional, so *gap is read below only when it holds a value.
  feet.has_gap = gap && std::max(bottom.y[gap->first], bottom.y[gap->second]) > GLYPH_VIEWS::part_of(height - row, 42);
  const VERDICT found =
      feet.has_gap ? test_gap_of_h(glyph, shoulder, angle, feet, *gap) : test_closed_foot_of_h(glyph, shoulder, feet);
  if (!found.answer) return found;

  const auto paper_beside_arch = [&](const EDGE_PROFILE& side) {
    for (const i32 bay : chain_peaks(side.notch))
      if (side.fit.x[bay] > row && side.notch.y[bay] > 2) return false;
    return depth_of(side, row) >= width / 4;
  };
  // The lean of an italic would shift the leg against the arch and change the paper beside it, so
  // past 5 degrees the right side is taken from a straightened letter.
  if (!paper_beside_arch(angle < -5 ? straightened(glyph, -angle).right() : glyph.right())) return refuse();

  // An italic found on the way, by a bent shoulder or a rising foot, goes before the measurements
  // below, which would otherwise replace it.
  if (shape.style) return accept('h', shape);
  if (!feet.has_gap) {
    shape.style = SHAPE_TEST_OUT::SERIF;
  } else if (rows.share[3] >= 16) {
    shape.style = SHAPE_TEST_OUT::ITALIC;
  } else {
    const i32 sharpest = range_argmin(right.turn, fall + 1, right.segs() - 1);
    const bool has_serif = point_of(right, sharpest).turn < -25 && point_of(right, sharpest).x > (row + height) / 2;
    const INK_BESIDE behind{.from = glyph.rows(96)};
    if (has_serif || ink_band_is_thin(glyph.upright.ink, glyph.rows(77), glyph.rows(96), behind, 2, width < 16))
      shape.style = SHAPE_TEST_OUT::SERIF;
    else if (glyph.stem_edge() > 90 || shape.slant >= 5)
      shape.style = SHAPE_TEST_OUT::SANS;
  }
  return accept('h', shape);
}

VERDICT verify_d(const GLYPH_VIEWS& glyph) {
  const RUN_SHARES &rows = glyph.upright.runs, &columns = glyph.across.runs;
  const POINT_CHAIN &bays = glyph.bottom().notch, &coarse = glyph.bottom().coarse;
  const i32 width = glyph.width(), height = glyph.height();
  if (is_outside(rows.share[1], 16, 71) || is_outside(rows.pos[1], 5, 47)) return refuse();
  if (is_outside(rows.share[2], 26, 89) || is_outside(rows.pos[2], 48, 80) || rows.share[4] >= 15) return refuse();
  if (columns.share[3] >= 45 || columns.share[4] >= 15) return refuse();
  // d_left_test fills this, and d_top_test and the cuts further down read it, so the left side has
  // to be tested first.
  BOWL bowl;
  i32 slant = 0;
  if (const VERDICT left = d_left_test(glyph, bowl); !left.answer) return left;
  if (const VERDICT right = d_right_test(glyph, slant); !right.answer) return right;

  const PEAKS found = chain_peaks(bays);
  if (bays.count == 2 || found.count > 1) return refuse();
  if (found.count == 1) {
    const i32 depth = percent_of(bays.y[found[0]], height);
    if (depth > 25 || (depth > 10 && percent_of(bays.x[found[0]], width) < 34)) return refuse();
  }
  // From the lowest point on, an inward corner left of 80 percent of the width is looked for. If
  // the outline then stays more than 14 percent of the height above the ground, nothing comes down
  // on the right, where a d has its stem.
  const i32 lowest = range_argmin_last(coarse.y, 0, coarse.segs());
  const i32 corner = range_argmin(coarse.turn, lowest, coarse.segs() - 1);
  const POINT at = point_of(coarse, corner);
  if (at.turn < -25 && percent_of(at.x, width - 1) < 80 && at.angle < 20 &&
      percent_of(range_min(coarse.y, corner, coarse.segs()), height) > 14)
    return refuse();
  if (const VERDICT top = d_top_test(glyph, bowl); !top.answer) return top;

  const RUN_SHARES lower = run_profile_of_area(glyph.across, 0, bowl.top, width - 1, height - 1);
  if (lower.share[2] < 9 || lower.share[3] > 13 || (lower.share[3] >= 8 && lower.pos[3] < 38)) return refuse();
  // The cut halfway between the top of the bowl and the foot keeps bays low on the right side out
  // of the count. The right side of the copy has to be profiled before its notch is read.
  GLYPH_PROFILES upper = glyph_copy_rect(glyph.across, 0, 0, width - 1, (bowl.top + height) / 2);
  edge_profile_right(upper);
  const POINT_CHAIN& below = upper.right.notch;
  if (const PEAKS gaps = chain_peaks(below); gaps.count == 2) {
    const FEET feet = chain_peak_feet(below, gaps[1]);
    // A second bay as deep as the whole width means rows without ink, and these may take up at
    // most 19 percent as measured against the width. Any other second bay must be parted from the
    // first by a steep bump, with a mean of 60 degrees or more.
    if (below.y[gaps[1]] == upper.width ? percent_of(below.x[feet.right] - below.x[feet.left], width - 1) > 19
                                        : chain_mean_abs_angle(below, gaps[0], gaps[1]) < 60)
      return refuse();
  }

  SHAPE_TEST_OUT shape{.slant = slant};
  const i32 neck = bowl.top - GLYPH_VIEWS::part_of(bowl.top, 77);
  if (ink_band_is_thin(glyph.upright.ink, neck, bowl.top, {.to = neck}, 1, width < 16))
    shape.style = SHAPE_TEST_OUT::SERIF;
  else if (glyph.stem_edge() >= 91 || slant >= 5)
    shape.style = SHAPE_TEST_OUT::SANS;
  return accept('d', shape);
}

}  // namespace zenk
