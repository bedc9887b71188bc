// The rules of < > and of the quotation marks « ».
#include "Engine/classifiers/sisits/signs/sides.h"
#include "Engine/classifiers/sisits/signs/sign_verifiers.h"

namespace zenk {
namespace {

// The bay between both arms is in the middle, and its edge has no long piece within it.
bool angle_notch_ok(const EDGE_PROFILE& side, i32 bay) {
  const POINT_CHAIN& fit = side.fit;
  // Of several equally deep points this takes the last, so that the row below is the middle of a
  // flat bottom and not its beginning.
  const i32 height = side.count, deepest = range_argmax_last(side.notch.y, 0, side.notch.segs());
  i32 row = (fit.x[deepest] + fit.x[bay]) / 2;
  if (deepest == bay) {
    // With a single deepest point the flat part is followed in the pixel rows instead: a bay at
    // row 10 whose depth lasts through row 13 ends at 14, and the middle is 12.
    i32 end = fit.x[bay];
    while (end < height && side[end] == fit.y[bay]) ++end;
    row = (row + end) / 2;
  }
  if (is_outside(percent_of(row, height), 35, 60)) return false;
  const FEET feet = chain_peak_feet(side.notch, bay);
  if (percent_of(fit.x[feet.right] - fit.x[feet.left], height) < 55) return false;
  // Leaves out the first and the last piece between the feet, which may be the long arms
  // themselves. Feet at points 1 and 5 leave pieces 2 and 3 to test; feet at 1 and 3 leave none.
  return feet.left >= feet.right - 2 || percent_of(range_max(fit.dx, feet.left + 1, feet.right - 2), height) < 36;
}

// The other side is a tip between two straight arms.
bool angle_back_ok(const EDGE_PROFILE& side) {
  const POINT_CHAIN& fit = side.fit;
  const i32 height = side.count, near = side.range < 10 ? 1 : 2;
  if (!chain_turns_nonneg_all(side.coarse) || fit.count > 5) return false;
  // Two arms that lean opposite ways cancel out in the mean but not in the mean of the absolute
  // angles: -40 and 40 over equal lengths give 0 and 40. A flat back fails the second test, a
  // lopsided one the first.
  if (std::abs(chain_mean_angle(fit)) > 12 || chain_mean_abs_angle(fit) < 30) return false;
  const i32 from = first_index_at_most(fit.y, 0, fit.segs(), near), to = last_index_at_most(fit.y, 0, fit.segs(), near);
  if (from < 0 || percent_of(fit.x[to] - fit.x[from], height) > 30) return false;
  // Small letters have coarser steps, so their arms may stray further.
  const i32 most = height < 18 ? 16 : height < 29 ? 12 : 8;
  // The longest piece gives the arm's direction and the others are held against it. An arm without
  // pieces, as when the tip begins at the first point, counts as straight.
  const auto is_straight = [&](i32 first, i32 last) {
    const i32 longest = range_argmax(fit.dx, first, last - 1);
    return longest < 0 || chain_mean_angle_dev(fit, first, last, fit.angle[longest]) <= most;
  };
  return is_straight(0, from) && is_straight(to, fit.segs());
}

// Looser than angle_back_ok: it wants opposite slopes that cancel out, but tests neither the tip
// nor how straight the arms are.
bool guillemet_back_ok(const POINT_CHAIN& side) {
  return chain_turns_nonneg_all(side) && std::abs(chain_mean_angle(side)) <= 9 && chain_mean_abs_angle(side) >= 20;
}

// The side with the one bay, which the sign points away from.
enum class OPEN { none, left, right };
// A single bay on the left decides alone: if it has the wrong shape, the right side is not tried.
// The right counts only when the left has no bay, and the callers test the back themselves.
OPEN open_side(const GLYPH_VIEWS& glyph) {
  const PEAKS on_left = chain_peaks(glyph.left().notch), on_right = chain_peaks(glyph.right().notch);
  if (on_left.count == 1) return angle_notch_ok(glyph.left(), on_left[0]) ? OPEN::left : OPEN::none;
  if (on_left.count || on_right.count != 1) return OPEN::none;
  return angle_notch_ok(glyph.right(), on_right[0]) ? OPEN::right : OPEN::none;
}

}  // namespace

VERDICT verify_angle(const GLYPH_VIEWS& glyph) {
  const RUN_SHARES& columns = glyph.across.runs;
  const POINT_CHAIN& ink = glyph.row_ink();
  const auto& rows = glyph.upright.ink.sample;
  const i32 width = glyph.width(), height = glyph.height();
  // A row meets the bent stroke once; a column meets both arms, or just one stroke as at the tip.
  if (glyph.upright.runs.share[1] != 100 || columns.share[1] + columns.share[2] != 100) return refuse();
  const OPEN open = open_side(glyph);
  if (open == OPEN::none || !angle_back_ok(open == OPEN::left ? glyph.right() : glyph.left())) return refuse();
  for (const EDGE_PROFILE* end : {&glyph.bottom(), &glyph.top()})
    if (chain_mean_abs_angle(end->fit) < 17 || deepest_of(end->notch)) return refuse();
  // The ink per row must neither grow nor shrink steadily from top to bottom, nor jump by more
  // than a quarter of the width between the first and last pieces.
  if (std::abs(chain_mean_angle(ink)) > 8) return refuse();
  if (ink.count > 3 && (percent_of(range_min(ink.dy, 1, ink.segs() - 2), width) < -25 ||
                        percent_of(range_max(ink.dy, 1, ink.segs() - 2), width) > 25))
    return refuse();
  // With an odd height the middle row is in neither half: 21 rows compare 0 to 9 with 11 to 20.
  const i32 half = height / 2;
  if (is_outside(percent_of(range_sum(rows, 0, half - 1), range_sum(rows, height - half, height - 1)), 70, 160))
    return refuse();
  return accept(open == OPEN::left ? '>' : '<');
}

// Answers for both guillemets. One gap below and one above, each near the middle, separate the two
// angles; the open side then tells which way they point.
VERDICT verify_code_98(const GLYPH_VIEWS& glyph) {
  constexpr i32 LEFT_GUILLEMET = 0x98, RIGHT_GUILLEMET = 0x99;
  const RUN_SHARES &rows = glyph.upright.runs, &columns = glyph.across.runs;
  const POINT_CHAIN& bottom = glyph.bottom().fit;
  const i32 width = glyph.width(), height = glyph.height();
  if (columns.share[3] > 20 || (columns.share[3] && is_outside(columns.pos[3], 40, 60)) || rows.share[3])
    return refuse();
  const PEAKS below = chain_peaks(glyph.bottom().notch), above = chain_peaks(glyph.top().notch);
  // A gap at point 0 would leave no edge before it for the slope test of « at the end.
  if (below.count != 1 || below[0] == 0 || is_outside(percent_of(bottom.x[below[0]], width), 30, 70)) return refuse();
  const POINT_CHAIN& top = glyph.top().fit;
  if (above.count != 1 || is_outside(percent_of(top.x[above[0]], width), 30, 70)) return refuse();
  if (percent_of(top.y[above[0]], height) > 77) return refuse();
  const OPEN open = open_side(glyph);
  if (open == OPEN::none) return refuse();
  // An opening on the left means tips on the right. Behind the gap the lower edge must then move
  // away from the baseline towards the tip; for « the same is asked in mirror image before the
  // gap.
  if (open == OPEN::left)
    return guillemet_back_ok(glyph.right().fit) && chain_mean_angle(bottom, below[0], bottom.segs()) >= 3
               ? accept(RIGHT_GUILLEMET)
               : refuse();
  return guillemet_back_ok(glyph.left().fit) && chain_mean_angle(bottom, 0, below[0]) <= -2 ? accept(LEFT_GUILLEMET)
                                                                                            : refuse();
}

}  // namespace zenk
