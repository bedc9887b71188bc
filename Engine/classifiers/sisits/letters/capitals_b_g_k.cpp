// The rules of B, G and K.
#include "Engine/classifiers/sisits/letters/capitals.h"
#include "Engine/classifiers/sisits/letters/letter_verifiers.h"

namespace zenk {
namespace {

// --- B ---

// The point of a side where one bowl ends and the next begins; 0: it has no two bowls.
i32 profile_waist_point(const POINT_CHAIN& side, i32 height) {
  // Segments run from 0 to `last`, and point k begins segment k. A found waist is at least 1,
  // since the search below starts there, so 0 is free to mean "none".
  const i32 last = side.segs() - 1;
  if (side.segs() < 4 || side.angle[0] >= 0) return 0;
  // Traced with the angles -40, 10, 35, 60, 5, -50, -20, 8: the search starts at 1. The 5 is less
  // steep than the 60 before it, but passes as the level piece if it is short, because -50
  // follows. The waist is then point 5. From there -50 and -20 flatten out and 8 goes in again, so
  // 5 is returned.
  i32 waist = first_index_at_least(side.angle, 1, last - 1, 0);
  if (waist < 0) return 0;
  // The upper bowl goes in, ever steeper, but for a short level piece at its end.
  for (; side.angle[waist] >= 0; ++waist) {
    if (waist >= last || side.angle[waist] > 75) return 0;
    // Angles that grow are what is wanted and need no more tests. A smaller one must be the last
    // before the side comes out again.
    if (side.angle[waist] >= side.angle[waist - 1]) continue;
    if (side.angle[waist] > 20 || side.angle[waist + 1] >= 0 || side.dx[waist] > GLYPH_VIEWS::part_of(height, 19))
      return 0;
  }
  // Two bowls meet in a corner. A bend of less than 10 degrees here would be one smooth arc.
  if (side.turn[waist] > -10) return 0;
  // The lower one comes out, ever less steep, and goes in.
  i32 k = waist;
  // Running into the last segment without turning inwards means that the lower bowl does not
  // close, so there is no waist. The order of the angles is not asked for at the waist itself, as
  // the segment before it belongs to the upper bowl.
  for (; side.angle[k] < 1; ++k)
    if (k >= last || side.angle[k] < -75 || (k > waist && side.angle[k] < side.angle[k - 1])) return 0;
  // Once the side goes in at the foot it must not come out again.
  return range_min(side.angle, k, last) < 1 ? 0 : waist;
}

// An end of the letter is level up to a column, but for steps of a pixel.
bool fit_no_steep_step(const POINT_CHAIN& end, i32 column) {
  // The steepest rise up to the column decides. A rise in the last segment is the far corner of
  // the letter and does not count.
  const i32 k = range_argmax(end.angle, 0, chain_last_x_at_most(end, column));
  if (k < 0 || k == end.segs() - 1 || end.angle[k] < 51) return true;
  return end.dx[k] < 2 && end.angle[k] < 66;
}

// Seen from within, the lower bowl has no stroke that hangs into it.
VERDICT test_lower_bowl_of_b(const GLYPH_VIEWS& glyph, i32 waist_row) {
  const i32 width = glyph.width(), height = glyph.height();
  // `across` takes columns first and rows second, so its left edge looks down from the cut. The
  // cut is halfway from the waist to the foot: with 40 rows and the waist in row 18 it is row 29.
  GLYPH_PROFILES bowl = glyph_copy_rect(glyph.across, 0, (height - waist_row) / 2 + waist_row, width - 1, height - 1);
  edge_profile_left(bowl);
  const POINT_CHAIN& bays = bowl.left.notch;
  const i32 bay = range_argmax(bays.y, 0, bays.segs());
  if (bays.y[bay] <= 1) return accept('B');
  // The rims of the bay are the nearest points on both sides of its deepest one that are at most a
  // pixel deep. If one is missing, the bay runs out of the cut-out and there is no enclosed shape
  // to judge.
  const i32 from = last_index_at_most(bays.y, 0, bay, 1), to = first_index_at_most(bays.y, bay, bays.segs(), 1);
  if (bays.turn[bay] < -110) return refuse();
  if (from < 0 || to < 0) return accept('B');
  // A bend back between the rims is a stroke in the bowl if it is sharp, has a steep segment after
  // it and lies past the first quarter of the bay. With rims at 4 and 20 and the bend at 10 it is
  // 6 of 16 columns in, or 37 percent, and B is refused.
  const i32 k = first_index_at_least(bays.turn, from + 1, to - 1, 0);
  return k >= 0 && bays.turn[k] > 35 && bays.angle[k] > 20 &&
                 percent_of(bays.x[k] - bays.x[from], bays.x[to] - bays.x[from]) > 25
             ? refuse()
             : accept('B');
}

// Letters with round corners on the left may be an 8, g or s; 0: none of these.
VERDICT test_corners_of_b(const GLYPH_VIEWS& glyph, bool has_plain_sides, i32 bay_depth) {
  const POINT_CHAIN &left = glyph.left().fit, &right = glyph.right().fit;
  const i32 height = glyph.height();
  // How much the letter's corners are cut off, in 256ths of a pixel. The larger the number, the
  // rounder the corner.
  const i32 top = chain_diagonal_cross_start(left, 0, 0), foot = chain_diagonal_cross_end(left, 0, 0);
  if (has_plain_sides) {
    // The right corners have to be rounder than the left ones, here by most of a pixel for the two
    // together. If not, both sides are alike and there is no stem.
    const i32 rounder = chain_diagonal_cross_start(right, 0, 0) + chain_diagonal_cross_end(right, 0, 0) - top - foot;
    if (rounder < 200) return refuse();
    const auto& strokes = glyph.upright.runs.runs;
    bool was_parted = false;
    i32 start = -1;
    // Looks for the middle bar: rows of two strokes, then rows of one from `start`, then two
    // again. If in 40 rows the bar begins in row 18 and row 22 has two strokes again, it is 4 rows
    // or 10 percent thick and ends at 55 percent, which passes. If two strokes do not come back,
    // the loop ends without a decision.
    for (i32 row = 1; row < height; ++row) {
      if (strokes[row] == 2 && start >= 0) {
        const i32 rows = percent_of(row - start, height);
        // In a high glyph a bar of so few rows rounds to nothing. `start` is kept, so the next row
        // with two strokes measures again from the same place.
        if (rows == 0) continue;
        if (percent_of(row, height) > 65 || rows > 20) return refuse();
        // The bar is in order, but the right is not much rounder than the left and the left has no
        // long straight piece. That leaves several letters possible, so a choice of look-alikes is
        // returned in place of a plain B.
        if (rounder < 600 && left.dx[chain_longest_step(left)] <= glyph.rows(109)) return accept(look_alikes("gB8s"));
        break;
      }
      was_parted |= strokes[row] == 2;
      if (strokes[row] == 1 && was_parted && start < 0) start = row;
    }
  }
  constexpr i32 PIXEL = 256;
  // The upper left corner is rounder than the lower one, while the left side has hardly a bay. The
  // excess is set against the height: with 25 rows, 320 is 5 percent of 6400 and passes the limit
  // of 4.
  if (bay_depth < 7 && percent_of(top - foot, PIXEL * height) > 4) return accept(look_alikes("B\x96"));
  return accept('B');
}

// --- G ---

enum class END { top, bottom };

// The upper or lower arc. `most`: percent of the height that its opening may be deep.
bool g_edge_ok(const GLYPH_VIEWS& glyph, END end, i32 most) {
  // Both ends share one set of rules; x runs along the columns from the left and y is the distance
  // from that end of the glyph.
  const EDGE_PROFILE& edge = end == END::bottom ? glyph.bottom() : glyph.top();
  const POINT_CHAIN& fit = edge.fit;
  const i32 width = glyph.width(), height = glyph.height(), third = height / 3;
  const PEAKS bays = chain_peaks(edge.notch);
  if (!bays.count) {
    const i32 bend = range_argmin(fit.turn, 1, fit.segs() - 1);
    // Without a bay the arc may still bend back. This does not matter close to the outer edge,
    // within 15 percent of the height; further in, the stretch after the bend has to be short.
    if (bend < 0 || fit.turn[bend] >= 0 || percent_of(fit.y[bend], height - 1) <= 15) return true;
    const i32 steep = first_index_at_least(fit.angle, bend, fit.segs(), glyph.rows(70));
    return percent_of(fit.x[steep < 0 ? fit.segs() : steep] - fit.x[bend], width - 1) < 21;
  }
  const i32 bay = bays[0];
  // With several bays the second is looked at here, with one deep bay that bay itself. From there
  // on the edge must stay away from the outer line, or the letter would have another arc on the
  // right. A single deep bay is then accepted; with several, the first still has to pass the tests
  // below.
  if (bays.count > 1 || fit.y[bay] > third) {
    if (range_min(fit.y, bays[bays.count > 1], fit.segs()) < third) return false;
    if (bays.count == 1) return true;
  }
  if (percent_of(fit.x[bay], width) < 50 || percent_of(fit.y[bay], height) > most) return false;
  // The lower arc has to come back near the foot after the bay, since the spur stands there. The
  // upper arc may end without it.
  return end == END::top || percent_of(range_min(fit.y, bay, fit.segs()), height - 1) < 13;
}

// Inside of the opening on the right a bar or spur stands out from the lower arc.
VERDICT test_spur_of_g(const GLYPH_VIEWS& glyph, i32 bay, i32 depth) {
  const POINT_CHAIN& right = glyph.right().fit;
  const FEET mouth = chain_peak_feet(glyph.right().notch, bay);
  // The cut-out is as wide as the opening is deep, but at most half of the letter. Its left edge
  // looks outwards from inside the opening, so a bay as deep as `columns` is a place where no ink
  // stands in the way.
  const i32 width = glyph.width(), height = glyph.height(), columns = std::min(depth, width / 2);
  GLYPH_PROFILES inside = glyph_copy_rect(glyph.upright, 0, width - columns, height - 1, width - 1);
  edge_profile_left(inside);
  const POINT_CHAIN& edge = inside.left.fit;
  PEAKS found = chain_peaks(inside.left.notch);
  i32 first = 0;
  // A first bay that ink closes off lies above the opening and is skipped. If the edge comes
  // almost back to the cut between the two, a stroke crosses the inside and the letter is no G.
  if (found.count > 1 && edge.y[found[0]] != columns) {
    if (range_min(edge.y, found[0], found[1]) < 2) return refuse();
    first = 1;
  }
  const i32 count = found.count - first;
  if (count > 1) {
    if (count > 2 || edge.y[found[first]] != columns) return refuse();
    // Two bays are left: the opening, and one below it. The ridge between them is the bar. It
    // counts as one if the lower bay is more than 4 percent of the width deeper than the ridge.
    const i32 between = range_min(edge.y, found[first], found[first + 1]);
    if (percent_of(edge.y[found[first + 1]] - between, width) > 4) return accept('G');
  }
  const i32 opening = count ? found[first] : 0;
  const i32 upper = right.y[range_argmin_last(right.y, 0, bay)],
            lower = right.y[range_argmin(right.y, bay, right.segs())];
  // How much further back the lower lip stands than the upper one, doubled; it is 0 if the lower
  // one stands out further. With lips at 1 and 4 it is 6. It is taken off the comparison of depths
  // below, so that a short lower lip does not pass for a spur.
  const i32 overhang = std::max(0, 2 * (lower - upper));
  const i32 from = right.x[mouth.left], to = right.x[mouth.right];
  // A dent in the outer edge close below the mouth is where the spur or bar ends.
  const i32 next = first_index_at_most(right.turn, mouth.right, right.segs() - 1, -1);
  if (next >= 0 && percent_of(right.x[next] - to, height) < 20) return accept('G');
  if (3 * from <= width - to - 1) return accept('G');

  // Otherwise the opening's lower edge is longer or less steep than the upper one.
  FEET feet = chain_peak_feet(inside.left.notch, opening);
  // Two bays are one opening here, so its lower edge runs on to the end of the second.
  if (count > 1) feet.right = chain_peak_feet(inside.left.notch, found[first + 1]).right;
  // The level ground between the two edges is left out: `above` ends the upper edge and `below`
  // begins the lower. With no segment of 15 degrees before the opening the search gives -1, and
  // adding 1 makes that the first point.
  const i32 above = last_index_at_least(edge.angle, 0, opening - 1, 15) + 1,
            below = first_index_at_most(edge.angle, opening, feet.right - 1, -15);
  if (below < 0) return accept('G');
  const i32 in = chain_mean_angle(edge, feet.left, above), out = chain_mean_angle(edge, below, feet.right);
  // `in` is normally positive and `out` negative, so their sum tells which edge is steeper. With
  // 60 and -15 it is 45, a nearly level lower edge, which is a G. With 30 and -35 it is -5, and
  // the glyph is refused. Sums from 0 to 39 go on to the tests of length and depth.
  if (in + out < 0 || out < -38) return refuse();
  if (in + out >= 40) return accept('G');
  const i32 longer = edge.x[feet.right] - edge.x[below] - (edge.x[above] - edge.x[feet.left]);
  if (percent_of(longer, height) >= 25) return accept('G');
  const i32 deeper = chain_mean_y(edge, feet.left, above) - overhang - chain_mean_y(edge, below, feet.right);
  if (percent_of(deeper, width) >= 15) return accept('G');
  const POINT longest_above = point_of(edge, range_argmax(edge.dx, feet.left, above - 1)),
              longest_below = point_of(edge, range_argmax(edge.dx, below, feet.right - 1));
  // The last choice compares the longest segment of both edges: the lower must be the longer one
  // and clearly less steep.
  if (longest_below.dx <= longest_above.dx) return refuse();
  return longest_above.angle + longest_below.angle > 45 ? accept('G') : refuse();
}

// Finds the opening on the right of a G and checks its depth, its place and its lower edge, from
// the cheapest test to the dearest. What passes goes on to test_spur_of_g, which has the final say
// between a G and a plain open arc.
VERDICT g_opening_ok(const GLYPH_VIEWS& glyph) {
  const POINT_CHAIN &right = glyph.right().fit, &bays = glyph.right().notch;
  const RUN_PROFILE &rows = glyph.upright.runs, &columns = glyph.across.runs;
  const i32 width = glyph.width(), height = glyph.height();
  const PEAKS found = chain_peaks(bays);
  // The first bay is taken for the opening. A second one may be there, but not deeper than a tenth
  // of the width.
  if (is_outside(found.count, 1, 2) || (found.count == 2 && percent_of(bays.y[found[1]], width) > 10)) return refuse();
  const i32 bay = found[0], depth = bays.y[bay], ground = right.y[bay];
  if (percent_of(depth, width) < 45) return refuse();
  const FEET mouth = chain_peak_feet(bays, bay);
  const i32 from = bays.x[mouth.left], to = bays.x[mouth.right];
  // Down to the mouth the side has to be one arc without a dent. The middle of the mouth lies from
  // 20 to 50 percent down: rows 8 and 20 of 40 give row 14, which is 35 percent.
  if (!chain_turns_nonneg(right, 0, mouth.left) || is_outside(percent_of((from + to) / 2, height), 20, 50))
    return refuse();
  // Follows the lower edge from the ground of the opening to its first steep way out. If a good
  // part of the height is still left there, the rest must be steep as well; a slow way out is the
  // end of an arc and not a spur. With no such segment the remainder is nothing and the test
  // passes.
  i32 step = first_index_at_most(right.angle, bay, mouth.right - 1, -31);
  if (step < 0) step = mouth.right;
  if (percent_of(to - right.x[step], height) > 15 && chain_mean_angle(right, step, mouth.right) > -70) return refuse();
  const auto is_parted = [](i32 strokes) { return strokes >= 2; };
  // Rows of the lower half that cross both the left arc and the spur. They are set against the
  // whole height, so 20 percent is 8 of the 20 lower rows when the letter has 40.
  const auto parted = std::count_if(rows.runs.begin() + height / 2, rows.runs.begin() + height, is_parted);
  if (percent_of(static_cast<i32>(parted), height) < 20) return refuse();

  if (columns.share[3] > 10) {
    // From the spur's columns to the left: where it begins.
    i32 column = std::max(columns.pos[3] * width / 100 - 1, 0);
    bool was_spur = false;
    for (; column > 0; --column) {
      was_spur |= runs_of(columns, column + 1) == 3;
      if (was_spur && columns.runs[column] == 2) break;
    }
    // The spur must not begin further left than the ground of the opening. If the walk found
    // nothing, `column` is 0; that case passes here and is refused by the 30 percent below.
    if (column > 0 && column < width - ground - 1) return refuse();
    // How far right of the ground the spur begins. With a width of 30, a ground of 20 and column
    // 14 it is 4 columns, or 13 percent. Under 20 percent the upper lip must also not slope much,
    // or the lower one has to reach nearly to the right edge.
    const i32 beyond = percent_of(column + ground - width, width);
    if (percent_of(column, width) < 30 || beyond < 1) return refuse();
    if (beyond < 20 && chain_mean_angle(right, 0, bay) > 20 &&
        percent_of(range_min(right.y, bay, right.segs()), width) > 10)
      return refuse();
  }
  return test_spur_of_g(glyph, bay, depth);
}

// --- K ---

// A K that stands between rules: from which row to which.
std::optional<std::pair<i32, i32>> rules_around_k(const GLYPH_VIEWS& glyph) {
  const POINT_CHAIN &ink = glyph.row_ink(), &right = glyph.right().fit;
  const PEAKS bars = chain_peaks(ink);
  if (bars.count < 2) return {};
  // The rule ends where the ink falls off most sharply after the first bar, and the lower one
  // begins at the sharpest rise before the last bar. Both have to be steep and near their end of
  // the glyph, or the bars belong to the letter.
  const i32 fall = range_argmin(ink.angle, bars[0], chain_peak_feet(ink, bars[0]).right);
  if (fall >= chain_last_x_at_most(ink, glyph.rows(36)) || ink.angle[fall] > -40) return {};
  const i32 rise = range_argmax(ink.angle, chain_peak_feet(ink, bars.back()).left, bars.back());
  if (rise < chain_first_x_at_least(ink, glyph.rows(90)) || ink.angle[rise] < 40) return {};
  // Segment `fall` ends at point fall + 1, the first row below the upper rule. Segment `rise`
  // starts at the last row before the lower one.
  const i32 top = ink.x[fall + 1], foot = ink.x[rise];
  if (range_max(right.angle, 0, chain_last_x_at_most(right, top)) <= 0 || foot <= top) return {};
  return {{top, foot}};
}

// The only bay deeper than a pixel, if it is not a dent in a slanted edge; -1: there is none.
i32 gap_of_k(const EDGE_PROFILE& side) {
  i32 only = -1, deep = 0;
  for (const i32 bay : chain_peaks(side.notch))
    if (side.notch.y[bay] > 1) only = bay, ++deep;
  // What `fit` has beyond `notch` is how far the edge lies in without the bay. Values of 12 and 11
  // leave 1, a real gap; 12 and 7 leave 5, a slanted edge, and the answer is -1.
  return deep == 1 && side.fit.y[only] - side.notch.y[only] <= 2 ? only : -1;
}

// Checks the upper arm of a K by measuring the same stroke twice, from above and from the right.
// `gap` is the bay between stem and arm in the top edge, as gap_of_k gives it, and must not be -1.
VERDICT test_arm_of_k(const GLYPH_VIEWS& glyph, i32 gap) {
  const POINT_CHAIN &top = glyph.top().fit, &right = glyph.right().fit;
  const i32 end = chain_peak_feet(glyph.top().notch, gap).right;
  const i32 arm = first_index_at_most(top.angle, gap, end, -15);
  if (arm < 0) return refuse();
  const i32 slope = chain_mean_angle(top, arm, end);
  // The arm may rise by 25 to 75 degrees.
  if (std::abs(slope + 50) > 25) return refuse();
  const PEAKS bays = chain_peaks(glyph.right().notch);
  if (bays.count != 1) return refuse();
  const i32 bay = bays[0], start = chain_peak_feet(glyph.right().notch, bay).left;
  const i32 level = first_index_at_most(right.angle, start, bay, 15);
  // The two views are at right angles, so the two angles of one straight stroke should make up
  // about 90 together; 85 is used, with 22 to either side. An arm of -50 from above has to show
  // from 13 to 57 on the right.
  if (level < 0 || std::abs(slope - chain_mean_angle(right, start, level) + 85) > 22) return refuse();
  return range_max(right.angle, start, bay) > 75 ? refuse() : accept('K');
}

}  // namespace

// Verifies a B by elimination: first the counts of strokes, then the stem, both ends, the waist on
// the right and the inside of the lower bowl. Most tests can only refuse; test_corners_of_b may
// also return other letters. Limits are wider for a slanted letter, so `is_slanted` must be known
// before they are used.
VERDICT verify_cap_b(const GLYPH_VIEWS& glyph) {
  const RUN_SHARES &rows = glyph.upright.runs, &columns = glyph.across.runs;
  const POINT_CHAIN &left = glyph.left().fit, &right = glyph.right().fit, &ink = glyph.row_ink();
  const i32 width = glyph.width(), height = glyph.height(), quarter = height / 4;
  if (rows.share[2] < 35 || is_outside(rows.pos[2], 40, 60) || columns.share[3] < 15 || columns.share[4] > 15)
    return refuse();
  const auto stem = find_stem(
      glyph, {.column = chain_first_x_at_least(glyph.column_ink(), width / 2), .tolerance = 30, .least = -30});
  if (!stem) return refuse();
  const bool stands_back = range_min(left.y, 0, chain_last_x_at_most(left, height / 2)) > glyph.columns(13);
  const bool is_slanted = stem->is_slanted && (stands_back || !stem->is_full);
  // Angles on the left side are negative when it comes out towards the foot, as it does in a
  // letter that leans to the right. The sign is turned so that such a lean is positive.
  SHAPE_TEST_OUT shape{.slant = -stem->angle};
  // A step in the stem is forgiven in glyphs of 26 rows or more if it is no steeper than 65
  // degrees and at most two rows long. Lower glyphs get no such allowance.
  if (const i32 k = steepest_of_stem(glyph);
      k >= 0 && left.angle[k] >= 21 && (height < 26 || left.angle[k] > 65 || left.dx[k] > 2))
    return refuse();
  const POINT_CHAIN& bays = glyph.left().notch;
  const i32 bay = chain_peak_point(bays), bay_depth = percent_of(bays.y[bay], width);
  if (bay_depth > 25) return refuse();
  if (bay_depth && !is_slanted && bays.x[bay] > quarter && bays.x[bay] < height - quarter) {
    const FEET feet = chain_peak_feet(bays, bay);
    // Two segments from foot to foot make a plain V. In the middle of an upright stem that is the
    // waist of an 8 or 3; if it spans most of the height, it is only a slightly bent stem.
    if (feet.right - feet.left == 2 && percent_of(bays.x[feet.right] - bays.x[feet.left], height) < 80) return refuse();
  }
  if (!fit_no_steep_step(glyph.top().fit, width / 4 * 2) || deepest_of(glyph.top().notch) > 2) return refuse();
  if (!fit_no_steep_step(glyph.bottom().fit, is_slanted ? width / 2 : 2 * width / 3)) return refuse();
  if (deepest_of(glyph.bottom().notch) > 1) return refuse();

  if (const i32 longest = chain_longest_step(right);
      right.turn[1] > 90 || (right.dx[longest] > (height + 2) / 4 && right.angle[longest] > 35))
    return refuse();
  const i32 waist = profile_waist_point(right, height);
  const i32 place = percent_of(right.x[waist], height);
  if (waist == 0 || is_outside(place, 30, 65)) return refuse();
  // The row with the most ink near the middle is the bar, and it has to meet the right side at the
  // waist, within 17 percent of the height.
  if (const i32 bar =
          range_argmax(ink.y, chain_first_x_at_least(ink, glyph.rows(38)), chain_last_x_at_most(ink, glyph.rows(83)));
      bar >= 0 && std::abs(place - percent_of(ink.x[bar], height)) > 17)
    return refuse();
  const bool is_open = columns.share[3] < 60;  // some columns miss the bar
  if (is_open) {
    // Goes up over the rows that are as deep as the waist, so that the area below contains the
    // whole bar. There, enough columns must cross two strokes, the bar and the foot, or the lower
    // bowl is open.
    i32 row = right.x[waist];
    while (row > 0 && glyph.right()[row] == right.y[waist]) --row;
    if (run_profile_of_area(glyph.across, 0, row + 1, width - 1, height - 1).share[2] < 15) return refuse();
  }
  if (!is_slanted && (is_open ? right.y[waist] : place) > 40 && right.turn[1] >= 76 &&
      chain_mean_angle(right, 0, waist - (right.y[waist] == right.y[waist - 1])) > 0)
    return refuse();
  const POINT_CHAIN& right_bays = glyph.right().notch;
  const i32 right_bay = chain_peak_point(right_bays), right_depth = percent_of(right_bays.y[right_bay], width);
  // A waist on the left as well, at about half the height, makes an 8 unless the right bay is
  // clearly the deeper one.
  if (const i32 opposite = profile_waist_point(left, height);
      opposite && !is_outside(percent_of(left.x[opposite], height), 36, 64) && right_depth - bay_depth < 15)
    return refuse();
  const bool is_plain = chain_turns_nonneg_all(left);
  if (is_plain && chain_mean_abs_angle(left) > (is_slanted ? 25 : 20)) return refuse();
  if (const VERDICT bowl = test_lower_bowl_of_b(glyph, right.x[waist]); !bowl.answer) return bowl;
  // A slant cuts off corners on the left by itself, so roundness tells nothing there. The answer B
  // is no final one: the glyph still has to pass the probe below.
  if (!is_slanted)
    if (const VERDICT corners = test_corners_of_b(glyph, right_depth < 20 && is_plain, bay_depth);
        corners.answer != 'B')
      return corners;
  // From the waist, at width - y, the probe climbs to the upper left. If it gets more than a step
  // in both directions, the bay goes on as a slanted gap between strokes, and there is no bar.
  if (right_depth >= 16) {
    const GLYPH_PLACE from{right.x[right_bay], width - right.y[right_bay]};
    const GLYPH_PLACE end = bitmap_diagonal_probe(glyph.upright, from, WAY_UP::up, WAY_SIDE::left);
    if (end.row < from.row - 1 && end.column < from.column - 1) return refuse();
  }
  if (glyph.stem_edge() > 90) shape.style = SHAPE_TEST_OUT::SANS;
  return accept('B', shape);
}

// Verifies a G from the outside in: a left side without dents, the stroke counts, both arcs, and
// then the opening with its spur. The opening comes late because it costs the most, with its own
// cut-out and edge profile.
VERDICT verify_cap_g(const GLYPH_VIEWS& glyph) {
  const RUN_SHARES& rows = glyph.upright.runs;
  if (!chain_turns_nonneg_all(glyph.left().fit)) return refuse();
  if (rows.share[3] > 25 || rows.share[2] > 90 || glyph.across.runs.share[4] > 5) return refuse();
  if (!g_edge_ok(glyph, END::top, 15)) return refuse();
  // The lower arc may have the deeper bay, 25 percent against 15, as the spur can stand apart from
  // it.
  if (!g_edge_ok(glyph, END::bottom, 25)) return refuse();
  if (const VERDICT opening = g_opening_ok(glyph); !opening.answer) return opening;
  // The upper arc must not be much flatter than the lower one: means of 25 and 50 give -25, and
  // the glyph is refused.
  return chain_mean_abs_angle(glyph.top().fit) - chain_mean_abs_angle(glyph.bottom().fit) < -20 ? refuse()
                                                                                                : accept('G');
}

// Verifies a K by its three gaps, above, below and on the right, and then by arm and stem. The
// coarse tests use the whole glyph. The finer ones use `letter`, which is the part between the
// rules if the K touches any.
VERDICT verify_cap_k(const GLYPH_VIEWS& glyph) {
  const RUN_SHARES& rows = glyph.upright.runs;
  const POINT_CHAIN &left = glyph.left().fit, &right = glyph.right().fit;
  const POINT_CHAIN &above = glyph.top().notch, &beside = glyph.right().notch;
  const i32 width = glyph.width(), height = glyph.height();
  if (rows.share[0] || glyph.across.runs.share[0] || rows.share[4]) return refuse();
  if (chain_turns_nonneg_all(left) && chain_mean_angle_dev(left, left.angle[chain_longest_step(left)]) > 15)
    return refuse();
  if (percent_of(inner_depth(left), width - 1) > 40) return refuse();
  const i32 dip = chain_peak_point(above);
  // The gap above is 20 to 62 percent deep, and the top edge beside it is nearly level.
  if (is_outside(percent_of(above.y[dip], height - 1), 20, 62) || glyph.top().fit.y[dip] - above.y[dip] > 2)
    return refuse();
  if (percent_of(deepest_of(glyph.bottom().notch), height - 1) < 20) return refuse();
  const i32 bay = chain_peak_point(beside), depth = percent_of(beside.y[bay], width - 1);
  if (depth < 13 || (depth < 20 && percent_of(right.y[bay], width - 1) < 30)) return refuse();
  if (std::abs(percent_of(right.x[bay], height - 1) - 40) > 20) return refuse();
  // Bay and edge share their point numbers. The deepest bay must also be the point that lies
  // furthest in, or the side is merely slanted.
  if (range_argmax(right.y, 1, right.segs() - 1) != bay) return refuse();
  if (deepest_of(glyph.left().notch) >= GLYPH_VIEWS::part_of(beside.y[bay], 96)) return refuse();
  for (const POINT_CHAIN* side : {&left, &right})
    if (range_max(side->turn, chain_first_x_at_least(*side, (height + 2) / 4),
                  chain_last_x_at_most(*side, glyph.rows(96))) >= 90)
      return refuse();

  // `letter` and the chains taken from it below refer into this object, so it has to stay alive
  // and unchanged to the end of the method.
  std::optional<GLYPH_VIEWS> between;
  if (const auto rules = rules_around_k(glyph))
    between = rows_between_rules(glyph, rules->first, rules->second - 1, false);
  const GLYPH_VIEWS& letter = between ? *between : glyph;
  const POINT_CHAIN &stem_side = letter.left().fit, &columns = letter.column_ink();
  const i32 rest = letter.height();
  const i32 lower = gap_of_k(letter.bottom()), upper = gap_of_k(letter.top());
  if (lower < 0 || upper < 0) return refuse();
  const POINT_CHAIN &gaps = letter.bottom().notch, &gaps_above = letter.top().notch;
  // Gaps that together are as deep as the letter is high overlap in their rows. Then the upper one
  // must lie to the left of the lower; the other way round a stroke falls between them, as in an
  // N.
  if (gaps.y[lower] + gaps_above.y[upper] >= rest && gaps_above.x[upper] >= gaps.x[lower]) return refuse();
  if (const VERDICT arm = test_arm_of_k(letter, upper); !arm.answer) return arm;
  const RUN stem = chain_straight_run(stem_side, ANY_ANGLE, 15, true);
  const i32 fullest = range_max(columns.y, 0, chain_last_x_at_most(columns, letter.columns(26)));
  // The stem is proved by a long straight left side or, if serifs or noise break that up, by one
  // column on the left that is almost full.
  if (percent_of(stem.length, rest) < 65 && fullest < letter.rows(109)) return refuse();
  SHAPE_TEST_OUT shape{.slant = -chain_mean_angle(stem_side, stem.start, stem.end)};
  // An odd slant is believed if a column is full of ink, since a stem that really leans so much
  // would not fill one.
  if (is_outside(shape.slant, -10, 25) && fullest < rest - 2) return refuse();
  const i32 wall = last_index_at_most(gaps.y, 1, lower, rest >= 15 ? 2 : 1);
  const MEASURE row = point_of(letter.bottom().fit, wall + 1).y;
  const i32 next = row + 1 < rest ? row + 1 : rest - 1;
  if (ink_band_is_thin(letter.upright.ink, row, next, {.from = next}, 2, width < 16))
    shape.style = SHAPE_TEST_OUT::SERIF;
  else if (glyph.stem_edge() > 90)
    shape.style = SHAPE_TEST_OUT::SANS;
  return accept('K', shape);
}

}  // namespace zenk
