// The rules of M and F.
#include "Engine/classifiers/sisits/letters/capitals.h"
#include "Engine/classifiers/sisits/letters/letter_verifiers.h"

namespace zenk {
namespace {

// --- M ---

// The right side comes out sharply only at its ends.
VERDICT test_right_of_m(const GLYPH_VIEWS& glyph) {
  // Works on the paper depth at the right: x is the row and y the number of blank columns.
  // Positive angles mean that the edge falls back, negative ones that it comes out again.
  const POINT_CHAIN& right = glyph.right().fit;
  // The search covers inner points alone, because the tests below also read the step before the
  // sharpest one. A negative index means that there is no such point, and the side then passes.
  const i32 height = glyph.height(), sharp = range_argmin(right.turn, 1, right.segs() - 1);
  if (sharp < 0 || right.turn[sharp] >= -45) return accept('M');
  const i32 place = percent_of(right.x[sharp], height);
  // A pocket in the middle of the side: the edge falls back by more than 2 columns and comes out
  // again by more than 2. With height 40 a pocket at row 20 is at 50 percent and refuses.
  if (!is_outside(place, 31, 69) && right.dy[sharp] < -2 && right.dy[sharp - 1] > 2) return refuse();
  if (place < 50) return right.angle[sharp - 1] < 30 ? refuse() : accept('M');
  // The sharpest turn lies in the lower half, so the part above it is searched for a second one.
  // That one refuses only in the upper half, and only if the edge reaches it at under 30 degrees.
  const i32 above = range_argmin(right.turn, 1, sharp - 1);
  return above > 0 && right.turn[above] < -45 && percent_of(right.x[above], height) < 50 && right.angle[above - 1] < 30
             ? refuse()
             : accept('M');
}

// Both angles are measured on paper depth from their own side, so parallel leaning stems get
// opposite signs and stems that spread evenly get equal ones.
struct STEMS_OF_M {
  i32 left = 0, right = 0;  // angles
};

// The caller's stems are filled only after the length tests, so they hold measured angles only
// once those have passed.
VERDICT test_stems_of_m(const GLYPH_VIEWS& glyph, i32 bay_depth, STEMS_OF_M& stems) {
  const POINT_CHAIN &left = glyph.left().fit, &right = glyph.right().fit, &columns = glyph.column_ink();
  const i32 height = glyph.height();
  // A side that bends one way throughout must stay near the direction of its longest step. A mean
  // deviation of more than 12 degrees makes it a curve and not a stem.
  for (const POINT_CHAIN* side : {&left, &right})
    if (chain_turns_nonneg_all(*side) && chain_mean_angle_dev(*side, side->angle[chain_longest_step(*side)]) > 12)
      return refuse();
  const RUN on_left = chain_straight_run(left, ANY_ANGLE, 10, true),
            on_right = chain_straight_run(right, ANY_ANGLE, 10, true);
  const i32 left_length = percent_of(on_left.length, height - 1),
            right_length = percent_of(on_right.length, height - 1);
  // Without a straight run on each side there is nothing to take the stem angles from.
  if (left_length == 0 || right_length == 0) return refuse();
  const i32 first = range_max(columns.y, 0, chain_last_x_at_most(columns, glyph.columns(26))),
            last = range_max(columns.y, 0, chain_first_x_at_least(columns, glyph.columns(102)));
  // Two short runs do not refuse by themselves: runs of 40 and 45 percent still pass when one of
  // the fullest columns has enough ink.
  if (std::max(left_length, right_length) < 50 && std::max(first, last) < glyph.rows(109)) return refuse();
  stems = {chain_mean_angle(left, on_left.start, on_left.end), chain_mean_angle(right, on_right.start, on_right.end)};
  if (is_outside(stems.left, -30, 10) && first < bay_depth - 2) return refuse();
  // A small sum means parallel stems, a small difference evenly spread ones, and either is enough.
  // Left 8 and right 20 pass with a difference of 12; left 0 and right 20 refuse, since both
  // values are 20.
  return std::abs(stems.right) > 10 && std::abs(stems.right + stems.left) > 16 &&
                 std::abs(stems.left - stems.right) > 16
             ? refuse()
             : accept('M');
}

// The gaps between the legs, from below.
struct GAPS_OF_M {
  // Depths in this profile count from the lower edge that was used, which is the cut edge when a
  // bar was removed. Compare them with height below and not with the glyph's own height.
  EDGE_PROFILE bottom;
  i32 height = 0;                             // without a bar that touches the feet
  // Filled only when a bar was cut off. It is kept here because verify_cap_m probes the same copy
  // after find_gaps_of_m has returned.
  std::optional<GLYPH_PROFILES> without_bar;  // its columns
  // Indices into bottom.notch. After a cut they do not fit the chains of the whole glyph.
  i32 first = 0, second = 0;                  // points
};

// First collects the bays of the whole lower edge, then cuts off a bar along the feet if there is
// one and collects them again, and at last compares the depths of the two gaps.
VERDICT find_gaps_of_m(const GLYPH_VIEWS& glyph, GAPS_OF_M& gaps) {
  const POINT_CHAIN &ink = glyph.row_ink(), &fit = glyph.bottom().fit, &notch = glyph.bottom().notch;
  const RUN_SHARES& rows = glyph.upright.runs;
  PEAKS found;
  for (const i32 bay : chain_peaks(notch)) {
    // Both chains are read at the same index. Depths that differ by 3 or more mark a dent: with 9
    // against 4 the glyph is refused, while a dent of depth 2 or less is just left out.
    const bool is_dent = std::abs(fit.y[bay] - notch.y[bay]) >= 3;
    if (is_dent && notch.y[bay] > 2) return refuse();
    if (!is_dent && notch.y[bay] > 1) found.add(bay);
  }
  // A single bay may pass here, because cutting off a bar can still bring out the second one.
  // Without a cut it fails at the test for exactly two deep bays.
  if (is_outside(found.count, 1, 2)) return refuse();
  gaps.bottom = glyph.bottom(), gaps.height = glyph.height();
  if (const PEAKS bars = chain_peaks(ink); bars.count) {
    const i32 rise = range_argmax(ink.angle, chain_peak_feet(ink, bars.back()).left, bars.back());
    // The lowest peak of the row ink counts as a bar when the ink jumps steeply and low in the
    // letter to more than one and a half times its value. From 10 pixels it has to reach 16.
    if (rise >= chain_first_x_at_least(ink, glyph.rows(96)) && ink.angle[rise] > 65 && rows.share[3] &&
        rows.pos[3] > 30 && range_max(ink.y, rise + 1, ink.segs()) - ink.y[rise] / 2 > ink.y[rise]) {
      // The last row to keep. If the ink already climbs by more than 50 degrees in the step
      // before, that row belongs to the bar and goes too.
      const i32 end = ink.x[rise] - (point_of(ink, rise - 1).angle > 50);
      // The copy is made from the turned glyph, where rows are the letter's columns. Its right
      // edge is therefore the letter's lower edge, and its width is the height that remains.
      GLYPH_PROFILES& part = gaps.without_bar.emplace(glyph_copy_rect(glyph.across, 0, 0, glyph.width() - 1, end));
      edge_profile_right(part);
      gaps.bottom = part.right, gaps.height = part.width;
      found = chain_peaks(gaps.bottom.notch);
    }
  }
  const POINT_CHAIN& bays = gaps.bottom.notch;
  PEAKS deep;
  // Peaks found again after a cut have not passed the depth test above, so shallow ones are sorted
  // out here.
  for (const i32 bay : found)
    if (bays.y[bay] > 1) deep.add(bay);
  if (deep.count != 2) return refuse();
  gaps.first = deep[0], gaps.second = deep[1];
  const i32 first = percent_of(bays.y[gaps.first], gaps.height), second = percent_of(bays.y[gaps.second], gaps.height);
  // A bay as deep as the whole height would part the letter from bottom to top, so it is refused
  // like one that is too shallow.
  if (std::min(first, second) < 25 || std::max(bays.y[gaps.first], bays.y[gaps.second]) == gaps.height) return refuse();
  // The allowance is not the same on both sides. With first at 40 the second refuses from 40 + 10
  // + 20 = 70 on; with second at 40 the first refuses from 80 + 10 + 5 = 95 on.
  return second >= first + first / 4 + first / 2 || first >= 2 * second + second / 4 + second / 8 ? refuse()
                                                                                                  : accept('M');
}

// The V between the stems, from above.
VERDICT test_valley_of_m(const GLYPH_VIEWS& glyph, const GAPS_OF_M& gaps, i32& depth) {
  // Needs the gaps from find_gaps_of_m, since the valley is judged by its place between them and
  // by their height.
  const POINT_CHAIN &top = glyph.top().fit, &bays = glyph.top().notch, &below = gaps.bottom.notch;
  const i32 width = glyph.width();
  i32 valley = -1, count = 0;
  for (const i32 bay : chain_peaks(bays)) {
    // The same split as for the gaps below, but here the two depths must differ by more than 3 to
    // make a dent.
    const bool is_dent = std::abs(top.y[bay] - bays.y[bay]) > 3;
    if (is_dent && bays.y[bay] > 2) return refuse();
    if (!is_dent) valley = bay, ++count;
  }
  if (count != 1 || bays.y[valley] < 2) return refuse();
  // Written before the remaining tests, so it is set even if one of them refuses. A valley of 13
  // to 34 percent passes only if enough rows show two strokes.
  depth = percent_of(bays.y[valley], gaps.height);
  if (depth < 13 || (depth < 35 && glyph.upright.runs.share[2] < 35)) return refuse();

  // Measures how far the part near the upper edge reaches, from its first to its last point within
  // 2 rows of the top, in percent of the width.
  const auto width_of_near = [&](i32 from, i32 to) {
    const i32 first = first_index_at_most(top.y, from, to, 2), last = last_index_at_most(top.y, from, to, 2);
    return percent_of(point_of(top, last).x - point_of(top, first).x, width);
  };
  const MEASURE left = width_of_near(0, valley), right = width_of_near(valley, top.segs());
  if (left > 40 || right > 40 || abs(left - right) > 30) return refuse();
  // The valley has to lie strictly between the two lower gaps, so that a diagonal can run down on
  // each side of it.
  if (bays.x[valley] <= below.x[gaps.first] || bays.x[valley] >= below.x[gaps.second]) return refuse();
  const i32 from = last_index_at_most(bays.y, 0, valley, 2), to = first_index_at_most(bays.y, valley, bays.segs(), 2);
  // The depth grows towards the valley and shrinks behind it, so the tip turns negative. A
  // positive turn of more than 55 degrees is a ledge in a wall.
  if (from < 0 || to < 0 || range_max(bays.turn, from + 1, to - 1) > 55) return refuse();
  if (valley < to - 1 && bays.y[valley + 1] < bays.y[valley] - 1 && range_min(bays.turn, valley + 1, to - 1) < -45)
    return refuse();
  // Among equally steep steps out the last one is taken, so that a level piece between two of them
  // is still checked below.
  const i32 in = range_argmax(bays.angle, from, valley), out = range_argmin_last(bays.angle, valley, to);
  if (bays.angle[in] < 40 || bays.angle[out] > -45) return refuse();
  // A level piece of more than 4 columns between the steepest steps is the floor of a trough and
  // not the tip of a V.
  for (i32 k = in + 1; k < out; ++k)
    if (std::abs(bays.angle[k]) < 30 && bays.dx[k] > 4) return refuse();
  return accept('M');
}

// --- F ---

// The lower bar hangs in the upper half, and below it is only the stem.
struct BARS_OF_F {
  i32 first = 0, second = 0;  // points where the right side falls back behind a bar
  bool is_narrow = false;     // the rows below the lower bar cut serifs
};

// Expects both points of bars to be found already. It may set is_narrow, which verify_cap_f reads
// later when it chooses how bent the top may be.
VERDICT test_lower_bar_of_f(const GLYPH_VIEWS& glyph, BARS_OF_F& bars) {
  const POINT_CHAIN &right = glyph.right().fit, &bays = glyph.right().notch, &ink = glyph.row_ink();
  const i32 width = glyph.width(), height = glyph.height(), step = bars.first + 1;
  const i32 end = right.x[bars.second];
  // Behind the upper bar the side hardly falls back, so there is no gap to measure. It refuses
  // only if the second fall lies below the middle while the deepest bay lies above it.
  if (bays.y[step] < 3) return end > height / 2 && bays.x[chain_peak_point(bays)] < height / 2 ? refuse() : accept('F');
  const FEET gap = chain_peak_feet(bays, range_argmax(bays.y, bars.first, bars.second));
  if (gap.left < gap.right - 2 && right.x[gap.left + 1] < right.x[gap.right - 1] - 1) {
    // The rows inside the gap should cut the stem alone, so few of them may show two or more
    // strokes.
    const RUN_SHARES strokes = glyph.row_runs(right.x[gap.left + 1], right.x[gap.right - 1]);
    if (strokes.share[2] + strokes.share[3] + strokes.share[4] > 20) return refuse();
  }
  const i32 start = right.x[gap.right];
  const i32 fullest = range_argmax(ink.y, chain_first_x_at_least(ink, right.x[step]), chain_last_x_at_most(ink, end));
  // The middle of the bar may lie at 75 percent of the height at most. With height 40, rows 24 and
  // 30 give 54 of 80, which passes; rows 28 and 34 give 62 of 80, which refuses.
  if (fullest < 0 || percent_of(start + end, 2 * height) > 75) return refuse();
  const i32 most = GLYPH_VIEWS::part_of(ink.y[fullest], 141);
  bool is_bar = false;
  // The span between the outer edges includes inner paper. One row whose span stays within the
  // limit taken from the fullest row is enough to show a stroke without wide holes.
  for (i32 row = start; row <= end; ++row) is_bar |= width - glyph.right()[row] - glyph.left()[row] <= most;
  if (!is_bar) return refuse();
  const i32 rows = end - start;
  // A thin bar, or one whose gap ends right at the second fall, is accepted without a look at its
  // rows.
  if (gap.right >= bars.second || rows <= glyph.rows(19)) return accept('F');
  const PEAKS peaks = chain_peaks(ink);
  if (std::find(peaks.begin(), peaks.end(), fullest) == peaks.end()) return refuse();
  const RUN_SHARES strokes = glyph.row_runs(start, end - 1);
  if (strokes.share[3] + strokes.share[4] > 10) return refuse();
  if (strokes.share[2] <= 30) return accept('F');
  // Many rows cut two strokes, as they do where serifs hang from the bar. The fullest row must
  // then lie in the first 72 percent of the stretch, or the bar sits too low in it.
  bars.is_narrow = true;
  const POINT before = point_of(ink, fullest - 1);
  // If the ink is nearly the same at the point before, the peak is a plateau and its middle
  // counts: rows 16 and 20 give 18.
  const bool is_flat = before.y >= ink.y[fullest] - 1 && before.x > start;
  const i32 row = is_flat ? (ink.x[fullest] + before.x) / 2 : ink.x[fullest];
  return percent_of(row - start, rows) > 72 ? refuse() : accept('F');
}

// Where the right side falls back far and steeply: behind the ends of bars.
i32 count_bar_ends(const GLYPH_VIEWS& glyph, i32 steep) {
  const POINT_CHAIN& right = glyph.right().fit;
  i32 count = 0, last = -2, depth = 0;
  // Starting last at -2 keeps the first step from looking like the follower of a counted one. The
  // step right after a counted one is skipped, so a fall split in two counts once.
  for (i32 k = 0; k < right.segs() - 1; ++k) {
    if (right.angle[k] <= steep || right.dy[k] <= glyph.columns(19) || k == last + 1) continue;
    // A fall that starts near the last one and no higher than the depth reached there continues
    // the same end. The test of count comes first because last is no valid index before that.
    if (count && right.y[k] >= depth && right.x[k] - right.x[last] <= glyph.rows(26)) continue;
    ++count, last = k, depth = right.y[k + 1];
  }
  return count;
}

}  // namespace

// Runs the cheap tests on shares and sides first. The stems must come before the slant, and the
// gaps before the valley, since each later step uses what the earlier one has filled in.
VERDICT verify_cap_m(const GLYPH_VIEWS& glyph) {
  // The turned glyph has the letter's columns as rows, so its shares tell how many strokes a cut
  // from top to bottom meets.
  const RUN_PROFILE &rows = glyph.upright.runs, &columns = glyph.across.runs;
  const POINT_CHAIN &left = glyph.left().fit, &right = glyph.right().fit, &ink = glyph.column_ink();
  const i32 width = glyph.width(), height = glyph.height();
  if (percent_of(height, width) < 55 || rows.share[0] || rows.share[4] > 75) return refuse();
  if (columns.share[0] || columns.share[3] > 15 || columns.share[4]) return refuse();
  // This looks at single rows: one row with five strokes refuses, however small its share.
  if (range_max(rows.runs, 0, height - 1) > 4) return refuse();
  if (percent_of(inner_depth(left), width - 1) > 40) return refuse();
  if (const VERDICT side = test_right_of_m(glyph); !side.answer) return side;
  if (percent_of(inner_depth(right), width - 1) > 35) return refuse();
  const POINT_CHAIN& right_bays = glyph.right().notch;
  const i32 right_bay = chain_peak_point(right_bays);
  const i32 left_depth = deepest_of(glyph.left().notch), right_depth = right_bays.y[right_bay];
  if (percent_of(left_depth, width) > 20 || percent_of(right_depth, width) > 18) return refuse();
  // The bays of both sides must be about equally deep. With width 40 the limit is 571 / 128 + 2 =
  // 6 columns, so a difference of 7 refuses.
  if (std::abs(left_depth - right_depth) > (13 * width + 51) / 128 + 2) return refuse();
  STEMS_OF_M stems;
  if (const VERDICT found = test_stems_of_m(glyph, left_depth, stems); !found.answer) return found;

  const PEAKS full = chain_peaks(ink);
  // Three nearly full columns with clearly less ink between them are three upright strokes, not
  // two stems and a V. The list holds the other peaks too, but three counted ones make sure that
  // full[2] exists.
  if (std::count_if(full.begin(), full.end(), [&](i32 k) { return ink.y[k] > glyph.rows(122); }) == 3) {
    const i32 low = glyph.rows(77);
    if (range_min(ink.y, full[1], full[2]) < low && range_min(ink.y, full[0], full[1]) < low &&
        percent_of(ink.x[full[full.count - 2]], width) > 40)
      return refuse();
  }
  const i32 from = first_index_at_most(glyph.top().sample, 0, width - 1, 2),
            to = last_index_at_most(glyph.top().sample, 0, width - 1, 2);
  if (to < (96 * width - 32) / 128 || (from <= (13 * width + 51) / 128 && to < glyph.columns(109))) return refuse();
  if (percent_of(to - from, width - 1) < 56) return refuse();

  GAPS_OF_M gaps;
  if (const VERDICT found = find_gaps_of_m(glyph, gaps); !found.answer) return found;
  const POINT_CHAIN& below = gaps.bottom.notch;
  const i32 first = below.y[gaps.first], second = below.y[gaps.second];
  if (width - right.y[right_bay] < below.x[gaps.second] && right_depth > gaps.height - second) return refuse();
  // The gap that is deeper by share sets where the rows above both gaps end. With height 40 and
  // depth 28 these are rows 0 to 11, and too many strokes there refuse.
  const i32 deeper =
      gaps.bottom.fit.y[percent_of(first, gaps.height) > percent_of(second, gaps.height) ? gaps.first : gaps.second];
  const RUN_SHARES above = run_profile_of_area(glyph.upright, 0, 0, gaps.height - deeper - 1, width - 1);
  if (above.share[3] > 45 || above.share[4] > 60) return refuse();
  // Rows of this copy are the letter's columns, so row 0 is its left side and column 0 its top. A
  // probe from the first gap that gets there has found a way out through the stem.
  if (gaps.without_bar) {
    const GLYPH_PLACE end =
        bitmap_diagonal_probe(*gaps.without_bar, {below.x[gaps.first], gaps.height}, WAY_UP::down, WAY_SIDE::left);
    if (end.row == 0 || end.column == 0) return refuse();
  }
  i32 valley_depth = 0;
  if (const VERDICT valley = test_valley_of_m(glyph, gaps, valley_depth); !valley.answer) return valley;
  if (valley_depth > 40 &&
      std::count_if(full.begin(), full.end(), [&](i32 k) { return gaps.height - ink.y[k] < 2; }) > 3)
    return refuse();
  // With opposite signs for a common lean, half the difference is the slant: left -8 and right 10
  // give 9.
  SHAPE_TEST_OUT shape{.slant = (stems.right - stems.left) >> 1};
  if (glyph.stem_edge() > 90) shape.style = SHAPE_TEST_OUT::SANS;
  return accept('M', shape);
}

// Checks the stem and the widths at top and foot first, then finds the two bars along the right
// side. The lower bar has to be tested before the top edge, whose limit depends on is_narrow.
VERDICT verify_cap_f(const GLYPH_VIEWS& glyph) {
  const RUN_SHARES &rows = glyph.upright.runs, &columns = glyph.across.runs;
  const POINT_CHAIN &left = glyph.left().fit, &right = glyph.right().fit, &ink = glyph.row_ink();
  const POINT_CHAIN &top = glyph.top().fit, &dips = glyph.top().notch, &below = glyph.bottom().hull;
  const i32 width = glyph.width(), height = glyph.height(), quarter = height / 4;
  if (columns.share[2] < 5 || columns.share[3] > 50 || columns.share[2] + columns.share[3] < 20 || columns.share[4] > 5)
    return refuse();
  if (rows.share[3] > 22 || rows.share[4]) return refuse();
  const auto stem = find_stem(glyph, {.column = chain_last_x_at_most(glyph.column_ink(), width / 2), .most = 5});
  // The stem is read again further down for its slant and angle, so nothing may go on without one.
  if (!stem) return refuse();
  // Short steps get more room, because a single pixel already makes a large angle there: one
  // column over one row is 45 degrees.
  if (const i32 k = steepest_of_stem(glyph); k >= 0 && ((left.angle[k] >= 21 && left.dx[k] > 2) || left.angle[k] > 65 ||
                                                        (left.dx[k] == 2 && left.angle[k] > 50)))
    return refuse();
  if (percent_of(deepest_of(glyph.left().notch), width) > 25) return refuse();

  i32 bar = percent_of(range_max(ink.y, 0, chain_last_x_at_most(ink, quarter)), width);
  if (!stem->is_slanted && bar < 65) return refuse();
  // A leaning or bent bar spreads its ink over several rows and looks too short in any one of
  // them. The straight run of the upper hull replaces the value then.
  if (bar < 70) bar = percent_of(chain_straight_run(glyph.top().hull, 0, 20, true).length, width);
  if (bar < 50) return refuse();
  const i32 dip = chain_peak_point(dips);
  if (percent_of(dips.y[dip], height) > 8) return refuse();
  const i32 foot = percent_of(range_max(ink.y, chain_first_x_at_least(ink, height - quarter), ink.segs()), width);
  // The foot must be clearly narrower than the top bar: 80 against 60 passes, 80 against 70
  // refuses.
  if (foot > 75 || bar - foot < 15) return refuse();
  if (below.count < 3 ||
      percent_of(range_max(below.y, chain_last_x_at_most(below, width / 2), below.segs() - 1), height) < 25)
    return refuse();
  if (const i32 gap = percent_of(deepest_of(glyph.bottom().notch), height - 1);
      gap > 36 || (rows.share[3] && rows.share[3] > gap))
    return refuse();

  // The searches below stop short of the end and then read the next points, so a side with fewer
  // points has no room for two bars.
  if (right.count < 5) return refuse();
  if (glyph.right()[0] && percent_of(depth_of(glyph.right(), 1), width - 1) > 16) return refuse();
  if (percent_of(range_max(right.y, chain_first_x_at_least(right, 2 * quarter), right.segs()), width) < 50)
    return refuse();
  const i32 steep = width < 12 ? 50 : 60;
  BARS_OF_F bars{.first = first_index_at_least(right.angle, 0, right.segs() - 3, steep)};
  if (bars.first < 0) return refuse();
  // A fall may take two steps, and the steeper one marks the end of the bar. The search stops at
  // segs() - 3, so the next point still exists.
  bars.first += right.angle[bars.first + 1] > right.angle[bars.first];
  const i32 step = bars.first + 1;
  // Here the paper from above reaches below the bar while the paper from the right reaches past
  // the dip's column, so together they would cut the bar off.
  if (top.y[dip] > right.x[step] && right.y[step] > width - dips.x[dip]) return refuse();
  bars.second = first_index_at_least(right.angle, bars.first + 2, right.segs() - 1, steep);
  if (bars.second < 0) return refuse();
  if (const VERDICT found = test_lower_bar_of_f(glyph, bars); !found.answer) return found;
  if (count_bar_ends(glyph, steep) != 2) return refuse();

  i32 most_bent = width < 12 ? 25 : 20;
  const POINT_CHAIN& bays = glyph.right().notch;
  // A bay in the lowest third halves the limit for the top edge, from 25 to 12 or from 20 to 10,
  // unless the serifs of the lower bar were seen.
  if (const i32 last = last_index_at_least(bays.y, 0, bays.segs(), 2);
      !bars.is_narrow && last >= 0 && bays.x[last] > 2 * height / 3)
    most_bent /= 2;
  const i32 from = first_index_at_most(top.y, 0, top.segs(), glyph.rows(19)),
            to = last_index_at_most(top.y, 0, top.segs(), glyph.rows(19));
  if (from > 0 || to < top.segs()) {
    if (from == to || chain_mean_abs_angle(top, from, to) > most_bent) return refuse();
    if (!stem->is_slanted && percent_of(top.x[from], width) > 20 && point_of(top, from - 1).angle > -80)
      return refuse();
  }
  // The sign is turned because the angle belongs to the paper at the left, which shrinks downwards
  // when the letter leans to the right.
  SHAPE_TEST_OUT shape{.slant = -stem->angle};
  if (rows.share[2] >= 5)
    shape.style = SHAPE_TEST_OUT::SERIF;
  else if (glyph.stem_edge() > 90)
    shape.style = SHAPE_TEST_OUT::SANS;
  return accept('F', shape);
}

}  // namespace zenk
