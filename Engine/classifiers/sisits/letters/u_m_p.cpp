// The rules of u, m and p: upright strokes, joined below, above, or by a bowl.
#include "Engine/classifiers/sisits/letters/fitted_limits.h"
#include "Engine/classifiers/sisits/letters/letter_verifiers.h"
#include "Engine/classifiers/sisits/letters/three_legs.h"

namespace zenk {
namespace {

// --- u ---

// The longest piece of a side, which should be most of a stem.
struct STEM_SIDE {
  bool is_convex = false;
  // step and angle stand before share and spread because members are initialised in the order of
  // their declaration, and the later ones read the earlier. An angle of 0 is an upright side; a
  // positive one recedes from the letter's edge on the way down.
  i32 step = 0, angle = 0;
  i32 share = 0;   // of the height, percent
  i32 spread = 0;  // how far the other pieces leave its direction
  STEM_SIDE(const POINT_CHAIN& c, i32 height)
      : is_convex(chain_turns_nonneg_all(c)),
        step(chain_longest_step(c)),
        angle(c.angle[step]),
        share(percent_of(c.dx[step], height)),
        spread(chain_mean_angle_dev(c, angle)) {}
};

// A tip of the paper that reaches into the side.
bool has_spike(const POINT_CHAIN& c, i32 sharpest_allowed) {
  // The sharpest negative turn between the two ends is the only candidate: the side must go in by
  // more than 2 before it and come back by more than 2 after it. A chain of one piece has no inner
  // point, so the callers first make sure of two.
  const i32 k = range_argmin(c.turn, 1, c.segs() - 1);
  return point_of(c, k).turn < sharpest_allowed && point_of(c, k).dy < -2 && point_of(c, k - 1).dy > 2;
}

// Judges the left side by its longest piece, then by what lies below and above it. A convex side
// needs a longer piece, 38 percent instead of 25, and may recede less.
VERDICT u_left_test(const GLYPH_VIEWS& glyph, const STEM_SIDE& side) {
  const POINT_CHAIN& c = glyph.left().fit;
  const i32 last = c.segs(), height = glyph.height();
  if (side.share < (side.is_convex ? 38 : 25)) return refuse();
  if (is_outside(side.angle, -30, side.is_convex ? 15 : 26)) return refuse();
  if (side.is_convex && side.spread > 25) return refuse();
  // Pieces below the stem may lean outwards by at most 15 degrees more than the stem itself: with
  // a stem at 5 and a mean of -12 below it, the difference is -17 and u is out. Nothing lies below
  // when the stem is the last piece.
  if (side.step < last - 1 && chain_mean_angle(c, side.step + 1, last) - side.angle < -15) return refuse();
  if (last >= 2) {
    if (has_spike(c, -118)) return refuse();
    // Walks up from the foot while the turns stay positive and sums them, starting with how far
    // the last piece is from level. A last piece at 40 gives 50; turns of 45 and 30 make it 125,
    // which is too round if the whole bend lies in the lower half.
    i32 k = last - 1, turned = 90 - c.angle[last - 1];
    for (; k > 0 && c.turn[k] > 0; --k) turned += c.turn[k];
    if (point_of(c, k + 1).x > height / 2 && turned > 120) return refuse();
  }
  if (chain_mean_angle(c) > 22) return refuse();
  const bool leans_in =
      side.step > 0 && side.is_convex && chain_mean_angle(c, chain_last_x_at_most(c, 1), side.step) < -35;
  if (leans_in && c.x[side.step] > glyph.rows(15)) return refuse();
  for (i32 k = chain_last_x_at_most(c, height / 2) + 1; k < last; ++k)
    if (c.x[k + 1] > glyph.rows(109) && c.turn[k] < -20 && c.angle[k] < -20) return refuse();
  return accept('u');
}

VERDICT u_right_test(const GLYPH_VIEWS& glyph, const STEM_SIDE& side) {
  const POINT_CHAIN& c = glyph.right().fit;
  const POINT second = point_of(c, 1);
  if (chain_mean_angle(c) < -18) return refuse();
  if (second.x < glyph.height() / 2 && second.turn < -35 && c.angle[0] < 25) return refuse();
  if (side.share < (side.is_convex ? 35 : 25)) return refuse();
  // A long stem gets a tighter limit than the -20 below: at -15 degrees a share of 65 is refused
  // here, while one of 50 goes on to the other tests.
  if (side.share >= 61 && side.angle < -13) return refuse();
  if (is_outside(side.angle, -20, side.is_convex ? 22 : 36)) return refuse();
  if (side.is_convex && side.spread > 23) return refuse();
  if (c.segs() > 1 && has_spike(c, -110)) return refuse();
  // A stem that begins deep in the letter, below the side's outermost point, may not come out
  // again further down: from there on, its start must be the point nearest the edge.
  const i32 lowest = chain_low_point(c);
  if (side.step == 0 || c.y[side.step] <= glyph.height() / 4 || lowest >= side.step) return accept('u');
  return range_argmin(c.y, side.step, c.segs()) == side.step ? accept('u') : refuse();
}

// The paper between the stems, open to the top.
struct OPENING {
  i32 at = 0;            // point of the top's bays
  i32 from = 0, to = 0;  // points where its walls begin
  i32 column = 0;        // of its ground
};

VERDICT test_opening_of_u(const GLYPH_VIEWS& glyph, OPENING& opening) {
  const POINT_CHAIN &top = glyph.top().fit, &bays = glyph.top().notch, &right = glyph.right().fit;
  const EDGE_PROFILE& from_top = glyph.top();
  const i32 width = glyph.width(), height = glyph.height();
  // Width of the letter at a quarter of its height, from the left ink to the right. In 40 columns,
  // depths of 8 and 11 leave 21, about 52 percent, which is too narrow.
  const MEASURE span = width - depth_of(glyph.right(), height / 4) - depth_of(glyph.left(), height / 4);
  if (percent_of(span, width) < 55) return refuse();
  const i32 first = first_index_at_most(from_top.sample, 0, width - 1, 3);
  const i32 last = last_index_at_most(from_top.sample, 0, width - 1, 3);
  if (percent_of(last - first, width) < 67) return refuse();

  const PEAKS found = chain_peaks(bays);
  if (found.count < 1 || found.count > 2) return refuse();
  const i32 at = found[0], depth = bays.y[at];
  if (depth < height / 2 || depth < top.y[at] - 2) return refuse();
  if (found.count == 2 &&
      bays.y[found[1]] > std::min(GLYPH_VIEWS::part_of(height - 1, 38), GLYPH_VIEWS::part_of(top.y[found[1]], 38)))
    return refuse();
  opening = {at, last_index_at_most(bays.y, 0, at, 2), first_index_at_most(bays.y, at, bays.segs(), 2), bays.x[at]};

  // A bay in a side must not reach below the opening.
  for (const EDGE_PROFILE* side : {&glyph.right(), &glyph.left()}) {
    const POINT_CHAIN& c = side->notch;
    const i32 deepest = chain_peak_point(c);
    if (c.y[deepest] > width - opening.column - 1 && top.y[at] > c.x[deepest]) return refuse();
    if (side == &glyph.right() && glyph.upright.runs.share[3] && c.y[deepest] > glyph.columns(6)) {
      const POINT next = point_of(c, deepest + 1);
      if ((next.y < c.y[deepest] - 1 ? MEASURE(c.x[deepest]) : next.x) < height / 2) return refuse();
    }
  }
  // A search that finds nothing gives a negative index, so this must come before the two are used
  // as indices below.
  if (opening.from < 0 || opening.to < 0) return refuse();
  if (percent_of(bays.x[opening.to], width - 1) < 40) return refuse();
  // A turn above 20 between the walls is a hump of ink in the ground, which bends the other way
  // than the ground does. At either end of the searched range it is put down to the wall and let
  // pass.
  const i32 bend = range_argmax(bays.turn, opening.from + 1, opening.to - 1);
  if (bend > opening.from + 1 && bend < opening.to - 1 && bays.turn[bend] > 20) return refuse();

  const i32 slope = chain_mean_angle(top, at, opening.to);
  const bool is_ramp =
      found.count == 1 && !is_outside(slope, -59, -21) && chain_mean_angle_dev(top, at, opening.to, slope) < 20;
  const i32 lowest = chain_low_point(right);
  if (is_ramp && lowest > 1 && chain_mean_angle(right, 0, lowest) < 0) {
    // Measures the ink between the slanting wall and the right side in this row, and compares it
    // with the row's own number. With width 40, row 20, depth 3 and column 20, the 17 columns are
    // 85 percent of 20: too thick for a stem.
    const i32 row = right.x[lowest - 1];
    const i32 column = first_index_at_most(from_top.sample, opening.column, width - 1, row);
    if (!is_outside(percent_of(row, height - 1), 51, 69) &&
        percent_of(width - depth_of(glyph.right(), row) - column, row) > 70)
      return refuse();
  }
  return accept('u');
}

// Columns left and right of the opening's ground cross one stroke, or the round foot and a serif.
VERDICT test_columns_of_u(const GLYPH_VIEWS& glyph, const OPENING& opening, i32 left_angle, i32 right_angle) {
  const POINT_CHAIN& bays = glyph.top().notch;
  const i32 width = glyph.width(), height = glyph.height(), middle = opening.column;
  RUN_SHARES columns = glyph.column_runs(0, middle - 1);
  if (columns.share[3] > 27) return refuse();
  if (left_angle > -10) {
    // Narrows the range to the columns between the points where the walls come up to half the
    // height; if a wall has no such point, the chain's end stands in. After this, columns may hold
    // that range instead of the left part, and the choice between 27 and 8 below reads whichever
    // it is.
    const i32 first = last_index_at_most(bays.y, 0, opening.at, height / 2);
    const i32 last = first_index_at_most(bays.y, opening.at, bays.segs(), height / 2);
    const i32 from = first < 0 ? 0 : bays.x[first], to = bays.x[last < 0 ? bays.segs() : last];
    if (to - from > glyph.columns(51)) {
      columns = glyph.column_runs(from, to - 1);
      if (columns.share[2] > 40) return refuse();
    }
  }
  if (glyph.column_runs(middle, width - 1).share[3] > (columns.share[3] ? 27 : 8)) return refuse();

  const RUN_PROFILE& runs = glyph.across.runs;
  if (left_angle >= 0 && right_angle <= 10 && chain_mean_abs_angle(glyph.left().fit) > 0 &&
      runs_of(runs, middle) == 1) {
    // Finds the first column right of the ground that crosses two strokes. If it and its neighbour
    // both have an upper stroke of at least 31 percent of the height, this is no round foot with a
    // serif. In 40 rows, 13 are enough for that and 12 are not.
    i32 column = middle;
    while (column < width && runs.runs[column] != 2) ++column;
    const auto first_stroke = [&](i32 at) {
      const i32 start = glyph.top()[at];
      i32 end = start;
      while (end < height && glyph.upright.has_ink(end, at)) ++end;
      return percent_of(end - start, height);
    };
    if (column < glyph.columns(90) && runs_of(runs, column + 1) == 2 && first_stroke(column) >= 31 &&
        first_stroke(column + 1) >= 31)
      return refuse();
  }
  return accept('u');
}

// Whether the lower part widens into a closed bowl, as that of a b or d.
bool u_bowl_test(const GLYPH_VIEWS& glyph) {
  const POINT_CHAIN& ink = glyph.row_ink();
  const i32 height = glyph.height(), shape = percent_of(height, glyph.width());
  const i32 fullest = range_argmax_last(ink.y, 0, ink.segs());
  const i32 full = percent_of(ink.y[fullest], glyph.width()), place = percent_of(ink.x[fullest], height - 1);
  // The flatter the letter, the fuller and lower its widest row must be for a bowl: with a height
  // below 125 percent of the width, 90 and 80 are needed, up to 179 it is 80 and 75, and a taller
  // letter needs neither.
  if (shape < 125 ? full < 90 || place < 80 : shape < 180 && (full < 80 || place < 75)) return false;
  if (glyph.bottom_gap_closed) return true;
  const i32 from = chain_first_x_at_least(ink, height / 3);
  const i32 half = (ink.y[std::max(from, 0)] + range_max(ink.y, from, ink.segs())) / 2;
  const i32 wide = last_index_at_most(ink.y, from, fullest, half);
  const MEASURE row = point_of(ink, wide).x;
  if (percent_of(row, height) < 70) return false;
  i32 sum = 0, rows = 0, rising = 0;
  for (i32 y = row; y + 1 < height; ++y) {
    const i32 angle = int_atan_deg(1, glyph.left()[y + 1] - glyph.left()[y]);
    sum += angle, ++rows, rising += angle > 0;
  }
  // The left side must stay nearly upright where the letter widens. The division is in whole
  // numbers: 2 receding steps in 8 give 4 and pass, 2 in 7 give 3 and fail. Without any step there
  // is no bowl, and nothing is divided by zero.
  return rows > 0 && sum / rows < 6 && (rising == 0 || rows / rising > 3);
}

// --- m ---

// The row in which two gaps between legs begin: bays at least so deep, in percent.
std::optional<i32> row_above_legs(const POINT_CHAIN& bays, i32 height, i32 least) {
  // Depth counts from the foot, so the deepest gap gives the row: in 40 rows, gaps of 22 and 20
  // both pass a least of 45, and the result is 39 - 22 = 17.
  i32 gaps = 0, deepest = 0;
  for (const i32 bay : chain_peaks(bays))
    if (percent_of(bays.y[bay], height) >= least) ++gaps, deepest = std::max<i32>(deepest, bays.y[bay]);
  if (gaps != 2) return {};
  return height - 1 - deepest;
}

// A side of an m is a stem: straight, and close to the letter's edge.
VERDICT test_side_of_m(const GLYPH_VIEWS& glyph, const POINT_CHAIN& c, i32 most_area, i32 most_spread) {
  if (percent_of(chain_area_all(c), glyph.height() * glyph.width()) > most_area) return refuse();
  if (chain_turns_nonneg_all(c) && chain_mean_angle_dev(c, c.angle[chain_longest_step(c)]) > most_spread)
    return refuse();
  // Leaves out the first and last piece, where a serif may jump out. Between them, a nearly level
  // piece that moves by more than a quarter of the width breaks the stem.
  for (i32 k = 1; k <= c.segs() - 2; ++k)
    if (std::abs(c.angle[k]) > 70 && std::abs(c.dy[k]) > glyph.width() / 4) return refuse();
  return accept('m');
}

// --- p ---

// On the right a bowl bulges out above the stem, and falls back steeply below.
bool has_bowl_above(const POINT_CHAIN& right) {
  constexpr i32 STEEP = 50;
  // Pieces with the angles -40, 0, 60, 5 and -70 that end at the edge make foot 4, the serif, and
  // fall 2, the underside of the bowl. Had the chain ended away from the edge, foot would stay
  // behind the last piece.
  i32 foot = right.segs();  // a stem that ends away from the letter's edge, or the serif that leads there
  if (right.y[foot] < 2) foot = last_index_at_most(right.angle, 0, foot - 1, -STEEP - 1);
  const i32 fall = last_index_at_least(right.angle, 0, foot - 1, STEEP + 1);
  return fall >= 1 && chain_turns_nonneg(right, 0, fall + 1);
}

}  // namespace

// Goes from run counts, which reject most cheaply, to the outlines. The opening must be found
// before the columns beside it are tested, because that test reads the ground and its column.
VERDICT verify_u(const GLYPH_VIEWS& glyph) {
  const RUN_SHARES &rows = glyph.upright.runs, &columns = glyph.across.runs;
  const POINT_CHAIN &left_fit = glyph.left().fit, &right_fit = glyph.right().fit;
  const i32 width = glyph.width(), height = glyph.height(), third = height / 3;
  if (is_outside(percent_of(height, width), 65, 330)) return refuse();
  if (rows.share[1] >= 45 || rows.share[2] < 31 || is_outside(rows.pos[2], 31, 59)) return refuse();
  if (rows.share[3] >= 55 || rows.share[4] >= 25) return refuse();
  if (columns.share[4] >= 3 || columns.share[3] > 14) return refuse();
  const RUN_SHARES middle = glyph.row_runs(third, 2 * third - 1);
  if (middle.share[2] < 20 || middle.share[3] > 70 || middle.share[4] > 15) return refuse();

  const STEM_SIDE left(left_fit, height), right(right_fit, height);
  if (const VERDICT side = u_left_test(glyph, left); !side.answer) return side;
  if (const VERDICT side = u_right_test(glyph, right); !side.answer) return side;
  if (right.is_convex && middle.share[3]) return refuse();
  if (std::abs(right.spread - left.spread) > 25) return refuse();
  OPENING opening;
  if (const VERDICT found = test_opening_of_u(glyph, opening); !found.answer) return found;
  if (const VERDICT found = test_columns_of_u(glyph, opening, left.angle, right.angle); !found.answer) return found;

  if (left.is_convex && right.is_convex) {
    // Stems that lean towards each other are those of a v.
    const i32 row = glyph.top().fit.y[opening.at] - glyph.top().notch.y[opening.at];
    // Leaves out the points above the opening's rim, so that the ends of the stems do not count as
    // bends. Below, leans of 7 and 7 are kept, while 7 and 9 together exceed 15.
    const auto spread = [&](const POINT_CHAIN& c, i32 angle) {
      return chain_mean_angle_dev(c, chain_last_x_at_most(c, row), c.segs(), angle);
    };
    const bool is_straight = spread(left_fit, left.angle) < 10 && spread(right_fit, right.angle) < 10;
    if (is_straight && left.angle > 5 && right.angle > 5 && left.angle + right.angle > 15) return refuse();
    const i32 near = glyph.rows(15);
    // Both sides start further in and come out to a stem that begins near the top, so the letter
    // narrows over its opening.
    if (left.step && right.step && left_fit.x[left.step] < near && right_fit.x[right.step] < near &&
        chain_mean_angle(left_fit, 0, left.step) < -20 && chain_mean_angle(right_fit, 0, right.step) < -20)
      return refuse();
  }
  if (glyph.bottom().fit.count == 2) return refuse();
  for (const EDGE_PROFILE* side : {&glyph.left(), &glyph.right()})
    if (percent_of(chain_area_all(side->notch), height * width) > 15) return refuse();
  if (u_bowl_test(glyph)) return refuse();
  return within_limits(glyph, 'u', accept(look_alikes("uU")));
}

VERDICT verify_m(const GLYPH_VIEWS& glyph) {
  const RUN_SHARES &rows = glyph.upright.runs, &columns = glyph.across.runs;
  const POINT_CHAIN &left = glyph.left().fit, &top_bays = glyph.top().notch;
  const i32 width = glyph.width(), height = glyph.height(), middle = glyph.rows(42);
  if (percent_of(height, width) < 38) return refuse();
  if (rows.share[4] > 70 || rows.share[3] < 30 || is_outside(rows.pos[3], 35, 72) || rows.share[2] > 35)
    return refuse();
  if (columns.share[3] > 15) return refuse();
  const RUN_SHARES waist = glyph.row_runs(middle, 2 * middle - 1);
  if (waist.share[3] < 31 || waist.share[4] > 68) return refuse();
  if (percent_of(glyph.right().notch.y[chain_peak_point(glyph.right().notch)], width) > 20) return refuse();

  const PEAKS dips = chain_peaks(top_bays);
  const auto depth = [&](i32 dip) { return percent_of(top_bays.y[dips[dip]], height); };
  if (dips.count == 1 && depth(0) > 20) return refuse();
  if (dips.count == 2 && (depth(0) > 40 || depth(1) > 50)) return refuse();
  if (top_bays.y[chain_peak_point(top_bays)] > height / 2) return refuse();
  const auto is_open = [&](i32 dip) { return top_bays.y[dip] >= glyph.top().fit.y[dip] - 2; };
  if (dips.count == 3 && std::all_of(dips.begin(), dips.end(), is_open)) return refuse();
  if (!has_even_legs(glyph)) return refuse();
  if (chain_mean_angle(left) > 10) return refuse();
  if (const VERDICT side = test_side_of_m(glyph, left, 20, 18); !side.answer) return side;
  if (const VERDICT side = test_side_of_m(glyph, glyph.right().fit, 16, 23); !side.answer) return side;
  const i32 start = chain_last_x_at_most(left, 1);
  if (chain_turns_nonpos(left, start, left.segs())) {
    const i32 longest = range_argmax(left.dx, start, left.segs() - 1);
    if (chain_mean_angle_dev(left, start, left.segs(), point_of(left, longest).angle) > 22) return refuse();
  }

  auto junction = row_above_legs(glyph.bottom().notch, height, 45);
  if (!junction) {
    // The cut part starts at the letter's top row, so a junction found in it is a row of the whole
    // letter, too. Its picture is turned: the right side is the foot, and width counts rows. In
    // exchange for the lower limit of 40, the top must be flatter than the half height allowed
    // before.
    const auto upper = part_above_feet(glyph, height);
    if (upper) junction = row_above_legs(upper->right.notch, upper->width, 40);
    if (!junction) return refuse();
    if (percent_of(top_bays.y[chain_peak_point(top_bays)], height - 1) > 23) return refuse();
  }
  // Three strokes above their bar are those of ffl.
  if (*junction > (45 * height + 19) / 128 && glyph.row_runs(0, *junction - 1).share[3] > 35) return refuse();
  SHAPE_TEST_OUT shape;
  const INK_BESIDE foot{.from = glyph.rows(90)};
  if (ink_band_is_thin(glyph.upright.ink, glyph.rows(70), glyph.rows(90), foot, 3, width < 16))
    shape.style = SHAPE_TEST_OUT::SERIF;
  return accept('m', shape);
}

VERDICT verify_p(const GLYPH_VIEWS& glyph) {
  const RUN_SHARES &rows = glyph.upright.runs, &columns = glyph.across.runs;
  const EDGE_PROFILE &left = glyph.left(), &right = glyph.right();
  // Below the bowl only the stem is left, so rows with one stroke must lie low on average, and
  // those with two higher up.
  if (is_outside(rows.share[1], 16, 79) || rows.pos[1] < 46) return refuse();
  if (is_outside(rows.share[2], 17, 89) || is_outside(rows.pos[2], 21, 54) || rows.share[4] >= 15) return refuse();
  if (columns.share[2] < 9 || columns.share[4] >= 12) return refuse();
  // Counts in whole 64ths of the width: 28 rows in 40 columns give 44 and are refused, 29 give 46
  // and pass.
  if (64 * glyph.height() / glyph.width() < 45) return refuse();
  const i32 bay = chain_peak_point(left.notch);
  if (left.notch.y[bay] > glyph.width() / 4 && left.fit.y[bay] > glyph.width() / 2) return refuse();
  if (right.notch.y[chain_peak_point(right.notch)] > glyph.columns(51)) return refuse();
  if (!has_bowl_above(right.fit) && !has_bowl_above(right.coarse)) return refuse();
  return within_limits(glyph, 'p', accept(look_alikes("pP")));
}

}  // namespace zenk
