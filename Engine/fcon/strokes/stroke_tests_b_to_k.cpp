// Stroke tests of the small letters from b to k.
//
// In small letters the serifs stand at the foot of the stem, and italics go on into the next letter instead: where a
// bowl is open below, or three strokes cross a row that has two in upright type, the letter is of an italic.
#include <vector>

#include "Engine/fcon/strokes/stroke_tests.h"

namespace zenk {
namespace {

using OUT = SHAPE_TEST_OUT;

// The mean over a round side is coarse. Unless the caller trusts it, a small slant is dropped and
// `out` stays as it was: at height 16 a slant of 7 is ignored and one of 9 taken.
void set_slant_of_side(const GLYPH_VIEWS& glyph, OUT& out, bool trusts_little) {
  const POINT_CHAIN& side = glyph.left().fit;
  const i32 slant = -chain_mean_angle(side, 0, side.segs());
  if (trusts_little || slant > (glyph.height() < 18 ? 8 : 4)) out.slant = slant;
}

// The end of an arc, above or below, does not curl in. At the top a curl is a serif.
bool is_open_arc(const EDGE_PROFILE& profile, i32 width, i32 height, bool is_top, OUT& out) {
  // An index into `notch` serves for `fit` as well, here and in the tests below.
  const POINT_CHAIN &fit = profile.fit, &notch = profile.notch;
  const PEAKS bays = chain_peaks(notch);
  if (bays.count == 0) {
    // Without a bay the arc is open unless a nearly level piece covers 66 percent of the width or
    // more, which is a bar and no arc.
    const RUN run = chain_straight_run(fit, -35, 15);
    return run.length == 0 || percent_of(fit.x[run.end] - fit.x[run.start], width) < 66;
  }
  const i32 half = range_max(profile.sample, 0, profile.count - 1) / 2;
  if (bays.count >= 2 || fit.y[bays[0]] > half) {
    // After the bay, the second one if there are several, the edge must stay away from the box.
    // Coming back to less than half of the greatest depth means that the end curls in.
    if (range_min(fit.y, bays[bays.count >= 2], fit.segs()) < half) return false;
    if (bays.count == 1) return true;
  }
  // What remains is a small bay near the right end: at 58 percent of the width or later, and no
  // deeper than 15 percent of the height.
  if (percent_of(fit.x[bays[0]], width) < 58 || percent_of(fit.y[bays[0]], height) > 15) return false;
  if (is_top) out.style = OUT::SERIF;
  return true;
}

// The bowl of a d hangs at its stem: the left side comes in above it and goes out again. Answers its row.
std::optional<i32> row_of_d_bowl(const GLYPH_VIEWS& glyph) {
  const POINT_CHAIN &fit = glyph.left().fit, &coarse = glyph.left().coarse;
  const i32 height = glyph.height(), width = glyph.width(), last = fit.segs() - 1;
  if (last >= 0 && fit.dx[last] > glyph.columns(15) && fit.turn[last] < 0) return {};
  // The coarse fit is tried only when the fine one has no usable swing. Once a swing is found, its
  // answer is final.
  for (const POINT_CHAIN* chain : {&fit, &coarse}) {
    const POINT_CHAIN& c = *chain;
    const auto swing = chain_find_zigzag(c, -1, 50, 0, height + 1);
    if (!swing || swing->second == 0 || !chain_turns_nonneg(c, swing->second, c.segs())) continue;
    const i32 fall = swing->second, row = c.x[fall];
    // At height 40 the bowl must begin from row 5 to row 24.
    const bool is_in_place = 8 * row >= height && 5 * row <= 3 * height;
    // The swing has to begin near the top, at height 40 above row 6, so that the part over the
    // bowl is the whole ascender and not a dent in it.
    const bool starts_above = c.x[swing->first] < std::max(height / 7, 1) + 1 && swing->first != fall;
    if (c.turn[fall + 1] > 84 || !is_in_place || !starts_above || c.y[fall] < width / 2 || c.y[fall] >= width)
      return {};
    const i32 lowest = c.x[range_argmin(c.y, fall, c.segs())];
    // From the top of the bowl to its leftmost row a d shows two strokes; three in more than a
    // third of the rows are another letter.
    if (glyph.row_runs(row, lowest).share[3] > 33) return {};
    // Beside the ascender at least a quarter of the width stays empty: 5 columns at width 18.
    return range_min(c.y, 0, fall) >= (width + 2) / 4 ? std::optional(row) : std::nullopt;
  }
  return {};
}

// Whether the bar of an e closes its eye above row `mouth`. `eye`: the columns of the rows above.
bool has_bar(const GLYPH_VIEWS& glyph, const GLYPH_PROFILES& eye, i32 mouth) {
  const POINT_CHAIN& ink = glyph.row_ink();
  if (percent_of(mouth, glyph.height()) < 33) return false;
  // Finds the last steep loss of ink down to the mouth, which is the lower edge of the bar. It
  // cannot be the first piece, since there must be ink above it.
  i32 fall = -1;
  for (i32 k = 0; k < ink.segs() && ink.x[k] <= mouth; ++k)
    if (ink.angle[k] <= -70) fall = k;
  if (fall < 1) return false;
  // Looks at the last tenth above the mouth: for mouth 40, rows 37 to 39. A row filled to more
  // than 82 percent of the width settles it.
  const i32 fullest = range_max(glyph.upright.ink.sample, 9 * mouth / 10 + 1, mouth - 1);
  if (percent_of(fullest, glyph.width()) > 82) return true;
  const POINT_CHAIN& top = glyph.top().fit;
  // The eye is turned, so its right edge is the underside of the ink. This is the extent from the
  // top of the letter to that underside, in the middle column.
  const i32 room = eye.width - eye.right[eye.height / 2];
  if (percent_of(room, glyph.height()) < 32 || percent_of(ink.y[fall], eye.height) < 81) return false;
  // Without a nearly full row the top must be a real arch: bent by more than 20 degrees on
  // average, without falling off to one side.
  return chain_mean_angle(top, 0, top.segs()) >= -9 && chain_mean_abs_angle(top, 0, top.segs()) > 20;
}

bool is_good_eye(const GLYPH_VIEWS& glyph, const GLYPH_PROFILES& eye, i32 mouth) {
  const std::array<i32, RUN_SHARES::CLASSES>& share = eye.runs.share;
  // When few columns cross two strokes, the eye is filled with ink or very flat, and the bar must
  // be proved by other means.
  if (share[2] < 15) return !share[3] && has_bar(glyph, eye, mouth);
  const POINT_CHAIN& bottom = eye.right.coarse;
  const i32 from = std::max(chain_last_x_at_most(bottom, glyph.width() / 2), 0);
  // Columns through the eye cross the arch and the bar, never more. Those columns must centre near
  // the middle, and the bar's underside may not bend back in the right half.
  return !share[3] && !share[4] && eye.runs.pos[2] >= 35 && eye.runs.pos[2] <= 70 &&
         chain_turns_nonneg(bottom, from, bottom.segs());
}

// An e whose mouth is closed by a thin stroke still has strokes in the order of one.
bool is_closed_e(const GLYPH_VIEWS& glyph) {
  const POINT_CHAIN& right = glyph.right().fit;
  const auto runs_of = [](const RUN_PROFILE& runs, i32 rows) {
    return run_sequence_code(std::span(runs.runs).first(runs.count), rows);
  };
  // The codes are octal, a digit for each change in the number of strokes. 0131 reads one, three,
  // one: the left side, then arch, bar and lower arc, then the right side.
  const i32 columns = runs_of(glyph.across.runs, glyph.rows(13)), rows = runs_of(glyph.upright.runs, 1);
  const i32 shape = 100 * glyph.height() / glyph.width();
  const INK_PROFILE& ink = glyph.upright.ink;
  // The fullest row has to be the bar, so it must nearly span the width and lie between 36 and 59
  // percent of the height.
  const i32 bar = range_argmax(ink.sample, 0, ink.count - 1), place = percent_of(bar, glyph.height() - 1);
  return chain_turns_nonneg_all(glyph.right().coarse) && chain_turns_nonneg_all(glyph.top().coarse) &&
         chain_turns_nonneg_all(glyph.bottom().coarse) && (columns == 0131 || columns == 01321) && rows == 012121 &&
         shape >= 81 && shape <= 125 && percent_of(ink.sample[bar], glyph.width()) >= 95 && place >= 36 &&
         place <= 59 && chain_mean_abs_angle(right, 0, right.segs()) >= 16;
}

// The row of an f's bar, found below its hook.
std::optional<i32> row_of_f_bar(const GLYPH_VIEWS& glyph) {
  const POINT_CHAIN &right = glyph.right().fit, &ink = glyph.row_ink();
  const i32 last = std::max(chain_first_x_at_least(right, glyph.height() / 2), 1);
  // The right side goes in most steeply under the hook. Peaks of ink above that row belong to the
  // hook and are not candidates.
  const i32 hook = right.x[range_argmax(right.angle, 0, last - 1)] + 1;
  std::optional<i32> bar;
  const PEAKS peaks = chain_peaks(ink);
  for (i32 i = peaks.count - 1; i >= 0 && ink.x[peaks[i]] > hook; --i) {
    const i32 fall = first_index_at_most(ink.angle, peaks[i], ink.segs() - 1, -20);
    if (fall < 0 || percent_of(ink.x[fall + 1], glyph.height()) > 65) continue;
    // Two peaks that both fit leave it open which is the bar, so there is no answer.
    if (bar) return {};
    bar = ink.x[peaks[i]];
  }
  if (bar) return bar;
  // With no peak the hook may run into the bar. Two strokes over each other in at least 15 percent
  // of the columns show both, and the hook's row then stands for the bar.
  const RUN_PROFILE above = run_profile_of_area(glyph.across, 0, 0, glyph.width() - 1, hook);
  return above.share[2] < 15 ? std::nullopt : std::optional(hook);
}

// How far the stem of an f leans, below and above its bar.
i32 slant_of_f_stem(const GLYPH_VIEWS& glyph) {
  const POINT_CHAIN &side = glyph.left().fit, &bays = glyph.left().notch;
  i32 slant = 0;
  bool has_bay = false;
  for (const i32 peak : chain_peaks(bays)) {
    if (bays.y[peak] < 2) continue;
    has_bay = true;
    const FEET bay = chain_peak_feet(side, peak);
    // The longest piece from the bay on is the stem. Neighbours that turn by less than 15 degrees
    // are added, so that a small kink does not shorten it.
    i32 from = range_argmax(side.dx, bay.left, side.segs() - 1), to = from + 1;
    if (from < 0) continue;
    if (to < side.segs() && std::abs(side.turn[to]) < 15) ++to;
    if (from > 0 && std::abs(side.turn[from]) < 15) --from;
    // Pieces under 21 percent of the height are too short to measure. Of several bays, the last
    // that is long enough decides.
    if (percent_of(side.x[to] - side.x[from], glyph.height()) >= 21) slant = -chain_angle(side, from, to);
  }
  if (has_bay) return slant;
  // With no bay on the left there is no bar to go by, so the longest piece below the hook is used.
  const i32 from = std::max(chain_first_x_at_least(side, glyph.rows(13)), 0);
  const i32 longest = range_argmax(side.dx, from, side.segs() - 1);
  return longest < 0 ? 0 : -side.angle[longest];
}

// An i with serifs whose dot is missing or touches it: the left side steps in below the head, and runs down straight.
bool is_i_with_serifs(const GLYPH_VIEWS& glyph) {
  const POINT_CHAIN &l = glyph.left().fit, &r = glyph.right().fit;
  const std::array<i32, 5>&rows = glyph.upright.runs.share, &columns = glyph.across.runs.share;
  const i32 height = glyph.height(), width = glyph.width();
  // Almost every row must have a single stroke, and none may be empty, or the dot would be apart
  // and the ordinary test would do.
  if (rows[0] || rows[1] < 85 || rows[2] > 10 || rows[3] > 10 || rows[4]) return false;
  if (columns[0] || columns[3] > 25 || columns[4]) return false;
  const auto place = [&](const POINT_CHAIN& c, i32 k) { return percent_of(c.x[k], height); };

  // The left side is followed downwards in stages: `i` ends the head, `j` the upper serif, `k` the
  // stem. Each stage starts where the one before it ended, so their order cannot change.
  i32 i = 1;
  while (i < l.segs() && l.turn[i] >= 1) ++i;
  if (place(l, i) < 15 || place(l, i) > 31 || l.angle[i] > -52) return false;
  i32 j = i + 1;
  while (j < l.segs() && l.turn[j] >= 1) ++j;
  // The tip of the upper serif must come close to the box's side: within 2 pixels or 22 percent of
  // the width.
  const i32 step = range_min(l.y, i, j);
  if (place(l, j) < 32 || place(l, j) > 55 || (step > 2 && percent_of(step, width) > 22)) return false;
  if (j < l.segs() && l.dx[j] <= glyph.rows(15) && l.angle[j] >= 1 && l.angle[j] <= 59) ++j;
  i32 k = j + 1;
  while (k < l.segs() && std::abs(l.turn[k]) < 25) ++k;
  const i32 stem = k > l.segs() ? 0 : percent_of(l.x[k] - l.x[j], height);
  // The stem takes 20 to 55 percent of the height, stands within 10 degrees, and ends where the
  // margin drops again for the lower serif.
  if (stem < 20 || stem > 55 || std::abs(chain_angle(l, j, k)) > 10 || l.angle[k] > -20) return false;

  // The right side has no upper serif, so its longest piece must begin in the upper half and be
  // upright.
  const i32 q = chain_longest_step(r);
  if (place(r, q) > 50 || percent_of(r.dx[q], height) < 26 || std::abs(r.angle[q]) > 10) return false;
  if (q > 0 && r.turn[q] < 0) {
    const i32 end = r.turn[q] >= -9 && q >= 2 && r.dx[q - 1] <= glyph.rows(15) ? q - 1 : q;
    if (!chain_turns_nonneg(r, 0, end) || percent_of(std::abs(r.dy[end - 1]), width) > 28) return false;
  }
  // Below that piece the right side must go out to the lower serif, unless the chain is nearly at
  // its end.
  return q >= r.segs() - 2 || r.angle[q + 1] < -14;
}

// Where an i begins below its dot; 0: no gap.
i32 row_below_dot(const GLYPH_VIEWS& glyph) {
  const RUN_PROFILE& runs = glyph.upright.runs;
  // The mean place of the empty rows, rounded: 27 percent of 30 rows gives row 8. If that row has
  // ink, the empty rows are not one gap around it and the answer is 0.
  i32 row = (runs.pos[0] * glyph.height() + 50) / 100;
  if (row >= glyph.height() || runs.runs[row]) return 0;
  while (row < glyph.height() && !runs.runs[row]) ++row;
  return row;
}

}  // namespace

bool stroke_test_b(const GLYPH_VIEWS& glyph, OUT& out) {
  const POINT_CHAIN &right = glyph.right().fit, &side = glyph.left().fit, &bays = glyph.bottom().notch;
  const i32 height = glyph.height(), width = glyph.width();
  // The right side must swing out from the ascender to the bowl, and do so without first going in
  // steeply.
  const auto shoulder = chain_find_zigzag(right, -1, 50, 0, height + 1);
  if (!shoulder) return false;
  for (i32 k = shoulder->first; k < shoulder->second; ++k)
    if (right.angle[k] > 50) return false;
  const i32 top = right.x[shoulder->second];
  const RUN stem = chain_straight_run(side, ANY_ANGLE, 15);
  out.slant = -chain_angle(side, stem.start, stem.end);
  // Much space open from below belongs to a letter with two legs.
  if (percent_of(chain_area_all(bays), width * height) > 10) return false;

  const PEAKS peaks = chain_peaks(bays);
  if (peaks.count == 0) return true;
  if (peaks.count > 2) return false;
  if (peaks.count == 2) {
    const i32 first = peaks[0], depth = bays.y[first];
    // A second bay is tolerated only as a slight dent in the left quarter, where the stem's foot
    // is lifted from the ground.
    if (depth >= 2 || glyph.bottom().fit.y[first] - depth < 2 || bays.x[first] * 4 > width) return false;
  }
  // From the bay below the bowl: does a way lead into it?
  const GLYPH_PLACE from{height - bays.y[peaks.back()] - 1, bays.x[peaks.back()]};
  const GLYPH_PLACE end = bitmap_diagonal_probe(glyph.upright, from, WAY_UP::up, WAY_SIDE::right);
  // The way ends low or does not get to the right: the bowl is closed, and the letter is a plain b
  // without a known style.
  if (end.row >= height - GLYPH_VIEWS::part_of(end.row - top, 90) || end.column <= from.column) return true;
  // A bowl open below is accepted only with a strong lean, as in an italic; otherwise the shape is
  // that of another letter.
  if (out.slant < 16) return false;
  out.style = OUT::ITALIC;
  return true;
}

bool stroke_test_c(const GLYPH_VIEWS& glyph, OUT& out) {
  const POINT_CHAIN& bottom = glyph.bottom().fit;
  const i32 height = glyph.height(), width = glyph.width();
  const i32 end = last_index_at_most(bottom.y, 0, bottom.segs(), height / 2);
  // The top arc may set the style to serif even if the bottom one then refuses, so the style
  // counts only when the test answers true.
  if (end <= 0 || !is_open_arc(glyph.top(), width, height, true, out) ||
      !is_open_arc(glyph.bottom(), width, height, false, out))
    return false;
  // A lower arc that reaches 87 percent of the width makes the shape sure enough for small slants.
  set_slant_of_side(glyph, out, percent_of(bottom.x[end], width) >= 87);

  // How much ink the arcs leave between them, along both ways: serifs at the ends add to the rows.
  const auto least_between = [&](const POINT_CHAIN& ink) {
    // Goes from the fullest place in the first half to the fullest in the second, so that the thin
    // ends outside the arcs are not taken for the least.
    const i32 from = range_argmax(ink.y, 0, std::max(chain_first_x_at_least(ink, width / 2), 0));
    const i32 to = range_argmax_last(ink.y, std::max(chain_last_x_at_most(ink, width / 2), 0), ink.segs());
    return from <= to ? range_min(ink.y, from, to) : 0;
  };
  // The least of 5 in the rows against 4 in the columns gives 125 and means serif; 6 against 5
  // gives 120 and does not. The lower bound of 1 keeps the division from failing.
  if (100 * least_between(glyph.row_ink()) / std::max(least_between(glyph.column_ink()), 1) >= 121)
    out.style = OUT::SERIF;
  return true;
}

bool stroke_test_d(const GLYPH_VIEWS& glyph, OUT& out) {
  const auto row = row_of_d_bowl(glyph);
  const POINT_CHAIN& right = glyph.right().fit;
  // The slant comes from the right side, where the stem is, and needs no change of sign.
  const i32 slant = right.angle[chain_longest_step(right)];
  if (!row || slant > 30) return false;
  out.slant = slant;
  // The head is sought in the lower 77 percent of the ascender's rows, which leaves out its very
  // top.
  const i32 from = *row - GLYPH_VIEWS::part_of(*row, 77);
  if (glyph.has_head(from, *row, from, 1))
    out.style = OUT::SERIF;
  else if (glyph.stem_edge() > 90 || slant >= 5)
    out.style = OUT::SANS;
  return true;
}

bool stroke_test_e(const GLYPH_VIEWS& glyph, OUT& out) {
  const POINT_CHAIN &bays = glyph.right().notch, &bottom = glyph.bottom().fit, &coarse = glyph.bottom().coarse;
  const i32 height = glyph.height(), width = glyph.width();
  const PEAKS mouths = chain_peaks(bays);
  if (mouths.count > 1) return false;
  // No bay on the right: the mouth may be closed, and only the order of the strokes can still
  // tell.
  if (mouths.count == 0) return is_closed_e(glyph);

  i32 at = mouths[0];
  // A flat peak spans two points; the later one is the lower end of the mouth.
  if (bays.dy[at] == 0 && at < bays.segs()) ++at;
  const i32 mouth = bays.x[at], below = height - mouth - 1;
  const i32 end = last_index_at_most(bottom.y, 0, bottom.segs(), below);
  const i32 reach = end < 0 ? 0 : percent_of(bottom.x[end], width);
  const i32 coarse_end = last_index_at_most(coarse.y, 0, coarse.segs(), below);
  // The mouth must be a quarter of the width deep, and the lower arc must run under it for more
  // than half of the width without bending back.
  if (percent_of(bays.y[at], width) < 25 || reach < 55 || mouth < 1 || !chain_turns_nonneg(coarse, 0, coarse_end))
    return false;

  // The eye is cut from the turned glyph, so its rows are the letter's columns and its right edge
  // looks up from the mouth. Only the profiles that are read below get built.
  GLYPH_PROFILES eye = glyph_copy_rect(glyph.across, 0, 0, width - 1, mouth);
  run_profile_build(eye), edge_profile_right(eye);
  if (!is_good_eye(glyph, eye, mouth)) {
    // A broken bar is mended once. That changes the bitmap, so its profiles must be built anew
    // before the second look.
    if (!glyph_close_gaps(eye, GLYPH_SIDE_OF::right, false)) return false;
    run_profile_build(eye), edge_profile_right(eye);
    if (!is_good_eye(glyph, eye, mouth)) return false;
  }
  set_slant_of_side(glyph, out, reach > 86);
  const POINT_CHAIN& bar = eye.right.fit;
  const i32 from = std::max(chain_last_x_at_most(bar, std::max(width - mouth - 1, 0)), 0);
  // The underside of the bar rises to the right by more than 20 degrees; with a slant above 5 this
  // is italic.
  if (chain_mean_angle(bar, from, bar.segs()) > 20 && out.slant > 5) out.style = OUT::ITALIC;
  return true;
}

bool stroke_test_f(const GLYPH_VIEWS& glyph, OUT& out) {
  const POINT_CHAIN &bays = glyph.right().notch, &right = glyph.right().fit, &side = glyph.left().fit;
  const i32 height = glyph.height();
  const PEAKS peaks = chain_peaks(bays);
  i32 bar = 0;
  if (peaks.count) {
    // The first bay on the right lies under the hook, and its lower end is the bar. A second bay
    // deeper than a pixel, between bar and foot, is closed below by a serif.
    bar = right.x[chain_peak_feet(right, peaks[0]).right];
    if ((peaks.count >= 2 && bays.y[peaks[1]] > 1) || percent_of(bar, height) > 55) out.style = OUT::SERIF;
  }
  // With no bay or with three, the right side does not tell where the bar is, so it is sought in
  // the ink of the rows.
  if (peaks.count == 0 || peaks.count == 3) {
    const auto row = row_of_f_bar(glyph);
    if (!row) return false;
    bar = *row;
  }
  if (out.style) return true;

  const i32 slant = slant_of_f_stem(glyph);
  const POINT_CHAIN& bottom = glyph.bottom().fit;
  const i32 foot = std::max(chain_last_x_at_most(side, glyph.rows(102)), 0);
  // Where the tail hangs lowest. An italic f swings to the left at its foot: the left margin
  // shrinks, the lowest ink is in the left 40 percent, and the right side moves in.
  const i32 lowest = bottom.x[range_argmin_last(bottom.y, 0, bottom.segs())];
  const i32 last = right.segs() - 1;
  if (last >= 0 && side.segs() > foot && range_min(side.angle, foot, side.segs() - 1) < -27 &&
      percent_of(lowest, glyph.width()) < 40 && right.angle[last] > 0) {
    out.style = OUT::ITALIC;
    if (slant >= 6) out.slant = slant;
    return true;
  }
  // The foot is sought almost from the bar down: height 40 and bar 15 start it at row 16. The end
  // is kept at least two rows below the start for low letters.
  const i32 from = height - GLYPH_VIEWS::part_of(height - bar, 96), to = std::max(glyph.rows(96), from + 2);
  if (glyph.has_foot(from, to, to, 1))
    out.style = OUT::SERIF;
  else
    out.style = OUT::SANS, out.slant = slant;
  return true;
}

bool stroke_test_h(const GLYPH_VIEWS& glyph, OUT& out) {
  const POINT_CHAIN &right = glyph.right().fit, &bottom = glyph.bottom().fit;
  const i32 height = glyph.height();
  // The shoulder of the arch must lie between the ascender and the lower part of the leg.
  const auto shoulder = chain_find_zigzag(right, -1, 50, glyph.rows(26), glyph.rows(79));
  if (!shoulder) return false;
  const i32 rise = shoulder->first, fall = shoulder->second, top = right.x[rise];

  const POINT_CHAIN* side = &glyph.left().fit;
  RUN stem = chain_straight_run(*side, ANY_ANGLE, 15);
  // A rough stem may break the fine fit into short pieces, so the coarse one gets a second chance.
  // The angle below must come from the same chain as the run.
  if (percent_of(stem.length, height) < 40) {
    side = &glyph.left().coarse;
    stem = chain_straight_run(*side, ANY_ANGLE, 15);
    if (percent_of(stem.length, height) < 40) return false;
  }
  const i32 angle = chain_angle(*side, stem.start, stem.end);
  // Looks for an arch that leaves the stem at a sharp corner. The stem's angle is added because
  // the right side counts the other way, so the lean itself cancels out.
  if (fall - rise >= 1) {
    if (right.turn[fall] < -120) out.style = OUT::ITALIC;
    for (i32 k = fall - 1; k >= 1; --k)
      if (right.turn[k] < -50 && right.angle[k - 1] + angle > 30) out.style = OUT::ITALIC;
  }
  // The last point on the ground at the stem's foot. If the edge then rises at 31 to 49 degrees
  // over three columns or more, the stem runs out into a stroke, as in italics.
  const i32 foot = last_index_at_most(bottom.y, 0, bottom.segs(), 1);
  if (foot > 0 && foot < bottom.segs() && bottom.dx[foot] >= 3 && bottom.angle[foot] >= 31 && bottom.angle[foot] <= 49)
    out.style = OUT::ITALIC;
  out.slant = -angle;
  if (out.style) return true;

  const POINT_CHAIN& bays = glyph.bottom().notch;
  const auto gap = chain_find_zigzag(bays, 0, 40, 1, glyph.width());
  // The opening between the legs has to be higher than 42 percent of the part below the shoulder.
  // If it is not, serifs have grown together across it.
  const bool has_gap =
      gap && std::max(bottom.y[gap->first], bottom.y[gap->second]) > GLYPH_VIEWS::part_of(height - top, 42);
  // A sharp turn outwards in the lower half of the right leg is the edge of its serif.
  const i32 sharpest = fall + 1 < right.segs() ? range_argmin(right.turn, fall + 1, right.segs() - 1) : -1;
  if (!has_gap) {
    out.style = OUT::SERIF;
  } else if (glyph.upright.runs.share[3] >= 16) {
    out.style = OUT::ITALIC;
  } else if ((sharpest >= 0 && right.turn[sharpest] < -25 && right.x[sharpest] > (height + right.x[fall]) / 2) ||
             glyph.has_foot(glyph.rows(77), glyph.rows(96), glyph.rows(96), 2)) {
    out.style = OUT::SERIF;
  } else if (glyph.stem_edge() > 90 || out.slant >= 5) {
    out.style = OUT::SANS;
  }
  return true;
}

bool stroke_test_i(const GLYPH_VIEWS& glyph, OUT& out) {
  const POINT_CHAIN &left = glyph.left().fit, &right = glyph.right().fit;
  const i32 height = glyph.height();
  if (is_i_with_serifs(glyph)) {
    out.style = OUT::SERIF;
    return true;
  }
  const i32 gap = row_below_dot(glyph), blank = chain_peak_point(left);
  // A left margin as wide as the letter is an empty row, the gap under the dot. Otherwise the gap
  // found from the mean place is used, and without either the glyph is refused.
  i32 row = left.y[blank] == glyph.width() ? left.x[blank] : gap;
  if (row == 0) return false;
  while (row < height - 1 && !glyph.upright.runs.runs[row]) ++row;
  const i32 stem = height - row;

  i32 a = chain_first_x_at_least(right, row);
  const i32 b = chain_first_x_at_least(left, row);
  // Steps over the edge between the gap and the stem, which is no part of the stem's side.
  if (a >= 0 && a + 1 < right.segs() && right.turn[a] < -50 && right.angle[a] < -75) ++a;
  // Nothing below the gap can be measured; the glyph still passes as an i, with slant and style
  // open.
  if (a < 0 || b < 0 || a >= right.segs() || b >= left.segs()) return true;
  const i32 l = range_argmax(left.dx, b, left.segs() - 1), r = range_argmax(right.dx, a, right.segs() - 1);
  // Both sides must be straight along more than half of the stem. Right 8 and left -6 give 7
  // degrees.
  if (2 * left.dx[l] > stem && 2 * right.dx[r] > stem) out.slant = (right.angle[r] - left.angle[l]) >> 1;

  // The right side turns outwards at the lower serif. In letters under 7 columns one pixel already
  // makes a large turn, so more is asked.
  const i32 bend = first_index_at_most(right.turn, a + 1, right.segs() - 1, glyph.width() < 7 ? -35 : -25);
  if (bend >= 0) {
    if (percent_of(right.y[bend], height) > 40) return false;
    out.style = OUT::SERIF;
  }
  // Two or more strokes in 30 percent of the rows, or a deep bay on the right, are the hooks of an
  // italic. This overrides the serif found above.
  const RUN_SHARES below = glyph.row_runs(gap ? gap : row, height - 1);
  const POINT_CHAIN& bays = glyph.right().notch;
  if (below.share[2] + below.share[3] + below.share[4] >= 30 ||
      percent_of(range_max(bays.y, a, bays.segs()), glyph.width()) >= 39)
    out.style = OUT::ITALIC;
  return true;
}

bool stroke_test_k(const GLYPH_VIEWS& glyph, OUT& out) {
  const POINT_CHAIN& side = glyph.left().fit;
  // The ratio of height to width in 64ths: below 50 the glyph is too wide for a k. At width 20,
  // height 26 gives 83 and 27 gives 86, on either side of the limit used next.
  const i32 height = glyph.height(), shape = 64 * height / glyph.width();
  if (shape < 50) return false;
  // A long first piece that leans is the stroke leading into an italic stem, but only in a letter
  // that is high enough.
  if (side.segs() > 0 && side.angle[0] < -30 && side.dx[0] > glyph.rows(15)) {
    if (shape < 85) return false;
    out.style = OUT::ITALIC;
  }
  const auto arm = chain_find_zigzag(glyph.right().fit, -1, 50, height / 5, glyph.rows(83));
  const RUN stem = chain_straight_run(side, ANY_ANGLE, 15);
  if (!arm || percent_of(stem.length, height) < 40) return false;
  const i32 top = glyph.right().fit.x[arm->second], angle = chain_angle(side, stem.start, stem.end);
  out.slant = -angle;
  // Taken from the glyph as it stands, before it is straightened.
  const bool has_legs = chain_find_zigzag(glyph.bottom().notch, 0, 20, 1, glyph.width()).has_value();

  const bool is_slanted = angle < -5;
  // The junction is compared by rows and columns, which a lean would shift, so from 6 degrees on
  // the glyph is straightened first.
  const GLYPH_VIEWS upright = is_slanted ? straightened(glyph, -angle) : glyph;
  const POINT_CHAIN& bays = upright.right().notch;
  i32 junction = -1;
  // The first real bay below the arm's tip is where arm and leg meet; without it the glyph is no
  // k.
  for (const i32 peak : chain_peaks(bays))
    if (junction < 0 && bays.x[peak] > top && bays.y[peak] > 1) junction = bays.x[peak];
  if (junction < 0) return false;
  if (upright.row_runs(junction, upright.height() - 1).share[3] > 17) out.style = OUT::ITALIC;
  if (has_legs) {
    // A straightened glyph is not searched for feet or sans edges; it keeps its slant and whatever
    // style was found so far.
    if (is_slanted) return true;
    const POINT_CHAIN& legs = upright.bottom().notch;
    const i32 deepest = range_argmax_last(legs.y, 0, legs.segs());
    // Starts just below the top of the opening between the legs, so that the feet are sought
    // beside it.
    const i32 row = height - GLYPH_VIEWS::part_of(upright.bottom().fit.y[deepest], 96);
    if (!upright.has_foot(row, row + 1, row, 2)) {
      if (upright.stem_edge() > 90) out.style = OUT::SANS;
      return true;
    }
  }
  // Reached when feet were found or when no opening is left between the legs, which serifs then
  // fill. It replaces an italic style set above.
  out.style = OUT::SERIF;
  return true;
}

}  // namespace zenk
