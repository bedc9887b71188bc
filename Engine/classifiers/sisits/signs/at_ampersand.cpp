// The rules of @ and &.
#include "Engine/classifiers/sisits/signs/sides.h"
#include "Engine/classifiers/sisits/signs/sign_verifiers.h"

namespace zenk {
namespace {

// --- @ ---

// Rows or columns that cut along the ring or the a in it.
i32 crossings_of(const INK_PROFILE& profile) {
  // One crossing is a peak of the ink profile that stands clear on both sides. The smallest height
  // that counts grows with the range of the profile, so large and small signs are judged alike.
  const POINT_CHAIN& ink = profile.fit;
  const i32 least = depth_of_dent(profile.range);
  i32 count = 0;
  for (const i32 peak : chain_peaks(ink)) {
    const FEET feet = chain_peak_feet(ink, peak);
    // A foot that is the first or last point of the chain counts as height 0, so a peak next to
    // the border is measured in full and not from the ink the chain happens to start or end on.
    const i32 rise = ink.y[peak] - (feet.left ? ink.y[feet.left] : 0),
              fall = ink.y[peak] - (feet.right < ink.segs() ? ink.y[feet.right] : 0);
    // Both flanks must exceed `least`, and together five times that. With `least` 2, a rise of 3
    // needs a fall of 8: 3 + 7 = 10 is not yet counted, 3 + 8 = 11 is.
    count += rise > least && fall > least && rise + fall > 5 * least;
  }
  return count;
}

// Each field is a count of bays on that side, not a depth. verify_at fills it by position, so the
// order of the fields must match the order there.
struct BAYS {
  i32 top = 0, bottom = 0, left = 0, right = 0;  // deeper than two pixels
};

// Gives the index of the first bay deeper than two pixels. The callers have already seen exactly
// one such bay on that side in BAYS, with the same limit, so the first is the only one. They use
// the index in both `fit` and `notch`.
i32 only_deep_bay(const POINT_CHAIN& notch) {
  for (const i32 bay : chain_peaks(notch))
    if (notch.y[bay] > 2) return bay;
  return 0;
}

// The ring is open at the lower right.
VERDICT test_open_ring(const GLYPH_VIEWS& glyph, const BAYS& bays, i32 rows) {
  const i32 width = glyph.width(), height = glyph.height();
  // Here the right side must have one deep bay and the bottom may have one; the other two sides
  // must have none. These counts also make the later calls of only_deep_bay meaningful.
  if (glyph.across.runs.share[4] < 10 || rows < 4 || bays.top || bays.left || bays.right != 1 || bays.bottom > 1)
    return refuse();
  if (bays.bottom) {
    const EDGE_PROFILE& edge = glyph.bottom();
    const i32 bay = only_deep_bay(edge.notch), depth = percent_of(edge.fit.y[bay], height - 1);
    // The bay under the ring must lie 60 to 90 percent across and reach at least 20 percent up. At
    // most half of that may be the bay itself: with a depth of 30 percent, a notch of 15 passes
    // and one of 16 does not.
    if (std::abs(percent_of(edge.fit.x[bay], width - 1) - 75) > 15 || depth < 20) return refuse();
    if (percent_of(edge.notch.y[bay], height - 1) > depth / 2) return refuse();
  }
  const EDGE_PROFILE& edge = glyph.right();
  const i32 bay = only_deep_bay(edge.notch);
  if (std::abs(percent_of(edge.fit.x[bay], height - 1) - 75) > 15) return refuse();
  if (percent_of(edge.fit.y[bay], width - 1) < 20 || percent_of(edge.notch.y[bay], width - 1) < 16) return refuse();
  return chain_turns_nonneg_all(glyph.top().fit) && chain_turns_nonneg_all(glyph.left().fit) ? accept('@') : refuse();
}

// The form with its opening on the left.
VERDICT test_ring_open_on_left(const GLYPH_VIEWS& glyph, const BAYS& bays) {
  const RUN_SHARES &rows = glyph.upright.runs, &columns = glyph.across.runs;
  const i32 width = glyph.width(), height = glyph.height();
  // The opposite form: no row may be cut four times, and rows and columns must each have a good
  // share of both two and three runs. The places of these are then held to narrow bands, such as
  // 65 to 75 percent for rows with three.
  if (rows.share[4] || rows.share[2] < 20 || rows.share[3] < 20 || columns.share[3] < 15 || columns.share[2] < 40)
    return refuse();
  if (std::abs(rows.pos[2] - 35) > 10 || std::abs(rows.pos[3] - 70) > 5) return refuse();
  if (std::abs(columns.pos[3] - 30) > 10 || std::abs(columns.pos[2] - 45) > 10) return refuse();
  if (bays.top || bays.bottom || bays.right || bays.left != 1) return refuse();
  const EDGE_PROFILE& edge = glyph.left();
  const i32 bay = only_deep_bay(edge.notch);
  if (std::abs(percent_of(edge.fit.x[bay], height - 1) - 35) > 15) return refuse();
  if (percent_of(edge.fit.y[bay], width - 1) < 50 || percent_of(edge.notch.y[bay], width - 1) < 45) return refuse();
  return chain_turns_nonneg_all(glyph.bottom().fit) && chain_turns_nonneg_all(glyph.right().fit) &&
                 chain_turns_nonneg_all(glyph.top().fit)
             ? accept('@')
             : refuse();
}

// --- & ---

// Where the right side comes out again below the upper loop, whose left side turns in `row`; 0: nowhere.
i32 ampersand_right_turn(const GLYPH_VIEWS& glyph, i32 row) {
  const POINT_CHAIN &right = glyph.right().fit, &bays = glyph.right().notch;
  const i32 width = glyph.width(), height = glyph.height();
  if (right.count < 5 || is_outside(right.y[0], glyph.columns(17), glyph.columns(90))) return 0;
  const i32 loop = turning_point(right), loop_row = right.x[loop], place = percent_of(loop_row, height);
  if (place > 60) return 0;
  // From the loop downwards, the first point that no longer turns inward ends the way out. If
  // there is none, the last point of the chain takes its place, so `turn - 1` is a valid step
  // either way.
  i32 turn = first_index_at_least(right.turn, loop + 1, right.segs() - 1, 0);
  if (turn < 0) turn = right.segs();
  if (is_outside(percent_of(right.x[turn], height), 14, 70) || right.angle[turn - 1] >= -64) return 0;
  if (percent_of(right.y[turn - 1] - right.y[turn], width) < 23) return 0;
  // A bay below the turn is followed further. The probe starts one column right of the ink: with
  // width 30 and depth 8, the ink ends in column 21 and the start is column 22. It must stop above
  // the last row, and no row around its end may have three runs up to that column.
  if (const i32 bay = range_argmax_last(bays.y, turn, bays.segs()); bays.y[bay] >= 2) {
    if (right.y[bay] > width / 2 && percent_of(right.x[bay], height) > 75) return 0;
    const GLYPH_PLACE end =
        bitmap_diagonal_probe(glyph.upright, {right.x[bay], width - right.y[bay]}, WAY_UP::down, WAY_SIDE::left);
    if (end.row >= height - 1 || run_profile_of_area(glyph.upright, end.row - 1, 0, end.row + 1, end.column).share[3])
      return 0;
  }
  // Two forms are told apart. If the right side goes in steeply near the top, the rows from there
  // to the waist must all be a single run, where the strokes cross. Otherwise the upper loop must
  // show itself by enough rows with two or three runs.
  if (place < 25 && right.angle[loop - 1] >= 46) {
    if (loop_row >= row - 2) return 0;
    return glyph.row_runs(loop_row, std::min(row, right.x[turn - 1]) - 1).share[1] == 100 ? turn : 0;
  }
  return glyph.row_runs(0, loop_row - 1).share[2] >= 15 || glyph.row_runs(0, row - 1).share[3] >= 40 ? turn : 0;
}

// The bottom up to the tail. `column`: where it has a bay, or 0.
VERDICT ampersand_bottom_ok(const GLYPH_VIEWS& glyph, i32 most, i32& column) {
  const EDGE_PROFILE& edge = glyph.bottom();
  const POINT_CHAIN& fit = edge.fit;
  const i32 width = glyph.width(), height = glyph.height();
  // Only the points up to `end` are judged as bottom; `most` is the greatest depth that still
  // belongs to it. What lies beyond is the side of the tail and may turn as it likes.
  const i32 end = last_index_at_most(fit.y, 0, fit.segs(), most);
  if (end < 0) return refuse();
  if (percent_of(fit.x[end], width - 1) < 80 && glyph.column_runs(fit.x[end], width - 1).share[2] < 40) return refuse();
  const PEAKS bays = chain_peaks(edge.notch);
  column = 0;
  if (bays.count > 1) return refuse();
  // Without a bay `column` stays 0, and test_tail_of_ampersand takes that to mean there is no
  // place to compare with. The bottom must then be free of inward turns as a whole.
  if (!bays.count) return chain_turns_nonneg(fit, 0, end) ? accept('&') : refuse();
  i32 before = bays[0], after = bays[0];
  if (percent_of(edge.notch.y[before], height) > 25) return refuse();
  // The floor of the bay may be flat, so its middle is taken from the raw samples. If the bay
  // starts at column 12 and equal depths end at 17, `flat` stops at 18 and `column` is 15.
  i32 flat = fit.x[before];
  while (flat < width && edge[flat] == fit.y[before]) ++flat;
  column = (fit.x[before] + flat) / 2;
  if (percent_of(column, width) < 40) return refuse();
  const i32 narrow = width < 20 ? 20 : width < 25 ? 17 : 12;
  // A bay turns inward by nature, so the bottom is tested in two parts, before and after it. If
  // its floor is a short step between two inward points, both are left out; otherwise the second
  // one would fail its part.
  if (point_of(fit, before + 1).turn < 0 && percent_of(fit.dx[before], width) < narrow)
    ++after;
  else if (fit.turn[before - 1] < 0 && fit.dx[before - 1] < glyph.columns(15))
    --before;
  return chain_turns_nonneg(fit, 0, before) && chain_turns_nonneg(fit, after, end) ? accept('&') : refuse();
}

// The top between the sides of the upper loop.
VERDICT test_top_of_ampersand(const GLYPH_VIEWS& glyph, i32 depth) {
  const POINT_CHAIN &top = glyph.top().fit, &dips = glyph.top().notch;
  const i32 from = first_index_at_most(top.y, 0, top.segs(), depth),
            to = last_index_at_most(top.y, 0, top.segs(), depth);
  if (from < 0 || is_outside(percent_of(top.x[to] - top.x[from], glyph.width()), 16, 84)) return refuse();
  if (percent_of(deepest_of(dips), glyph.height()) > 50) return refuse();
  const PEAKS found = chain_peaks(dips);
  // Dips are allowed only to the right of the upper loop, at most two, and the second may not be
  // deeper than the first.
  if (found.count > 2 || (found.count && found[0] <= to)) return refuse();
  return found.count == 2 && dips.y[found[1]] > dips.y[found[0]] ? refuse() : accept('&');
}

// Seen from within, the lower loop and the tail have a gap between them, right above the one below.
VERDICT test_tail_of_ampersand(const GLYPH_VIEWS& glyph, i32 start, i32 row, i32 column) {
  const i32 width = glyph.width(), height = glyph.height();
  const EDGE_PROFILE lower = top_of_rows(glyph, start, height - 1);
  const POINT_CHAIN &fit = lower.fit, &bays = lower.notch;
  const PEAKS found = chain_peaks(bays);
  if (is_outside(found.count, 1, 3)) return refuse();
  if (column == 0) return accept('&');
  // Used below as the index 0 or 1. The second bay is chosen if it is at least as deep as the
  // first and nearly all of its depth, up to three pixels, is the bay itself.
  const bool is_second =
      found.count > 1 && fit.y[found[1]] - bays.y[found[1]] <= 3 && bays.y[found[0]] <= bays.y[found[1]];
  if (percent_of(std::abs(bays.x[found[is_second]] - column), width) > 27) return refuse();
  // `across` is addressed with the column first, then the row. The two areas lie right and left of
  // the bay in the bottom, and few of their columns may be cut three times.
  if (run_profile_of_area(glyph.across, column, row, width - 1, height - 1).share[3] > 25) return refuse();
  return run_profile_of_area(glyph.across, 0, row, column, height - 1).share[3] > 20 ? refuse() : accept('&');
}

}  // namespace

VERDICT verify_at(const GLYPH_VIEWS& glyph) {
  const i32 rows = crossings_of(glyph.upright.ink), columns = crossings_of(glyph.across.ink);
  // Four columns need at least four rows; three rows go only with three columns.
  if (is_outside(rows, 3, 5) || is_outside(columns, 3, 4) || (rows == 3 && columns != 3)) return refuse();
  const BAYS bays{bays_deeper_than(glyph.top().notch, 2), bays_deeper_than(glyph.bottom().notch, 2),
                  bays_deeper_than(glyph.left().notch, 2), bays_deeper_than(glyph.right().notch, 2)};
  // A single column with four runs already sends the sign to the first test, which asks for 10
  // percent of them. A share of 1 to 9 is therefore refused there and the other form is not tried.
  return glyph.across.runs.share[4] ? test_open_ring(glyph, bays, rows) : test_ring_open_on_left(glyph, bays);
}

VERDICT verify_ampersand(const GLYPH_VIEWS& glyph) {
  const POINT_CHAIN &left = glyph.left().fit, &right = glyph.right().fit;
  const i32 width = glyph.width(), height = glyph.height();
  if (glyph.upright.runs.share[2] < 16 || left.count < 5) return refuse();
  if (is_outside(left.y[0], glyph.columns(17), glyph.columns(96))) return refuse();
  i32 waist = turning_point(left);
  const i32 row = left.x[waist];
  if (is_outside(percent_of(row, height), 25, 55) || is_outside(chain_mean_abs_angle(left, 0, waist), 6, 39))
    return refuse();
  if (percent_of(glyph.left().notch.y[waist], width) >= 24) return refuse();
  // The waist may be a short straight piece between two inward turns. `waist` moves to its lower
  // end so that the part below can be tested for turns, while `row` stays at the upper end for all
  // later steps.
  if (waist < left.segs() && left.turn[waist + 1] < 0) {
    if (left.dx[waist] >= glyph.rows(19)) return refuse();
    ++waist;
  }
  if (!chain_turns_nonneg(left, waist, left.segs()) ||
      is_outside(chain_mean_abs_angle(left, waist, left.segs()), 10, 43))
    return refuse();
  if (percent_of(bitmap_diagonal_probe(glyph.upright, {left.x[waist], 0}, WAY_UP::down, WAY_SIDE::right).row, height) >
      75)
    return refuse();
  const i32 turn = ampersand_right_turn(glyph, row);
  if (turn == 0) return refuse();
  // The top is looked at only down to just above the turn or the waist, whichever is higher. With
  // the turn in row 14 and the waist in row 18 the depth is 10; with the turn in row 20 it is 16.
  if (const VERDICT top = test_top_of_ampersand(glyph, (right.x[turn] < row ? right.x[turn] - 2 : row) - 2);
      !top.answer)
    return top;

  i32 tail = 0;  // row where it leaves the lower loop
  // The sharpest inward turn below `turn` marks the tail, if it is sharp enough and in the lower
  // part. Without one the right side must run nearly straight down, and `tail` stays 0.
  if (const i32 sharp = range_argmin(right.turn, turn + 1, right.segs() - 1);
      sharp >= 0 && right.turn[sharp] < -19 && !is_outside(percent_of(right.x[sharp], height), 30, 93) &&
      percent_of(glyph.right().notch.y[sharp], width) < 41) {
    tail = right.x[sharp];
  } else {
    const i32 end = chain_first_x_at_least(right, height - 2);
    if (std::abs(chain_mean_angle(right, turn, end)) > 4 || chain_mean_abs_angle(right, turn, end) > 4) return refuse();
  }
  i32 column = 0;
  // Depth d from below is row height - 1 - d, so this limit keeps what is at or under row `tail`:
  // with height 40 and tail 28, depths up to 11. With `tail` 0 the whole bottom is tested.
  if (const VERDICT bottom = ampersand_bottom_ok(glyph, height - tail - 1, column); !bottom.answer) return bottom;
  const i32 middle = (right.x[turn - 1] + right.x[turn]) / 2;
  return test_tail_of_ampersand(glyph, middle < row ? middle : row + 1, row, column);
}

}  // namespace zenk
