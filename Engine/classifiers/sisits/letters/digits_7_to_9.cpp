// The rules of 7, 8 and 9.
#include "Engine/classifiers/sisits/letters/letter_verifiers.h"

namespace zenk {
namespace {

// Distance between the outermost points no deeper than `depth`. No such point gives 0, and so does
// a single one. It serves for the top outline as well as for the bottom.
i32 foot_span(const POINT_CHAIN& end, i32 depth) {
  const i32 from = chain_first_y_at_most(end, depth);
  return from < 0 ? 0 : end.x[chain_last_y_at_most(end, depth)] - end.x[from];
}

// --- 7 ---

// The right side falls back from the bar's end to the foot.
bool has_right_of_7(const GLYPH_VIEWS& glyph) {
  const POINT_CHAIN& right = glyph.right().fit;
  // Among equally outer points the lowest one is taken, so a bar with a vertical end is left at
  // its lower corner.
  const i32 height = glyph.height(), corner = range_argmin_last(right.y, 0, right.segs());
  const i32 place = percent_of(right.x[corner], height);
  if (place > 50 || (place > 40 && chain_mean_angle(right, 0, corner) < -18)) return false;
  if (chain_mean_angle(right, corner, right.segs()) < 13 && percent_of(height, glyph.width()) < 140) return false;
  // Coming in by this much within the top quarter means that the right side leaves the bar too
  // early. A side that does not come in so far passes this test.
  const i32 far = first_index_at_least(right.y, corner, right.segs(), glyph.columns(45));
  if (far >= 0 && percent_of(right.x[far], height) < 25) return false;
  // The deepest point is sought short of the last rows, so that a foot's own rounding or serif
  // does not decide. A negative index means the corner already lies beyond that range.
  const i32 deepest = range_argmax_last(right.y, corner, chain_first_x_at_least(right, height - 3));
  if (deepest < 0) return false;
  const i32 end = percent_of(right.x[deepest], height);
  // The foot has to lie well down. Between 59 and 75 percent it is accepted only if the outline
  // does not swing clearly outward again after it.
  if (end < 59 || (end < 75 && right.angle[deepest] < -7)) return false;
  // Between corner and foot no segment may run back outward steeply, nor may one jump in by a
  // wide, almost level step.
  for (i32 k = corner; k < deepest; ++k)
    if (right.angle[k] < -20 || (right.angle[k] > 60 && right.dy[k] > glyph.columns(26))) return false;
  return true;
}

// --- 8 ---

// An 8 whose bowls are filled: two full rows, and between them a waist.
bool is_solid_8(const GLYPH_VIEWS& glyph) {
  const POINT_CHAIN &ink = glyph.row_ink(), &top = glyph.top().fit, &bottom = glyph.bottom().fit;
  const i32 width = glyph.width(), height = glyph.height(), quarter = height / 4;
  // The end of the upper three quarters is taken as the waist. At width 20 it may hold at most 12
  // of ink, while a row above it and one from there down must hold at least 15.
  const i32 end = chain_last_x_at_most(ink, 3 * height / 4), fullest = range_argmax(ink.y, 0, end);
  if (ink.y[end] > 3 * width / 5 || ink.y[fullest] < 3 * width / 4 || ink.x[fullest] < height / 3) return false;
  if (range_max(ink.y, end, ink.segs()) < 3 * width / 4) return false;
  const auto strokes = [](const RUN_PROFILE& runs) {
    return run_sequence_code(std::span(runs.runs).first(runs.count), 2);
  };
  // The leading zero makes these constants octal, so each digit fills three bits. Written without
  // it, they would be other numbers and the comparison would fail.
  if (strokes(glyph.upright.runs) != 012121 || strokes(glyph.across.runs) != 012321) return false;
  const i32 from = point_of(top, chain_first_y_at_most(top, quarter)).x;
  const i32 to = point_of(top, chain_last_y_at_most(top, quarter)).x;
  // The sum of both ends tells whether the top is centred. At width 21, ends at 4 and 15 miss the
  // centre sum of 20 by 1 and span 11 of 20, or 55 percent, so both tests pass.
  return percent_of(std::abs(width - 1 - from - to), width) <= 12 &&
         !is_outside(percent_of(to - from, width - 1), 50, 70) &&
         percent_of(foot_span(bottom, quarter), width - 1) >= 95;
}

// Where a side comes in between the bowls.
struct WAIST_OF_8 {
  i32 at = 0;  // point of the side's fit; 0: the fit does not show it
  // Filled by the time find_waists accepts, even where `at` stays 0; later steps use the row when
  // they have no point.
  i32 row = 0;
};

// False: it lies too high or too low.
bool find_waist(const GLYPH_VIEWS& glyph, const EDGE_PROFILE& side, WAIST_OF_8& waist) {
  const POINT_CHAIN& fit = side.fit;
  const i32 height = glyph.height();
  // The first inner point that does not turn outward is the waist. Finding none is no failure:
  // `at` goes back to 0 and find_waists looks in the paper itself.
  waist.at = first_index_at_most(fit.turn, 1, fit.segs() - 1, 0);
  if (waist.at < 0) {
    waist.at = 0;
    return true;
  }
  const i32 row = fit.x[waist.at], depth = fit.y[waist.at];
  i32 above = row, below = row;
  while (above >= 0 && side[above] == depth) --above;
  while (below < height && side[below] == depth) ++below;
  waist.row = row;
  constexpr i32 SMALL = 20;
  // A short flat waist is centred between its ends, a long one keeps the row of the fit. At height
  // 32 the limit is 1459 / 128 = 11, so a flat of rows 10 to 14, with `above` 9 and `below` 15,
  // moves the waist to row 12.
  if (below - above - 1 < (height < SMALL ? 58 * height + 6 : 45 * height + 19) / 128) {
    waist.row = (above + below) / 2;
    // If the fit has a second point at the same depth, the later one is used, so the lower bowl is
    // measured from the end of the flat.
    if (waist.at < fit.segs() - 1 && fit.y[waist.at + 1] == depth) ++waist.at;
  }
  // Bounds the waist to the middle of the glyph: rows 9 to 20 at height 32.
  return waist.row >= (38 * height + 26) / 128 && waist.row <= (83 * height - 19) / 128;
}

// Where the fit runs past a shallow waist, the paper still leads in. `column`: from the side that is looked at.
bool has_shallow_waist(const EDGE_PROFILE& side, i32 from, GLYPH_PLACE end, i32& row) {
  const POINT_CHAIN& fit = side.fit;
  const i32 above = chain_last_x_at_most(fit, from), below = chain_first_x_at_least(fit, from);
  // The row must fall inside a segment. On a point of the fit both indices agree, and an end in
  // the segment's first row would leave no rows to measure an angle over.
  if (above < 0 || below < 0 || above == below || fit.x[above] == end.row) return false;
  const i32 in = int_atan_deg(end.row - fit.x[above], end.column - fit.y[above]);
  const i32 out = int_atan_deg(fit.x[below] - end.row, fit.y[below] - end.column);
  // The paper must lead in more steeply than the fit, by over 4 degrees, and out again to match.
  // For a vertical segment at 0, angles of 12 and -9 pass: both clear the limit and their sum is
  // 3.
  if (in <= fit.angle[above] + 4 || out >= fit.angle[above] - 4 || std::abs(in + out) > 20) return false;
  row = end.row;
  return true;
}

// Walks column by column through the paper beside a row, from the left edge or the right one.
GLYPH_PLACE walk_in(const GLYPH_VIEWS& glyph, i32 row, bool from_left) {
  // The trace works on the view by columns, where the first member of a place holds the column and
  // the second the row. The result is swapped back, so callers get the usual order.
  const GLYPH_PLACE start{from_left ? 0 : glyph.width() - 1, row};
  const GLYPH_PLACE end = bitmap_edge_trace(glyph.across, start, from_left ? WAY_UP::down : WAY_UP::up);
  return {end.column, end.row};
}

// Takes the waists from the fits where these show them. A side without one is searched at the
// other side's row; if both lack one, a default row gives the left waist, which then gives the
// right. After an accept both rows are set, while `at` may still be 0.
VERDICT find_waists(const GLYPH_VIEWS& glyph, WAIST_OF_8& left, WAIST_OF_8& right) {
  const i32 width = glyph.width();
  if (!find_waist(glyph, glyph.left(), left) || !find_waist(glyph, glyph.right(), right)) return refuse();
  if (right.at && glyph.right().fit.y[right.at] > (width + 1) / 2) return refuse();
  if (!left.at) {
    if (!right.at) right.row = glyph.rows(58);
    // Where the outline touches the edge in this row, there is no paper to walk through.
    if (depth_of(glyph.left(), right.row) == 0) return refuse();
    GLYPH_PLACE end = walk_in(glyph, right.row, true);
    // Turns the index of the last free column into a depth as the fit counts it: column 3 becomes
    // 4. Where the ink touches the edge the depth stays 0.
    end.column += glyph.left()[end.row] != 0;
    if (!has_shallow_waist(glyph.left(), right.row, end, left.row)) return refuse();
  }
  if (!right.at) {
    if (depth_of(glyph.right(), left.row) == 0) return refuse();
    GLYPH_PLACE end = walk_in(glyph, left.row, false);
    // The same for the right side, counted from its edge. At width 20, column 16 gives depth 4,
    // and column 19 with ink at the edge gives 0.
    end.column = width - end.column - (glyph.right()[end.row] == 0);
    if (!has_shallow_waist(glyph.right(), left.row, end, right.row)) return refuse();
  }
  if (left.at && !chain_turns_nonneg(glyph.left().fit, left.at, glyph.left().fit.segs())) return refuse();
  if (right.at && !chain_turns_nonneg(glyph.right().fit, right.at, glyph.right().fit.segs())) return refuse();
  return accept('8');
}

// Both bowls bend alike on both sides.
VERDICT test_bowls_of_8(const GLYPH_VIEWS& glyph, const WAIST_OF_8& left, const WAIST_OF_8& right) {
  const POINT_CHAIN &on_left = glyph.left().fit, &on_right = glyph.right().fit;
  const POINT_CHAIN &top = glyph.top().coarse, &bottom = glyph.bottom().coarse;
  const i32 width = glyph.width(), height = glyph.height();
  if (left.at && right.at) {
    const i32 upper_left = chain_mean_abs_angle(on_left, 0, left.at);
    const i32 lower_left = chain_mean_abs_angle(on_left, left.at, on_left.segs());
    const i32 upper_right = chain_mean_abs_angle(on_right, 0, right.at);
    const i32 lower_right = chain_mean_abs_angle(on_right, right.at, on_right.segs());
    // Each difference compares bowls that lie diagonally opposite, so a slanted 8 still comes out
    // even.
    const i32 falling = lower_right - upper_left, rising = upper_right - lower_left;
    constexpr i32 SMALL = 21;
    // The sum catches two differences that point the same way. At height 30, 15 and 14 are each
    // allowed, but together they exceed 26.
    if (std::abs(falling + rising) > (height < SMALL ? 40 : 26)) return refuse();
    if (std::abs(rising) > 30 || std::abs(falling) > 30) return refuse();
    if (percent_of(std::abs(on_right.y[right.at] - on_left.y[left.at]), width) > 33) return refuse();
    if (chain_mean_abs_angle(top) < 20 && percent_of(on_right.y[right.at], width) > 25) return refuse();
  }
  const i32 top_from = chain_first_y_at_most(top, left.row), top_to = chain_last_y_at_most(top, right.row);
  if (top_from < 0 || top_to < 0 || !chain_turns_nonneg(top, top_from, top_to)) return refuse();
  // The bottom view counts depth from the lower edge, so the waist rows are turned round: row 13
  // of 30 becomes 16.
  const i32 from = chain_first_y_at_most(bottom, height - left.row - 1);
  const i32 to = chain_last_y_at_most(bottom, height - right.row - 1);
  if (from < 0 || to < 0 || !chain_turns_nonneg(bottom, from, to) || deepest_of(glyph.bottom().notch)) return refuse();
  if (percent_of(std::abs(right.row - left.row), height - 1) > 15) return refuse();

  // From the waist down, the lower bowl is round above.
  GLYPH_PROFILES lower = glyph_copy_rect(glyph.across, 0, (left.row + right.row) / 2, width - 1, height - 1);
  edge_profile_left(lower);
  const POINT_CHAIN &edge = lower.left.fit, &dips = lower.left.notch;
  if (const PEAKS found = chain_peaks(dips); found.count && dips.y[found[0]] > 1) return refuse();
  const i32 highest = range_argmin_last(edge.y, 0, edge.segs());
  // Refuses a lower bowl with a square shoulder: an almost level step right after the outermost
  // point and then a nearly straight side. The first condition keeps `highest + 1` on a segment.
  if (highest < edge.segs() - 1 && edge.angle[highest] >= 61 && edge.angle[highest + 1] < 1 &&
      edge.y[highest + 1] < GLYPH_VIEWS::part_of(lower.width, 90) &&
      chain_mean_angle(edge, highest + 1, edge.segs()) < 10)
    return refuse();
  return accept('8');
}

// Looks for ways through the ink at the waists, then compares how much the corners are cut off.
// `waist` is the last free place beside the left waist.
VERDICT test_corners_of_8(const GLYPH_VIEWS& glyph, const WAIST_OF_8& right, GLYPH_PLACE waist) {
  const POINT_CHAIN &on_right = glyph.right().fit, &bottom = glyph.bottom().fit;
  const INK_PROFILE& ink = glyph.upright.ink;
  const i32 width = glyph.width(), height = glyph.height();
  const GLYPH_PLACE lower = bitmap_diagonal_probe(glyph.upright, waist, WAY_UP::down, WAY_SIDE::right);
  // From the left waist the way down must be stopped by ink at once. If it goes on for more than a
  // row and ends clear of the left outline, the lower bowl is open.
  if (lower.row > waist.row + 1 && lower.column > glyph.left()[lower.row] + 1) return refuse();
  if (right.at) {
    // First free column beside the right waist: depth 3 at width 20 gives column 17. The probe
    // from there is the upward mirror of the one on the left.
    const GLYPH_PLACE from{on_right.x[right.at], width - on_right.y[right.at]};
    const GLYPH_PLACE upper = bitmap_diagonal_probe(glyph.upright, from, WAY_UP::up, WAY_SIDE::left);
    if (upper.row < from.row - 1 && upper.column < width - glyph.right()[upper.row] - 1) return refuse();
  }
  const i32 thin_foot = ink.sample[height - 1] < 2, thin_top = ink.sample[0] < 2;
  const i32 cut_left = chain_diagonal_cross_start(bottom, 0, thin_foot);
  const i32 start = right.at ? right.at : chain_first_x_at_least(on_right, right.row);
  const i32 outermost = range_argmin(on_right.y, start, on_right.segs());
  const i32 cut_right = chain_diagonal_cross_end(bottom, point_of(on_right, outermost).y, thin_foot);
  if (cut_left < GLYPH_VIEWS::part_of(cut_right, 51)) return refuse();
  const i32 cut_top = chain_diagonal_cross_end(glyph.top().fit, 0, thin_top), apart = std::abs(cut_left - cut_top);
  constexpr i32 SMALL = 25;
  const i32 share = percent_of(apart, cut_left + cut_top);
  // Small differences pass whatever their share. A difference of 300 in a sum of 600 is 50
  // percent: too much at height 30, where 45 is the limit, but allowed at 20, where it is 65.
  if (apart > 256 && (share > (height < SMALL ? 65 : 45) || (apart >= 513 && share > 45))) return refuse();
  return accept('8');
}

// With `may_be_a` set, `degrees` is left at 0 and means nothing; verify_8 answers before it would
// use it.
struct SLANT_OF_8 {
  i32 degrees = 0;
  bool may_be_a = false;  // the lower bowl ends later on the right than on the left
};

// A side that is straight over most of the height gives the slant directly. Otherwise it is the
// line from the middle of the upper bowl to that of the lower. No value means bowls of too unequal
// width or a slant out of range, and verify_8 refuses.
std::optional<SLANT_OF_8> slant_of_8(const GLYPH_VIEWS& glyph, const WAIST_OF_8& left, const WAIST_OF_8& right) {
  const POINT_CHAIN &a = glyph.left().fit, &b = glyph.right().fit;
  const i32 width = glyph.width();
  SLANT_OF_8 slant;
  const RUN straight = chain_straight_run(a, ANY_ANGLE, 15, true);
  if (percent_of(straight.length, glyph.height() - 1) >= 71) {
    slant.degrees = -chain_angle(a, straight.start, straight.end);
  } else {
    const i32 left_end = left.at ? left.at - 1 : chain_last_x_at_most(a, left.row);
    const i32 right_end = right.at ? right.at - 1 : chain_last_x_at_most(b, right.row);
    const i32 upper_left = std::max(range_argmin(a.y, 0, left_end), 0);
    const i32 upper_right = std::max(range_argmin(b.y, 0, right_end), 0);
    // Middle between the outermost points of the upper bowl. Depths of 3 and 2 at width 20 stand
    // for columns 3 and 17, so the middle is 10 and the width 14.
    const i32 upper_middle = (a.y[upper_left] - b.y[upper_right] - 1 + width) / 2;
    const i32 upper_width = width - a.y[upper_left] - b.y[upper_right] - 1;
    const i32 upper_row = (a.x[upper_left] + b.x[upper_right]) / 2;
    const auto outermost = [](const POINT_CHAIN& c, i32 from) {
      // A bowl may be outermost over several rows. The mean of the first and last such point is
      // used, so rows 18 and 22 give 20.
      return (point_of(c, range_argmin(c.y, from, c.segs())).x +
              point_of(c, range_argmin_last(c.y, from, c.segs())).x) /
             2;
    };
    const i32 lower_left = outermost(a, left.at ? left.at + 1 : chain_first_x_at_least(a, left.row));
    const i32 lower_right = outermost(b, right.at ? right.at + 1 : chain_first_x_at_least(b, right.row));
    const i32 on_left = glyph.left()[lower_left], on_right = glyph.right()[lower_right];
    if (std::abs(lower_left - lower_right) > glyph.rows(15) && lower_right > glyph.rows(102)) {
      slant.may_be_a = true;
      return slant;
    }
    if (is_outside(percent_of(upper_width, width - on_left - on_right - 1), 65, 133)) return {};
    const i32 lower_middle = (width - 1 + on_left - on_right) / 2;
    // The minus sign makes the slant positive when the lower bowl lies left of the upper one, as
    // in slanted type.
    slant.degrees = -int_atan_deg((lower_left + lower_right) / 2 - upper_row, lower_middle - upper_middle);
  }
  return is_outside(slant.degrees, -10, 34) ? std::nullopt : std::optional(slant);
}

}  // namespace

// Follows the outline: the left side from the bar's end in to the stem, the right side, the top
// with or without a dip, and last the width of both ends. Narrow glyphs get looser limits, as one
// pixel weighs more there.
VERDICT verify_7(const GLYPH_VIEWS& glyph) {
  const RUN_SHARES& rows = glyph.upright.runs;
  const POINT_CHAIN &left = glyph.left().fit, &top = glyph.top().fit, &dips = glyph.top().notch;
  const POINT_CHAIN& ink = glyph.row_ink();
  const i32 width = glyph.width(), height = glyph.height();
  constexpr i32 NARROW = 14;
  const bool is_small = width < NARROW;
  if (rows.share[0] > 8 || rows.share[2] > 50 || rows.share[3] + rows.share[4] > 15) return refuse();
  const i32 end = chain_last_x_at_most(left, height / 2), corner = range_argmin_last(left.y, 0, end);
  if (percent_of(left.y[corner], width) > 30) return refuse();
  const i32 stem = first_index_at_least(left.y, corner, end, glyph.columns(51));
  // The underside of the bar must be an almost level step. A `stem` below 1 covers both no such
  // point and the first point, so the index before it is valid.
  if (stem < 1 || left.angle[stem - 1] < (is_small ? 50 : 70)) return refuse();
  // After the step the outline must turn back to the left. One segment in between is allowed if
  // the next one does so and begins in the upper half.
  if (is_outside(left.angle[stem], -70, -8)) {
    if (stem >= left.segs() - 1 || is_outside(left.angle[stem + 1], -70, -10)) return refuse();
    if (percent_of(left.x[stem + 1], height) > 50) return refuse();
  }
  if (range_max(left.turn, stem + 1, chain_first_x_at_least(left, glyph.rows(115)) - 1) > 70) return refuse();
  if (!has_right_of_7(glyph)) return refuse();

  if (const i32 dip = chain_peak_point(dips); dip > 0) {
    const i32 depth = percent_of(top.y[dip], height);
    if (depth > 20) return refuse();
    // A moderate dip is refused only near the middle of the bar. At height 30, one of 4 rows is 13
    // percent: refused at mid-width, allowed near the ends.
    if (depth >= 11 && top.y[dip] >= 3 && !is_outside(percent_of(top.x[dip], width), 26, 59)) return refuse();
  } else {
    const i32 bar = chain_peak_point(ink);
    if (percent_of(ink.x[bar], height) > 30 || percent_of(ink.y[bar], width) < 70) return refuse();
    if (std::abs(top.angle[chain_longest_step(top)]) > (is_small ? 25 : 15)) return refuse();
    const i32 rise = range_argmin(top.angle, chain_first_x_at_least(top, (width + 2) / 4), top.segs() - 1);
    if (rise >= 1 && top.angle[rise] < 45 && percent_of(-top.dy[rise], height) > 10) return refuse();
  }
  if (chain_turns_nonneg_all(top) &&
      percent_of(foot_span(top, is_small ? 2 : height / 10), width) < (is_small ? 50 : 70))
    return refuse();
  if (percent_of(foot_span(glyph.bottom().fit, height / 5), width) > 60) return refuse();
  // The division drops the remainder, so 44 by 15 gives 2 and is a 7, while 45 by 15 gives 3 and
  // may also be a 1.
  if (height / width < 3) return accept('7');
  return deepest_of(glyph.right().notch) > 2 ? refuse() : accept(look_alikes("17"));
}

VERDICT verify_8(const GLYPH_VIEWS& glyph) {
  const RUN_PROFILE& rows = glyph.upright.runs;
  const POINT_CHAIN &on_left = glyph.left().fit, &on_right = glyph.right().fit;
  const i32 height = glyph.height();
  if (rows.share[2] < 26 || is_outside(rows.pos[2], 41, 59)) return refuse();
  // Filled bowls leave no paper inside for the probes and bowl tests, so this form is settled
  // first.
  if (is_solid_8(glyph)) return accept('8');
  WAIST_OF_8 left, right;
  if (const VERDICT found = find_waists(glyph, left, right); !found.answer) return found;
  if (const VERDICT bowls = test_bowls_of_8(glyph, left, right); !bowls.answer) return bowls;
  // One column less than the depth is the last free column before the ink: depth 4 gives column 3.
  // The raw outline is used where the fit has no point.
  const GLYPH_PLACE waist = left.at ? GLYPH_PLACE{on_left.x[left.at], on_left.y[left.at] - 1}
                                    : GLYPH_PLACE{left.row, depth_of(glyph.left(), left.row) - 1};
  if (const VERDICT corners = test_corners_of_8(glyph, right, waist); !corners.answer) return corners;
  const auto slant = slant_of_8(glyph, left, right);
  if (!slant) return refuse();
  if (slant->may_be_a) return accept(look_alikes("a8"));

  std::optional<GLYPH_VIEWS> straight;
  constexpr i32 LARGE = 25;
  const bool leans =
      (height > LARGE && slant->degrees >= 4) || (slant->degrees <= 25 && slant->degrees >= 18 - glyph.rows(51));
  // `straight` owns the upright copy and must outlive the reference to it below. With a slant of 0
  // the glyph itself is used.
  if (leans && slant->degrees) straight = straightened(glyph, slant->degrees);
  const GLYPH_VIEWS& upright = straight ? *straight : glyph;
  const i32 width = upright.width();
  const auto first_bay = [&](const POINT_CHAIN& bays) {
    const PEAKS found = chain_peaks(bays);
    return percent_of(found.count ? bays.y[found[0]] : 0, width);
  };
  // From here on `width` and the sides are those of the straightened glyph, so that the slant is
  // not taken for a bay on the left.
  if (first_bay(upright.left().notch) - first_bay(upright.right().notch) > 15) return refuse();
  const POINT_CHAIN& top = upright.top().fit;
  if (3 * chain_diagonal_cross_start(top, 0, 0) < chain_diagonal_cross_end(top, 0, 0)) return refuse();

  // A waist of many rows is that of a g, an s or a B.
  const i32 middle = (left.row + right.row) / 2;
  i32 above = middle, below = middle;
  while (runs_of(rows, above) == 1) --above;
  while (runs_of(rows, below) == 1) ++below;
  // Distance between the nearest rows that are not one stroke: rows 12 to 15 give 16 - 11 = 5. If
  // the middle row is not one stroke itself, both loops stand still and the result is 0.
  const i32 single = above == below ? 0 : below - above;
  if (percent_of(single, height - 1) >= 27) return accept(look_alikes("g8"));
  if (slant->degrees < 4 && width - on_right.y[right.at] - waist.column > GLYPH_VIEWS::part_of(width, 83) &&
      single > glyph.rows(26))
    return accept(look_alikes("sB8"));
  constexpr i32 CLEAR = 27;
  if (height >= CLEAR) return accept('8');
  // Counts how often each depth of the left side occurs below the waist. The array has one entry
  // more than the largest side, so a row without ink still has a place; such rows are left out of
  // the maximum.
  std::array<i32, GLYPH_SIDE + 1> rows_at{};
  for (i32 row = left.row + 1; row < std::min(height, upright.height()); ++row) ++rows_at[upright.left()[row]];
  const i32 most = range_max(rows_at, 0, width - 1);
  // Many rows at one depth mean a straight left side, as in a B. At height 20 with the waist at
  // row 8, the limit is 911 / 128 = 7 rows.
  return accept(most <= ((height - left.row) * 77 - 13) / 128 ? '8' : look_alikes("sB8"));
}

// Only the order of the classes tells it from a q, and from a g of one storey.
VERDICT verify_9(const GLYPH_VIEWS& glyph) {
  constexpr i32 G_OR_9 = look_alikes("9\x9C"), Q_OR_9 = look_alikes("9q");
  const RUN_PROFILE& rows = glyph.upright.runs;
  const POINT_CHAIN &left = glyph.left().fit, &right = glyph.right().fit, &bays = glyph.left().notch;
  const POINT_CHAIN &top = glyph.top().fit, &bottom = glyph.bottom().fit;
  const i32 width = glyph.width(), height = glyph.height();
  if (!chain_turns_nonneg_all(right) || right.angle[0] > 0) return refuse();
  const bool has_straight_back = chain_mean_abs_angle(right) < 15 && std::abs(chain_mean_angle(right)) < 10;
  const PEAKS found = chain_peaks(bays);
  if (found.count > 1) return refuse();
  i32 end = 0;
  if (found.count) {
    end = found[0];
    const i32 foot = chain_peak_feet(bays, end).left;
    if (percent_of(left.x[foot], height) < 8 || !chain_turns_nonneg(left, 0, foot + 1)) return refuse();
  } else {
    // Without a notch the bowl ends at the last point in the left half, and the side below must be
    // nearly straight.
    end = chain_last_y_at_most(left, width / 2);
    if (end < 0 || chain_mean_abs_angle(left, end, left.segs()) > 10) return refuse();
  }
  const i32 depth = left.y[end], row = left.x[end], share = percent_of(depth, width);
  if (share < 15 || is_outside(percent_of(row, height), 40, 85)) return refuse();
  // Refuses an upper left that is mostly one slanted line instead of a bowl. `row` is at least 40
  // percent of the height here, so it is a valid divisor.
  const i32 longest = range_argmax(left.dx, 0, end);
  if (percent_of(left.dx[longest], row) >= 81 && left.angle[longest] < -8) return refuse();
  bool has_low_bowl = false;
  if (share > 65 && percent_of(bays.y[end], width) < 10) {
    const i32 start = std::min(chain_last_y_at_most(left, width / 2) + 1, left.segs());
    has_low_bowl = !is_outside(percent_of(left.x[start], height), 40, 60);
  }
  const i32 top_from = chain_first_y_at_most(top, glyph.rows(51)), top_to = chain_last_y_at_most(top, glyph.rows(51));
  if (!chain_turns_nonneg(top, top_from, top_to)) return refuse();
  const i32 from = chain_first_y_at_most(bottom, (height + 2) / 4), to = chain_last_y_at_most(bottom, glyph.rows(51));
  if (!chain_turns_nonneg(bottom, from, to) || glyph.across.runs.share[4] > 20) return refuse();

  // The bowl is closed below.
  const auto begin = rows.runs.begin();
  const i32 parted = static_cast<i32>(std::count(begin, begin + row, 2));
  if (percent_of(parted, row) < 25) return refuse();
  // The share tested above is more than zero, so a row of two strokes exists and both searches end
  // on one.
  const i32 first = static_cast<i32>(std::find(begin, begin + row, 2) - begin);
  i32 last = row - 1;
  while (last > first && rows.runs[last] != 2) --last;
  // Starts in the middle of the bowl: first row 4 and last row 12 give row 8. If the way down to
  // the left reaches column 0, the bowl is open there.
  const GLYPH_PLACE inside{(first + last) / 2, width / 2};
  if (bitmap_diagonal_probe(glyph.upright, inside, WAY_UP::down, WAY_SIDE::left).column == 0) return refuse();
  if (rows.share[1] + rows.share[2] < 85) return refuse();
  // A shallow bay needs proof that ink closes it off. Probes go from its last free column: one
  // must not climb far if rows below are parted, and under 40 percent the other has to get at
  // least 3 steps, down and across together.
  if (share < 60) {
    const auto many = std::count_if(begin + row, begin + height, [](i32 strokes) { return strokes >= 2; });
    const GLYPH_PLACE start{row, depth - 1};
    const GLYPH_PLACE upper = bitmap_diagonal_probe(glyph.upright, start, WAY_UP::up, WAY_SIDE::right);
    if (percent_of(row - upper.row, height) >= 11 && many > 1) return refuse();
    const GLYPH_PLACE lower = bitmap_diagonal_probe(glyph.upright, start, WAY_UP::down, WAY_SIDE::right);
    if (share < 40 && many && lower.column - depth + lower.row - row < 3) return refuse();
  }
  const RUN_SHARES upper = run_profile_of_area(glyph.across, 0, 0, width - 1, row);
  if (upper.share[2] < 20 || is_outside(upper.pos[2], 30, 70)) return refuse();
  if (has_low_bowl && has_straight_back) return accept(Q_OR_9);
  // Without a notch, the low bowl with a straight back was the one way to be accepted.
  if (!found.count) return refuse();
  const MEASURE foot = point_of(bottom, to).x - point_of(bottom, from).x;
  const MEASURE head = point_of(top, top_to).x - point_of(top, top_from).x;
  // Values below 1 count as 1. A foot at least half as wide as the head suggests a curved tail: 6
  // against 12 gives the pair with g, 5 against 12 the pair with q.
  return accept(2 * std::max<i32>(foot, 1) >= std::max<i32>(head, 1) ? G_OR_9 : Q_OR_9);
}

}  // namespace zenk
