// The rules of e and c: round on the left, with one mouth on the right.
//
// What lies above the mouth tells them apart. Seen from below, the upper part of an e ends in its bar, that of a c in
// the inside of its arc.
#include "Engine/classifiers/sisits/letters/letter_verifiers.h"

namespace zenk {
namespace {

// The rows above the mouth, as columns of their own: their right side is what one sees from below.
GLYPH_PROFILES part_above(const GLYPH_VIEWS& glyph, i32 mouth) {
  // The transposed view is cut, so the part's rows are the letter's columns and its width is mouth
  // + 1 letter rows. A distance on its right side is therefore the number of rows from the mouth
  // up to the ink.
  GLYPH_PROFILES part = glyph_copy_rect(glyph.across, 0, 0, glyph.width() - 1, mouth);
  // Strokes and right side are built here, ink is not: has_bar builds the ink itself before it
  // reads it.
  run_profile_build(part), edge_profile_right(part);
  return part;
}

// How wide the mouth stands open and how much ink lies above it on the right, in pixels of the scan.
i32 measure_opening(const GLYPH_VIEWS& glyph, bool has_eye) {
  // The scan before erosion is preferred where there is one, since erosion would widen the mouth
  // and thin the ink.
  const GLYPH_PROFILES& whole = glyph.before_erosion ? *glyph.before_erosion : glyph.upright;
  const EDGE_PROFILE& right = whole.right;
  const i32 deepest = chain_peak_point(right.notch);
  i32 rows = 0;
  if (right.notch.y[deepest]) {
    const i32 row = right.fit.x[deepest], half = right.fit.y[deepest] / 2;
    // The mouth counts from the last row above its deepest point to the first row below it where
    // the distance has fallen to half. With these at rows 18 and 30 it is 12 rows open.
    rows =
        first_index_at_most(right.sample, row, whole.height - 1, half) - last_index_at_most(right.sample, 0, row, half);
  }
  GLYPH_PROFILES quarter = glyph_copy_rect(whole, 0, whole.width / 2, whole.height / 2, whole.width - 1);
  ink_profile_build(quarter);
  const i32 ink = range_sum(quarter.ink.sample, 0, quarter.height - 1);
  // Lengths grow by level + 1 doublings and areas by twice as many. The clamp to 127 leaves bit 7
  // free for the eye flag.
  const i32 opening = std::clamp(rows << (whole.level + 1), 0, 127) | (has_eye ? 128 : 0);
  // Opening in the high byte, ink in the low one. At level 0, 12 rows with an eye give 24 | 128 =
  // 152, and 30 pixels of ink give 120, so the result is 152 << 8 | 120 = 39032.
  return opening << 8 | std::min(ink << 2 * (whole.level + 1), 255);
}

// --- e ---

// An e whose mouth is closed by a thin stroke still has its strokes in the order of one.
VERDICT verify_closed_e(const GLYPH_VIEWS& glyph) {
  for (const EDGE_PROFILE* side : {&glyph.right(), &glyph.top(), &glyph.bottom()})
    if (!chain_turns_nonneg_all(side->coarse)) return refuse();
  const auto strokes = [](const RUN_PROFILE& runs, i32 rows) {
    return run_sequence_code(std::span(runs.runs).first(runs.count), rows);
  };
  // The codes are octal literals, one digit for each stretch with the same number of strokes: 0131
  // reads one, three, one from left to right. Written without the leading 0 they would be decimal
  // and match nothing sensible.
  const i32 columns = strokes(glyph.across.runs, glyph.rows(13));
  if (columns != 0131 && columns != 01321) return refuse();
  // From top to bottom: arc, both sides of the eye, bar, back with the closing stroke, lower arc.
  if (strokes(glyph.upright.runs, 1) != 012121) return refuse();
  if (is_outside(100 * glyph.height() / glyph.width(), 81, 125)) return refuse();
  const POINT_CHAIN& ink = glyph.row_ink();
  const i32 bar = chain_peak_point(ink);
  // The fullest row must be the bar. It has to span nearly the whole width and lie about the
  // middle of the height, or an arc at the top or bottom would pass for it.
  if (percent_of(ink.y[bar], glyph.width()) < 95) return refuse();
  if (is_outside(percent_of(ink.x[bar], glyph.height() - 1), 36, 59)) return refuse();
  if (chain_mean_abs_angle(glyph.right().fit) < 16) return refuse();
  return accept('e', {}, measure_opening(glyph, false));
}

// Whether a bar closes the eye above row `mouth`, even where no column shows two strokes there.
bool has_bar(const GLYPH_VIEWS& glyph, GLYPH_PROFILES& eye, i32 mouth) {
  const POINT_CHAIN &ink = glyph.row_ink(), &top = glyph.top().fit, &below = eye.right.fit;
  const i32 width = glyph.width(), height = glyph.height(), near = 9 * mouth / 10;
  // The last steep drop in row ink above the mouth marks the lower edge of a bar. A result below 1
  // means there is no such drop, or no point before it.
  const i32 fall = last_index_at_most(ink.angle, 0, chain_last_x_at_most(ink, mouth), -70);
  if (percent_of(mouth, height) < 33 || fall < 1) return false;
  // A nearly full row in the last tenth above the mouth settles it at once. For mouth 20 these are
  // rows 18 and 19.
  if (percent_of(range_max(glyph.upright.ink.sample, near, std::max(near, mouth - 1)), width) > 82) return true;
  // The eye's width less the distance seen from below is how far down the ink reaches in the
  // middle column, counted from the top of the letter.
  const MEASURE room = eye.width - point_of(below, chain_last_x_at_most(below, width / 2)).y;
  if (percent_of(room, height) < 32 || percent_of(ink.y[fall], width) < 81) return false;
  // The weaker evidence needs column ink, which part_above leaves unbuilt, and this is why the eye
  // is passed as non-const. The underside then has to be flat, with bays no deeper than a quarter
  // of the thickest right-hand column, under a top that is clearly arched.
  ink_profile_build(eye);
  const POINT_CHAIN& columns = eye.ink.fit;
  const i32 most = range_max(columns.y, chain_last_x_at_most(columns, width / 2), columns.segs());
  const POINT_CHAIN& bays = eye.right.notch;
  return bays.y[chain_peak_point(bays)] <= most / 4 && percent_of(below.dx[0], most) < 80 &&
         chain_mean_abs_angle(bays) < 10 && chain_mean_angle(top) >= -9 && chain_mean_abs_angle(top) > 20;
}

// The eye shows as columns with two strokes, upper arc and bar. Where fewer than 15 percent of the
// columns have them, the bar has to be proved by has_bar. Otherwise they must lie around the
// middle, and the underside must have no hollow from there to the right.
bool has_eye(const GLYPH_VIEWS& glyph, GLYPH_PROFILES& eye, i32 mouth) {
  const RUN_SHARES& strokes = eye.runs;
  if (strokes.share[2] < 15) return !strokes.share[3] && has_bar(glyph, eye, mouth);
  const POINT_CHAIN& below = eye.right.coarse;
  return !strokes.share[3] && !strokes.share[4] && !is_outside(strokes.pos[2], 35, 70) &&
         chain_turns_nonneg(below, chain_last_x_at_most(below, glyph.width() / 2), below.segs());
}

// Goes from cheap outline tests to the costly one: depth, arcs, mouth and lower stroke are checked
// on the existing profiles, and the part above the mouth is copied out only when they hold.
VERDICT verify_open_e(const GLYPH_VIEWS& glyph, i32 bay) {
  const POINT_CHAIN &right = glyph.right().fit, &bays = glyph.right().notch, &coarse = glyph.right().coarse;
  const POINT_CHAIN &top = glyph.top().fit, &bottom = glyph.bottom().fit, &ink = glyph.row_ink();
  const i32 width = glyph.width(), height = glyph.height();
  // When the ground of the bay is flat, its lower end counts as the deepest point, so that the
  // part cut above the mouth takes in the whole flat stretch.
  const i32 deepest = right.dy[bay] == 0 ? bay + 1 : bay;
  const i32 depth = bays.y[deepest], mouth = right.x[deepest], under = height - mouth - 1;
  if (percent_of(depth, width) < 25) return refuse();

  // Both arcs reach around to the right.
  const i32 top_end = chain_last_y_at_most(top, mouth), bottom_end = chain_last_y_at_most(bottom, under);
  // The top outline must get to 65 percent of the width before it drops below the mouth's row. The
  // lower arc is measured the same way from the bottom, but 55 percent is enough.
  if (top_end < 0 || percent_of(top.x[top_end], width) < 65) return refuse();
  if (!chain_turns_nonneg(glyph.top().coarse, 0, chain_last_y_at_most(glyph.top().coarse, mouth))) return refuse();
  const i32 reach = bottom_end < 0 ? 0 : percent_of(bottom.x[bottom_end], width);
  if (reach < 55) return refuse();
  if (!chain_turns_nonneg(glyph.bottom().coarse, 0, chain_last_y_at_most(glyph.bottom().coarse, under)))
    return refuse();

  // The mouth, at half of its depth.
  const i32 opens = first_index_at_least(bays.y, 0, bays.segs(), depth / 2);
  const i32 closes = last_index_at_least(bays.y, 0, bays.segs(), depth / 2);
  // One point beyond the half-depth points on each side, so the two rows enclose the mouth. The
  // outline outside them is then tested for hollows, which the mouth itself would fail.
  const MEASURE upper = point_of(right, opens - 1).x, lower = point_of(right, closes + 1).x;
  if (!chain_turns_nonneg(coarse, chain_last_x_at_most(coarse, lower - 1), coarse.segs())) return refuse();
  if (!chain_turns_nonneg(coarse, 0, chain_first_x_at_least(coarse, upper + 1))) return refuse();
  if (right.angle[closes] > -60) return refuse();
  // The middle of an e's mouth may lie lower than that of a c: 35 to 80 percent of the height
  // here, 25 to 60 in test_mouth_of_c.
  if (is_outside(percent_of((upper + lower) / 2, height), 35, 80)) return refuse();

  // Below it one stroke goes on to the right, and no second one joins it.
  i32 single = 0;
  // Rows whose ink ends left of the middle are skipped. The first row with several strokes
  // decides: after two or more single rows it is a refusal, after none or one it is still the lip,
  // and the search ends.
  for (i32 row = right.x[closes] + 1; row < height; ++row) {
    if (glyph.right()[row] >= width / 2) continue;
    if (glyph.upright.runs.runs[row] <= 1) {
      ++single;
      continue;
    }
    if (single > 1) return refuse();
    break;
  }
  if (glyph.upright.runs.share[2] < 20 && 100 * mouth / width > 150) return refuse();

  // The lowest of equally full rows is taken for the bar. If it lies well above the mouth and most
  // rows in between still show two strokes, it is not what roofs the mouth.
  const i32 fullest = range_argmax_last(ink.y, 0, ink.segs()), bar = ink.x[fullest];
  if (ink.y[fullest] > glyph.columns(109) && bar > glyph.rows(38) && percent_of(upper - bar, height) > 10 &&
      glyph.row_runs(bar, upper - 1).share[2] > 67)
    return refuse();

  GLYPH_PROFILES eye = part_above(glyph, mouth);
  if (!has_eye(glyph, eye, right.x[bay])) {
    // A second try for an eye with a broken outline. Closing gaps changes the pixels, so strokes
    // and right side must be built again before has_eye reads them.
    if (!glyph_close_gaps(eye, GLYPH_SIDE_OF::right, false)) return refuse();
    run_profile_build(eye), edge_profile_right(eye);
    // The eye is transposed, so width over height means rows above the mouth against letter width.
    // At mouth 25 and width 20 this is 26 to 20, or 130, too tall for an eye repaired this way.
    const bool is_low = eye.runs.share[2] >= 15 && percent_of(eye.width, eye.height) > 120;
    if (is_low || !has_eye(glyph, eye, right.x[bay])) return refuse();
  }
  const POINT_CHAIN& below = eye.right.fit;
  const i32 from = chain_last_x_at_most(below, width - depth - 1);
  // The mean slope of the underside from the column the bay reaches to the right end. It serves
  // twice: against letters with a very low mouth, and below as a sign of italics.
  const i32 rise = chain_mean_angle(below, from, below.segs()), place = percent_of(right.x[bay], height);
  if (place > 70) {
    if (percent_of(right.y[bay], width) < 60) return refuse();
    const bool is_bent = rise > 20 && chain_mean_angle_dev(below, from, below.segs(), rise) > 10;
    if (is_bent && (place > 80 || chain_mean_angle(top) > -10)) return refuse();
  }

  SHAPE_TEST_OUT shape;
  const i32 slant = -chain_mean_angle(glyph.left().fit);
  // A small slant is noise and is dropped, with a wider margin for letters under 18 rows. A lower
  // arc reaching past 86 percent keeps it whatever its size. At height 30 a slant of 5 is stored,
  // yet italic asks for 6.
  if (slant > (height < 18 ? 8 : 4) || reach > 86) shape.slant = slant;
  if (rise > 20 && shape.slant >= 6) shape.style = SHAPE_TEST_OUT::ITALIC;
  const RUN_SHARES& columns = glyph.across.runs;
  const i32 column = columns.pos[3] * width / 100;
  // The position is a summary over many columns, so the column it names is checked for three
  // strokes before the eye flag is set.
  const bool shows_eye = columns.share[3] && runs_of(glyph.across.runs, column) == 3;
  return accept('e', shape, measure_opening(glyph, shows_eye));
}

// --- c ---

// An end of the arc, above or below, does not curl in. At the top a curl is a serif.
bool c_end_test(const GLYPH_VIEWS& glyph, const EDGE_PROFILE& end, SHAPE_TEST_OUT& shape) {
  const POINT_CHAIN& fit = end.fit;
  const PEAKS bays = chain_peaks(end.notch);
  const i32 half = end.range / 2;
  if (bays.count == 0) {
    // Without a bay the end fails only when one straight stretch covers 66 percent of the width or
    // more.
    const RUN fall = chain_straight_run(fit, -35, 15, true);
    return fall.length == 0 || percent_of(fit.x[fall.end] - fit.x[fall.start], glyph.width()) < 66;
  }
  // After a deep bay, or the second of several, the outline must not come back to within half of
  // its range, as that is a curl. The index is 1 for two or more bays and 0 for one.
  if (fit.y[bays[0]] > half || bays.count >= 2) {
    if (range_min(fit.y, bays[bays.count >= 2], fit.segs()) < half) return false;
    if (bays.count == 1) return true;
  }
  if (percent_of(fit.x[bays[0]], glyph.width()) < 58 || percent_of(fit.y[bays[0]], glyph.height()) > 15) return false;
  // Compares addresses, so the caller must pass glyph.top() itself and not a copy, or the serif
  // goes unrecorded.
  if (&end == &glyph.top()) shape.style = SHAPE_TEST_OUT::SERIF;
  return true;
}

// The back is round: no bay, no cusp, and its farthest point near the middle.
VERDICT test_back_of_c(const GLYPH_VIEWS& glyph) {
  const POINT_CHAIN &left = glyph.left().fit, &bays = glyph.left().notch;
  const i32 last_row = glyph.height() - 1;
  if (!chain_turns_nonneg_all(glyph.left().coarse) || bays.y[chain_peak_point(bays)]) return refuse();
  // First and last of the nearest points, so a flat back passes when its stretch merely touches
  // the middle range. Nearest from 10 to 50 percent is accepted, as its last point lies beyond 15.
  const i32 first = chain_low_point(left), last = range_argmin_last(left.y, 0, left.segs());
  if (percent_of(left.x[first], last_row) > 92 || percent_of(left.x[last], last_row) < 15) return refuse();
  // A cusp is a sharp turn with the outline falling away by 3 or more on both sides. It counts
  // only if both neighbouring points bend the other way.
  const bool is_cusp = left.turn[first] >= 61 && left.dy[first] >= 3 && point_of(left, first - 1).dy <= -3;
  if (is_cusp && point_of(left, first + 1).turn < 0 && point_of(left, first - 1).turn < 0) return refuse();
  return accept('c');
}

// What test_mouth_of_c finds, handed on to the tests of the arm and the inside. Its values mean
// something only after that test has accepted.
struct MOUTH {
  i32 row = 0, depth = 0;
  i32 upper = 0, lower = 0;  // rows where it begins and ends
  bool has_blunt_lips = false;
};

// Demands exactly one bay, at least 43 percent of the width deep, where an open e gets by with 25.
// It fills the mouth before most of its refusals, so a refused mouth may hold values.
VERDICT test_mouth_of_c(const GLYPH_VIEWS& glyph, MOUTH& mouth) {
  const POINT_CHAIN &right = glyph.right().fit, &bays = glyph.right().notch, &ink = glyph.row_ink();
  const INK_PROFILE& rows = glyph.upright.ink;
  const i32 width = glyph.width(), height = glyph.height();
  const PEAKS found = chain_peaks(bays);
  if (found.count != 1) return refuse();
  const FEET feet = chain_peak_feet(right, found[0]);
  mouth = {
      .row = right.x[found[0]], .depth = bays.y[found[0]], .upper = right.x[feet.left], .lower = right.x[feet.right]};
  if (percent_of(mouth.depth, width) < 43) return refuse();
  if (glyph.upright.runs.runs[mouth.row] > 1) return refuse();
  if (!chain_turns_nonneg(right, feet.right, right.segs()) || !chain_turns_nonneg(right, 0, feet.left)) return refuse();
  if (is_outside(percent_of((mouth.upper + mouth.lower) / 2, height), 25, 60)) return refuse();

  // What lies above is an arm, not a bowl.
  const i32 above = range_sum(rows.sample, 0, mouth.upper), share = percent_of(above, (mouth.upper + 1) * width);
  const i32 below = percent_of(range_sum(rows.sample, mouth.upper + 2, height - 1), above);
  // A dense top needs as much ink below it, and a still denser one more. With 68 percent of the
  // box filled 100 percent is enough, with 72 it takes 110.
  if (share > 65 && below < (share >= 71 ? 110 : 100)) return refuse();
  if (mouth.row > glyph.rows(45)) {
    const i32 fall = last_index_at_most(ink.angle, 0, chain_last_x_at_most(ink, mouth.row), -70);
    // The same steep drop and 82 percent that has_bar takes as proof of a bar, here grounds for
    // refusal.
    if (fall > 0 && percent_of(ink_of(rows, mouth.row - 1), width) > 82) return refuse();
  }
  mouth.has_blunt_lips = right.angle[feet.left] < 65 && point_of(right, feet.right - 1).angle > -70;
  return accept('c');
}

// The upper arm alone has one stroke, and its underside no bar.
VERDICT test_arm_of_c(const GLYPH_VIEWS& glyph, const MOUTH& mouth) {
  const GLYPH_PROFILES arm = part_above(glyph, mouth.row);
  const POINT_CHAIN &below = arm.right.fit, &coarse = arm.right.coarse;
  const i32 width = glyph.width(), row = mouth.row, near = 9 * row / 10;
  const RUN_SHARES& strokes = arm.runs;
  if (strokes.share[2] > 15 || strokes.share[3] || strokes.share[4]) return refuse();
  if (strokes.share[2] && strokes.pos[2] < 60) return refuse();
  const PEAKS bays = chain_peaks(arm.right.notch);
  if (bays.count < 2) {
    const i32 fullest = range_max(glyph.upright.ink.sample, near, std::max(near, row - 1));
    // One bay in the underside already speaks for an arc, so the row above the mouth may be
    // fuller: up to 94 percent instead of 82.
    if (percent_of(fullest, width) > (bays.count ? 94 : 82)) return refuse();
  } else if (percent_of(below.y[bays[0]], row) > 45 && percent_of(below.y[bays[1]], row) > 45) {
    const i32 between = range_argmin(below.y, bays[0], bays[1]);
    // Rows between the ink hanging down between two bays and the row after the mouth's beginning.
    // With row 20, upper 12 and a distance of 8 the ink ends at row 12, and the result is 1: near
    // the middle column, that is refused.
    const i32 apart = std::abs(below.y[between] - row + mouth.upper + 1);
    if (apart < 3 && std::abs(percent_of(below.x[between], width) - 50) < 20) return refuse();
  }
  // An underside without any hollow is still an arm if it comes closest to the mouth at the far
  // left, where the back runs through, and recedes from there.
  if (chain_turns_nonneg_all(coarse)) {
    const i32 lowest = chain_low_point(coarse);
    if (percent_of(coarse.x[lowest], width) > 10 || chain_mean_angle(coarse, lowest, coarse.segs()) < 0)
      return refuse();
  }
  return accept('c');
}

// The inside of the arc, seen from the mouth, is one hollow.
VERDICT test_inside_of_c(const GLYPH_VIEWS& glyph, const MOUTH& mouth) {
  const i32 width = glyph.width(), height = glyph.height();
  // Starts a little short of the bay's ground, inside the white: width 40 and depth 25 give column
  // 16. The trace upward then shows whether the white leads out of the letter or ends under an
  // overhang, whose column becomes the cut.
  const i32 start = width - GLYPH_VIEWS::part_of(mouth.depth, 96);
  const GLYPH_PLACE end = bitmap_edge_trace(glyph.upright, {mouth.row, start}, WAY_UP::up);
  const bool leaves = glyph.upright.runs.runs[end.row] == 1 || end.column == width - 1;
  const i32 from = leaves ? start : end.column;

  const RUN_PROFILE columns = run_profile_of_glyph(glyph.across);
  if (columns.share[3] > 12 && columns.pos[3] < 60) {
    const i32 column = (width - 1) * columns.pos[3] / 100;
    // A neighbouring column must show three strokes too, so that a single ragged column does not
    // refuse the letter.
    if (runs_of(columns, column) == 3 && (runs_of(columns, column - 1) == 3 || runs_of(columns, column + 1) == 3))
      return refuse();
  }

  GLYPH_PROFILES inside = glyph_copy_rect(glyph.upright, 0, from, height - 1, width - 1);
  edge_profile_left(inside), run_profile_build(inside);
  const POINT_CHAIN &fit = inside.left.fit, &bays = inside.left.notch;
  PEAKS found = chain_peaks(bays);
  const auto has_ink = [&](i32 point) { return inside.runs.runs[fit.x[point]] != 0; };
  if (found.count > 1) {
    if (has_ink(found[0])) {
      if (has_ink(found[1]) || found.count > 2) return refuse();
    } else {
      // The first hollow has no ink behind it, so it is the open mouth. A second one is forgiven
      // if it is no deeper than 5 percent of the width, and the two then count as one.
      if (percent_of(fit.y[found[1]] - range_min(fit.y, found[0], found[1]), width) > 5) return refuse();
      found.count = 1;
    }
    for (i32 k = found[0]; k <= fit.segs() && has_ink(k); ++k)
      if (fit.y[k] == 0) return refuse();
  }
  // Reached with no hollow, or with an inked one followed by an open one. There is no single
  // hollow to measure, and the letter passes.
  if (found.count != 1) return accept('c');

  // From the hollow's ground both ways, as far as it reaches through the whole part, and on until the letter is full.
  const i32 ground = inside.width - 2;
  // Grows the hollow over all adjoining points that reach through the part, give or take a pixel,
  // so that the slopes are measured from its edges and not from within its ground.
  i32 first = found[0], last = found[0];
  while (first > 0 && fit.y[first - 1] >= ground) --first;
  while (last < fit.segs() && fit.y[last + 1] >= ground) ++last;
  i32 steepest = -ANY_ANGLE, behind = last;
  for (; behind < fit.segs() && bays.y[behind] >= 2; ++behind) steepest = std::max(steepest, bays.angle[behind]);
  i32 before = first;
  while (before > 0 && bays.y[before] >= 2) --before;
  // The slopes on both sides of a round hollow nearly cancel out. Means of 60 and -50 leave 10 and
  // pass. With 70 and -30 the 40 left over refuses, provided a stretch on the lower side is no
  // steeper than -25.
  if (steepest >= -25 && chain_mean_angle(fit, before, first + 1) + chain_mean_angle(fit, last, behind) > 30)
    return refuse();
  return accept('c');
}

// How much ink the arcs leave between them, along both ways: serifs at the ends add to the rows.
bool has_serifs(const GLYPH_VIEWS& glyph) {
  const auto least_between = [&](const POINT_CHAIN& ink) {
    const i32 half = glyph.width() / 2;
    const i32 from = range_argmax(ink.y, 0, chain_first_x_at_least(ink, half));
    const i32 to = range_argmax_last(ink.y, chain_last_x_at_most(ink, half), ink.segs());
    return range_min(ink.y, from, to);
  };
  // Least row ink of 12 against least column ink of 9 gives 133, which is over 120 and means
  // serifs. The floor of 1 avoids a division by zero where the columns have a gap.
  return 100 * least_between(glyph.row_ink()) / std::max(least_between(glyph.column_ink()), 1) > 120;
}

}  // namespace

// Checks what both kinds of e share, few strokes and a round back without a bay, and lets the
// number of bays on the right choose the rule: none for a closed mouth, one for an open one.
VERDICT verify_e(const GLYPH_VIEWS& glyph) {
  const RUN_SHARES &rows = glyph.upright.runs, &columns = glyph.across.runs;
  const EDGE_PROFILE& left = glyph.left();
  if (rows.share[4] || rows.share[3] > 12) return refuse();
  if (left.notch.y[chain_peak_point(left.notch)] || !chain_turns_nonneg_all(left.coarse)) return refuse();
  if (columns.share[4]) return refuse();
  const PEAKS bays = chain_peaks(glyph.right().notch);
  if (bays.count > 1) return refuse();
  return bays.count ? verify_open_e(glyph, bays[0]) : verify_closed_e(glyph);
}

// Runs the tests from coarse proportions to the inside of the arc. The mouth must be found before
// the arm and the inside are tested, since both cut the letter at its row.
VERDICT verify_c(const GLYPH_VIEWS& glyph) {
  const RUN_SHARES &rows = glyph.upright.runs, &columns = glyph.across.runs;
  const POINT_CHAIN &top = glyph.top().fit, &bottom = glyph.bottom().fit, &ink = glyph.row_ink();
  const i32 width = glyph.width(), height = glyph.height();
  const i32 end = chain_last_y_at_most(bottom, height / 2);
  // Also guards the division below, as the divisor is the column of a point past the chain's
  // first.
  if (end < 1) return refuse();
  const i32 shape_percent = 100 * height / bottom.x[end];
  // Height against the reach of the lower arc: 24 rows over 12 columns is 200. Rows with two
  // strokes show that the arcs do turn, so a much narrower letter is let through.
  if (shape_percent > (rows.share[2] ? 400 : 240)) return refuse();
  if (rows.share[3] > 20 || rows.share[2] > 75) return refuse();
  if (columns.share[3] > 20 || (columns.share[3] && columns.pos[3] < 60)) return refuse();
  if (rows.share[2] < 5) {
    const i32 below = percent_of(bottom.y[0], height);
    if (below > 60 || (below > 45 && percent_of(top.y[0], height) < 15)) return refuse();
  }
  // An answer of zero is a refusal, and the failed verdict is passed on as it is.
  if (const VERDICT back = test_back_of_c(glyph); !back.answer) return back;
  MOUTH mouth;
  if (const VERDICT found = test_mouth_of_c(glyph, mouth); !found.answer) return found;
  if (const VERDICT arm = test_arm_of_c(glyph, mouth); !arm.answer) return arm;
  if (shape_percent > 180 && mouth.has_blunt_lips && chain_mean_angle(top) < -20 && chain_mean_angle(bottom) < -10)
    return refuse();

  const i32 bent = chain_mean_abs_angle(top);
  // Top and bottom must be bent about equally. A wide difference means that one of them is no arc.
  if (bent > 45 || is_outside(bent - chain_mean_abs_angle(bottom, 0, end), -21, 22)) return refuse();
  SHAPE_TEST_OUT shape;
  if (!c_end_test(glyph, glyph.top(), shape) || !c_end_test(glyph, glyph.bottom(), shape)) return refuse();
  // A bar across the mouth.
  const PEAKS full = chain_peaks(ink);
  // The first and last peaks are left out, being the arcs themselves. A peak between them is a bar
  // if it is fuller than the upper arc, steep on both sides and not below the mouth's row.
  for (i32 i = 1; i + 1 < full.count; ++i) {
    const i32 k = full[i];
    const bool is_bar = ink.y[k] > ink.y[full[0]] && ink.angle[k] < -60 && ink.angle[k - 1] >= 61;
    if (is_bar && ink.x[k] <= mouth.row && percent_of(ink.y[k], width) > 60) return refuse();
  }
  if (const VERDICT inside = test_inside_of_c(glyph, mouth); !inside.answer) return inside;

  const i32 slant = -chain_mean_angle(glyph.left().fit);
  if (slant > (height < 18 ? 8 : 4) || percent_of(bottom.x[end], width) > 86) shape.slant = slant;
  // A style set by c_end_test stands, and the ink is compared only when the ends gave no sign of
  // serifs.
  if (!shape.style && has_serifs(glyph)) shape.style = SHAPE_TEST_OUT::SERIF;
  // The outline alone does not tell c from C, so both are offered. The eye flag stays clear, as
  // these tests have ruled an eye out.
  return accept(look_alikes("cC"), shape, measure_opening(glyph, false));
}

}  // namespace zenk
