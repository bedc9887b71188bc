// The rules of æ œ Æ and Œ.
#include "Engine/classifiers/sisits/signs/sides.h"
#include "Engine/classifiers/sisits/signs/sign_verifiers.h"

namespace zenk {
namespace {

// --- æ œ: the opening of the e, on the right ---

struct MOUTH {
  // The same index serves the right side's fit and its notch chain, point for point, so a caller
  // can read the row from one and the depth from the other.
  i32 at = 0, depth = 0;  // point
  FEET feet;
};
struct MOUTH_LIMITS {
  // Both ends are still allowed. Depths are percent of the letter's width, rows percent of its
  // height.
  i32 least_depth = 0, most_depth = 0, least_row = 0, most_row = 0;  // percent
};

// Finds the mouth of the e as the only bay on the right side. Nothing comes back when there is no
// bay or a second one, or when the bay's place, its proportions or the edge around it do not fit.
// verify_code_8d asks with wider depth limits than right_notch_row does for œ.
std::optional<MOUTH> right_notch_single(const GLYPH_VIEWS& glyph, const MOUTH_LIMITS& limits) {
  const POINT_CHAIN &right = glyph.right().fit, &bays = glyph.right().notch;
  const i32 width = glyph.width(), height = glyph.height();
  const PEAKS found = chain_peaks(bays);
  if (found.count != 1) return {};
  const MOUTH mouth{found[0], bays.y[found[0]], chain_peak_feet(bays, found[0])};
  if (is_outside(percent_of(mouth.depth, width), limits.least_depth, limits.most_depth) ||
      is_outside(percent_of(right.x[mouth.at], height), limits.least_row, limits.most_row))
    return {};
  const auto [from, to] = mouth.feet;
  // The mouth may be at most one and a half times as wide as it is deep: with a depth of 8, feet
  // 12 rows apart pass (24 > 24 fails) and 13 are refused.
  if (2 * std::abs(right.x[from] - right.x[to]) > 3 * mouth.depth) return {};
  // Above and below the mouth the edge must not turn inwards, so the bay is the only dent.
  if (!chain_turns_nonneg(right, 0, from) || !chain_turns_nonneg(right, to, right.segs())) return {};
  // When the mouth begins at the first point there is no edge above it to measure. bent then takes
  // the value of place, which skips the lower limit of 7 below and caps the place at 65 instead of
  // 67.
  const i32 place = percent_of(right.x[from], height), bent = from ? chain_mean_abs_angle(right, 0, from) : place;
  if (is_outside(place, 13, 67) || (from && bent < 7) || bent > 65) return {};
  // Measured from the upper foot on, so the mouth itself counts along with the edge below it. The
  // test applies only when there is a piece behind the lower foot.
  if (right.x[to] < glyph.rows(102) && to < right.segs() && chain_mean_abs_angle(right, from, right.segs()) > 75)
    return {};
  return mouth;
}

// The row of an opening that is as wide inside as at its mouth; 0: there is none.
i32 right_notch_row(const GLYPH_VIEWS& glyph) {
  // The limits keep a found row at 30 percent of the height or more, so a returned 0 cannot be
  // mistaken for a real row.
  const auto mouth = right_notch_single(glyph, {25, 50, 30, 75});
  if (!mouth) return 0;
  const POINT_CHAIN &right = glyph.right().fit, &bays = glyph.right().notch;
  // Half the depth is rounded up: a mouth 7 deep is measured at depth 4. From the deepest point
  // the search goes out both ways to the nearest points that are no deeper than that; where there
  // is none, the end of the chain stands in.
  const i32 half = (mouth->depth + 1) / 2, to = first_index_at_most(bays.y, mouth->at + 1, bays.segs(), half);
  const i32 from = std::max(last_index_at_most(bays.y, 0, mouth->at - 1, half), 0);
  const i32 inside = std::abs(right.x[to < 0 ? right.segs() : to] - right.x[from]);
  // The opening at half depth must span at least a quarter of the rows between the feet. With feet
  // 12 rows apart, 3 rows inside pass and 2 give 0, as for a wedge that closes too early.
  return 4 * inside < std::abs(right.x[mouth->feet.right] - right.x[mouth->feet.left]) ? 0 : right.x[mouth->at];
}

// --- Æ Œ: the arms of the E, on the right ---

struct BULGE_LIMITS {
  i32 first_angle = 0;   // of the fall behind the upper arm
  i32 most_depth = 100;  // behind it, percent
};

// Between two arms that reach equally far from the ends, the side stays back.
bool right_bulge_ok(const GLYPH_VIEWS& glyph, const BULGE_LIMITS& limits) {
  const POINT_CHAIN& right = glyph.right().fit;
  // A narrow letter has few columns for its arms, so a lower angle already counts as steep.
  const i32 width = glyph.width(), height = glyph.height(), steep = width < 15 ? 40 : 60;
  // Followed down the side, upper is the piece where the edge falls back behind the upper arm and
  // rise the first one where it comes out again. The fall must begin in the top 40 percent of the
  // height and near the right edge.
  const i32 upper = first_index_at_least(right.angle, 0, right.segs(), limits.first_angle);
  if (upper < 0 || percent_of(right.x[upper], height) > 40 || percent_of(right.y[upper], width) > 36) return false;
  const i32 rise = first_index_at_most(right.angle, upper, right.segs(), -steep);
  if (rise < 0 || percent_of(right.y[upper + 1], width) > limits.most_depth) return false;
  // When the fall and the rise follow each other directly, there is no edge between them to limit.
  if (rise > upper + 1 && right.x[rise] - right.x[upper + 1] > height / 2) return false;
  // A second steep rise further down is the lower arm; the first one then belongs to the middle
  // arm.
  const i32 lower = last_index_at_most(right.angle, rise, right.segs(), -steep);
  i32 from = upper + 1, to = rise;
  if (lower != rise) {  // a middle arm
    // With a middle arm the span measured below runs from its rise to the end of the last steep
    // fall behind it, or to the lower arm when no fall is steep enough. Without one, the test of
    // half the height above has already kept the span within 53 percent.
    const i32 fall = last_index_at_least(right.angle, rise, lower, steep);
    from = rise, to = fall < 0 ? lower : fall + 1;
  }
  if (percent_of(right.x[to] - right.x[from], height) > 53) return false;
  // Compares the rows from the top to the end of the upper arm with those from the lower arm to
  // the bottom. At height 40, with the arms bounded by rows 9 and 33, the difference is |40 - 33 -
  // 9| = 2 rows, or 5 percent, and passes.
  return percent_of(std::abs(height - right.x[lower] - right.x[upper + 1]), height) < 17;
}

// The gap between the slanted leg of Æ and its stem.
VERDICT code_8e_bottom_ok(const GLYPH_VIEWS& glyph) {
  const POINT_CHAIN &bottom = glyph.bottom().fit, &gaps = glyph.bottom().notch;
  const i32 width = glyph.width(), height = glyph.height();
  const PEAKS found = chain_peaks(gaps);
  if (is_outside(found.count, 1, 2)) return refuse();
  const i32 gap = found[0], depth = gaps.y[gap];
  // The least depth grows with the height: at 40 rows it is (680 + 47) / 128 = 5. The notch must
  // also be nearly as deep as the side itself, within 2 pixels, which means that the feet on both
  // sides of it stand near the baseline.
  if (depth < 3 || depth < (17 * height + 47) / 128 || percent_of(depth, height) > 60 || depth < bottom.y[gap] - 2)
    return refuse();
  const i32 from = last_index_at_most(gaps.y, 0, gap, 2), to = first_index_at_most(gaps.y, gap, gaps.segs(), 2);
  if (from < 0 || to < 0 || is_outside(percent_of((gaps.x[from] + gaps.x[to]) / 2, width), 20, 44)) return refuse();
  // The foot of the E ends where the side last turns steeply away from the baseline, or at the end
  // of the chain.
  i32 end = last_index_at_least(bottom.angle, gap, bottom.segs(), 75);
  if (end < 0) end = bottom.segs();
  if (found.count == 2) {
    // A second notch is allowed only high up, where the upper arm reaches out beyond the foot.
    // There the side is at least 75 percent of the height away from the baseline and clearly
    // deeper than the notch. The foot then ends before it.
    const i32 second = found[1];
    if (gaps.y[second] >= bottom.y[second] - 2 || percent_of(bottom.y[second], height) < 75) return refuse();
    end = second - 1;
  }
  if (percent_of(bottom.x[end] - bottom.x[to], width) < 33) return refuse();
  // The 'E' only says that the foot passed: verify_code_8e looks at whether the answer is 0 and
  // gives its own code.
  return chain_mean_abs_angle(bottom, to, end) < 17 ? accept('E') : refuse();
}

// Checks that the top climbs along the slanted leg and then runs level over the E. As in
// code_8e_bottom_ok, the accepted 'E' is just a sign of success.
VERDICT test_top_of_ae(const GLYPH_VIEWS& glyph) {
  const POINT_CHAIN &top = glyph.top().fit, &dips = glyph.top().notch;
  const i32 width = glyph.width(), height = glyph.height();
  const i32 from = first_index_at_most(top.y, 0, top.segs(), 2), to = last_index_at_most(top.y, 0, top.segs(), 2);
  // A first high point at index 0 would leave no slope before it, and -1 means that there is none;
  // both are refused here, so the last high point exists, too.
  if (from < 1 || percent_of(top.x[from], width) > 60 || chain_mean_abs_angle(top, 0, from) < 40) return refuse();
  if (chain_mean_abs_angle(top, from, to) > 15 || percent_of(top.x[to] - top.x[from], width) < 26) return refuse();
  const PEAKS found = chain_peaks(dips);
  if (found.count > 1) return refuse();
  if (!found.count) return accept('E');
  const i32 dip = found[0];
  // The one dip allowed is at the far right end, where the lower arm reaches out beyond the upper:
  // shallow as a notch, but with the ink far below the top.
  return percent_of(dips.x[dip], width) < 90 || percent_of(dips.y[dip], height) > 13 ||
                 percent_of(top.y[dip], height) < 65
             ? refuse()
             : accept('E');
}

// The foot of Œ is level behind its only dent, between O and E or at the end.
VERDICT code_95_bottom_ok(const GLYPH_VIEWS& glyph) {
  const POINT_CHAIN &bottom = glyph.bottom().fit, &gaps = glyph.bottom().notch;
  const i32 width = glyph.width(), height = glyph.height();
  const PEAKS found = chain_peaks(gaps);
  if (percent_of(range_max(bottom.dx, 0, bottom.segs()), width) < 29 || found.count > 1) return refuse();
  i32 from = 0;
  if (found.count) {
    const i32 gap = found[0], depth = gaps.y[gap], place = percent_of(gaps.x[gap], width);
    if (percent_of(depth, height) > 20) return refuse();
    // A dent that makes up at least half of the side's depth is the gap between O and E and
    // belongs in the middle; a shallower one must be at the right end. Where the side is 5 deep,
    // the half is (5 + 1) / 2 = 3.
    if (depth >= (bottom.y[gap] + 1) / 2 ? is_outside(place, 40, 70) : place < 85) return refuse();
    from = first_index_at_most(gaps.y, gap, gaps.segs(), 1);
  } else {
    from = chain_first_y_at_most(bottom, 2);
    if (from < 0 || percent_of(bottom.x[from], width) > 35) return refuse();
  }
  // Points more than half the height above the baseline are left out, so an upper arm that
  // overhangs the foot does not spoil the level.
  const i32 to = chain_last_y_at_most(bottom, height / 2);
  return to < 0 || chain_mean_abs_angle(bottom, from, to) >= 11 ? refuse() : accept('E');
}

}  // namespace

// Goes from cheap counts of strokes to the sides: the mouth of the e on the right, one bay of the
// a on the left, then foot and top. Most of the doubt is about the bay, so one that reaches far
// down has to be backed by a gap or a bowl below it.
VERDICT verify_code_8d(const GLYPH_VIEWS& glyph) {
  constexpr i32 SMALL_AE = 0x8D;
  const POINT_CHAIN &left = glyph.left().fit, &bays = glyph.left().notch, &gaps = glyph.bottom().notch;
  const POINT_CHAIN &bottom = glyph.bottom().fit, &dips = glyph.top().notch;
  const i32 width = glyph.width(), height = glyph.height();
  if (glyph.upright.runs.share[4] > 33 || glyph.across.runs.share[3] < 15) return refuse();
  const auto mouth = right_notch_single(glyph, {17, 57, 36, 76});
  if (!mouth) return refuse();
  const PEAKS on_left = chain_peaks(bays), below = chain_peaks(gaps), above = chain_peaks(dips);
  if (on_left.count != 1) return refuse();
  const i32 bay = on_left[0], depth = bays.y[bay], row = bays.x[bay];
  if (is_outside(percent_of(depth, width), 10, 47) || is_outside(percent_of(row, height), 8, 59)) return refuse();
  // The bay must be at least half as deep as it is wide.
  if (const FEET feet = chain_peak_feet(bays, bay); std::abs(bays.x[feet.left] - bays.x[feet.right]) > 2 * depth)
    return refuse();
  // One gap between a and e may reach up to half the height. Without any, the foot must be fairly
  // level.
  if (below.count > 1 || (below.count ? bottom.y[below[0]] > height / 2 : chain_mean_abs_angle(bottom) > 25))
    return refuse();
  // If the side has no such point the measure is missing, and this test refuses nothing.
  if (percent_of(point_of(bottom, chain_first_y_at_most(bottom, 2)).x, width) > 35) return refuse();
  if (above.count ? percent_of(dips.y[above[0]], height) > 25 : chain_mean_abs_angle(glyph.top().fit) > 25)
    return refuse();
  // The point where the bay closes again below its deepest place, or the end of the side.
  i32 end = first_index_at_most(bays.y, bay + 1, bays.segs(), 0);
  if (end < 0) end = bays.segs();
  // Positive when the bay is lower than the mouth of the e. A bay that is at least 5 percent lower
  // and closes along a steep edge is refused.
  const i32 higher = row - glyph.right().notch.x[mouth->at];
  if (higher >= 0 && percent_of(higher, height) >= 5 && bay >= 1 && chain_mean_angle(left, bay, end) < -65)
    return refuse();
  // A bay that closes above 61 percent of the height leaves room for the bowl, so no more proof is
  // asked for. A lower one needs a gap below it, which also gives the column that bounds the bowl.
  if (percent_of(bays.x[end], height) < 61) return accept(SMALL_AE);
  if (!below.count) return refuse();
  if (percent_of(gaps.y[below[0]], height) >= 30) return accept(SMALL_AE);
  // The bowl of the a shows in its rows and columns.
  const i32 column = gaps.x[below[0]];
  // Both calls cover the same area, from the bay's row down and from the left edge to the gap;
  // across has rows and columns exchanged, and so are the arguments. Two strokes in a tenth of
  // either are enough.
  return run_profile_of_area(glyph.upright, row, 0, height - 1, column).share[2] >= 10 ||
                 run_profile_of_area(glyph.across, 0, row, column, height - 1).share[2] >= 10
             ? accept(SMALL_AE)
             : refuse();
}

VERDICT verify_code_8f(const GLYPH_VIEWS& glyph) {
  constexpr i32 SMALL_OE = 0x8F;
  const RUN_SHARES &rows = glyph.upright.runs, &columns = glyph.across.runs;
  const POINT_CHAIN &left = glyph.left().fit, &top = glyph.top().fit;
  const i32 width = glyph.width(), height = glyph.height();
  // Columns that cut three strokes come from the e, so they must be on the right.
  if (percent_of(height, width) > 155 || columns.pos[3] < 60) return refuse();
  if (percent_of(columns.share[3], columns.share[2]) < 12 || rows.share[4] + rows.share[3] < 6) return refuse();
  if (columns.share[2] < 10 || columns.share[4] || rows.share[2] < 10) return refuse();
  const i32 row = right_notch_row(glyph);
  // The o has a round left side without a bay, whereas verify_code_8d demands exactly one there.
  if (row == 0 || chain_peaks(glyph.left().notch).count || !chain_turns_nonneg_all(left)) return refuse();
  const POINT_CHAIN &gaps = glyph.bottom().notch, &dips = glyph.top().notch;
  const PEAKS below = chain_peaks(gaps), above = chain_peaks(dips);
  if (below.count > 1 || above.count > 1) return refuse();
  if (below.count ? percent_of(gaps.y[below[0]], height) > 30 || percent_of(gaps.x[below[0]], width) < 35
                  : chain_mean_abs_angle(glyph.bottom().fit) > 25)
    return refuse();
  i32 bent = 0;  // behind the dip between o and e
  if (above.count) {
    const i32 dip = above[0];
    if (percent_of(dips.y[dip], height) > 27 || percent_of(dips.x[dip], width) < 40) return refuse();
    // Starts at the last white pixel above the ink of the dip and follows the white down to the
    // left. A way that gets below 27 percent of the height is refused.
    const GLYPH_PLACE end =
        bitmap_diagonal_probe(glyph.upright, {top.y[dip] - 1, top.x[dip]}, WAY_UP::down, WAY_SIDE::left);
    if (percent_of(end.row, height) > 27 || chain_mean_angle(top, 0, dip) > 5) return refuse();
    bent = chain_mean_abs_angle(top, dip, top.segs());
  }
  // Cut off at the row of the mouth and seen from below, the letter shows one gap: the hollow of
  // the o is open there, while the bar closes the eye of the e.
  if (chain_peaks(bottom_of_rows(glyph, 0, row).notch).count != 1) return refuse();
  // The e's top behind the dip should be about as bent as the o's left side. Without a dip bent is
  // still 0, and the comparison is skipped.
  return bent && std::abs(bent - chain_mean_abs_angle(left)) >= 18 ? refuse() : accept(SMALL_OE);
}

VERDICT verify_code_8e(const GLYPH_VIEWS& glyph) {
  constexpr i32 CAPITAL_AE = 0x8E;
  const RUN_SHARES& columns = glyph.across.runs;
  const POINT_CHAIN &coarse = glyph.left().coarse, &left = glyph.left().fit;
  const i32 width = glyph.width(), height = glyph.height();
  if (percent_of(height, width) > 140 || glyph.upright.runs.share[0] || columns.share[3] < 9 || columns.share[4] > 10)
    return refuse();
  if (!right_bulge_ok(glyph, {.first_angle = width < 15 ? 40 : 60, .most_depth = 70})) return refuse();
  // The longest piece of the coarse left side is taken for the slanted leg. Its negative angle
  // means that the side comes closer to the left edge on its way down.
  const i32 leg = chain_longest_step(coarse), slope = coarse.angle[leg];
  if (percent_of(coarse.dx[leg], height) < 40 || is_outside(slope, -45, -3)) return refuse();
  // The rest of the side may stray from the leg's direction by 22 on average.
  if (chain_mean_angle_dev(coarse, slope) > 22) return refuse();
  // The finer chain shows dents that the coarse one smooths away. A sharp inward turn refuses only
  // in the middle of the height, from 31 to 69 percent.
  if (const i32 sharp = range_argmin(left.turn, 1, left.segs() - 1);
      sharp >= 0 && left.turn[sharp] < -30 && !is_outside(percent_of(left.x[sharp], height), 31, 69))
    return refuse();
  // The refusal is handed on as it is, so refused_at still names the test inside the helper.
  if (const VERDICT bottom = code_8e_bottom_ok(glyph); !bottom.answer) return bottom;
  const VERDICT top = test_top_of_ae(glyph);
  return top.answer ? accept(CAPITAL_AE) : top;
}

VERDICT verify_code_95(const GLYPH_VIEWS& glyph) {
  constexpr i32 CAPITAL_OE = 0x95;
  const RUN_SHARES& rows = glyph.upright.runs;
  const RUN_PROFILE& columns = glyph.across.runs;
  const POINT_CHAIN &left = glyph.left().fit, &top = glyph.top().fit, &dips = glyph.top().notch;
  const i32 width = glyph.width(), height = glyph.height();
  if (columns.share[3] < 9 || columns.share[2] < 12 || rows.share[3] + rows.share[2] < 30) return refuse();
  if (percent_of(deepest_of(glyph.right().notch), width) > 40 || !right_bulge_ok(glyph, {.first_angle = 60}))
    return refuse();
  // Fewer than four points are too few for the round side of an O, and one piece over more than 70
  // percent of the height would be a straight stem.
  if (!chain_turns_nonneg_all(left) || left.count < 4) return refuse();
  if (percent_of(range_max(left.dx, 0, left.segs()), height) > 70) return refuse();
  if (const VERDICT bottom = code_95_bottom_ok(glyph); !bottom.answer) return bottom;
  if (percent_of(range_max(top.dx, 0, top.segs()), width) < 29) return refuse();
  const PEAKS above = chain_peaks(dips);
  if (above.count > 1) return refuse();
  if (above.count) {
    const i32 dip = above[0], depth = dips.y[dip], place = percent_of(dips.x[dip], width);
    // The same split as at the foot: a dip with at least half of the side's depth lies between O
    // and E, a shallower one at the right end, where only half as much depth is allowed.
    const bool is_between = depth >= (top.y[dip] + 1) / 2;
    if (is_between ? is_outside(place, 40, 70) : place < 85) return refuse();
    if (percent_of(depth, height) > (is_between ? 20 : 10)) return refuse();
  }
  // The columns of the O's hollow, and behind them those of the arms.
  const auto begin = columns.runs.begin(), end = begin + width;
  const auto first = std::find(begin, end, 2);
  if (first == end) return refuse();
  // The search starts on a column with two strokes, so it stops behind it at the earliest and the
  // step back stays in range. Strokes of 1 1 2 2 2 3 3 give columns 2 to 4, a hollow of 3.
  const auto last = std::find_if(first, end, [](i32 strokes) { return strokes != 2; }) - 1;
  const i32 hollow = static_cast<i32>(last - first) + 1, to = static_cast<i32>(last - begin);
  if (percent_of(static_cast<i32>(first - begin), width) > 37 || percent_of(to, width) > 70) return refuse();
  if (percent_of(hollow, width) > 60) return refuse();
  // From the hollow's last column to the right edge, the three arms of the E must show in at least
  // 17 percent of the columns.
  return glyph.column_runs(to, width - 1).share[3] < 17 ? refuse() : accept(CAPITAL_OE);
}

}  // namespace zenk
