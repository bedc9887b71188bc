// The rules of r: a stem, and an arm that leaves it near the top with nothing below.
#include "Engine/classifiers/sisits/letters/letter_verifiers.h"

namespace zenk {
namespace {

// verify_r turns a glyph away on its run shares, then passes it through find_arm,
// test_outline_of_r, lean_of_r and test_strokes_of_r, and the first refusal ends the work.
// find_arm must come first, since both tests read the ARM it fills. lean_of_r then decides between
// an upright and a slanted stem. For a slanted one the stroke tests run on a straightened copy,
// with some limits widened by the LEAN, while the ARM still holds the row found on the glyph as
// given. What passes is answered as r, with a serif style where the foot is clearly wider than the
// stem.
i32 quarter_of(i32 length) { return (length + 2) / 4; }

struct ARM {
  i32 row = 0;
  bool is_shallow = false;  // the right side comes back below it
};

// Walks down the right edge to the first run of negative turns and takes its start as the arm's
// corner. is_shallow may be set even when the glyph is then refused, so `arm` counts only after an
// acceptance, and its row is then greater than 0.
VERDICT find_arm(const GLYPH_VIEWS& glyph, ARM& arm) {
  const POINT_CHAIN &right = glyph.right().fit, &bays = glyph.right().notch;
  const i32 width = glyph.width(), height = glyph.height(), low = glyph.rows(77);
  // These two are depths, not point indices as `bay` is in the functions that follow.
  const i32 dip = deepest_of(glyph.top().notch), bay = deepest_of(bays);
  const i32 stem = range_argmax(right.y, chain_last_x_at_most(right, height / 2), chain_first_x_at_least(right, low));
  if (percent_of(point_of(right, stem).y, width) < 40) return refuse();
  const i32 least = range_min(right.y, stem, right.segs());
  arm.is_shallow = least <= 1 || percent_of(least, width) < 10;
  const PEAKS found = chain_peaks(bays);
  if (std::count_if(found.begin(), found.end(), [&](i32 k) { return bays.y[k] >= 2; }) > 1) return refuse();
  if (percent_of(bay, width) > 60 || (percent_of(dip, height) > 30 && bay > 2) || right.count < 3) return refuse();
  if (dip <= 1 && bay > 1 && glyph.row_runs(0, low - 1).share[3] >= 19) return refuse();

  // The arm ends where the side has turned back to the stem.
  const i32 last = std::max(chain_last_x_at_most(right, low), 0);
  i32 corner = 0, turned = 0, k = 1;
  // Points before the first negative turn are skipped, then turns are summed until one is no
  // longer negative. Turns of 5, -20, -15 and 30 at points 1 to 4 give corner 2, turned -35 and k
  // 4. Starting at 1 lets corner 0 mean that none was found.
  for (; k <= last && (corner == 0 || right.turn[k] < 0); ++k) {
    if (right.turn[k] >= 0) continue;
    if (corner == 0) corner = k;
    turned += right.turn[k];
  }
  if (corner == 0 || turned > -10) return refuse();
  if (k < last && right.turn[k] >= 46 && right.dy[k] > std::max(2, glyph.columns(19))) return refuse();
  if (turned >= -34 && dip > quarter_of(height) && !glyph.upright.runs.share[3]) return refuse();
  if (k <= last && right.y[k - 1] - right.y[corner - 1] < glyph.rows(19)) return refuse();
  arm.row = right.x[corner];
  return arm.row > 0 ? accept('r') : refuse();
}

// Checks the glyph as given, before any straightening, so a leaning stem is still leaning here. Of
// `arm` only is_shallow is read.
VERDICT test_outline_of_r(const GLYPH_VIEWS& glyph, const ARM& arm) {
  const POINT_CHAIN &left = glyph.left().fit, &left_bays = glyph.left().notch, &hull = glyph.top().hull;
  const POINT_CHAIN &bottom_bays = glyph.bottom().notch, &ink = glyph.row_ink();
  const i32 width = glyph.width(), height = glyph.height(), quarter = quarter_of(height);
  const i32 bay = chain_peak_point(left_bays), depth = percent_of(left_bays.y[bay], width - 1);
  if (depth > 35 || (arm.is_shallow && depth < 15)) return refuse();
  if (left_bays.x[bay] > height / 2 && left_bays.x[chain_peak_feet(left_bays, bay).left] > quarter) return refuse();
  const POINT second = point_of(left, 1);
  if (second.turn < -40 && second.x < height / 2 && left.angle[0] < 10) return refuse();
  const i32 from = chain_last_x_at_most(left, quarter), to = chain_first_x_at_least(left, height - quarter);
  if (percent_of(range_max(left.y, from, to), width) > 50) return refuse();
  const i32 head = chain_first_y_at_most(hull, quarter), head_end = chain_last_y_at_most(hull, quarter);
  const i32 bent = chain_mean_abs_angle(hull, head, head_end);
  if (bent > 30 || (bent > 25 && chain_mean_angle(hull, head, head_end) > -5)) return refuse();
  const i32 gap = chain_peak_point(bottom_bays), gap_depth = percent_of(bottom_bays.y[gap], height - 1);
  if (gap_depth > 50 || (gap_depth > 15 && glyph.bottom().fit.y[gap] - bottom_bays.y[gap] < 2)) return refuse();

  const i32 bar = range_argmax(ink.y, 0, chain_last_x_at_most(ink, height / 2));
  const i32 reach = percent_of(ink.y[bar], width), place = percent_of(ink.x[bar], height);
  if (reach < 35 || reach - percent_of(range_min(ink.y, 0, ink.segs()), width) < 20 || place > 30) return refuse();
  const bool is_low_bar = reach > 70 && place > 22;
  if (is_low_bar) {
    const i32 start = chain_first_y_at_most(hull, glyph.rows(13));
    if (percent_of(point_of(hull, start).x, width) > 20 && chain_mean_angle(hull, 0, start) < -10) return refuse();
  }
  // bar >= 2 keeps the range of turns from 1 to bar - 1 from being empty.
  if ((is_low_bar || place >= 21) && percent_of(width, height) < 60 && bar >= 2 && range_max(ink.turn, 1, bar - 1) > 0)
    return refuse();
  const i32 foot = chain_first_x_at_least(ink, glyph.rows(77));
  if (range_max(ink.y, foot, ink.segs()) > width / 2 && bay && left.y[bay] > glyph.columns(45) &&
      range_max(glyph.right().notch.y, foot, glyph.right().notch.segs()) < 3)
    return refuse();
  if (chain_mean_angle(left) > 15) return refuse();
  const POINT_CHAIN& coarse = glyph.left().coarse;
  if (chain_turns_nonneg_all(coarse) && chain_mean_angle_dev(coarse, coarse.angle[chain_longest_step(coarse)]) > 15)
    return refuse();
  if (deepest_of(glyph.top().notch) == 0 && bay >= 1 && percent_of(left.y[bay], width) > 40) return refuse();
  // The stem stands on the left.
  const POINT_CHAIN& columns = glyph.column_ink();
  const i32 tall = glyph.rows(102);
  const i32 first = first_index_at_least(columns.y, 0, columns.segs(), tall);
  const i32 last = last_index_at_least(columns.y, 0, columns.segs(), tall);
  // If no column is that tall, the test is skipped. Otherwise the middle of the tall columns
  // counts: 6 to 10 in a width of 21 gives 8 of 20, or 40 percent; 8 to 12 gives 50 percent and is
  // refused.
  if (first >= 0 && percent_of((columns.x[first] + columns.x[last]) / 2, width - 1) > 46) return refuse();
  return accept('r');
}

struct LEAN {
  i32 slant = 0;
  i32 length = 0;  // of the stem's straight edge, rows; 0: the letter stands upright
};

// There are three outcomes: an empty optional makes verify_r refuse, a default LEAN means no
// straightening, and a filled one carries the slant to take out.
std::optional<LEAN> lean_of_r(const GLYPH_VIEWS& glyph) {
  const POINT_CHAIN &left = glyph.left().fit, &right = glyph.right().fit, &ink = glyph.row_ink();
  const i32 height = glyph.height();
  const i32 edge = range_argmax(right.dx, 1, right.segs() - 1);
  constexpr i32 SMALL = 28;
  const bool has_full_stem = percent_of(range_max(glyph.column_ink().y, 0, glyph.column_ink().segs()), height) > 85;
  const bool starts_near = range_min(left.y, 0, chain_last_x_at_most(left, height / 2)) <= 2;
  if (height < SMALL && has_full_stem && starts_near) {
    const i32 foot = range_max(ink.y, chain_first_x_at_least(ink, glyph.rows(77)), ink.segs());
    if (foot > glyph.width() / 2 || point_of(right, edge).angle < 10) return LEAN();
  }
  const i32 bay = chain_peak_point(glyph.left().notch);
  // Where the left bay lies in the upper half, the stem is sought from there down, so that a long
  // edge above the bay cannot be taken for it.
  const i32 stem = range_argmax(left.dx, left.x[bay] < height / 2 ? bay : 0, left.segs() - 1);
  if (point_of(left, stem).angle > 30) return {};
  const bool is_right_longer = point_of(right, edge).dx > point_of(left, stem).dx;
  // The two sides measure the same lean with opposite signs, so 8 on the right and -8 on the left
  // both give slant 8.
  const i32 slant = is_right_longer ? point_of(right, edge).angle : -point_of(left, stem).angle;
  // Slants below 3, negative ones included, count as upright. length comes from the left edge even
  // when slant was read off the right one.
  return slant < 3 ? LEAN() : LEAN{slant, point_of(left, stem).dx};
}

VERDICT test_strokes_of_r(const GLYPH_VIEWS& glyph, const ARM& arm, const LEAN& lean) {
  const POINT_CHAIN &left = glyph.left().fit, &right = glyph.right().fit, &dips = glyph.top().notch;
  const POINT_CHAIN &bays = glyph.right().notch, &top = glyph.top().fit;
  const i32 width = glyph.width(), height = glyph.height(), quarter = quarter_of(height);
  const i32 wide = quarter_of(width);
  const auto columns = [&](i32 row) { return run_profile_of_area(glyph.across, 0, 0, width - 1, row); };
  if (columns(arm.row).share[2] > (lean.length > 4 ? 19 : 16)) return refuse();
  const RUN_SHARES upper = columns(glyph.rows(83));
  if (upper.share[2] + upper.share[3] > (lean.length && width < 18 ? 35 : 20)) return refuse();
  if (width < 4 || is_outside(percent_of(width, height), 30, 150)) return refuse();

  const i32 dip = chain_peak_point(dips), bay = chain_peak_point(bays);
  if (dip == 0 && percent_of(bays.y[bay], width) > 20 && chain_turns_nonneg_all(left) &&
      (lean.length || chain_mean_abs_angle(left) > 10))
    return refuse();
  const i32 low = range_argmin(right.y, chain_last_x_at_most(right, height - quarter), right.segs());
  if (dips.y[dip] == 0 && percent_of(point_of(right, low).y, width) < 20 &&
      percent_of(right.y[bay], width) < (height / width < 2 ? 40 : 50))
    return refuse();
  const i32 depth = percent_of(dips.y[dip], height);
  if (depth > 50 || percent_of(chain_area_all(dips), width * height) > 10) return refuse();
  if (depth > 20) {
    const FEET feet = chain_peak_feet(dips, dip);
    if (dips.x[feet.right] - dips.x[feet.left] == 2) return refuse();
  }
  const i32 from = chain_last_x_at_most(left, quarter), to = chain_first_x_at_least(left, height - quarter);
  const i32 deepest = range_argmax(left.y, from, to);
  if (depth > 25 && percent_of(point_of(left, deepest).x, height) > 30) {
    const i32 bend =
        range_argmax(left.y, chain_last_x_at_most(left, wide), chain_first_x_at_least(left, height - wide));
    const POINT at = point_of(left, bend), before = point_of(left, bend - 1);
    if (bend >= 1 && at.turn >= -89 && at.turn <= -16 && before.angle >= 1 && before.angle <= 49) return refuse();
  }
  // A bar across the top reaches as far to the left as to the right.
  const bool has_dip = dips.y[dip] && (width < 18 || dips.y[dip] > 2 || depth >= 10);
  if (!has_dip) {
    const i32 steep = width <= 11 ? 30 : width <= 14 ? 40 : width <= 17 ? 50 : 60;
    const i32 on_right = first_index_at_least(right.angle, 0, right.segs() - 1, steep);
    const i32 on_left = first_index_at_least(left.angle, 0, left.segs() - 1, steep);
    if (on_right >= 0 && on_left >= 0 && on_right < right.segs() - 1 && on_left < left.segs() - 1) {
      const i32 more = range_max(right.y, on_right + 1, right.segs()) - range_max(left.y, on_left + 1, left.segs());
      // If the right side draws in hardly more than the left, and its steep part does not start
      // much lower, the top is taken for a bar to both sides. Only a narrow leaning letter then
      // gets a second chance.
      if (percent_of(more, width) < 15 && percent_of(right.x[on_right] - left.x[on_left], height) < 15) {
        if (!lean.length || width >= 20 || top.count < 3) return refuse();
        const POINT_CHAIN& gaps = glyph.bottom().notch;
        const i32 lowest = chain_low_point(glyph.bottom().fit);
        const bool opens_left = range_max(gaps.y, 0, lowest) > 0 && range_max(gaps.y, lowest, gaps.segs()) <= 0;
        if (chain_diagonal_cross_start(top, 0, 0) < 501 && !opens_left) return refuse();
      }
    }
  }

  const POINT_CHAIN& ink = glyph.row_ink();
  bool has_dropped = false, has_risen = false;
  // Row ink may fall once, as where the arm ends, and swell again further down; another fall after
  // that refuses. A rise before the first fall is not recorded, so the order of the two flags
  // matters.
  for (i32 k = 0; k < chain_last_x_at_most(ink, glyph.rows(77)); ++k) {
    const i32 big = glyph.columns(19);
    if (ink.angle[k] < -30 && ink.dy[k] < -big) {
      if (has_risen) return refuse();
      has_dropped = true;
    }
    has_risen |= has_dropped && ink.angle[k] >= 31 && ink.dy[k] > big && ink.x[k] > glyph.rows(13);
  }
  const POINT_CHAIN& bottom = glyph.bottom().fit;
  const i32 top_from = point_of(top, chain_first_y_at_most(top, quarter)).x;
  const i32 top_to = point_of(top, chain_last_y_at_most(top, quarter)).x;
  const i32 foot = chain_first_y_at_most(bottom, quarter), foot_end = chain_last_y_at_most(bottom, quarter);
  const i32 foot_from = point_of(bottom, foot).x, foot_to = point_of(bottom, foot_end).x;
  // A top from 2 to 20 spans 18. Over a foot from 0 to 20 the difference is -2 and passes; over
  // one from 0 to 21 it is -3 and fails.
  if (top_to - top_from - (foot_to - foot_from) < -2 || top_to < foot_to) return refuse();
  if (foot_to - foot_from > glyph.columns(77) && chain_mean_abs_angle(bottom, foot, foot_end) > 18) return refuse();
  return accept('r');
}

}  // namespace

VERDICT verify_r(const GLYPH_VIEWS& glyph) {
  const RUN_SHARES& rows = glyph.upright.runs;
  const i32 height = glyph.height();
  if (rows.share[2] > 60 || (rows.share[2] && rows.pos[2] > 50)) return refuse();
  const RUN_SHARES lower = glyph.row_runs(glyph.rows(77), height - 1);
  if (lower.share[2] + lower.share[3] + lower.share[4] > 25) return refuse();
  ARM arm;
  if (const VERDICT found = find_arm(glyph, arm); !found.answer) return found;
  if (const VERDICT outline = test_outline_of_r(glyph, arm); !outline.answer) return outline;

  const auto lean = lean_of_r(glyph);
  if (!lean) return refuse();
  // Owns the straightened copy. `upright` and `ink` refer into it until the return, so it must
  // live as long as they do.
  std::optional<GLYPH_VIEWS> straight;
  if (lean->length) {
    straight = straightened(glyph, lean->slant);
    const POINT_CHAIN& left = straight->left().fit;
    const i32 stem = chain_longest_step(left);
    if (left.dx[stem] > quarter_of(straight->height()) && left.angle[stem] > 25) return refuse();
  }
  const GLYPH_VIEWS& upright = straight ? *straight : glyph;
  if (const VERDICT strokes = test_strokes_of_r(upright, arm, *lean); !strokes.answer) return strokes;

  SHAPE_TEST_OUT shape;
  const INK_PROFILE& ink = upright.upright.ink;
  if (deepest_of(upright.top().notch)) {
    const i32 row = (86 * upright.height() - 22) / 128, stem = ink_of(ink, row);
    const i32 foot = range_max(ink.fit.y, chain_first_x_at_least(ink.fit, row), ink.fit.segs());
    // A stem of 4 over a foot of 7 is a serif: 7 exceeds 6, and 4 is 57 percent of 7. A foot of 6
    // is not wide enough.
    if (foot > stem + 2 && percent_of(stem, foot) < 82) shape.style = SHAPE_TEST_OUT::SERIF;
  }
  return accept('r', shape);
}

}  // namespace zenk
