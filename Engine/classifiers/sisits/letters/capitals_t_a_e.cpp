// The rules of T, A and E.
#include "Engine/classifiers/sisits/letters/letter_verifiers.h"

namespace zenk {
namespace {

// --- T ---

// One edge of the stem of a T, below its bar.
struct STEM_EDGE {
  // Indices into the `fit` chain of the side: the steep segment under the bar begins at `from`,
  // and the stem is followed to `to`.
  i32 from = 0, to = 0;       // points
  // Both are in pixels, `depth` from the side of the glyph and `row` from its top.
  i32 depth = 0, row = 0;     // where it leaves the bar
  i32 foot = 0, deepest = 0;  // how far the foot reaches out, in percent; and how far the edge comes in
};

// Serves both sides, as depths are measured from the side given. The fields are filled step by
// step, so `edge` is complete only when the answer is not a refusal.
VERDICT find_stem_edge(const GLYPH_VIEWS& glyph, const POINT_CHAIN& side, STEM_EDGE& edge) {
  const i32 width = glyph.width(), height = glyph.height();
  // In a narrow glyph the underside of the bar spans few columns and its slope comes out flatter,
  // so less steepness is asked for: 30 up to a width of 11, 60 from 18 on.
  const i32 steep = width <= 11 ? 30 : width <= 14 ? 40 : width <= 17 ? 50 : 60;
  edge.from = first_index_at_least(side.angle, 0, side.segs() - 1, steep);
  if (edge.from < 0) return refuse();
  // The steep segment ends one point after it starts, and there the edge has arrived at the stem.
  edge.depth = side.y[edge.from + 1], edge.row = side.x[edge.from + 1];
  if (is_outside(percent_of(edge.depth, width), 24, 65) || percent_of(edge.row, height) > 50) return refuse();
  // If the chain has no point from `rows(83)` on but its last, there is nothing below to measure.
  // The index steps back and `foot` stays 0.
  edge.to = chain_first_x_at_least(side, glyph.rows(83));
  if (edge.to == side.segs())
    --edge.to;
  else
    edge.foot = percent_of(side.y[edge.to] - range_min(side.y, edge.to, side.segs()), width - 1);
  edge.deepest = range_max(side.y, edge.from, edge.to);
  return accept('T');
}

// The longest edge of the left side tells how the letter leans.
struct LEAN_OF_T {
  // `steepness` belongs to the longest segment of the stem. `angle` may be replaced by that of a
  // longer segment above it, so the two can differ.
  i32 angle = 0, steepness = 0;
  i32 share = 0;  // of the height, percent
};

VERDICT test_left_of_t(const GLYPH_VIEWS& glyph, const STEM_EDGE& edge, LEAN_OF_T& lean) {
  const POINT_CHAIN& left = glyph.left().fit;
  // The search starts at the corner, so that the end of the bar does not count as part of the
  // stem.
  const i32 longest = range_argmax(left.dx, edge.from, left.segs() - 1);
  lean.angle = left.angle[longest], lean.steepness = std::abs(lean.angle);
  lean.share = percent_of(left.dx[longest], glyph.height());
  if (is_outside(lean.angle, -25, 10)) return refuse();
  // The range is empty when the corner is the first segment, and the index is then negative. The
  // angle is replaced after the range test above, so the limits hold for the stem's own angle.
  const i32 before = range_argmax(left.dx, 0, edge.from - 1);
  if (before >= 0 && left.dx[before] > left.dx[longest]) lean.angle = left.angle[before];
  // A stem whose longest segment covers less than 60 percent of the height is made of pieces, and
  // each piece down to `rows(83)` must then keep to the direction.
  if (lean.share < 60)
    for (i32 k = edge.from + 1; k <= chain_last_x_at_most(left, glyph.rows(83)); ++k)
      if (left.angle[k] < -35 || (left.angle[k] >= 21 && left.dy[k] > 2)) return refuse();
  return accept('T');
}

// The bar from above and the foot from below.
VERDICT test_ends_of_t(const GLYPH_VIEWS& glyph, i32 steepness) {
  const RUN_SHARES& rows = glyph.upright.runs;
  const POINT_CHAIN &hull = glyph.top().hull, &dips = glyph.top().notch, &bottom = glyph.bottom().fit;
  const i32 width = glyph.width(), height = glyph.height();
  // An inner hull point in the left half that turns back means a top that is not a flat bar.
  if (hull.count > 2 && hull.x[1] < width / 2 && hull.turn[1] < -10) return refuse();
  // The outer ends of the bar are left out, since rounded or slanted ends would spoil the test for
  // flatness.
  const i32 from = chain_last_x_at_most(hull, (width + 2) / 4), to = chain_first_x_at_least(hull, glyph.columns(96));
  if (percent_of(range_max(hull.y, from, to), height) > 10) return refuse();
  const i32 dip = chain_peak_point(dips);
  if (dips.y[dip] > 0 && percent_of(glyph.top().fit.y[dip], height) > 10) return refuse();
  const MEASURE bar = point_of(hull, to).x - point_of(hull, from).x;
  // The foot reaches from the first to the last point at most two rows above the bottom, which
  // forgives a slightly uneven base.
  const i32 foot_from = point_of(bottom, chain_first_y_at_most(bottom, 2)).x;
  const i32 foot_to = point_of(bottom, chain_last_y_at_most(bottom, 2)).x, foot = foot_to - foot_from;
  // The middle of the foot may lie a little right of the centre: for a width of 32 the limit is
  // 18.
  if ((foot_from + foot_to) / 2 > (73 * width + 64) / 128) return refuse();
  // Three strokes in a row near the top are the two serifs with the stem between them. They prove
  // the bar, and the comparison of bar and foot below is then waived.
  const bool has_serifs = rows.share[3] && rows.pos[3] < 40;  // that hang from the bar
  const MEASURE apart = percent_of(abs(bar - foot), width);
  if (!has_serifs && (percent_of(foot, width - 1) >= 76 || apart < 10)) return refuse();
  // A leaning stem without serifs could belong to other letters, so the bar must outdo the foot
  // clearly. A bar of 19 and a foot of 5 in a width of 20 are 70 apart and pass.
  return steepness >= 5 && !has_serifs && apart < 50 ? refuse() : accept('T');
}

// --- A ---

struct LEGS {
  i32 left = 0, right = 0;  // angles
};

VERDICT test_legs_of_a(const GLYPH_VIEWS& glyph, LEGS& legs) {
  const POINT_CHAIN &left = glyph.left().coarse, &right = glyph.right().coarse, &fit = glyph.left().fit;
  const i32 height = glyph.height();
  const RUN on_left = chain_straight_run(left, ANY_ANGLE, 15, true),
            on_right = chain_straight_run(right, ANY_ANGLE, 15, true);
  // The angles are handed out before the tests, since those tests and the bend measured at the end
  // refer to them.
  legs = {chain_angle(left, on_left.start, on_left.end), chain_angle(right, on_right.start, on_right.end)};
  if (percent_of(on_left.length, height) < 35 || is_outside(legs.left, -47, 0)) return refuse();
  // A left side that bends one way throughout and strays far from its longest segment is an arc,
  // not a leg.
  if (chain_turns_nonneg_all(fit) && chain_mean_angle_dev(fit, fit.angle[chain_longest_step(fit)]) > 20)
    return refuse();
  if (percent_of(on_right.length, height) < 35 || is_outside(legs.right, -45, 15)) return refuse();
  // The two legs must spread together. Angles of -25 and -20 add up to -45 and pass, while 0 and
  // -10 give -10 and fail. One leg may be upright if the other makes up for it.
  if (legs.right + legs.left > -15 || legs.left - legs.right > 20) return refuse();
  const auto paper = [&](i32 row) { return depth_of(glyph.right(), row) + depth_of(glyph.left(), row); };
  // The paper beside the legs must shrink from the upper row to the lower one. The first test
  // keeps the lower row inside the glyph.
  if (glyph.rows(96) == height || paper(glyph.rows(32)) - paper(glyph.rows(96)) < GLYPH_VIEWS::part_of(height / 2, 26))
    return refuse();
  const i32 bent_left = chain_mean_angle_dev(left, legs.left), bent_right = chain_mean_angle_dev(right, legs.right);
  return bent_right - bent_left > 12 || bent_left > 30 || bent_right > 21 ? refuse() : accept('A');
}

// --- E ---

struct GAP_OF_E {
  i32 upper = 0, lower = 0;  // points where the arms above and below it begin
};

// The gaps between the arms: two, or one when the middle arm does not reach as far. `lowest`: the point below the last.
VERDICT find_gaps_of_e(const GLYPH_VIEWS& glyph, i32 slant, i32& lowest) {
  const POINT_CHAIN &right = glyph.right().fit, &bays = glyph.right().notch;
  const i32 width = glyph.width(), height = glyph.height(), steep = width < 15 ? 40 : 60;
  const auto first = chain_find_zigzag(right, 0, steep, 2, 95 * height / 100);
  if (!first) return refuse();
  GAP_OF_E gap{first->first, first->second};
  // A tall gap lets the slant be checked: its inner edge must run roughly along the stem. The
  // caller passes the left angle with its sign turned, because the right side counts slopes the
  // other way. A left angle of -12 allows means from -13 to 27.
  if (gap.upper < gap.lower && right.x[gap.lower] - right.x[gap.upper] > glyph.rows(26)) {
    const i32 mean = chain_mean_angle(right, gap.upper, gap.lower);
    if (mean > 27 || std::abs(slant - mean) > 25) return refuse();
  }
  // The ink above the first gap and that below the last one should be about equally high. In a
  // height of 40, a gap from row 8 to row 30 leaves 8 and 10, a difference of 5 percent.
  const auto is_even = [&](i32 above, i32 below) { return percent_of(std::abs(height - below - above), height) <= 15; };
  const i32 above = right.x[gap.upper], below = right.x[gap.lower];
  const auto second = chain_find_zigzag(right, gap.lower + 1, steep, 2, 60 * height / 100);
  if (second) {
    // With two gaps the balance is taken over both, from the top of the first to the bottom of the
    // second.
    lowest = second->second;
    return is_even(above, right.x[lowest]) ? accept('E') : refuse();
  }
  const i32 narrow = width < 12;
  if (!is_even(above, below)) {
    // A lone gap that is out of balance may have stopped at the middle arm. It is first stretched
    // downwards past one more steep edge; the test against `segs() - 2` keeps the moved index
    // valid.
    if (above < height / 2 && gap.lower < right.segs() - 2 && right.angle[gap.lower + 2] < (narrow ? -50 : -60)) {
      gap.lower += 2;
    } else {
      // Failing that, it is stretched upwards by three points, which `gap.upper < 4` keeps within
      // the chain.
      if (below <= height / 2 || gap.upper < 4 || right.angle[gap.upper - 3] <= (narrow ? 47 : 52)) return refuse();
      gap.upper -= 3;
    }
    // Whichever end was moved, the balance has to hold now; there is no second attempt.
    if (!is_even(right.x[gap.upper], right.x[gap.lower])) return refuse();
  }
  lowest = gap.lower;
  // Neighbouring points leave no room between them for a middle arm in the outline, so the bitmap
  // is asked instead. The edge must climb at least 3 rows from the gap without running too far
  // right.
  if (gap.lower - gap.upper <= 1) {
    if (percent_of(deepest_of(bays), width) > 60) return refuse();
    const GLYPH_PLACE from{right.x[gap.upper], width - right.y[gap.upper] + 1};
    const GLYPH_PLACE end = bitmap_edge_trace(glyph.upright, from, WAY_UP::up);
    if (from.row - end.row < 3 || end.column > glyph.columns(115)) return refuse();
  }
  return accept('E');
}

}  // namespace

VERDICT verify_cap_t(const GLYPH_VIEWS& glyph) {
  const POINT_CHAIN &right = glyph.right().fit, &left = glyph.left().fit;
  const i32 width = glyph.width(), height = glyph.height();
  // Percentages further on are taken of `width - 1`, so very narrow glyphs have to go first.
  if (width < 3) return refuse();
  const RUN_SHARES lower = glyph.row_runs(height / 2, height - 1);
  if (lower.share[2] > 30 || lower.share[3]) return refuse();
  STEM_EDGE on_right, on_left;
  if (const VERDICT edge = find_stem_edge(glyph, right, on_right); !edge.answer) return edge;
  // The corner is where the steep segment meets the stem. If it is soft and followed by a short
  // piece, that piece is still part of the rounding and the loop skips it.
  const i32 corner = on_right.from + 1;
  const bool is_soft = right.turn[corner] > -70 && right.dx[corner] < glyph.rows(19);
  for (i32 k = (is_soft ? corner : on_right.from) + 1; k < on_right.to; ++k)
    if ((right.angle[k] >= 36 || right.angle[k] <= -21) && std::abs(right.dy[k]) > 2) return refuse();
  if (on_right.foot > 37) return refuse();
  if (const VERDICT edge = find_stem_edge(glyph, left, on_left); !edge.answer) return edge;
  // Feet may be fairly long if they match. Beyond 25 percent on the left, the two may differ by 16
  // at most: 30 against 20 passes, 30 against 10 does not.
  if (on_left.foot > 36 || (on_left.foot > 25 && std::abs(on_right.foot - on_left.foot) > 16)) return refuse();
  if (percent_of(height, width) >= 201 && percent_of(on_left.row, height) > 30) return refuse();

  LEAN_OF_T lean;
  if (const VERDICT side = test_left_of_t(glyph, on_left, lean); !side.answer) return side;
  const bool is_upright = lean.steepness < 5;
  if (std::abs(on_left.depth - on_right.depth) > glyph.columns(is_upright ? 19 : 22)) return refuse();
  if (std::abs(on_right.row - on_left.row) > glyph.rows(13)) return refuse();
  // In a leaning T without rows of three strokes, the trace up from the left corner has to move
  // left under the bar. If it climbs two rows or more without doing so, there is no arm on that
  // side.
  if (!is_upright && !glyph.upright.runs.share[3]) {
    const GLYPH_PLACE end = bitmap_edge_trace(glyph.upright, {on_left.row, on_left.depth - 1}, WAY_UP::up);
    if (on_left.row - end.row >= 2 && end.column >= on_left.depth - 1) return refuse();
  }
  if (const VERDICT ends = test_ends_of_t(glyph, lean.steepness); !ends.answer) return ends;
  // In an upright T both sides can be compared directly, as no lean shifts one against the other.
  if (is_upright) {
    if (deepest_of(glyph.left().notch) > glyph.columns(19) && deepest_of(glyph.right().notch) < 2) return refuse();
    if (percent_of(std::abs(on_left.deepest - on_right.deepest), width) > 15) return refuse();
  }
  // A stem that leans to the right has a negative angle on its left side, so the sign is turned
  // for the result.
  SHAPE_TEST_OUT shape{.slant = -lean.angle};
  if (ink_band_is_thin(glyph.upright.ink, height / 2, glyph.rows(96), {.from = glyph.rows(96)}, 1, width < 16))
    shape.style = SHAPE_TEST_OUT::SERIF;
  return accept('T', shape);
}

VERDICT verify_cap_a(const GLYPH_VIEWS& glyph) {
  constexpr i32 A_WITH_RING = 0xAD, SMALL = 16;
  const POINT_CHAIN &left = glyph.left().fit, &right = glyph.right().fit, &gaps = glyph.bottom().notch;
  const POINT_CHAIN& bottom = glyph.bottom().fit;
  const RUN_SHARES& columns = glyph.across.runs;
  const i32 width = glyph.width(), height = glyph.height(), area = width * height;
  // A long, steep jump outwards in the middle of the right side belongs to an arm or a bowl, which
  // a leg does not have.
  for (i32 k = 0; k < right.segs(); ++k)
    if (right.angle[k] < -65 && right.x[k] > glyph.rows(26) && right.x[k] < glyph.rows(77) &&
        std::abs(right.dy[k]) > width / 4)
      return refuse();
  // The left side must come furthest out in the lower part, as the leg runs outwards on its way
  // down.
  if (percent_of(left.x[chain_low_point(left)], height) < 45) return refuse();
  LEGS legs;
  if (const VERDICT found = test_legs_of_a(glyph, legs); !found.answer) return found;
  if (percent_of(chain_area_all(glyph.top().notch), area) > 1) return refuse();
  if (percent_of(chain_area_all(glyph.right().notch), area) > 5) return refuse();
  if (percent_of(chain_area_all(glyph.left().notch), area) > 15) return refuse();
  // Small glyphs get their profile counted afresh; the stored one serves from a height of `SMALL`
  // on.
  const RUN_PROFILE rows = height < SMALL ? run_profile_of_glyph(glyph.upright) : glyph.upright.runs;
  if (rows.share[2] < 11 || rows.pos[2] < 46 || rows.share[3] >= 5 || rows.share[4] >= 5) return refuse();
  if (columns.share[1] < 26 || is_outside(columns.pos[1], 31, 69)) return refuse();

  // A ring that has grown onto the top.
  const auto begin = rows.runs.begin(), end = begin + height;
  // The first run of rows with two strokes is a ring if it starts near the top and is short. In a
  // height of 40, rows 3 to 7 start at 7 percent and cover 12, so `top` becomes 8. The hole of the
  // letter itself starts lower or lasts longer.
  const auto ring = std::find(begin, end, 2);
  const auto below_ring = std::find_if(ring, end, [](i32 strokes) { return strokes != 2; });
  const bool has_ring = percent_of(static_cast<i32>(ring - begin), height) < 16 &&
                        percent_of(static_cast<i32>(below_ring - ring), height) < 14;
  const i32 top = has_ring ? static_cast<i32>(below_ring - begin) : 0;

  if (chain_mean_abs_angle(glyph.bottom().hull) > 20) return refuse();
  const PEAKS found = chain_peaks(gaps);
  if (found.count != 1) return refuse();
  const i32 gap = found[0], depth = gaps.y[gap];
  // The height of the ring is left out, so that the gap between the legs is judged against the
  // letter alone.
  if (percent_of(depth, height - top) < 13 || depth < bottom.y[gap] - 2) return refuse();
  const i32 from = last_index_at_most(gaps.y, 0, gap, 2);
  // If the gap has a flat top, the next point is equally deep and the search starts from there.
  // Both ends are taken where the gap is at most 2 deep, and their middle must lie near the
  // centre.
  const i32 to = first_index_at_most(gaps.y, point_of(gaps, gap + 1).y == depth ? gap + 1 : gap, gaps.segs(), 2);
  const MEASURE middle = (point_of(gaps, from).x + point_of(gaps, to).x) / 2;
  if (is_outside(middle, glyph.columns(45), glyph.columns(77))) return refuse();
  const i32 row = height - bottom.y[gap];
  // `row` is the top of the gap between the legs, so these rows hold the hole and the crossbar.
  // The maximum keeps the length from going negative when the gap reaches the top.
  const RUN_SHARES above = run_class_stats(std::span(rows.runs).first(static_cast<std::size_t>(std::max(row - 1, 0))));
  // A low gap below a hole that fills nearly all of the rest speaks against a crossbar. For a
  // height of 40 the limit is 8.
  if (depth <= (26 * height + 38) / 128 && above.share[2] > 70) return refuse();
  const MEASURE inner = depth_of(glyph.left(), row), outer = width - depth_of(glyph.right(), row) - 1;
  // Between the legs some columns must cross both the top and the crossbar. A glyph whose sides
  // are both plain straight lines is spared this test.
  if (run_profile_of_area(glyph.across, inner, top, outer, row).share[2] < 10 &&
      (glyph.left().coarse.count > 2 || glyph.right().coarse.count > 2))
    return refuse();
  SHAPE_TEST_OUT shape;
  if (row + 2 < height && ink_band_is_thin(glyph.upright.ink, row + 1, row + 2, {.from = row + 2}, 2, width < 16))
    shape.style = SHAPE_TEST_OUT::SERIF;
  return accept(has_ring ? A_WITH_RING : 'A', shape);
}

VERDICT verify_cap_e(const GLYPH_VIEWS& glyph) {
  const RUN_SHARES& columns = glyph.across.runs;
  const POINT_CHAIN &left = glyph.left().fit, &ink = glyph.row_ink(), &column_ink = glyph.column_ink();
  const POINT_CHAIN &gaps = glyph.bottom().notch, &bottom = glyph.bottom().fit;
  const i32 width = glyph.width(), height = glyph.height(), quarter = height / 4;
  const i32 tallness = percent_of(height, width);
  if (tallness < 78 || columns.share[3] < 20 || columns.share[4] > 5) return refuse();
  // The fullest column in the left half stands for the stem. A slanted stem spreads over several
  // columns and stays below 80, so its straight left edge has to prove it instead.
  const i32 stem = percent_of(range_max(column_ink.y, 0, chain_last_x_at_most(column_ink, width / 2)), height);
  const RUN straight = chain_straight_run(left, ANY_ANGLE, 15, true);
  const i32 length = percent_of(straight.length, height), angle = chain_angle(left, straight.start, straight.end);
  if (stem < 80 && (length < 45 || is_outside(angle, -25, -5))) return refuse();
  const bool is_slanted = stem < 80 || (length >= 61 && angle <= -5);
  const i32 from = chain_first_x_at_least(left, quarter), to = chain_last_x_at_most(left, height - quarter);
  if (range_max(left.angle, from, to) > 20) return refuse();
  // An upright E must come to within two columns of its left side near the very top; a later start
  // means a rounded corner. A negative index, with no such row, passes.
  if (const i32 near = first_index_at_most(glyph.left().sample, 0, height / 2, 2);
      !is_slanted && near > 0 && percent_of(near, height) > 9)
    return refuse();
  if (percent_of(deepest_of(glyph.left().notch), width) > 25) return refuse();
  if (percent_of(chain_area_all(glyph.right().notch), height * width) < 3) return refuse();

  // How far the arms reach, in percent.
  const auto level = [&](const EDGE_PROFILE& end) {
    return percent_of(chain_straight_run(end.hull, 0, 20, true).length, width);
  };
  i32 upper = percent_of(range_max(ink.y, 0, chain_last_x_at_most(ink, quarter)), width);
  if (!is_slanted && upper < 65) return refuse();
  // The fullest row is trusted from 70 percent on, except in very tall glyphs, where the hull
  // decides.
  if (upper < 70 || tallness >= 241) upper = level(glyph.top());
  if (upper < 55) return refuse();
  if (percent_of(deepest_of(glyph.top().notch), height) > 20 || chain_mean_abs_angle(glyph.top().fit) > 33)
    return refuse();
  const i32 gap = chain_peak_point(gaps);
  if (percent_of(gaps.y[gap], height) > 26) return refuse();
  if (gap && gaps.y[gap] >= 2 && percent_of(bottom.y[gap], height) < 60) return refuse();
  i32 lower = percent_of(range_max(ink.y, chain_first_x_at_least(ink, height - quarter), ink.segs()), width);
  if (!is_slanted && lower < 65) return refuse();
  if (lower < 70) lower = level(glyph.bottom());
  // The upper arm may outreach the lower one by 25 at most, since a much shorter lower arm looks
  // more like an F. A longer lower arm has no such limit.
  if (lower < 55 || upper - lower > 25) return refuse();
  const i32 middle =
      range_argmax(ink.y, chain_first_x_at_least(ink, quarter), chain_last_x_at_most(ink, height - quarter));
  // The index is negative if no row lies in the middle part. A middle arm of 91 percent or more is
  // believed only if both outer arms reach 85.
  if (middle < 0 || (percent_of(ink.y[middle], width) >= 91 && (upper < 85 || lower < 85))) return refuse();

  i32 lowest = 0;
  if (const VERDICT found = find_gaps_of_e(glyph, -angle, lowest); !found.answer) return found;
  // Below the last gap there should be just the lower arm. Many columns with two strokes there
  // mean another opening.
  if (run_profile_of_area(glyph.across, 0, glyph.right().fit.x[lowest], width - 1, height - 1).share[2] > 30)
    return refuse();
  SHAPE_TEST_OUT shape{.slant = -angle};
  // Rows with two strokes come from serifs that hang from or stand on the arms. Without them a
  // nearly straight stem edge means sans, and otherwise the style stays unset.
  if (glyph.upright.runs.share[2] >= 5)
    shape.style = SHAPE_TEST_OUT::SERIF;
  else if (glyph.stem_edge() > 90)
    shape.style = SHAPE_TEST_OUT::SANS;
  return accept('E', shape);
}

}  // namespace zenk
