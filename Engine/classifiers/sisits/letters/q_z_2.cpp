// The rules of q, z and 2.
#include "Engine/classifiers/sisits/letters/fitted_limits.h"
#include "Engine/classifiers/sisits/letters/letter_verifiers.h"

namespace zenk {

// Each verifier compares a measured glyph with fixed limits, refuses at the first one that is
// broken, and hands what is left to within_limits with the letter, or set of look-alikes, that it
// may be. The verifiers share no state, but the order of checks inside them matters: a peak count
// is checked before a peak's index is read. On left and right chains x runs down the height and y
// across the width; on top and bottom chains it is the other way round.
VERDICT verify_q(const GLYPH_VIEWS& glyph) {
  const RUN_SHARES& rows = glyph.upright.runs;
  const POINT_CHAIN &top = glyph.top().notch, &right = glyph.right().fit;
  const i32 width = glyph.width(), height = glyph.height();
  if (is_outside(rows.share[1], 16, 79) || rows.pos[1] < 46) return refuse();
  if (is_outside(rows.share[2], 21, 89) || is_outside(rows.pos[2], 21, 54)) return refuse();
  if (rows.share[3] >= 20 || rows.share[4] || glyph.across.runs.share[1] >= 90) return refuse();
  if (percent_of(chain_area_all(glyph.bottom().notch), width * height) > 8) return refuse();
  const i32 dip = range_argmax_last(top.y, 0, top.segs());
  if (percent_of(top.y[dip], height) > 15) return refuse();
  if (percent_of(top.y[dip], height) > 1 && percent_of(top.x[dip], width) < 47) return refuse();
  // A stem that bends as it leaves the bowl may be that of a 9.
  const i32 middle = chain_last_x_at_most(right, height / 2);
  const i32 above = chain_mean_angle(right, 0, middle), below = chain_mean_angle(right, middle, right.segs());
  // Mean angles of 2 above the middle and 20 below differ by 18 and still give q alone; 21 below
  // gives both 9 and q.
  return within_limits(glyph, 'q', accept(below - above > 18 ? look_alikes("9q") : 'q'));
}

VERDICT verify_z(const GLYPH_VIEWS& glyph) {
  const RUN_SHARES& rows = glyph.upright.runs;
  const POINT_CHAIN& left = glyph.left().fit;
  const i32 height = glyph.height(), part = glyph.columns(42);
  if (rows.share[0] || rows.share[3] > 17) return refuse();
  if (rows.share[3] && glyph.column_runs(part, 2 * part - 1).share[1] > 20) return refuse();
  const PEAKS bays = chain_peaks(glyph.left().notch);
  // The peak is found in the notch chain but indexes the fitted one, so the two must number their
  // points alike.
  if (bays.count != 1 || percent_of(left.x[bays[0]], height) > 65) return refuse();
  for (i32 k = bays[0]; k <= chain_last_y_at_most(left, glyph.columns(51)); ++k)
    if (left.x[k] > height / 2 && left.turn[k] < -30) return refuse();
  return within_limits(glyph, 'z', accept(look_alikes("2zZ")));
}

VERDICT verify_2(const GLYPH_VIEWS& glyph) {
  const POINT_CHAIN &left = glyph.left().fit, &right = glyph.right().fit, &top = glyph.top().fit;
  const POINT_CHAIN& right_bays = glyph.right().notch;
  const i32 width = glyph.width(), height = glyph.height();
  if (glyph.upright.runs.share[0] || 64 * height / width > 200) return refuse();

  const PEAKS on_left = chain_peaks(glyph.left().notch), on_right = chain_peaks(right_bays);
  if (on_left.count != 1 || on_right.count != 1) return refuse();
  const i32 upper = on_left[0], lower = on_right[0];
  if (percent_of(left.x[upper], height) > 65) return refuse();
  const FEET above = chain_peak_feet(left, upper);
  if (percent_of(left.x[above.right], height) < 42) return refuse();
  if (percent_of(left.y[upper] - left.y[above.left], width) < 30) return refuse();
  if (chain_mean_angle_capped(left, above.left, above.right) > 20) return refuse();
  for (i32 k = upper + 1; k < above.right; ++k)
    if (left.turn[k] < -35 && percent_of(left.x[k], height - 1) > 70) return refuse();

  if (right.x[lower] <= left.x[upper] || percent_of(right.x[lower], height) < 50) return refuse();
  const FEET below = chain_peak_feet(right_bays, lower);
  if (!chain_turns_nonneg(right, 0, below.left + 1)) return refuse();
  // The foot with the larger distance counts, so the bay must be deep against both: at width 50, a
  // bay at 20 with feet at 4 and 12 gives only 8, or 16 percent, and is refused.
  if (percent_of(right.y[lower] - std::max(right.y[below.left], right.y[below.right]), width) < 18) return refuse();
  if (chain_mean_angle_capped(right, below.left, below.right) < -5) return refuse();
  const i32 foot = range_argmin(right.y, lower + 1, right.segs());
  // A foot at the last point has no edge below it, and a negative index is no point at all; both
  // skip the test.
  if (foot >= 0 && foot < right.segs() - 1 && percent_of(range_max(right.y, foot, right.segs() - 1), width) > 33)
    return refuse();

  if (percent_of(first_index_at_most(glyph.top().sample, 0, width - 1, 1), width) > 60) return refuse();
  const i32 from = chain_first_y_at_most(top, glyph.rows(51)), to = chain_last_y_at_most(top, glyph.rows(51));
  // At width 50 a top that ends at column 36 reaches 72 percent and passes, but if it starts at 12
  // it spans only 48 percent and fails the next check.
  if (percent_of(point_of(top, to).x, width) < 72) return refuse();
  if (percent_of(point_of(top, to).x - point_of(top, from).x, width) < 50) return refuse();
  if (!chain_turns_nonneg(top, from, to)) return refuse();
  return within_limits(glyph, '2', accept('2'));
}

}  // namespace zenk
