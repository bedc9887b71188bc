// The rules of s: two bays, the lower one open to the left and the upper one to the right.
//
// A 5, an 8 and a dollar sign have them, too: which of these the letter may be, hooks at its ends and strokes above the
// upper bay tell.
#include "Engine/classifiers/sisits/letters/letter_verifiers.h"

namespace zenk {
namespace {

// verify_s looks for one bay on each side, and later steps measure the letter against these two.
// find_left_bay also gives the step between the upper and lower end of the left side, which
// find_right_bay compares with the right one, so it has to run first. The widths from top_of_s and
// s_bottom_test then tell which bays are shallow enough to be probed for an opening, and the slant
// must be known before s_closed_test. A refusal on the way ends the work. What is left is narrowed
// to a set of look-alikes, and for large letters with little slant test_corner_of_5 has the last
// word.
struct BAY {
  i32 at = 0;  // point
  // Both are read from the fitted edge at the point the notch chain found; depth counts from the
  // bay's own side of the glyph.
  i32 row = 0, depth = 0;
  i32 from = 0, to = 0;  // points of its feet
  i32 angle = 0;
};

// Hooks at the end of a stroke, 0 to 2.
i32 s_hook_count(const GLYPH_VIEWS& glyph, const POINT_CHAIN& c, i32 start, i32 end) {
  const i32 span = c.x[end] - c.x[start];
  const i32 from = chain_first_x_at_least(c, c.x[start] + (span + 2) / 4);
  const i32 to = chain_last_x_at_most(c, c.x[start] + GLYPH_VIEWS::part_of(span, 96));
  i32 hooks = 0;
  // Begins at 1 or later because k - 1 is read, and stops at the first hook, so this pass adds at
  // most 1.
  for (i32 k = std::max(from, 1); k <= to && hooks == 0; ++k) {
    const bool turns_back = c.angle[k - 1] < 0 && (c.turn[k] > 70 || (k >= 2 && c.turn[k - 1] < 0));
    const bool goes_on = c.angle[k] > 20 || (k < to && (c.angle[k] < -20 || c.dx[k] < glyph.columns(45)));
    hooks += turns_back && goes_on;
  }
  // The second pass goes from the far end back and returns at its first hook; with the pass above
  // that makes at most 2.
  for (i32 k = to; k >= from + 1 && from >= 0; --k)
    if (c.angle[k] > 0 && (c.turn[k] > 70 || (k < end - 1 && c.turn[k + 1] < 0))) return hooks + 1;
  return hooks;
}

// The outline's upper or lower end, from stroke to stroke.
struct STROKE_END {
  i32 width = 0;  // columns; 0: no s ends like that
  i32 angle = 0, hooks = 0;
};

// The angle is taken over the points near the top before that range is widened by one point on
// each side for offset, span and hooks. With no point near the top, `offset` keeps the caller's
// value.
STROKE_END top_of_s(const GLYPH_VIEWS& glyph, i32& offset) {
  const POINT_CHAIN &top = glyph.top().fit, &dips = glyph.top().notch;
  const i32 width = glyph.width();
  STROKE_END end;
  i32 from = chain_first_y_at_most(top, glyph.rows(51)), to = chain_last_y_at_most(top, glyph.rows(51));
  if (from < 0) return end;
  end.angle = chain_mean_abs_angle(top, from, to);
  from = std::max(from - 1, 0), to = std::min(to + 1, top.segs());
  // Twice the distance from the glyph's middle to the middle of the top, positive to the right:
  // points at 8 and 18 in a width of 21 give 6.
  offset = top.x[from] + top.x[to] - (width - 1);
  const i32 span = top.x[to] - top.x[from];
  if (const PEAKS found = chain_peaks(dips); found.count && found.back() > from) {
    const i32 dip = found.back();
    if (percent_of(dips.y[dip], glyph.height()) > 15 || percent_of(dips.x[dip], width) < 40) return end;
  }
  end.hooks = s_hook_count(glyph, top, from, top.segs());
  if (percent_of(span, width) >= 60) end.width = span;
  return end;
}

STROKE_END s_bottom_test(const GLYPH_VIEWS& glyph) {
  const POINT_CHAIN &hull = glyph.bottom().hull, &bays = glyph.bottom().notch;
  const i32 width = glyph.width();
  STROKE_END end;
  const i32 last = chain_last_y_at_most(hull, (glyph.height() + 1) / 2), to = std::min(last + 1, hull.segs());
  for (const i32 bay : chain_peaks(bays))
    if (bay < to && (percent_of(bays.y[bay], glyph.height()) > 15 || percent_of(bays.x[bay], width) > 60)) return end;
  const i32 from = std::max(chain_first_y_at_most(hull, glyph.rows(51)), 0);
  end.angle = chain_mean_abs_angle(hull, from, last);
  end.hooks = s_hook_count(glyph, hull, std::max(from - 1, 0), to);
  // Counts from the glyph's left edge, not from the first point of the range as the span at the
  // top does.
  if (percent_of(hull.x[to], width) >= 60) end.width = hull.x[to];
  return end;
}

// A stroke closes the letter in its middle, as that of an 8 or a dollar sign.
bool s_closed_test(const GLYPH_VIEWS& glyph, i32 slant) {
  const POINT_CHAIN& ink = glyph.column_ink();
  const i32 width = glyph.width();
  if (ink.count < 6) return false;
  const i32 rise = glyph.rows(19);
  const auto stands_out = [&](i32 k) {
    const FEET feet = chain_peak_feet(ink, k);
    // An integer form of 45/128 to 83/128 of the width, with a small margin: at width 32 the peak
    // must lie in columns 12 to 20.
    return 128 * ink.x[k] > 45 * width + 19 && 128 * ink.x[k] < 83 * width - 19 && ink.y[k] - ink.y[feet.left] > rise &&
           ink.y[k] - ink.y[feet.right] > rise;
  };
  const PEAKS peaks = chain_peaks(ink);
  const i32* const found = std::find_if(peaks.begin(), peaks.end(), stands_out);
  if (found == peaks.end()) return false;
  const i32 peak = *found, full = percent_of(ink.y[peak], glyph.height() - 1);
  const auto [from, to] = chain_peak_feet(ink, peak);
  if (slant > 5 && full < 85) return false;
  if (percent_of(chain_area(ink, from, to), chain_area_all(ink)) < 20) return false;
  if (ink.x[to] - ink.x[from] <= glyph.columns(51) && range_max(ink.angle, from, peak - 1) >= 80 &&
      range_min(ink.angle, peak, to - 1) <= -80)
    return true;
  const RUN_SHARES strokes = run_profile_of_glyph(glyph.upright);
  if (full >= 85 && strokes.share[3] + strokes.share[4] > 15) return true;
  if (ink.x[from] < (width + 1) / 4 || 128 * ink.x[to] > 90 * width - 26) return false;
  const i32 most = glyph.rows(77);
  return range_max(ink.y, 0, from - 1) <= most && range_max(ink.y, to, ink.segs()) <= most;
}

VERDICT find_left_bay(const GLYPH_VIEWS& glyph, BAY& bay, i32& step) {
  const POINT_CHAIN &left = glyph.left().fit, &bays = glyph.left().notch;
  const i32 height = glyph.height();
  const PEAKS found = chain_peaks(bays);
  if (found.count != 1 || left.y[found[0]] == glyph.width()) return refuse();
  const i32 at = found[0];
  const auto [from, to] = chain_peak_feet(left, at);
  bay = {at, left.x[at], left.y[at], from, to, chain_mean_angle_capped(left, from, to)};
  // Negative when the lower end reaches further left: least distances of 3 above and 0 below give
  // -3.
  step = range_min(left.y, at, left.segs()) - range_min(left.y, 0, at);
  if (is_outside(percent_of(bay.row, height), 40, 85) || percent_of(left.x[from], height) < 8) return refuse();
  if (percent_of(left.x[from + 1], height) < 30 || !chain_turns_nonneg(left, 0, from + 1)) return refuse();
  if (bay.angle < -25) return refuse();
  return left.angle[left.segs() - 1] < -18 && chain_mean_abs_angle(left) < 23 ? refuse() : accept('s');
}

VERDICT find_right_bay(const GLYPH_VIEWS& glyph, const BAY& left, i32 step, BAY& bay) {
  const POINT_CHAIN &right = glyph.right().fit, &bays = glyph.right().notch, &coarse = glyph.right().coarse;
  const i32 width = glyph.width(), height = glyph.height();
  const PEAKS found = chain_peaks(bays);
  if (found.count != 1) return refuse();
  const i32 at = found[0];
  const auto [from, to] = chain_peak_feet(right, at);
  bay = {at, right.x[at], right.y[at], from, to, chain_mean_angle_capped(right, from, to)};
  // Taken the other way round than on the left, so a lower half shifted left by 3 gives -3 on both
  // sides and the comparison below finds no difference.
  const i32 other_step = range_min(right.y, 0, at) - range_min(right.y, at, right.segs());
  if (step < 0 && percent_of(std::abs(std::abs(step) - std::abs(other_step)), width) > 27) return refuse();
  if (is_outside(percent_of((left.row + bay.row) / 2, height), 30, 55)) return refuse();
  if (is_outside(percent_of(bay.row, height), 10, 50) || percent_of(right.x[to], height) < 20) return refuse();
  const MEASURE end = point_of(right, to - 1).x;
  if (percent_of(end, height) > 70) return refuse();
  // The coarse chain has points of its own, so the place is looked up by row instead of by index.
  if (!chain_turns_nonneg(coarse, chain_last_x_at_most(coarse, end), coarse.segs())) return refuse();
  if (to < right.segs() && range_max(right.turn, to, right.segs()) > 90) return refuse();
  return bay.angle > 25 || percent_of(std::abs(bay.depth - left.depth), width) > 55 ? refuse() : accept('s');
}

// Whether the paper of a bay leads on into the letter; `tested` says if that had to be asked.
VERDICT test_right_opening(const GLYPH_VIEWS& glyph, const BAY& bay, i32 top_width, i32 apart, bool& tested) {
  const POINT_CHAIN& right = glyph.right().fit;
  const i32 width = glyph.width();
  const bool is_clear = apart >= 15 && (bay.angle < -9 || point_of(right, bay.at - 1).angle >= 70);
  // Only a fairly shallow bay is probed. A letter that skips the probe is accepted, and verify_s
  // later reads `tested` to choose where it starts counting parted rows.
  tested = percent_of(bay.row, glyph.height()) > 15 && percent_of(bay.depth, top_width) < 65 && !is_clear;
  if (!tested) return accept('s');
  // depth counts from the right edge, so at width 30 and depth 12 the ink is at column 17 and the
  // probe starts on the paper at 18.
  const GLYPH_PLACE end =
      bitmap_diagonal_probe(glyph.upright, {bay.row, width - bay.depth}, WAY_UP::up, WAY_SIDE::left);
  const RUN_PROFILE& runs = glyph.upright.runs;
  if (bay.row - end.row - end.column + width - bay.depth < glyph.rows(19)) return refuse();
  return end.row > glyph.rows(13) && runs_of(runs, end.row) < 2 && runs_of(runs, end.row + 1) < 2 ? refuse()
                                                                                                  : accept('s');
}
VERDICT test_left_opening(const GLYPH_VIEWS& glyph, const BAY& bay, i32 bottom_width, i32 apart, bool& tested) {
  const bool is_clear = apart >= 15 && (bay.angle >= 10 || glyph.left().fit.angle[bay.at] < -69);
  tested = percent_of(bay.row, glyph.height()) < 85 && percent_of(bay.depth, bottom_width) < 65 && !is_clear;
  if (!tested) return accept('s');
  const GLYPH_PLACE end = bitmap_diagonal_probe(glyph.upright, {bay.row, bay.depth - 1}, WAY_UP::down, WAY_SIDE::right);
  const RUN_PROFILE& runs = glyph.upright.runs;
  // The probe starts at column depth - 1, so one that cannot move gives -1, and three steps down
  // or to the right are the least that pass.
  if (end.row - bay.depth - bay.row + end.column < 2) return refuse();
  return runs_of(runs, end.row) < 2 && runs_of(runs, end.row - 1) < 2 ? refuse() : accept('s');
}

constexpr i32 S_ONLY = look_alikes("sS"), S_OR_5 = look_alikes("sS5");

// The upper left corner of a large letter: that of a 5 is sharp.
VERDICT test_corner_of_5(const GLYPH_VIEWS& glyph, const BAY& left_bay, i32 answer, i32 strokes_above) {
  const POINT_CHAIN &left = glyph.left().fit, &right = glyph.right().fit;
  const i32 start = left.angle[0];
  // With a first step that is too flat, or steep with a sharp turn after it, the corner is not
  // judged; the share of two-run rows above the upper bay decides instead.
  if (start > -23 || (start < -70 && left.turn[1] > 64)) return strokes_above < 10 ? refuse() : accept(answer);
  const i32 k = first_index_at_least(left.angle, 0, left_bay.at, 30);
  // Step 0 is at most -23 here and cannot match, so this means that none was found, and k - 1
  // stays in range below.
  if (k <= 0) return accept(S_ONLY);
  if (left.angle[k] + left.turn[k] > 170) return refuse();
  // A sharp corner may be spread over two points a short step apart, so both turns count: 30 and
  // 28 give 58, which is enough with an angle above 40.
  const i32 before = left.dx[k - 1] <= glyph.rows(15) ? left.turn[k - 1] : 0;
  const bool is_sharp = left.turn[k] > 70 || (left.turn[k] + before >= 56 && left.angle[k] > 40) ||
                        range_max(left.angle, 1, left_bay.at) >= 70;
  const bool ends_alike = right.angle[0] >= 1 && point_of(left, left.count - 2).angle > 0;
  return accept(is_sharp || ends_alike ? answer : S_ONLY);
}

}  // namespace

VERDICT verify_s(const GLYPH_VIEWS& glyph) {
  const RUN_PROFILE& rows = glyph.upright.runs;
  const POINT_CHAIN &left = glyph.left().fit, &right = glyph.right().fit, &ink = glyph.row_ink();
  const i32 width = glyph.width(), height = glyph.height(), shape_percent = 100 * height / width;
  if ((shape_percent >= 321 && rows.share[2] < 25) || shape_percent < 50) return refuse();
  if (glyph.across.runs.share[4] > 5) return refuse();
  if (std::abs(chain_mean_abs_angle(glyph.top().hull) - chain_mean_abs_angle(glyph.bottom().hull)) > 26)
    return refuse();
  BAY lower, upper;
  i32 step = 0;
  if (const VERDICT found = find_left_bay(glyph, lower, step); !found.answer) return found;
  if (const VERDICT found = find_right_bay(glyph, lower, step, upper); !found.answer) return found;
  if (rows.share[2] < 10 && percent_of(std::min(lower.depth, upper.depth), width) < 30) return refuse();

  const i32 foot = range_argmax_last(ink.y, chain_last_x_at_most(ink, 2 * height / 3), ink.segs());
  const i32 bend = range_argmax(ink.turn, foot, ink.segs());
  i32 s_tail_count = point_of(ink, bend).turn >= 26 && bend == ink.segs() - 1 && ink.y[bend] >= width / 4;
  i32 top_offset = 0;
  const STROKE_END top = top_of_s(glyph, top_offset), bottom = s_bottom_test(glyph);
  if (!top.width || !bottom.width) return refuse();
  s_tail_count += top.hooks + bottom.hooks;
  if (upper.depth >= top.width / 2 && lower.depth >= bottom.width / 2 && lower.row <= upper.row) return refuse();
  const i32 apart = percent_of(std::abs(lower.row - upper.row), height);
  if (rows.share[1] + rows.share[2] < 85) return refuse();

  bool right_tested = false, left_tested = false;
  if (rows.share[2] > 10) {
    if (const VERDICT open = test_right_opening(glyph, upper, top.width, apart, right_tested); !open.answer)
      return open;
    if (const VERDICT open = test_left_opening(glyph, lower, bottom.width, apart, left_tested); !open.answer)
      return open;
  }

  // The axis, through the middles of what lies above and below the bays.
  const i32 left_above = range_argmin(left.y, 0, lower.at), right_above = range_argmin(right.y, 0, upper.at);
  const i32 left_below = range_argmin_last(left.y, lower.at, left.segs());
  const i32 right_below = range_argmin_last(right.y, upper.at, right.segs());
  SHAPE_TEST_OUT shape;
  if (left.y[left_above] > 1) {
    // The column midway between the two edges: at width 20, with the left edge 4 in and the right
    // edge 2 in, it is (4 - 2 + 20) / 2 = 11.
    const auto middle = [&](i32 l, i32 r) { return (left.y[l] - right.y[r] + width) / 2; };
    const i32 length =
        (left.x[left_below] + right.x[right_below]) / 2 - (left.x[left_above] + right.x[right_above]) / 2;
    shape.slant = -int_atan_deg(length, middle(left_below, right_below) - middle(left_above, right_above));
  }
  if (s_closed_test(glyph, shape.slant)) return refuse();

  // Where the right opening was probed, or the edge leaves the bay at 16 or more, the count starts
  // at the bay itself, otherwise one point earlier. The lower end mirrors this with one point
  // later.
  const i32 from = right_tested || point_of(right, upper.at).angle >= 16 ? upper.at : upper.at - 1;
  const i32 to = !left_tested && left.angle[lower.at] > -15 ? lower.at + 1 : lower.at;
  i32 parted = 0;
  for (i32 row = point_of(right, from).x; row <= point_of(left, to).x; ++row) parted += runs_of(rows, row) >= 2;
  if (percent_of(parted, height) > 13) return refuse();

  // 0 is kept for letters that lean or whose top lies far to the right, where the comparison is
  // not used; equal angles are therefore noted as 1.
  i32 rounder = bottom.angle == top.angle ? 1 : bottom.angle - top.angle;
  if (shape.slant >= 10 || top_offset >= glyph.columns(19)) rounder = 0;
  const i32 strokes = static_cast<i32>(std::count(rows.runs.begin(), rows.runs.begin() + upper.row, 2));
  // find_right_bay has refused a bay in the top tenth of the height, so upper.row is not 0 here.
  const i32 strokes_above = percent_of(strokes, upper.row);
  const i32 answer = rounder != 0 && rounder < 15 && strokes >= 4 ? S_ONLY : S_OR_5;
  // The low eight bits hold rounder, so -3 becomes 253, and strokes are shifted clear of them.
  // Five strokes at level 0 give 2560 + 253 = 2813.
  const i32 detail = strokes << (glyph.upright.level + 9) | (rounder & 0xff);
  // Two hooks or tails settle the set here, so none of the refusals below apply to such a letter.
  if (s_tail_count >= 2) return accept(look_alikes("sS$"), shape, detail);

  constexpr i32 SMALL = 13, LARGE = 16;
  if (width >= SMALL && right.y[right_below] == 0 && percent_of(left.y[left_above], width) < 15 && strokes_above < 10 &&
      percent_of(chain_diagonal_cross_start(left, 0, left.y[left_above]), chain_diagonal_cross_end(right, 0, 0)) < 40)
    return refuse();
  const i32 steepest = range_argmax_last(left.angle, 0, lower.at);
  if (left.angle[steepest] > 80 && chain_mean_angle(left, lower.from, steepest + 1) > 55) {
    const GLYPH_PLACE end =
        bitmap_diagonal_probe(glyph.upright, {lower.row, lower.depth - 1}, WAY_UP::up, WAY_SIDE::left);
    if (end.column > left.y[steepest] && end.row < left.x[steepest]) return refuse();
  }
  if (width < LARGE || shape.slant >= 11) return accept(answer, shape, detail);
  const bool is_deep = upper.depth >= width / 2 && lower.depth >= width / 2;
  if (is_deep && bottom.angle > 15 && lower.angle - upper.angle < 5) return refuse();
  const VERDICT corner = test_corner_of_5(glyph, lower, answer, strokes_above);
  // The corner's verdict was made without shape and detail, so an accepted answer is wrapped again
  // with both; a refusal passes on unchanged.
  return corner.answer ? accept(corner.answer, shape, detail) : corner;
}

}  // namespace zenk
