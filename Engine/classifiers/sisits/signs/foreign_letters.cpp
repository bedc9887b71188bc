// The rules of ø Ø ß ç Ç § and ı.
#include "Engine/classifiers/sisits/signs/sides.h"
#include "Engine/classifiers/sisits/signs/sign_verifiers.h"

namespace zenk {
namespace {

// --- ø Ø: an o with a stroke through it, whose ends stand out at the lower left and the upper right ---

struct ARC_LIMITS {
  i32 end = 0;                       // where the stroke's end may begin, percent
  i32 place = 0;                     // where another bend may be
  i32 most_bay = 0, most_depth = 0;  // there
  i32 most_slanted = 0, most_bent = 0;
};
constexpr i32 ANY = 100;

// A side that ends at the stroke's upper right end: the right one and the bottom, from their ends on.
VERDICT test_last_arc(const EDGE_PROFILE& side, i32 height, const ARC_LIMITS& limits, i32& slope, i32& depth) {
  // Sets `depth` once the other bend is known, even if a later test refuses, and leaves it 0 when
  // there is no such bend. `slope` is set just before the final test, so both count only after an
  // accepting answer.
  const POINT_CHAIN& fit = side.fit;
  i32 end = fit.segs();
  if (fit.count < 3) return refuse();
  // A negative turn at the last inner point is the stroke sticking out. It must start late enough
  // and run at 15 to 60 degrees. Its segment is then dropped so that the means below describe the
  // ring. Four points are needed because two segments have to remain without it.
  if (fit.turn[end - 1] < 0) {
    if (fit.count < 4 || percent_of(fit.x[end - 2], height) < limits.end || is_outside(fit.angle[end - 1], 15, 60))
      return refuse();
    --end;
  }
  // The last turn of 0 or less is taken as the other bend: turns of 20, -15, 30 and 25 at points 1
  // to 4, with end at 5, give 2. Finding none gives -1, which the max makes 0, so the arc then
  // runs from the very start and the limits on the bend are skipped.
  const i32 bend = std::max(last_index_at_most(fit.turn, 1, end - 1, 0), 0);
  depth = bend ? fit.y[bend] : 0;
  if (bend && (percent_of(fit.x[bend], side.count) > limits.place ||
               percent_of(side.notch.y[bend], side.range) > limits.most_bay ||
               percent_of(fit.y[bend], side.range) > limits.most_depth))
    return refuse();
  slope = chain_mean_angle(fit, bend, end);
  return is_outside(slope, -5, limits.most_slanted) ||
                 is_outside(chain_mean_abs_angle(fit, bend, end), 5, limits.most_bent)
             ? refuse()
             : accept('o');
}

// One that begins there: the left side and the top.
VERDICT test_first_arc(const EDGE_PROFILE& side, const ARC_LIMITS& limits, i32& slope) {
  const POINT_CHAIN& fit = side.fit;
  if (fit.count < 3) return refuse();
  // This mirrors test_last_arc, with the stroke's end now at the start of the chain. The flag
  // doubles as the index of the first point that belongs to the ring: 0 without a step, 1 when the
  // first segment is skipped.
  const bool is_stepped = fit.turn[1] < 0;
  if (is_stepped &&
      (fit.count < 4 || percent_of(fit.x[1], side.count) > limits.end || is_outside(fit.angle[0], -60, -15)))
    return refuse();
  const i32 bend = turning_point(fit, is_stepped);
  if (bend < fit.segs() && (percent_of(fit.x[bend], side.count) < limits.place ||
                            percent_of(side.notch.y[bend], side.range) > limits.most_bay ||
                            percent_of(fit.y[bend], side.range) > limits.most_depth))
    return refuse();
  slope = chain_mean_angle(fit, is_stepped, bend);
  return is_outside(slope, -limits.most_slanted, 5) ||
                 is_outside(chain_mean_abs_angle(fit, is_stepped, bend), 5, limits.most_bent)
             ? refuse()
             : accept('o');
}

// Turns a percentage into a line number by way of 128ths, rounded to the nearest: 50 gives 64
// parts and 33 gives 42.
i32 line_at(i32 percent, i32 lines) { return GLYPH_VIEWS::part_of((128 * percent + 50) / 100, lines); }

// In the upper half, the stroke comes down into the ring from the right.
VERDICT test_stroke_through_o(const GLYPH_VIEWS& glyph, i32 depth_below) {
  const RUN_PROFILE& rows = glyph.upright.runs;
  const i32 width = glyph.width(), height = glyph.height();
  // The search starts where the rows with three strokes are centred, if that is within 7 percent
  // of the middle, or else at half the height. It then walks down to the first row that cuts two
  // strokes; the last row does not count as one.
  i32 row = rows.share[3] && std::abs(rows.pos[3] - 50) < 8 ? line_at(rows.pos[3], height) : height / 2;
  while (row < height - 1 && rows.runs[row] != 2) ++row;
  if (row >= height - 1) return refuse();
  i32 last = row;
  while (last < height - 1 && rows.runs[last + 1] == 2) ++last;
  const i32 cut = std::min(height - depth_below, row + (last - row) / 2);
  const POINT_CHAIN bays = bottom_of_rows(glyph, 0, cut).notch;
  const PEAKS found = chain_peaks(bays);
  if (found.count != 1 || percent_of(bays.x[found[0]], width) < 47) return refuse();
  const i32 bay = found[0];
  // The cut less the bay's depth is the row of the bay's ceiling. With height 40, a cut at 24 and
  // a bay 14 deep, it is row 10, or 25 percent. That is too near the top unless 18 percent of the
  // rows cut three strokes.
  if (percent_of(cut - bays.y[bay], height) < 30 && rows.share[3] < 18) return refuse();
  // The flank up to the bay has to rise at 30 degrees or more. A flatter last segment passes if it
  // is short and the one before it is steep enough. `bay` is tested first, which keeps the index
  // bay - 2 inside the chain.
  if (bays.angle[bay - 1] < 30 &&
      (bay < 3 || percent_of(bays.x[bay] - bays.x[bay - 1], width) > 15 || bays.angle[bay - 2] < 30))
    return refuse();
  if (bays.angle[bay] < -54) return accept('o');
  return percent_of(bays.x[bay + 1] - bays.x[bay], width) > 12 || bays.angle[bay + 1] > -72 ? refuse() : accept('o');
}

// --- ß ---

bool profile_is_plain(const EDGE_PROFILE& side) {
  return chain_turns_nonneg_all(side.fit) && chain_peaks(side.notch).count == 0;
}

// Two bowls on the right; `waist`: the point where the lower one begins.
VERDICT code_96_right_ok(const GLYPH_VIEWS& glyph, i32& waist) {
  // An 's' accepted here or by the other helpers for this letter says no more than that the part
  // fits; verify_code_96 gives the letter's own code. `waist` can be used only after such an
  // answer.
  const POINT_CHAIN &right = glyph.right().fit, &bays = glyph.right().notch, &left = glyph.left().fit;
  const i32 width = glyph.width(), height = glyph.height(), quarter = height / 4, last = right.segs() - 1;
  if (percent_of(
          range_max(right.y, chain_first_x_at_least(right, quarter), chain_last_x_at_most(right, height - quarter)),
          width) > 65)
    return refuse();
  if (chain_mean_angle(right) < -10) return refuse();
  const i32 bay = chain_peak_point(bays), depth = bays.y[bay];
  if (depth >= 2 && right.turn[bay] < -100 && right.dx[0] >= 2 && right.angle[0] < -70) return refuse();
  if (percent_of(depth, width) > 43) return refuse();
  if (depth > 2 && point_of(right, last_index_at_most(bays.y, 0, bay, 2)).angle > 70 &&
      point_of(right, first_index_at_most(bays.y, bay, bays.segs(), 2) - 1).angle < -70)
    return refuse();
  const i32 count = chain_peaks(bays).count;
  if (count > 1) return refuse();
  // With a bay, the letter must keep a quarter of its width at that row: at width 40, depths of 8
  // on the left and 24 on the right leave 8, or 20 percent, and are refused. Without a bay,
  // columns that cut three strokes and an edge that draws in at the end have to stand in for it.
  if (count) {
    if (percent_of(width - glyph.left()[bays.x[bay]] - right.y[bay], width) < 25) return refuse();
  } else {
    if (glyph.across.runs.share[3] < 10 || point_of(right, last).angle < 10) return refuse();
    if (chain_turns_nonneg_all(right) && percent_of(left.dx[chain_longest_step(left)], height) < 75) return refuse();
  }
  if (right.segs() < 3 || right.angle[0] >= 0 || right.angle[last] < 0) return refuse();
  // The side draws in below the upper bowl and then swells again. The waist moves past segments
  // with angles of 0 or more to the first negative one: angles of -60, -10, 20, 35, -30 and 40
  // give 4. Without a bay, an exactly upright segment also ends the search, moved on by one if the
  // next does not draw in. Reaching the last segment means that no lower bowl follows.
  waist = first_index_at_least(right.angle, 1, last, 0);
  for (; waist >= 0 && right.angle[waist] >= 0; ++waist) {
    if (waist >= last) return refuse();
    if (count || right.angle[waist]) continue;
    waist += right.angle[waist + 1] <= 0;
    break;
  }
  if (waist < 0 || right.turn[1] >= 81) return refuse();
  return percent_of(width, height) >= 61 && is_outside(percent_of(right.x[waist], height), 25, 60) ? refuse()
                                                                                                   : accept('s');
}

// The stem, with or without a foot.
VERDICT test_stem_of_sharp_s(const GLYPH_VIEWS& glyph) {
  const POINT_CHAIN &left = glyph.left().fit, &bays = glyph.left().notch, &on_right = glyph.right().notch;
  const i32 width = glyph.width(), height = glyph.height(), last = left.segs() - 1, quarter = height / 4;
  if (left.count < 3) return refuse();
  // Depth is counted inward from the left edge, so a negative slope means that the side runs
  // outward on its way down, as under a shoulder that curves off to the right. `bent` takes the
  // size of the angles without their sign.
  const i32 bent = chain_mean_abs_angle(left), slope = chain_mean_angle(left);
  const bool is_plain = chain_turns_nonneg_all(left);
  if (profile_is_plain(glyph.left()) && profile_is_plain(glyph.bottom()) && profile_is_plain(glyph.top()) &&
      bent >= 21 && slope > -20)
    return refuse();
  if ((is_plain && bent >= 19 && slope > -6) || slope >= 0) return refuse();
  const i32 bay = chain_peak_point(bays), depth = bays.y[bay], count = chain_peaks(bays).count;
  if (count ? glyph.across.runs.share[3] > 44 : bent > 20 && !is_outside(slope, -4, 4)) return refuse();
  if (const i32 opposite = range_argmax_last(on_right.y, 0, on_right.segs());
      count && depth >= 2 && on_right.y[opposite] >= 1 && on_right.angle[opposite] > -10)
    return refuse();
  if (percent_of(depth, width) > (count == 2 ? 17 : 21) || count > 2) return refuse();
  if (count == 1) {
    if (percent_of(bays.x[bay], height) < 72 && bays.turn[bay] < -110) return refuse();
    if (chain_turns_nonneg(left, 0, bay) && chain_turns_nonneg(left, bay, left.segs()) &&
        !is_outside(left.angle[last], 31, 69) && left.turn[last] < 70 && left.dx[last] > 1)
      return refuse();
    // A bay in the middle half must be long. It is measured between the nearest points on both
    // sides where the notch is back at 0: at height 40 it has to begin by row 22 and span at least
    // 10 rows.
    if (depth > 1 && bays.x[bay] > quarter && bays.x[bay] < height - quarter) {
      const POINT from = point_of(bays, last_index_at_most(bays.y, 0, bay, 0)),
                  to = point_of(bays, first_index_at_most(bays.y, bay, bays.segs(), 0));
      if (percent_of(from.x, height) > 55 || percent_of(to.x - from.x, height) < 24) return refuse();
    }
  }
  if (percent_of(range_max(left.y, 0, chain_last_x_at_most(left, quarter)), width) < 20) return refuse();
  // What lies above the first nearly upright segment is the shoulder, which must lean by 17
  // degrees or more on average. If no segment is that upright, the whole side is measured as
  // shoulder.
  const i32 upright = first_index_at_least(left.angle, 0, last, -10);
  return chain_mean_angle(left, 0, upright < 0 ? left.segs() : upright) > -17 ? refuse() : accept('s');
}

// Within the letter the space between stem and bowls is open to below.
VERDICT code_96_left_ok(const GLYPH_VIEWS& glyph, i32 waist) {
  const POINT_CHAIN& left = glyph.left().fit;
  const i32 width = glyph.width(), height = glyph.height();
  if (const VERDICT stem = test_stem_of_sharp_s(glyph); !stem.answer) return stem;
  // The waist found by code_96_right_ok sets the scale, or half the height if the waist is in the
  // upper quarter. The band starts at half that row and extends by the row's number: at height 40
  // with the waist in row 18, it covers rows 9 to 27.
  i32 rows = glyph.right().fit.x[waist];
  if (rows < height / 4) rows = height / 2;
  const i32 from = rows / 2, to = from + rows;
  GLYPH_PROFILES band = glyph_copy_rect(glyph.upright, from, 0, to, width - 1);
  edge_profile_left(band);
  if (deepest_of(band.left.notch)) {
    edge_profile_right(band);
    const RUN stem = chain_straight_run(left, ANY_ANGLE, 30, true);
    if (deepest_of(band.right.notch) && chain_angle(left, stem.start, stem.end) >= 0) return refuse();
  }
  const POINT_CHAIN bays = bottom_of_rows(glyph, from, to).notch;
  const i32 bay = chain_peak_point(bays);
  if (bays.turn[bay] > -63) return refuse();
  // The bay belongs at 20 to 60 percent of the width, unless it is open through the whole band.
  // Both end rows count, so the band is rows + 1 high.
  if (is_outside(percent_of(bays.x[bay], width), 20, 60) && percent_of(bays.y[bay], rows + 1) != 100) return refuse();

  const POINT_CHAIN lower = top_of_rows(glyph, (height - rows) / 2 + rows, height - 1).notch;
  if (const PEAKS found = chain_peaks(lower); found.count == 2 && percent_of(lower.x[found[1]], width) > 84)
    return refuse();
  const i32 inside = chain_peak_point(lower);
  if (lower.y[inside] <= 1) return accept('s');
  // `start` and `end` bound the dent where it is deeper than 1. If its turns are all negative, it
  // passes only when its deepest point is the last one inside or the bottom edge has exactly one
  // bay.
  const i32 start = last_index_at_most(lower.y, 0, inside, 1) + 1,
            end = first_index_at_most(lower.y, inside, lower.segs(), 1);
  if (range_max(lower.turn, start, end - 1) >= 0) return accept('s');
  return inside != end - 1 && chain_peaks(glyph.bottom().notch).count != 1 ? refuse() : accept('s');
}

// Without a gap between stem and bowl, the edge has to climb by 21 degrees on average after its
// last level or falling segment, as the round of a bowl does. An edge with no such segment passes.
VERDICT code_96_bottom_ok(const GLYPH_VIEWS& glyph) {
  const POINT_CHAIN &bottom = glyph.bottom().fit, &gaps = glyph.bottom().notch;
  const i32 width = glyph.width(), height = glyph.height(), last = bottom.segs() - 1;
  const PEAKS found = chain_peaks(gaps);
  if (found.count > 1 || point_of(bottom, last).angle < 0) return refuse();
  if (!found.count) {
    const i32 fall = last_index_at_most(bottom.angle, 0, last, 0);
    return fall >= 0 && chain_mean_angle(bottom, fall + 1, bottom.segs()) < 21 ? refuse() : accept('s');
  }
  const i32 gap = found[0];
  // A notch well short of the edge's own depth hangs in a slanted part of the edge. Its ceiling is
  // in row height - bottom.y[gap] - 1, and `column` is the first whose ink starts at or above that
  // row. The gap must lie at least 7 percent of the width to the right of it.
  if (gaps.y[gap] < bottom.y[gap] - 2) {
    const i32 column = first_index_at_most(glyph.top().sample, 0, width - 1, height - bottom.y[gap] - 1);
    if (percent_of(gaps.x[gap] - column, width) < 7) return refuse();
  }
  if (const i32 steep = last_index_at_most(bottom.angle, 0, last, -45);
      steep >= 0 && percent_of(bottom.x[steep + 1], width) > 59)
    return refuse();
  const i32 deepest = chain_peak_point(gaps);
  const FEET feet = chain_peak_feet(gaps, deepest);
  if (percent_of(gaps.x[deepest], width) < 10) return refuse();
  // The width of a deep gap is compared with its own depth: at height 40, a gap 20 deep may be 9
  // wide, or 45 percent, but not 10.
  return percent_of(gaps.y[deepest], height) > 40 &&
                 percent_of(gaps.x[feet.right] - gaps.x[feet.left], gaps.y[deepest]) > 49
             ? refuse()
             : accept('s');
}

VERDICT test_top_of_sharp_s(const GLYPH_VIEWS& glyph) {
  const POINT_CHAIN &top = glyph.top().fit, &dips = glyph.top().notch;
  const i32 width = glyph.width(), height = glyph.height();
  if (is_outside(chain_mean_abs_angle(top), 20, 60)) return refuse();
  const i32 dip = chain_peak_point(dips);
  if (chain_mean_angle(dips) && percent_of(dips.y[dip], range_max(top.y, 0, top.segs())) > 15) return refuse();
  if (percent_of(dips.x[dip], width) > 32) return refuse();
  const i32 sharp = range_argmin(top.turn, 1, top.segs() - 1);
  return sharp >= 0 && top.turn[sharp] < -10 && percent_of(top.y[sharp], height) < 20 ? refuse() : accept('s');
}

// --- ç Ç ---

// The back of the c, which ends above its cedilla.
VERDICT code_9d_left_ok(const GLYPH_VIEWS& glyph) {
  const POINT_CHAIN &left = glyph.left().fit, &bays = glyph.left().notch;
  const i32 width = glyph.width(), height = glyph.height();
  const i32 end = turning_point(left), row = left.x[end];
  if (end == left.segs() || is_outside(percent_of(row, height), 65, 90)) return refuse();
  // The depth allowed at the end of the back moves with its slope, by half a percent for each
  // degree. The shift rounds down, so -7 gives -4. At slope -12 the range is 16 to 57 percent, at
  // 6 it is 25 to 66.
  const i32 slope = chain_mean_angle(left, 0, end), half = slope >> 1;
  if (is_outside(slope, -20, 7) || is_outside(percent_of(left.y[end], width), half + 22, half + 63)) return refuse();
  // Between the end of the back and the middle of the rows below it there must be a thin row, the
  // neck of the cedilla. At height 40 with the back ending in row 30, one of rows 30 to 34 may
  // hold ink for at most 40 percent of the width.
  if (percent_of(range_min(glyph.upright.ink.sample, row, row + (height - row - 1) / 2), width) > 40) return refuse();
  if (end == left.segs() - 1) return is_outside(left.angle[end], -40, 5) ? refuse() : accept('c');
  const i32 next = turning_point(left, end);
  if (next < left.segs() && percent_of(left.x[next] - left.x[end], height) > 21) return refuse();
  return percent_of(bays.y[next], width) > 45 ? refuse() : accept('c');
}

// --- § ---

// The upper opening is on the right, the lower one on the left. `row`: of the opening.
VERDICT code_af_right_ok(const GLYPH_VIEWS& glyph, i32& row, bool& is_open) {
  const POINT_CHAIN &right = glyph.right().fit, &bays = glyph.right().notch;
  const i32 width = glyph.width(), height = glyph.height();
  const PEAKS found = chain_peaks(bays);
  if (is_outside(found.count, 1, 2)) return refuse();
  const i32 bay = found[0];
  row = bays.x[bay];
  if (is_outside(percent_of(bays.y[bay], width), 25, 75) || is_outside(percent_of(row, height), 9, 32)) return refuse();
  if (!chain_turns_nonneg(right, 0, bay)) return refuse();
  is_open = glyph.row_runs(0, row - 1).share[2] == 0;
  const POINT next = point_of(right, bay + 1);
  // A short step just below the opening is skipped, or the search for the next bend would take it
  // for the lower one.
  const bool is_stepped = next.turn < 0 && (right.dx[bay] < 3 || percent_of(right.dx[bay], height) < 12);
  const i32 end = turning_point(right, bay + is_stepped);
  if (end == right.segs()) return glyph.across.runs.share[4] < 20 ? refuse() : accept('S');
  return is_outside(percent_of(right.x[end], height), 55, 80) || percent_of(bays.y[end], width) > 25 ? refuse()
                                                                                                     : accept('S');
}

// The first bend on the left is either a shallow dent above the opening or the opening itself,
// told apart by its place. At height 40, a bend in row 12, or 30 percent, sends the search on to
// the next one, while a bend in row 20 is the opening itself and must be deep.
VERDICT code_af_left_ok(const GLYPH_VIEWS& glyph, i32& row) {
  const POINT_CHAIN &left = glyph.left().fit, &bays = glyph.left().notch;
  const i32 width = glyph.width(), height = glyph.height();
  if (left.count < 6) return refuse();
  const i32 bend = turning_point(left), place = percent_of(left.x[bend], height);
  const i32 depth = percent_of(bays.y[bend], width);
  if (place < 17 || chain_mean_angle(left, 0, bend) > 15) return refuse();
  i32 from = 0, to = bend;
  if (place < 41) {
    from = bend, to = turning_point(left, bend);
    if (depth > 23 || percent_of(bays.y[to], width) < 30) return refuse();
  } else if (depth < 34 || percent_of(left.x[range_argmin(left.y, bend, left.segs())], height) < 71) {
    return refuse();
  }
  row = left.x[to];
  if (percent_of(row, height) > 85 || chain_mean_abs_angle(left, from, to) < 20) return refuse();
  return percent_of(row - left.x[from], height) < 32 ? refuse() : accept('S');
}

// --- ı ---

// With serifs or a foot: it stands out at the lower right and the upper left.
VERDICT code_c7_form_a(const GLYPH_VIEWS& glyph) {
  const RUN_SHARES& rows = glyph.upright.runs;
  const POINT_CHAIN &left = glyph.left().fit, &right = glyph.right().fit, &top = glyph.top().fit;
  const i32 height = glyph.height();
  if (rows.share[0] || rows.share[3] || rows.share[4] || rows.share[2] > 60) return refuse();
  i32 foot = turning_point(right);
  if (is_outside(percent_of(right.x[foot], height), 45, 85) || is_outside(chain_mean_abs_angle(right, 0, foot), 7, 30))
    return refuse();
  // Two negative turns in a row make one rounded corner. The first must be gentle, no sharper than
  // -37, and the foot moves on to the second, which the next test wants sharp. The end of the
  // chain is tested first because foot + 1 has to be a point of it.
  if (foot < right.segs() && right.turn[foot + 1] < 0 && right.turn[foot] < 0) {
    if (right.turn[foot] < -37) return refuse();
    ++foot;
  }
  if (right.turn[foot] > -40 || !chain_turns_nonneg(right, foot, right.segs())) return refuse();
  if (is_outside(chain_mean_angle(right, foot, right.segs()), -5, 40)) return refuse();
  if (is_outside(chain_mean_angle(right, range_argmin(right.y, foot, right.segs()), right.segs()), 23, 67))
    return refuse();

  i32 head = turning_point(left);
  const i32 row = left.x[head];
  // When more than 15 percent of the rows cut two strokes, there must be paper between flag and
  // stem: a probe that starts just left of the ink at the head has to climb at least two rows.
  if (rows.share[2] > 15 &&
      row - bitmap_diagonal_probe(glyph.upright, {row, left.y[head] - 1}, WAY_UP::up, WAY_SIDE::right).row < 2)
    return refuse();
  if (is_outside(percent_of(row, height), 9, 42) || chain_mean_abs_angle(left, 0, head) < 25) return refuse();
  if (head < left.segs() && left.turn[head + 1] < 0) {
    if (left.turn[head + 1] < -37) return refuse();
    ++head;
  }
  if (left.angle[head] < -35 || !chain_turns_nonneg(left, head, left.segs())) return refuse();
  if (is_outside(chain_mean_angle(left, head, left.segs()), -28, 2) || point_of(left, left.segs() - 1).turn > 85)
    return refuse();
  const i32 from = chain_first_y_at_most(top, height / 2), to = chain_last_y_at_most(top, height / 2);
  if (is_outside(chain_mean_angle(top, from, to), -50, 5) || chain_mean_abs_angle(top, from, to) < 12) return refuse();
  const i32 third = glyph.rows(42);
  return glyph.row_runs(third, 2 * third - 1).share[1] < 77 ? refuse() : accept('i');
}

// A stem with a flag only at its upper left.
VERDICT code_c7_form_b(const GLYPH_VIEWS& glyph) {
  const RUN_SHARES& columns = glyph.across.runs;
  const POINT_CHAIN &left = glyph.left().fit, &right = glyph.right().fit;
  const i32 width = glyph.width(), height = glyph.height();
  if (percent_of(height, width) > 270 || glyph.upright.runs.share[1] != 100) return refuse();
  if (columns.share[0] || columns.share[3] || columns.share[4] || columns.share[1] < 50 || right.count < 3)
    return refuse();
  i32 end = first_index_at_most(right.turn, 1, right.segs() - 1, -30);
  if (end < 0) end = right.segs();
  if (percent_of(right.x[end], height) < 60 || is_outside(chain_mean_angle(right, 0, end), -12, 6)) return refuse();
  if (end < right.segs() ? percent_of(right.y[end], height) > 50 : percent_of(right.dx[0], height) < 75)
    return refuse();
  const i32 flag = turning_point(left);
  if (percent_of(left.x[flag], height) > 33) return refuse();
  // The segment below the flag that leans outward most marks the foot. It must lean by more than
  // 25 degrees and start at 57 percent of the height or lower, while the stem between flag and
  // foot may lean by 10 at most.
  const i32 foot = range_argmin(left.angle, flag, left.segs() - 1);
  if (foot < 0 || left.angle[foot] >= -25 || percent_of(left.x[foot], height) < 57) return refuse();
  return std::abs(chain_mean_angle(left, flag, foot)) < 11 ? accept('i') : refuse();
}

}  // namespace

// Goes round the four sides and then through the middle. The bottom's call overwrites the `depth`
// of the right side, and test_stroke_through_o needs the bottom's value, so the order of these
// calls matters. `slope` just takes results that are not read.
VERDICT verify_code_94(const GLYPH_VIEWS& glyph) {
  const RUN_PROFILE &rows = glyph.upright.runs, &columns = glyph.across.runs;
  const i32 height = glyph.height();
  if (rows.share[4]) return refuse();
  i32 right = 0, left = 0, slope = 0, depth = 0;
  if (const VERDICT side = test_last_arc(glyph.right(), height, {60, 33, 15, 30, 35, 37}, right, depth); !side.answer)
    return side;
  if (const VERDICT side = test_first_arc(glyph.left(), {20, 60, 15, 30, 35, 37}, left); !side.answer) return side;
  if (const VERDICT end = test_last_arc(glyph.bottom(), height, {65, 58, 15, 30, 35, 42}, slope, depth); !end.answer)
    return end;
  if (const VERDICT end = test_first_arc(glyph.top(), {15, 42, 12, ANY, 40, 42}, slope); !end.answer) return end;
  // Depth is counted inward from either edge, so a slanted ring gives its two sides slopes of
  // opposite sign that nearly cancel: -18 and 22 give 4 and pass, -5 and 20 give 15 and fail.
  if (std::abs(left + right) > 14) return refuse();
  // Rows or columns are used, whichever have more lines with three strokes; a tie goes to the
  // columns. The line at their centre is then counted itself, because figures for the whole letter
  // do not prove that this line cuts three.
  const RUN_PROFILE& lines = rows.share[3] > columns.share[3] ? rows : columns;
  if (lines.share[3] < 9 || is_outside(lines.pos[3], 36, 63)) return refuse();
  if (runs_of(lines, line_at(lines.pos[3], lines.count)) != 3) return refuse();
  const VERDICT stroke = test_stroke_through_o(glyph, depth);
  return stroke.answer ? accept(look_alikes("\x94\x93\x92")) : stroke;
}

// The right side is tested before the left because it finds the waist from which code_96_left_ok
// cuts its band.
VERDICT verify_code_96(const GLYPH_VIEWS& glyph) {
  constexpr i32 SHARP_S = 0x96;
  const RUN_SHARES &rows = glyph.upright.runs, &columns = glyph.across.runs;
  const POINT_CHAIN& ink = glyph.row_ink();
  const i32 height = glyph.height();
  if (rows.share[2] < 35 || is_outside(rows.pos[2], 35, 65) || rows.share[4]) return refuse();
  if (rows.share[1] > 30 && rows.pos[1] < 16 && columns.share[1] < 70) return refuse();
  if (columns.share[2] > 60 || columns.share[4] > 28) return refuse();
  if (!columns.share[3] && !columns.share[4] && chain_mean_abs_angle(glyph.left().fit) > 15) return refuse();
  const bool is_plain =
      profile_is_plain(glyph.left()) && profile_is_plain(glyph.bottom()) && profile_is_plain(glyph.top());
  if (is_plain && profile_is_plain(glyph.right())) return refuse();
  i32 waist = 0;
  if (const VERDICT right = code_96_right_ok(glyph, waist); !right.answer) return right;
  if (const VERDICT left = code_96_left_ok(glyph, waist); !left.answer) return left;
  if (const VERDICT bottom = code_96_bottom_ok(glyph); !bottom.answer) return bottom;
  if (const VERDICT top = test_top_of_sharp_s(glyph); !top.answer) return top;
  if (is_plain && !is_outside(percent_of(height, glyph.width()), 96, 109)) return refuse();
  // A sharp peak in the ink at 35 to 47 percent of the height could be a crossbar. The letter then
  // passes only if less than 51 percent of the rows from row - 2 to row + 1 cut a single stroke.
  const i32 fullest = chain_peak_point(ink), row = ink.x[fullest];
  if (ink.turn[fullest] >= -135 || is_outside(percent_of(row, height), 35, 47)) return accept(SHARP_S);
  return glyph.row_runs(row - 2, row + 1).share[1] < 51 ? accept(SHARP_S) : refuse();
}

VERDICT verify_code_9d(const GLYPH_VIEWS& glyph) {
  const RUN_SHARES& rows = glyph.upright.runs;
  const POINT_CHAIN &right = glyph.right().fit, &bays = glyph.right().notch;
  const POINT_CHAIN &top = glyph.top().fit, &gaps = glyph.bottom().notch;
  const i32 width = glyph.width(), height = glyph.height();
  if (rows.share[3] || rows.share[4] || rows.share[2] > 55 || glyph.across.runs.share[4] > 13) return refuse();
  const i32 mouth = chain_peak_point(bays);
  if (percent_of(bays.y[mouth], width) < 45) return refuse();
  const i32 lip = range_argmin(right.y, mouth, right.segs());
  if (percent_of(right.y[lip], width) > 20 || is_outside(percent_of(right.x[lip], height), 40, 70)) return refuse();
  if (chain_turns_nonneg(right, lip, right.segs())) {
    if (glyph.row_runs(0, right.x[lip] - 1).share[2] > 23) return refuse();
  } else if (percent_of(right.y[turning_point(right, lip)], width) > 63) {
    return refuse();
  }
  if (first_index_at_most(right.angle, mouth, right.segs(), -70) < 0) return refuse();
  if (const VERDICT left = code_9d_left_ok(glyph); !left.answer) return left;
  // A gap in the bottom edge has to reach up to the row where the mouth is deepest. Counted from
  // below, that is height - 1 less the row: at height 40 with the mouth in row 14, the gap must be
  // at least 25 deep.
  if (const i32 gap = chain_peak_point(gaps); gaps.y[gap] && glyph.bottom().fit.y[gap] < height - bays.x[mouth] - 1)
    return refuse();
  const bool is_stepped = top.turn[1] < 0;
  if (is_stepped && percent_of(top.x[1], width) > 12) return refuse();
  if (!chain_turns_nonneg(top, is_stepped, top.segs()) || deepest_of(glyph.top().notch)) return refuse();
  return top.turn[chain_low_point(top)] > 65 ? refuse() : accept(look_alikes("\x9D\x9E"));
}

// Both openings are found on their own and then compared. The lower one must be at least 35
// percent of the height below the upper, and 20 percent of the rows between them have to cut two
// strokes.
VERDICT verify_code_af(const GLYPH_VIEWS& glyph) {
  constexpr i32 SECTION = 0xAF;
  const RUN_SHARES& rows = glyph.upright.runs;
  const i32 height = glyph.height();
  if (rows.share[0] || rows.share[3] || rows.share[4] || rows.share[2] > 80) return refuse();
  i32 af_upper_row = 0, af_lower_row = 0;
  bool is_open = false;
  if (const VERDICT right = code_af_right_ok(glyph, af_upper_row, is_open); !right.answer) return right;
  if (const VERDICT left = code_af_left_ok(glyph, af_lower_row); !left.answer) return left;
  if (is_open && chain_mean_abs_angle(glyph.bottom().fit) > 25) return refuse();
  if (deepest_of(glyph.bottom().notch) || deepest_of(glyph.top().notch)) return refuse();
  if (percent_of(af_lower_row - af_upper_row, height) < 35) return refuse();
  return glyph.row_runs(af_upper_row, af_lower_row - 1).share[2] < 20 ? refuse() : accept(SECTION);
}

// The second form is tried only after the first has refused, and a refusal returned from here is
// the second one's.
VERDICT verify_code_c7(const GLYPH_VIEWS& glyph) {
  constexpr i32 DOTLESS_I = 0xC7;
  if (code_c7_form_a(glyph).answer) return accept(DOTLESS_I);
  const VERDICT form = code_c7_form_b(glyph);
  return form.answer ? accept(DOTLESS_I) : form;
}

}  // namespace zenk
