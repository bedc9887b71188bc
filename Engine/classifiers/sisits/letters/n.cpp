// The rules of n: two legs under an arch.
//
// A letter that leans is set upright first, and judged so.
#include "Engine/classifiers/sisits/letters/letter_verifiers.h"

namespace zenk {
namespace {

// Peaks that rise above `least`, and fall below it before the next.
PEAKS peaks_above(const POINT_CHAIN& c, i32 least) {
  PEAKS peaks;
  i32 highest = -1;
  // A value equal to the limit neither starts nor ends a peak, and of equal heights the first is
  // kept. With a limit of 5 the values 2 8 6 9 3 7 give two peaks, the 9 and the 7; the last
  // counts although nothing falls after it.
  for (i32 k = 0; k < c.count; ++k) {
    if (c.y[k] > least && (highest < 0 || c.y[k] > c.y[highest])) highest = k;
    if (c.y[k] < least && highest >= 0) peaks.add(highest), highest = -1;
  }
  if (highest >= 0) peaks.add(highest);
  return peaks;
}

// What lies between the columns that a chain's points with small values span.
i32 span_of(const POINT_CHAIN& end, i32 depth) {
  const i32 from = chain_first_y_at_most(end, depth), to = chain_last_y_at_most(end, depth);
  return from < 0 ? 0 : end.x[to] - end.x[from];
}

// Refuses what the left and right outlines show to be another letter. The n it accepts only means
// that no objection was found: verify_n checks that there is an answer and goes on.
VERDICT test_left_of_n(const GLYPH_VIEWS& glyph) {
  const POINT_CHAIN &left = glyph.left().fit, &right = glyph.right().fit, &bays = glyph.left().notch;
  const i32 width = glyph.width(), height = glyph.height(), quarter = height / 4;
  const i32 stem = chain_longest_step(left), leg = chain_longest_step(right);
  if (chain_turns_nonneg_all(left) && chain_mean_angle_dev(left, left.angle[stem]) > 20) return refuse();
  if (chain_mean_abs_angle(left) < 5 &&
      run_profile_of_area(glyph.across, 0, 0, width - 1, glyph.rows(86)).share[2] > 10)
    return refuse();
  const POINT_CHAIN& ink = glyph.row_ink();
  const i32 fullest = chain_peak_point(ink);
  // A row whose ink swells and shrinks abruptly is a crossbar. Index 0 is ruled out first because
  // the angle before the peak is read.
  const bool is_bar = fullest > 0 && ink.angle[fullest] < -60 && ink.angle[fullest - 1] >= 61;
  if (is_bar && ink.x[fullest] > quarter && ink.x[fullest] < glyph.rows(96)) return refuse();

  if (chain_turns_nonneg_all(right)) {
    const i32 angle = right.angle[leg];
    if (angle < -15) return refuse();
    // The outlines are measured from opposite edges, so parallel legs have opposite angles and
    // their sum is near 0. Angles of 12 and -12 pass; 12 and 12 give 24 and are refused.
    if (chain_mean_angle_dev(right, angle) < 15 && std::abs(left.angle[stem] + angle) > 21) return refuse();
  }
  const i32 outermost = chain_low_point(right);
  if (right.x[outermost] > height / 2 && chain_turns_nonpos(right, 0, outermost) &&
      chain_mean_angle(right, 0, outermost) < -15)
    return refuse();

  const i32 sharpest = range_argmin(left.turn, 1, left.segs() - 1);
  if (point_of(left, sharpest).turn < -60 && left.x[sharpest] < height / 2) {
    const i32 depth = percent_of(left.y[sharpest] - range_min(left.y, 0, sharpest), width);
    if (depth > 20 && chain_mean_abs_angle(right) < 7) return refuse();
    if (depth >= 16 && (depth >= 31 || left.y[sharpest + 1] == 0)) {
      const i32 corner = range_argmin(right.turn, 1, right.segs() - 1);
      const POINT at = point_of(right, corner);
      if (at.turn < -40 && at.x > width / 2 && percent_of(at.y - range_min(right.y, corner, right.segs()), width) > 10)
        return refuse();
    }
  }
  const auto spread = [&](const POINT_CHAIN& c) {
    return chain_mean_angle(c, chain_last_x_at_most(c, glyph.rows(70)), c.segs());
  };
  // Positive angles on both sides mean legs that close in towards the foot. For left and right, 10
  // and 7 pass both limits, while 12 and 7 fail the second.
  if ((spread(left) >= 9 && spread(right) > 8) || (spread(left) >= 12 && spread(right) > 5)) return refuse();
  for (const POINT_CHAIN* side : {&left, &right})
    for (i32 k = 1; k <= side->segs() - 2; ++k)
      if (side->angle[k] < -70 && side->x[k + 1] > glyph.rows(13) && std::abs(side->dy[k]) > width / 2) return refuse();
  const i32 bay = chain_peak_point(bays);
  if (bays.x[bay] > quarter && bays.x[bay] < height - quarter && bays.y[bay] > glyph.columns(26)) {
    const FEET feet = chain_peak_feet(bays, bay);
    if (bays.x[feet.right] - bays.x[feet.left] < height / 2) return refuse();
  }
  return accept('n');
}

VERDICT test_top_of_n(const GLYPH_VIEWS& glyph) {
  const POINT_CHAIN &top = glyph.top().fit, &dips = glyph.top().notch;
  const std::span<const i32> ink(glyph.upright.ink.sample);
  const i32 width = glyph.width(), height = glyph.height();
  if (percent_of(chain_area_all(dips), width * height) > 12) return refuse();
  const i32 dip = chain_peak_point(dips), depth = dips.y[dip];
  if (dips.x[dip] >= width / 2 &&
      (depth > glyph.rows(42) || (dips.angle[dip] < -30 && point_of(dips, dip - 1).angle > 30)))
    return refuse();
  // Tall letters bear less of a dip before the closer look: at width 20, a height of 24 allows 4,
  // while at height 30 a dip of 5 already leads on. The 1 keeps a top without a dip out of it when
  // the height is below 6.
  if (percent_of(height, width) < 131 ? depth > height / 6 : depth >= std::max(height / 6, 1)) {
    const i32 end = last_index_at_most(top.y, dip, top.segs(), height / 2), ground = top.y[dip];
    const i32 bent = chain_mean_abs_angle(top, dip, end) - std::min(chain_mean_angle(top, dip, end), 0);
    // The fullest row above the ground of the dip must hold five sixths of the fullest below it:
    // 20 against 24 is just enough, 19 is not.
    if (bent > 20 && ground > 1 && 6 * range_max(ink, 0, ground - 1) < 5 * range_max(ink, ground + 1, height / 2))
      return refuse();
  }
  return accept('n');
}

// Whether a letter must be set upright before its legs can be judged.
bool may_lean(const GLYPH_VIEWS& glyph) {
  const POINT_CHAIN &left = glyph.left().fit, &right = glyph.right().fit;
  const i32 height = glyph.height(), quarter = height / 4;
  constexpr i32 SMALL = 24;
  const i32 bay = deepest_of(glyph.right().notch);
  const bool is_small = height < SMALL && (chain_peak_point(glyph.right().notch) == 0 || bay >= 1) &&
                        peaks_above(glyph.column_ink(), glyph.rows(115)).count == 2;
  // Small or strongly notched letters are set upright only if the left side has a sharp corner in
  // its middle half; an empty range there counts as none.
  if (is_small || percent_of(chain_area_all(glyph.left().notch), glyph.width() * height) >= 9) {
    const i32 from = chain_first_x_at_least(left, quarter), to = chain_last_x_at_most(left, height - quarter);
    if (from > to || range_min(left.turn, from, to) >= -70) return false;
  }
  const i32 leg = chain_longest_step(right);
  return right.dx[leg] <= height / 2 || right.angle[leg] >= 5;
}

// The slant of the left leg; empty: no n leans like that. 0: it is upright.
std::optional<i32> slant_of_n(const GLYPH_VIEWS& glyph) {
  const POINT_CHAIN& left = glyph.left().fit;
  const i32 stem = chain_longest_step(left), low = glyph.rows(90);
  // The longest step on the left gives the slant unless it covers too little. If it ends above the
  // feet, the mean down to them is taken; if it starts low after a bend, the mean from higher up.
  i32 angle = left.angle[stem];
  if (stem < left.segs() && left.x[stem + 1] < low)
    angle = chain_mean_angle(left, stem, chain_first_x_at_least(left, low));
  else if (percent_of(left.x[stem], glyph.height()) >= 31 && left.turn[stem] < -15 &&
           range_max(left.angle, 0, stem - 1) < 55)
    angle = chain_mean_angle(left, chain_last_x_at_most(left, glyph.rows(38)), stem + 1);
  if (is_outside(angle, -35, glyph.height() < 22 ? 30 : 15)) return {};
  // The sign is turned: an angle of -12 gives a slant of 12. Angles from -2 up count as upright,
  // so legs that lean the other way within the limit stay as they are.
  return angle >= -2 ? 0 : -angle;
}

// Set upright, without what then stands out beside its legs. Empty: it is no n.
std::optional<GLYPH_VIEWS> n_deslant(const GLYPH_VIEWS& glyph, i32 slant) {
  GLYPH_VIEWS upright = straightened(glyph, slant);
  const i32 width = upright.width(), height = upright.height();
  if (percent_of(deepest_of(upright.right().notch), width) > 20) return {};
  // Cuts to the legs with a spare column on each side, held within the picture. In a width of 20
  // with 3 columns of paper on the right, the ink ends in column 16 and the cut in 17.
  const i32 left = std::max(upright.left()[height / 2] - 1, 0);
  const i32 right = std::min(width - upright.right()[std::min(upright.rows(51), height - 1)], width - 1);
  if (left >= right) return {};
  upright.upright = glyph_copy_rect(upright.upright, 0, left, height - 1, right);
  // After the cut the edge views still describe the wider picture, so they are built again before
  // they are used.
  if (!glyph_views_build(upright)) return {};
  return upright;
}

// The paper between the legs, open below.
struct GAP {
  i32 column = 0;  // of its ground
  i32 from = 0, to = 0;
  // The width leaves out both ends: from 5 to 12 it is 6. The depth is measured from below.
  i32 width = 0, depth = 0;
};

VERDICT test_gap_of_n(const GLYPH_VIEWS& glyph, GAP& gap) {
  const POINT_CHAIN &bays = glyph.bottom().notch, &bottom = glyph.bottom().fit;
  const POINT_CHAIN &right = glyph.right().fit, &left = glyph.left().fit;
  const i32 width = glyph.width(), height = glyph.height(), quarter = height / 4;
  const i32 ground = chain_peak_point(bays);
  const FEET feet = chain_peak_feet(bays, ground);
  // With no hollow the ground index is 0 and the column is that of the last point. Later tests
  // compare it with width - 1 to tell that case.
  gap = {bays.x[ground ? ground : bays.segs()], bays.x[feet.left], bays.x[feet.right], 0, bays.y[ground]};
  gap.width = gap.to - gap.from - 1;
  if (gap.depth >= height / 2) {
    if (gap.width <= (width + 2) / 4 && chain_turns_nonneg_all(glyph.right().coarse) &&
        chain_mean_angle(right, chain_last_x_at_most(right, height - quarter), right.segs()) >= 13) {
      const i32 foot = range_argmin_last(bottom.y, chain_first_x_at_least(bottom, width / 2), bottom.segs());
      if (point_of(bottom, foot).x <= glyph.columns(115) && chain_mean_angle(bottom, foot, bottom.segs()) >= 20)
        return refuse();
    }
    const RUN_SHARES columns = run_profile_of_area(glyph.across, gap.from, 0, gap.to - 1, height - quarter);
    // Above the gap there should be the arch alone; columns that cross two or three runs there
    // hold a further stroke.
    if (columns.share[2] + columns.share[3] > 40) return refuse();
  } else {
    if (bottom.count > 2 && range_max(bottom.y, chain_last_x_at_most(bottom, glyph.columns(13)), bottom.segs()) > 1)
      return refuse();
    if (chain_turns_nonneg_all(left) || glyph.top_gap_closed) return refuse();
  }
  // The paper right of the gap's ground, within which the right leg must still be met near the
  // foot. Width 20 and column 10 give 9; at height 30, reaching row 25 of 29 is 86 percent and
  // enough, row 24 is not.
  const i32 behind = gap.column < width - 1 ? width - gap.column - 1 : width / 3;
  const i32 reach = last_index_at_most(glyph.right().sample, 0, height - 1, behind);
  return percent_of(reach, height - 1) < 86 ? refuse() : accept('n');
}

VERDICT test_dip_of_n(const GLYPH_VIEWS& glyph, const GAP& gap, bool is_straightened) {
  const POINT_CHAIN &top = glyph.top().fit, &dips = glyph.top().notch;
  const i32 width = glyph.width(), height = glyph.height();
  if (peaks_above(dips, glyph.rows(26)).count > 1) return refuse();
  i32 dip = range_argmax_last(dips.y, 1, dips.segs() - 1);
  // A dip whose rim already lies below half the height is passed over, and the search goes on to
  // its left.
  if (dip > 0 && top.y[dip] - dips.y[dip] > height / 2) dip = range_argmax_last(dips.y, 1, dip - 1);
  if (dip > 0 && dips.y[dip] > 0) {
    const i32 column = dips.x[dip], ground = top.y[dip];
    if (dips.y[dip] > (is_straightened ? height / 2 : glyph.rows(38))) return refuse();
    if (column > glyph.columns(77) || column - gap.column > glyph.columns(13)) return refuse();
    if (range_min(dips.angle, 0, dips.segs() - 1) < -80) return refuse();
    const RUN_SHARES above = glyph.row_runs(0, ground);
    // At width 20 a dip in column 8 may have its ground at 8, as 3 * 8 is not above 2 * 12. Deeper
    // ground needs rows above it that cross three or four runs.
    if (3 * ground > 2 * (width - column) && !above.share[3] && !above.share[4]) return refuse();
  }
  const i32 from = chain_first_y_at_most(top, height / 2), to = chain_last_y_at_most(top, height / 2);
  if (height < width && chain_turns_nonneg_all(top) && chain_mean_abs_angle(top, from, to) > 25) return refuse();
  const POINT_CHAIN& ink = glyph.row_ink();
  if (height > width) {
    const i32 growth =
        range_argmax(ink.angle, chain_first_x_at_least(ink, height / 4), chain_last_x_at_most(ink, height / 2));
    // In a tall letter, a sudden growth of ink between a quarter and half of the height means that
    // the arch starts too low.
    if (growth >= 1 && ink.angle[growth] >= 46 && ink.dy[growth] >= glyph.columns(26)) return refuse();
  }
  return accept('n');
}

// The underside of the arch, seen from below: one hollow between legs of the same width.
VERDICT test_arch_of_n(const GLYPH_VIEWS& glyph, const GAP& gap) {
  const i32 width = glyph.width();
  // The lower part is cut away so that feet do not hide the hollow. The right edge of this turned
  // copy is the view from below.
  GLYPH_PROFILES arch = glyph_copy_rect(glyph.across, 0, 0, width - 1, glyph.rows(70));
  edge_profile_right(arch);
  const POINT_CHAIN &fit = arch.right.fit, &bays = arch.right.notch;
  const i32 ground = chain_peak_point(bays);
  const i32 from = last_index_at_most(bays.y, 0, ground, 2), to = first_index_at_most(bays.y, ground, bays.segs(), 2);
  i32 turned = 0;
  for (i32 k = from + 1; k < to; ++k)
    if (turned = std::max(turned + bays.turn[k], 0); turned > 50) return refuse();
  const i32 left = std::max(last_index_at_least(fit.y, 0, from - 1, 2) + 1, 0);
  i32 right = first_index_at_least(fit.y, to + 1, fit.segs(), 2) - 1;
  if (right < 0) right = fit.segs();
  if (from >= 0 && to >= 0 && right > to && left < from) {
    const i32 differ = std::abs((fit.x[from] - fit.x[left]) - (fit.x[right] - fit.x[to]));
    // A difference of 2 pixels passes at any size, more only up to 21 percent of the width: at
    // width 20, legs of 4 and 7 pass, 4 and 9 do not.
    if (differ > 2 && percent_of(differ, width) > 21) return refuse();
  }
  if (from < 0) return refuse();
  const POINT end = point_of(fit, to);
  // The sums differ by twice the distance between the centres of arch and gap. At width 20, an
  // arch from 4 to 16 over a gap from 5 to 8 gives 20 - 13 = 7, or 35 percent, and is refused.
  if (gap.column < width - 1 && gap.width < width / 4 && end.x - fit.x[from] > gap.width &&
      percent_of(end.x + fit.x[from] - gap.from - gap.to, width) > 25)
    return refuse();
  if (percent_of(gap.width, width) < 20) {
    run_profile_build(arch);
    if (arch.runs.share[2] >= 11 && arch.runs.pos[2] > 47) return refuse();
  }
  return accept('n');
}

// The legs of an upright letter.
VERDICT test_legs_of_n(const GLYPH_VIEWS& glyph, bool is_straightened) {
  const RUN_SHARES& rows = glyph.upright.runs;
  const POINT_CHAIN &right = glyph.right().fit, &bays = glyph.right().notch, &left_bays = glyph.left().notch;
  const i32 width = glyph.width(), height = glyph.height();
  if (peaks_above(glyph.column_ink(), glyph.rows(77)).count != 2 || glyph.across.runs.share[3] > 25) return refuse();
  if ((rows.share[3] && rows.pos[3] > 40) || rows.share[4] > 10 || (rows.share[4] && rows.pos[4] > 25)) return refuse();
  if (glyph.row_runs(height / 2, height - 1).share[2] < 60) return refuse();
  if (width < 4 || is_outside(percent_of(width, height), 35, 200)) return refuse();
  const i32 bay = chain_peak_point(bays), left_bay = chain_peak_point(left_bays);
  if (bay >= 1 && bays.y[bay] >= 3 &&
      (percent_of(chain_area_all(bays), width * height) > 5 || bays.x[chain_peak_feet(bays, bay).right] < height / 2))
    return refuse();
  const i32 far = last_index_at_least(right.y, 0, chain_last_x_at_most(right, height / 2), width / 2);
  if (far > 0 && percent_of(right.x[far], height) > 10) return refuse();
  if (left_bay > 0 &&
      (percent_of(left_bays.y[left_bay], width) > 25 || percent_of(glyph.left().fit.y[left_bay], width) > 35))
    return refuse();
  GAP gap;
  // The order matters: this call fills gap, which the next two read.
  if (const VERDICT found = test_gap_of_n(glyph, gap); !found.answer) return found;
  if (const VERDICT found = test_dip_of_n(glyph, gap, is_straightened); !found.answer) return found;
  return test_arch_of_n(glyph, gap);
}

}  // namespace

// Tests the outlines and spans on the glyph as it is, then decides whether it leans. The legs, the
// gap, the dip and the arch are judged on the straightened copy if there is one. A lean beyond the
// limits, or a copy that cannot be cut to its legs, refuses.
VERDICT verify_n(const GLYPH_VIEWS& glyph) {
  const POINT_CHAIN &right = glyph.right().fit, &top = glyph.top().fit, &bottom = glyph.bottom().fit;
  const POINT_CHAIN& bays = glyph.bottom().notch;
  const i32 width = glyph.width(), height = glyph.height();
  if (is_outside(percent_of(height, width), 60, 300) || glyph.upright.runs.share[1] > 40) return refuse();
  if (glyph.across.runs.share[0]) return refuse();
  if (const VERDICT left = test_left_of_n(glyph); !left.answer) return left;
  if (const VERDICT above = test_top_of_n(glyph); !above.answer) return above;
  // The step that leads into the last two rows on the right. If it draws in at an angle from 31 to
  // 54, the glyph is still accepted, but as look-alikes instead of a plain n.
  const i32 tail = chain_first_x_at_least(right, height - 2) - 1;
  const bool has_tail = chain_turns_nonneg_all(right) && deepest_of(glyph.left().notch) &&
                        deepest_of(glyph.top().notch) && tail >= 0 && !is_outside(right.angle[tail], 31, 54);
  if (percent_of(span_of(top, glyph.rows(42)), width) < 55) return refuse();
  if (percent_of(span_of(bottom, glyph.rows(42)), width) < 65) return refuse();
  if (percent_of(range_min(right.y, 0, chain_last_x_at_most(right, height / 2)), width) > 25) return refuse();
  if (const PEAKS gaps = chain_peaks(bays); gaps.count == 2 && percent_of(bays.y[gaps[0]], height) > 23)
    return refuse();
  if (range_max(right.angle, 0, chain_last_x_at_most(right, width / 2) - 1) > 45) return refuse();

  bool leans = may_lean(glyph);
  if (range_max(bays.y, 1, bays.segs() - 1) < 2) {
    if (glyph.across.runs.share[3] > 15 || right.angle[0] > -20) return refuse();
    // Without a hollow open at the foot, the letter is judged as it stands and no slant is sought.
    leans = false;
  }
  i32 slant = 0;
  std::optional<GLYPH_VIEWS> straight;
  if (leans) {
    const auto found = slant_of_n(glyph);
    if (!found) return refuse();
    slant = *found;
    if (slant && !(straight = n_deslant(glyph, slant))) return refuse();
  }
  // This refers into straight, which must therefore outlive the last use of legs.
  const GLYPH_VIEWS& legs = straight ? *straight : glyph;
  if (const VERDICT found = test_legs_of_n(legs, slant != 0); !found.answer) return found;

  SHAPE_TEST_OUT shape{.slant = slant};
  const RUN_SHARES lower = legs.row_runs(legs.height() / 2, legs.height() - 1);
  if (lower.share[3] || lower.share[4]) {
    // More than two strokes in a row of the lower half make it italic. A slanted letter without
    // them keeps the default style, as serifs are looked for in upright ones only.
    shape.style = SHAPE_TEST_OUT::ITALIC;
  } else if (!slant) {
    const INK_BESIDE foot{.from = glyph.rows(90)};
    const bool has_serifs = ink_band_is_thin(glyph.upright.ink, glyph.rows(70), glyph.rows(90), foot, 2, width < 16);
    shape.style = has_serifs ? SHAPE_TEST_OUT::SERIF : SHAPE_TEST_OUT::SANS;
  }
  return accept(has_tail ? look_alikes("n\"") : 'n', shape);
}

}  // namespace zenk
