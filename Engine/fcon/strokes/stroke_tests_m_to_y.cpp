// Stroke tests of the small letters from m to y, and of the capitals that look like them.
#include <vector>

#include "Engine/fcon/strokes/stroke_tests.h"

namespace zenk {
namespace {

using OUT = SHAPE_TEST_OUT;

// The slant of an n whose left side bends, by its stem. 0: upright; nothing: no n. Slanted ones are straightened, and
// lose what stands out beside the stems.
std::optional<i32> straighten_n(const GLYPH_VIEWS& glyph, GLYPH_VIEWS& upright) {
  const POINT_CHAIN& side = glyph.left().fit;
  // The longest step of the left side stands for the stem. The two branches below replace its
  // angle by a mean where the side goes on bending after it, or where the stem lies far in and
  // bends inwards.
  const i32 longest = chain_longest_step(side), foot = glyph.rows(90);
  i32 angle = side.angle[longest];
  if (longest + 1 < side.segs() && side.x[longest + 1] < foot) {
    // The max keeps at least the longest step in the mean. It also covers a negative answer, when
    // no point reaches the foot row.
    angle = chain_mean_angle(side, longest, std::max(chain_first_x_at_least(side, foot), longest + 1));
  } else if (percent_of(side.y[longest], glyph.width()) >= 31 && side.turn[longest] < -15 &&
             range_max(side.angle, 0, longest - 1) < 55) {
    // The clamp keeps the start between the first point and the longest step, so that the mean is
    // never taken over an empty stretch.
    const i32 from = std::clamp(chain_last_x_at_most(side, glyph.rows(38)), 0, longest);
    angle = chain_mean_angle(side, from, longest + 1);
  }
  // Small glyphs may lean further the other way: 20 degrees pass at a height of 20 and are refused
  // at 40.
  if (angle < -35 || angle > (glyph.height() < 22 ? 30 : 15)) return {};
  // From here up the glyph counts as upright and the second argument is not filled, so a caller
  // must check for 0 before using it.
  if (angle >= -2) return 0;

  upright = straightened(glyph, -angle);
  const POINT_CHAIN& bays = upright.right().notch;
  if (percent_of(bays.y[chain_peak_point(bays)], upright.width()) > 20) return {};
  // One column is kept beyond the ink on each side. With a width of 30, a left margin of 3 and a
  // right one of 4, columns 2 to 26 stay, while the ink takes 3 to 25.
  const i32 from = std::max(upright.left()[upright.height() / 2] - 1, 0);
  const i32 to = std::min(upright.width() - upright.right()[upright.rows(51)] + 1, upright.width()) - 1;
  if (from >= to) return {};
  // Cutting changes the bitmap alone. The views still describe the uncut glyph until they are
  // built again, and if that fails there is no n.
  upright.upright = glyph_copy_rect(upright.upright, 0, from, upright.height() - 1, to);
  return glyph_views_build(upright) ? std::optional(angle) : std::nullopt;
}

// The bowl of a p: the right side comes back below it. Answers its row, and whether it is drawn as in italics.
struct BOWL {
  i32 row = 0;
  bool is_italic = false;
};
// Works upwards from the foot: first the lowest step where the right margin shrinks sharply, then
// the nearest sharp growth above it, whose end is the bottom of the bowl. The coarse chain is
// tried when the fine one gives no answer.
std::optional<BOWL> bowl_of_p(const GLYPH_VIEWS& glyph) {
  for (const POINT_CHAIN* chain : {&glyph.right().fit, &glyph.right().coarse}) {
    const POINT_CHAIN& c = *chain;
    const bool is_coarse = chain == &glyph.right().coarse;
    // The edge below the last row can serve as the fall. A last margin of 2 gives -63 degrees and
    // counts, a margin of 1 gives -45, and then the search starts at the last real step.
    i32 fall = int_atan_deg(1, -c.y[c.segs()]) < -50 ? c.segs() : c.segs() - 1;
    while (fall >= 0 && fall < c.segs() && c.angle[fall] >= -50) --fall;
    if (fall < 0) continue;
    // Ending two steps before the fall leaves at least one step between the two, for the part of
    // the stem under the bowl.
    const i32 rise = last_index_at_least(c.angle, 2, fall - 2, 51);
    if (rise < 0) continue;
    const i32 end = rise + 1;
    // No negative turn down to here means that the side bulges outwards all the way, as a plain
    // bowl does.
    if (chain_turns_nonneg(c, 0, end)) return BOWL{c.x[end], false};
    // Otherwise the bowl may begin lower, after a first stroke. The first step below -35 degrees
    // decides: it must start near the top and bulge from there on. The break leaves this loop
    // alone, so the coarse chain still gets its turn.
    for (i32 k = 1; k < end; ++k) {
      if (is_coarse && c.angle[k] > 40) break;
      if (c.angle[k] >= -35) continue;
      if (c.x[k] < glyph.rows(26) && chain_turns_nonneg(c, k, end)) return BOWL{c.x[end], true};
      break;
    }
  }
  return {};
}

// The right side of an r: an arm above, and no second stem below it.
bool has_arm_of_r(const GLYPH_VIEWS& glyph, i32 top_notch) {
  const POINT_CHAIN &c = glyph.right().fit, &bays = glyph.right().notch;
  const i32 height = glyph.height(), width = glyph.width(), limit = glyph.rows(77);
  const i32 from = chain_last_x_at_most(c, height / 2), to = chain_first_x_at_least(c, limit);
  // Somewhere between the middle and the limit the right margin must take 40 percent of the width,
  // which a second stem would prevent.
  if (from < 0 || to < 0 || percent_of(range_max(c.y, from, to), width) < 40 || c.count < 3) return false;

  const i32 bay = bays.y[chain_peak_point(bays)];
  // Bays one column deep are taken for roughness of the edge and do not count.
  const auto is_deep = [&](i32 peak) { return bays.y[peak] >= 2; };
  if (std::ranges::count_if(chain_peaks(bays), is_deep) >= 2 || percent_of(bay, width) > 60 ||
      (percent_of(top_notch, height) > 30 && bay > 2))
    return false;
  if (glyph.row_runs(0, limit - 1).share[3] >= 19 && top_notch <= 1 && bay > 1) return false;

  const i32 last = chain_last_x_at_most(c, limit);
  i32 first = 1;
  while (first <= last && c.turn[first] >= 0) ++first;
  if (last < 1 || first > last) return false;
  // Adds up the first unbroken row of negative turns, where the arm passes into the stem. Turns of
  // -20 and -15 followed by 5 give -35, and end stays at the point of the 5.
  i32 sum = 0, end = first;
  for (; end < c.segs() && c.turn[end] < 0; ++end) sum += c.turn[end];
  if (end < last && c.turn[end] >= 46 && c.dy[end - 1] > 2 && c.dy[end - 1] > glyph.columns(19)) return false;
  // A bend weaker than 10 degrees is no arm. One of 10 to 34 is refused too if the top notch is
  // deeper than a quarter of the height and no share of rows backs it.
  if (sum > -10 || (sum >= -34 && top_notch > height / 4 && !glyph.upright.runs.share[3])) return false;
  // A bend that lasts to the end of the chain needs no further proof. Any other must take the
  // margin inwards far enough.
  return end >= c.segs() || c.y[end] - c.y[first - 1] >= glyph.rows(19);
}

// Whether both margins of the top and the bottom arc suit an s.
bool has_arcs_of_s(const GLYPH_VIEWS& glyph) {
  const i32 height = glyph.height(), width = glyph.width();
  const POINT_CHAIN &top = glyph.top().fit, &top_bays = glyph.top().notch;
  const i32 first = first_index_at_most(top.y, 0, top.segs(), glyph.rows(51));
  const i32 last = last_index_at_most(top.y, 0, top.segs(), glyph.rows(51));
  if (first < 0 || first == last) return false;
  // One more point on each side is taken in, so that the width of the arc includes the slopes that
  // lead down from it.
  const i32 from = std::max(first - 1, 0), to = std::min(last + 1, top.segs());
  if (percent_of(top.x[to] - top.x[from], width) < 60) return false;
  const auto is_shallow = [&](const POINT_CHAIN& bays, i32 peak) { return percent_of(bays.y[peak], height) <= 15; };
  // Peaks of the notch chain are compared with points of the fit, so both chains must have the
  // same points. Only the last bay matters, and only when it lies past the start of the arc.
  if (const PEAKS peaks = chain_peaks(top_bays); peaks.count && peaks.back() > first)
    if (!is_shallow(top_bays, peaks.back()) || percent_of(top_bays.x[peaks.back()], width) < 40) return false;

  const POINT_CHAIN &bottom = glyph.bottom().hull, &bottom_bays = glyph.bottom().notch;
  const i32 end = last_index_at_most(bottom.y, 0, bottom.segs(), (height + 1) / 2);
  if (end < 0) return false;
  const i32 reach = std::min(end + 1, bottom.segs());
  // Bays past the end of the arc are ignored. The others must be shallow and lie in the left 60
  // percent, and having none at all is fine.
  return percent_of(bottom.x[reach], width) >= 60 && std::ranges::all_of(chain_peaks(bottom_bays), [&](i32 peak) {
           return peak >= reach || (is_shallow(bottom_bays, peak) && percent_of(bottom_bays.x[peak], width) <= 60);
         });
}

// A t's bar: the rows it fills, and where the right side leaves it.
struct BAR {
  i32 top = 0, bottom = 0;  // rows
};
// Takes the first peak of the row ink, from the top, that lies between 10 and 49 percent of the
// height and is full enough. The feet of that peak bound the bar.
std::optional<BAR> bar_of_t(const GLYPH_VIEWS& glyph) {
  const POINT_CHAIN& ink = glyph.row_ink();
  const i32 fullest = chain_peak_point(ink), height = glyph.height();
  for (const i32 peak : chain_peaks(ink)) {
    const i32 place = percent_of(ink.x[peak], height - 1);
    // A wide foot may hold more ink than the bar. A peak that is not the fullest therefore counts
    // if it comes near to it and the fullest lies low, at a height of 40 below row 27: (3600 - 26)
    // / 128.
    const bool is_second =
        ink.y[peak] > GLYPH_VIEWS::part_of(ink.y[fullest], 96) && ink.x[fullest] > (90 * height - 26) / 128;
    if (place < 10 || place > 49 || (peak != fullest && !is_second)) continue;
    const FEET feet = chain_peak_feet_strict(ink, peak);
    i32 end = feet.right;
    // A tail that falls by 14 degrees or less is not the edge of the bar, so it is left out, but
    // one step past the peak always stays.
    if (end > peak + 1 && ink.angle[end - 1] >= -14) --end;
    if (end == ink.segs() && end > peak + 1 && ink.angle[end - 1] > -10 && ink.x[end - 1] > ink.x[peak]) --end;
    return BAR{ink.x[feet.left], ink.x[end]};
  }
  return {};
}

// Answers a point of the right side's fit, not a row. The last point down to the bar's bottom is
// the fallback whenever no outward corner can be tied to the bar.
i32 end_of_bar_on_the_right(const GLYPH_VIEWS& glyph, const BAR& bar) {
  const POINT_CHAIN& c = glyph.right().fit;
  const i32 below = std::max(chain_last_x_at_most(c, bar.bottom), 0);
  if (c.count < 4 && chain_turns_nonneg_all(c) && chain_mean_y(c, 0, c.segs()) < glyph.width() / 4) return below;
  i32 k = below;
  while (k > 0 && c.turn[k] < 1) --k;
  if (k == 0) return below;
  i32 before = k;
  while (before > 0 && c.turn[before] >= 1) --before;
  // Follows the rows of equal margin from the start of the corner to find where it really begins
  // to bend.
  i32 next = c.x[before] + 1;
  while (next + 1 < glyph.height() && glyph.right()[next + 1] == glyph.right()[next]) ++next;
  // Half way between that row and the corner's last point must lie within the bar. With 12 and 14
  // it is row 13, which suits a bar from 9 to 15.
  const i32 middle = (c.x[k] + next) / 2;
  if (middle < bar.top || middle > bar.bottom) return below;
  i32 end = below;
  if (k == below && below < c.segs() && c.x[below + 1] < bar.bottom + 3) ++end;
  // A long last step already belongs to the stem and is given back. At a height of 40 the limit is
  // (600 + 49) / 128 = 5, so 6 rows are too long.
  if (end > k + 1 && c.dx[end - 1] > (15 * glyph.height() + 49) / 128) --end;
  return end;
}

// Both sides of a u are stems that bend inwards at the foot.
struct STEM_RULE {
  i32 least_if_round, least;  // percent of the height that the stem takes
  // Bounds of the stem's angle in degrees. Round means that no turn of the side is negative.
  i32 steepest, flattest_if_round, flattest;
  // Largest mean deviation from the stem's angle, tested on round sides alone.
  i32 deviation;
};
bool is_side_of_u(const GLYPH_VIEWS& glyph, const POINT_CHAIN& c, const STEM_RULE& rule, i32 sharpest_turn) {
  const bool is_round = chain_turns_nonneg_all(c);
  const i32 stem = chain_longest_step(c), angle = c.angle[stem];
  if (percent_of(c.dx[stem], glyph.height()) < (is_round ? rule.least_if_round : rule.least)) return false;
  if (angle < rule.steepest || angle > (is_round ? rule.flattest_if_round : rule.flattest)) return false;
  if (is_round && chain_mean_angle_dev(c, 0, c.segs(), angle) > rule.deviation) return false;
  const i32 sharpest = c.segs() > 1 ? range_argmin(c.turn, 1, c.segs() - 1) : 0;
  // Refuses a spike of the margin: it grows by more than 2, then shrinks by more than 2, and the
  // turn between is below the limit. A turn of -120 fails against -118.
  return !(sharpest > 0 && c.turn[sharpest] < sharpest_turn && c.dy[sharpest] < -2 && c.dy[sharpest - 1] > 2);
}

bool is_left_of_u(const GLYPH_VIEWS& glyph) {
  const POINT_CHAIN& c = glyph.left().fit;
  const i32 stem = chain_longest_step(c), angle = c.angle[stem], last = c.segs();
  // Values in the order of the fields. A stem of 20 rows in a height of 60 takes 33 percent:
  // enough for a side that is not round, too little for a round one.
  if (!is_side_of_u(glyph, c, {38, 25, -30, 15, 26, 25}, -118)) return false;
  // Below the stem the side must not swing back outwards by more than 15 degrees on the mean.
  if (stem + 1 < last && chain_mean_angle(c, stem + 1, last) - angle < -15) return false;
  i32 changes = 0;
  // Climbs from the foot while the margin is deep and limits the whole bend. A last step of 70
  // degrees gives 20; with a turn of 40 and a step of 30 above it, the sum is 60 + 40 = 100, which
  // still passes.
  for (i32 k = last - 1; k >= 0 && c.y[k] > glyph.height() / 2; --k) {
    if (90 - c.angle[k] + changes > 120) return false;
    changes += std::max(c.turn[k], 0);
  }
  if (chain_mean_angle(c, 0, last) > 22) return false;
  if (chain_turns_nonneg_all(c) && stem > 0 && chain_mean_angle(c, 0, stem) < -35 && c.x[stem] > glyph.rows(15))
    return false;
  // Close to the foot the side must not turn sharply and run outwards again.
  for (i32 k = 1; k < last; ++k)
    if (c.x[k] > glyph.rows(109) && c.turn[k] < -20 && c.angle[k] < -20) return false;
  return true;
}

bool is_right_of_u(const GLYPH_VIEWS& glyph) {
  const POINT_CHAIN& c = glyph.right().fit;
  const i32 stem = chain_longest_step(c), half = glyph.height() / 2;
  if (c.segs() < 1 || chain_mean_angle(c, 0, c.segs()) < -18) return false;
  // An early inward dent in the upper half is refused, unless the side starts by running inwards
  // at 25 degrees or more.
  if (c.count > 2 && c.x[1] < half && c.turn[1] < -35 && c.angle[0] < 25) return false;
  if (!is_side_of_u(glyph, c, {35, 25, -20, 22, 36, 23}, -110)) return false;
  // A stem this long fixes the slant well, so its limit is tighter than the -20 of the rule above.
  if (percent_of(c.dx[stem], glyph.height()) >= 61 && c.angle[stem] < -13) return false;
  const i32 middle = std::max(chain_last_x_at_most(c, half), 0);
  // A small margin at the middle passes at once. A larger one passes if the chain's low point is
  // not above it, or if nothing below it stands out further.
  return middle == 0 || c.y[middle] <= glyph.height() / 4 || chain_low_point(c) >= middle ||
         range_argmin(c.y, middle, c.segs()) == middle;
}

// The first strokes of a w or y end in serifs: much ink in the top rows, and then little.
bool has_serifs_at_top(const GLYPH_VIEWS& glyph) {
  const POINT_CHAIN& ink = glyph.row_ink();
  // When the first step is level or gains ink, the serifs still go on there, and the fall is
  // looked for in the second step.
  const i32 fall = ink.segs() > 1 && ink.angle[0] > -1 ? 1 : 0;
  // The fall must lose enough ink and begin near the top. The limit for its row is taken from the
  // width, not from the height.
  return ink.segs() > 0 && ink.angle[fall] < -40 && -ink.dy[fall] > glyph.columns(26) &&
         ink.x[fall] < GLYPH_VIEWS::part_of(glyph.width(), 19);
}

// The two valleys between the strokes of a w.
bool has_valleys_of_w(const GLYPH_VIEWS& glyph, bool is_mended) {
  const POINT_CHAIN &bays = glyph.top().notch, &top = glyph.top().fit;
  const i32 height = glyph.height();
  const PEAKS peaks = chain_peaks(bays);
  if (peaks.count < 2 || peaks.count > 3) return false;
  i32 a = peaks[0], b = peaks[1];
  if (peaks.count == 3) {
    // Of three bays the last is always the second valley. The first is passed over for the middle
    // one if it is shallow.
    if (bays.y[peaks[0]] <= glyph.rows(13)) a = peaks[1];
    b = peaks[2];
  } else {
    // With two bays, each must be nearly as deep as the whole margin above the ink, so that the
    // strokes beside it reach close to the top.
    const auto is_deep = [&](i32 peak) { return bays.y[peak] >= top.y[peak] - glyph.rows(19); };
    if (!is_deep(a) || !is_deep(b)) return false;
    const RUN_SHARES& columns = glyph.across.runs;
    const bool looks_like_other = bays.x[a] > glyph.columns(90) && chain_mean_abs_angle(top, 0, a) > 15;
    const bool has_stems =
        columns.share[2] >= 36 && columns.pos[2] >= 66 && columns.share[1] >= 61 && columns.pos[1] < 40;
    if (!is_mended && (looks_like_other || has_stems)) return false;
  }
  // A margin as high as the glyph means a column without ink, so the strokes do not join there.
  if (top.y[a] == height || top.y[b] == height) return false;
  const i32 first = percent_of(bays.y[a], height), second = percent_of(bays.y[b], height);
  const i32 least = is_mended ? 20 : 25;
  // The limits are not symmetric: depths of 62 and 30 percent pass, while 30 and 62 do not, since
  // the second may exceed the first by 30 at most.
  return first >= least && second >= least && first - second <= 50 && second - first < 31;
}

// A bar that joins the tops, or slant, hides the valleys.
std::optional<GLYPH_VIEWS> mended_w(const GLYPH_VIEWS& glyph) {
  const POINT_CHAIN& ink = glyph.row_ink();
  const i32 height = glyph.height(), width = glyph.width();
  const PEAKS peaks = chain_peaks(ink);
  // A row in the top quarter that fills 90 percent of the width is taken for a joining bar. The
  // glyph is then cut where that ink has faded, unless this would take more than 40 percent of the
  // height.
  if (peaks.count && ink.x[peaks[0]] <= (height + 2) / 4 && percent_of(ink.y[peaks[0]], width) >= 90) {
    const i32 row = ink.x[chain_peak_feet(ink, peaks[0]).right];
    if (percent_of(row, height) > 40) return {};
    GLYPH_VIEWS below{.upright = glyph_copy_rect(glyph.upright, row, 0, height - 1, width - 1), .across = {}};
    return glyph_views_build(below) ? std::optional(below) : std::nullopt;
  }
  const POINT_CHAIN &left = glyph.left().fit, &right = glyph.right().fit;
  const i32 lean = (chain_mean_angle(left, 0, left.segs()) + chain_mean_angle(right, 0, right.segs())) / 2;
  if (std::abs(lean) < 6) return {};
  return straightened(glyph, lean);
}

// The opening between the arms of a y.
bool has_fork(const GLYPH_VIEWS& glyph) {
  const POINT_CHAIN &bays = glyph.top().notch, &top = glyph.top().fit;
  const i32 height = glyph.height();
  i32 forks = 0;
  for (const i32 peak : chain_peaks(bays)) {
    // At a height of 40, the valley must lie 2 to 29 rows down and its notch must be deeper than
    // 10.
    const bool is_fork = top.y[peak] > 1 && 4 * top.y[peak] < 3 * height && bays.y[peak] > height / 4;
    if (percent_of(bays.y[peak], height) > 65 && glyph.across.runs.share[1] > 75) return false;
    forks += is_fork;
  }
  // Exactly one fork is wanted; two or more are refused just like none.
  return forks == 1;
}

}  // namespace

// Never refuses. Without a foot the style stays as the caller set it.
bool stroke_test_m(const GLYPH_VIEWS& glyph, OUT& out) {
  if (glyph.has_foot(glyph.rows(70), glyph.rows(90), glyph.rows(90), 3)) out.style = OUT::SERIF;
  return true;
}

bool stroke_test_n(const GLYPH_VIEWS& glyph, OUT& out) {
  const POINT_CHAIN &right = glyph.right().fit, &right_bays = glyph.right().notch, &side = glyph.left().fit;
  const i32 height = glyph.height(), width = glyph.width();
  // In small print, two full columns are the stems of an upright n.
  bool is_small = false;
  const i32 deepest = chain_peak_point(right_bays);
  // The ink of two stems rises above the level twice, whatever their thickness: with a level of
  // 18, columns of 3, 20, 21, 4 and 19 count as two. This switches off the area test below, but
  // not the test of turns.
  if (height < 24 && (deepest == 0 || right_bays.y[deepest] >= 1) && glyph.column_ink().count >= 3) {
    const i32 level = glyph.rows(115);
    i32 stems = 0;
    bool is_above = false;
    for (i32 column = 0; column < width; ++column) {
      const bool now = glyph.across.ink.sample[column] > level;
      stems += now && !is_above, is_above = now;
    }
    is_small = stems == 2;
  }
  bool is_curved = !is_small && percent_of(chain_area_all(glyph.left().notch), width * height) < 9;
  if (!is_curved) {
    // Sharp turns are looked for in the middle half of the side. The check of from against to
    // guards against an empty stretch.
    const i32 from = chain_first_x_at_least(side, height / 4), to = chain_last_x_at_most(side, height - height / 4);
    is_curved = from >= 0 && from <= to && range_min(side.turn, from, to) < -70;
  }
  const i32 longest = chain_longest_step(right);
  // A nearly upright step over more than half of the right side outweighs both signs of a bend.
  if (2 * right.dx[longest] > height && right.angle[longest] < 5) is_curved = false;

  GLYPH_VIEWS straight;
  const GLYPH_VIEWS* upright = &glyph;
  i32 angle = 0;
  const POINT_CHAIN& legs = glyph.bottom().notch;
  // Straightening needs an opening between the legs. Without one the glyph is judged as it stands,
  // with an angle of 0.
  if (is_curved && range_max(legs.y, 1, legs.segs()) >= 2) {
    const auto found = straighten_n(glyph, straight);
    if (!found) return false;
    angle = *found;
    if (angle) upright = &straight;
  }
  // Looks at the lower half of the straightened glyph if there is one. Serif and sans are told
  // apart only at angle 0, where the glyph itself is used and its row numbers hold; otherwise the
  // style may stay unset.
  if (upright->row_runs(upright->height() / 2, upright->height() - 1).share[3])
    out.style = OUT::ITALIC;
  else if (angle == 0)
    out.style = upright->has_foot(glyph.rows(70), glyph.rows(90), glyph.rows(90), 2) ? OUT::SERIF : OUT::SANS;
  out.slant = -angle;
  return true;
}

bool stroke_test_o(const GLYPH_VIEWS& glyph, OUT& out) {
  // Skips two rows at each end, where the arc is flat. Up to five rows of height, both fall on the
  // same row.
  const i32 top = std::min(2, glyph.height() - 1), bottom = std::max(glyph.height() - 3, top);
  // Slant is positive when the glyph leans to the right. If the middle goes from 12 to 8 over 20
  // rows down, the angle is -11 and the slant 11.
  out.slant = -int_atan_deg(bottom - top, glyph.middle_of(bottom) - glyph.middle_of(top));
  return true;
}

bool stroke_test_p(const GLYPH_VIEWS& glyph, OUT& out) {
  const auto bowl = bowl_of_p(glyph);
  if (!bowl) return false;
  for (const POINT_CHAIN* side : {&glyph.left().fit, &glyph.left().coarse}) {
    const RUN stem = chain_straight_run(*side, ANY_ANGLE, 15);
    // The stem must run straight over 40 percent of the height. If neither chain has such a run,
    // the answer is no and out is untouched.
    if (percent_of(stem.length, glyph.height()) < 40) continue;
    out.slant = -chain_angle(*side, stem.start, stem.end);
    if (bowl->is_italic)
      out.style = OUT::ITALIC;
    else
      out.style = glyph.has_foot(bowl->row, bowl->row + 1, bowl->row + 1, 1) ? OUT::SERIF : OUT::SANS;
    return true;
  }
  return false;
}

bool stroke_test_q(const GLYPH_VIEWS& glyph, OUT& out) {
  const POINT_CHAIN& right = glyph.right().fit;
  const i32 stem = chain_longest_step(right);
  // No minus here: the right margin is counted from the right edge, so it grows downwards when the
  // stem leans to the right. The value is set even if the answer is no.
  out.slant = right.angle[stem];
  return percent_of(right.dx[stem], glyph.height()) >= 35 && out.slant < 27;
}

bool stroke_test_r(const GLYPH_VIEWS& glyph, OUT& out) {
  const POINT_CHAIN &bays = glyph.top().notch, &ink = glyph.row_ink();
  const i32 notch = bays.y[chain_peak_point(bays)];
  if (!has_arm_of_r(glyph, notch)) return false;
  // At a height of 40 this is row 26: (3440 - 22) >> 7. The max keeps the row from going negative.
  const i32 row = std::max((86 * glyph.height() - 22) >> 7, 0), from = chain_first_x_at_least(ink, row);
  if (notch == 0 || from < 0) return true;
  const i32 foot = range_max(ink.y, from, ink.segs()), stem = glyph.upright.ink.sample[row];
  // The foot must be wider by more than 2 columns and clearly so in proportion: 9 against a stem
  // of 6 is a serif, 14 against 12 is not.
  if (foot > stem + 2 && percent_of(stem, foot) < 82) out.style = OUT::SERIF;
  return true;
}

bool stroke_test_s(const GLYPH_VIEWS& glyph, OUT& out) {
  const POINT_CHAIN &left = glyph.left().notch, &right = glyph.right().notch;
  const PEAKS a = chain_peaks(left), b = chain_peaks(right);
  if (a.count != 1 || b.count != 1 || !has_arcs_of_s(glyph)) return false;

  // From the middle of the upper arc to that of the lower one.
  const POINT_CHAIN &l = glyph.left().fit, &r = glyph.right().fit;
  // The least margin above the single bay marks where the upper arc stands out furthest on that
  // side. The same is done below the bay for the lower arc.
  const i32 upper_left = range_argmin(l.y, 0, a[0]), upper_right = range_argmin(r.y, 0, b[0]);
  // Still an s, but the slant is left as it was.
  if (l.y[upper_left] <= 1) return true;
  const i32 lower_left = range_argmin_last(l.y, a[0], l.segs()), lower_right = range_argmin_last(r.y, b[0], r.segs());
  const i32 top = (l.x[upper_left] + r.x[upper_right]) >> 1, bottom = (l.x[lower_left] + r.x[lower_right]) >> 1;
  // Middle between the two sides: margins of 4 and 2 in a width of 20 give (4 - 2 + 20) / 2 = 11.
  const i32 top_middle = (l.y[upper_left] - r.y[upper_right] + glyph.width()) >> 1;
  const i32 bottom_middle = (l.y[lower_left] - r.y[lower_right] + glyph.width()) >> 1;
  if (bottom > top) out.slant = -int_atan_deg(bottom - top, bottom_middle - top_middle);
  return true;
}

bool stroke_test_t(const GLYPH_VIEWS& glyph, OUT& out) {
  const auto bar = bar_of_t(glyph);
  if (!bar) return false;
  const POINT_CHAIN& c = glyph.right().fit;
  const i32 end = end_of_bar_on_the_right(glyph, *bar);
  // Nothing of the side is left below the bar, so there is no stem.
  if (end >= c.segs()) return false;
  // The foot goes on to the right: is it a hook?
  i32 hook = c.segs() - 1;
  while (hook > end && c.turn[hook] >= 1) --hook;
  if (hook > end + 1 && c.turn[hook] < 0 && c.dx[hook - 1] <= GLYPH_VIEWS::part_of(c.dx[hook - 2], 51)) --hook;
  // The search upwards gets back to the end of the bar only if every turn below it is at least 1,
  // so no bend leads into a hook. In the other case the style is not touched.
  if (hook == end || hook == 0) out.style = OUT::SANS;
  return true;
}

bool stroke_test_u(const GLYPH_VIEWS& glyph, OUT& out) {
  if (!is_left_of_u(glyph) || !is_right_of_u(glyph)) return false;
  const POINT_CHAIN &left = glyph.left().fit, &right = glyph.right().fit, &bays = glyph.bottom().notch;
  const PEAKS peaks = chain_peaks(bays);
  if (peaks.count > 2) return false;
  const bool has_foot = peaks.count && bays.y[peaks.back()] > 1;
  const bool has_head = glyph.has_head(glyph.rows(42), glyph.rows(70), glyph.rows(42), 2);
  const i32 upper = glyph.rows(38), lower = glyph.rows(70);
  // Answers segs() when no point from here on has a turn below 1.
  const auto first_bend = [](const POINT_CHAIN& c, i32 from) {
    while (from < c.segs() && c.turn[from] >= 1) ++from;
    return from;
  };
  // Starts at the outermost point of the upper part, so that bends of a serif above it are not
  // taken. The max keeps one step in the range.
  const i32 i = first_bend(left, range_argmin(left.y, 0, std::max(chain_last_x_at_most(left, upper), 1)));
  const i32 j = first_bend(right, 1);
  if (i < left.segs() - 1 && j < right.segs() - 1) {
    const i32 row = right.x[j], apart = std::abs(left.x[i] - row);
    // A bend this low belongs to the foot and says nothing about serifs, so without a head the
    // style stays open.
    if (row > lower) {
      if (has_head) out.style = OUT::SERIF;
      return true;
    }
    if (row >= upper && right.turn[j] < -120) return false;
    const bool goes_on = first_bend(right, j + 1) >= right.segs();
    // Bends at nearly the same height on both sides, with a smooth right side below and no foot,
    // are serifs on both stems. Being 2 rows apart is allowed at any height.
    if (row < upper && (apart < 3 || apart < glyph.rows(6)) && goes_on && !has_foot) {
      out.style = OUT::SERIF;
      return true;
    }
  }
  out.style = has_head ? OUT::SERIF : OUT::SANS;
  return true;
}

bool stroke_test_w(const GLYPH_VIEWS& glyph, OUT& out) {
  if (has_valleys_of_w(glyph, false)) {
    if (has_serifs_at_top(glyph)) out.style = OUT::SERIF;
    return true;
  }
  // The second try uses looser depths and drops the look-alike checks for two bays. What passes
  // this way is always given as serif.
  const auto mended = mended_w(glyph);
  if (!mended || !has_valleys_of_w(*mended, true)) return false;
  out.style = OUT::SERIF;
  return true;
}

bool stroke_test_y(const GLYPH_VIEWS& glyph, OUT& out) {
  // The style is the only thing decided here; a glyph with one clear fork keeps the style it came
  // with.
  if (!has_fork(glyph) && has_serifs_at_top(glyph)) out.style = OUT::SERIF;
  return true;
}

}  // namespace zenk
