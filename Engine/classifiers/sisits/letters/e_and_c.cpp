// The rules of e and c: round on the left, with one mouth on the right.
//
// What lies above the mouth tells them apart. Seen from below, the upper part of an e ends in its bar, that of a c in
// the inside of its arc.
#include "Engine/classifiers/sisits/letters/letter_verifiers.h"

namespace zenk {
namespace {

// The rows above the mouth, as columns of their own: their right side is what one sees from below.
GLYPH_PROFILES part_above(const GLYPH_VIEWS& glyph, i32 mouth) {
  GLYPH_PROFILES part = glyph_crop(glyph.across, 0, 0, glyph.width() - 1, mouth);
  run_profile_build(part), edge_profile_right(part);
  return part;
}

// How wide the mouth stands open and how much ink lies above it on the right, in pixels of the scan.
i32 measure_opening(const GLYPH_VIEWS& glyph, bool has_eye) {
  const GLYPH_PROFILES& whole = glyph.before_erosion ? *glyph.before_erosion : glyph.upright;
  const EDGE_PROFILE& right = whole.right;
  const i32 deepest = chain_peak_point(right.notch);
  i32 rows = 0;
  if (right.notch.y[deepest]) {
    const i32 row = right.fit.x[deepest], half = right.fit.y[deepest] / 2;
    rows =
        first_index_at_most(right.sample, row, whole.height - 1, half) - last_index_at_most(right.sample, 0, row, half);
  }
  GLYPH_PROFILES quarter = glyph_crop(whole, 0, whole.width / 2, whole.height / 2, whole.width - 1);
  ink_profile_build(quarter);
  const i32 ink = range_sum(quarter.ink.sample, 0, quarter.height - 1);
  const i32 opening = std::clamp(rows << (whole.level + 1), 0, 127) | (has_eye ? 128 : 0);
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
  const i32 columns = strokes(glyph.across.runs, glyph.rows(13));
  if (columns != 0131 && columns != 01321) return refuse();
  if (strokes(glyph.upright.runs, 1) != 012121) return refuse();
  if (is_outside(100 * glyph.height() / glyph.width(), 81, 125)) return refuse();
  const POINT_CHAIN& ink = glyph.row_ink();
  const i32 bar = chain_peak_point(ink);
  if (percent_of(ink.y[bar], glyph.width()) < 95) return refuse();
  if (is_outside(percent_of(ink.x[bar], glyph.height() - 1), 36, 59)) return refuse();
  if (chain_mean_abs_angle(glyph.right().fit) < 16) return refuse();
  return accept('e', {}, measure_opening(glyph, false));
}

// Whether a bar closes the eye above row `mouth`, even where no column shows two strokes there.
bool has_bar(const GLYPH_VIEWS& glyph, GLYPH_PROFILES& eye, i32 mouth) {
  const POINT_CHAIN &ink = glyph.row_ink(), &top = glyph.top().fit, &below = eye.right.fit;
  const i32 width = glyph.width(), height = glyph.height(), near = 9 * mouth / 10;
  const i32 fall = last_index_at_most(ink.angle, 0, chain_last_x_at_most(ink, mouth), -70);
  if (percent_of(mouth, height) < 33 || fall < 1) return false;
  if (percent_of(range_max(glyph.upright.ink.sample, near, std::max(near, mouth - 1)), width) > 82) return true;
  const MEASURE room = eye.width - point_of(below, chain_last_x_at_most(below, width / 2)).y;
  if (percent_of(room, height) < 32 || percent_of(ink.y[fall], width) < 81) return false;
  ink_profile_build(eye);
  const POINT_CHAIN& columns = eye.ink.fit;
  const i32 most = range_max(columns.y, chain_last_x_at_most(columns, width / 2), columns.segs());
  const POINT_CHAIN& bays = eye.right.notch;
  return bays.y[chain_peak_point(bays)] <= most / 4 && percent_of(below.dx[0], most) < 80 &&
         chain_mean_abs_angle(bays) < 10 && chain_mean_angle(top) >= -9 && chain_mean_abs_angle(top) > 20;
}

bool has_eye(const GLYPH_VIEWS& glyph, GLYPH_PROFILES& eye, i32 mouth) {
  const RUN_SHARES& strokes = eye.runs;
  if (strokes.share[2] < 15) return !strokes.share[3] && has_bar(glyph, eye, mouth);
  const POINT_CHAIN& below = eye.right.coarse;
  return !strokes.share[3] && !strokes.share[4] && !is_outside(strokes.pos[2], 35, 70) &&
         chain_turns_nonneg(below, chain_last_x_at_most(below, glyph.width() / 2), below.segs());
}

VERDICT verify_open_e(const GLYPH_VIEWS& glyph, i32 bay) {
  const POINT_CHAIN &right = glyph.right().fit, &bays = glyph.right().notch, &coarse = glyph.right().coarse;
  const POINT_CHAIN &top = glyph.top().fit, &bottom = glyph.bottom().fit, &ink = glyph.row_ink();
  const i32 width = glyph.width(), height = glyph.height();
  const i32 deepest = right.dy[bay] == 0 ? bay + 1 : bay;
  const i32 depth = bays.y[deepest], mouth = right.x[deepest], under = height - mouth - 1;
  if (percent_of(depth, width) < 25) return refuse();

  // Both arcs reach around to the right.
  const i32 top_end = chain_last_y_at_most(top, mouth), bottom_end = chain_last_y_at_most(bottom, under);
  if (top_end < 0 || percent_of(top.x[top_end], width) < 65) return refuse();
  if (!chain_turns_nonneg(glyph.top().coarse, 0, chain_last_y_at_most(glyph.top().coarse, mouth))) return refuse();
  const i32 reach = bottom_end < 0 ? 0 : percent_of(bottom.x[bottom_end], width);
  if (reach < 55) return refuse();
  if (!chain_turns_nonneg(glyph.bottom().coarse, 0, chain_last_y_at_most(glyph.bottom().coarse, under)))
    return refuse();

  // The mouth, at half of its depth.
  const i32 opens = first_index_at_least(bays.y, 0, bays.segs(), depth / 2);
  const i32 closes = last_index_at_least(bays.y, 0, bays.segs(), depth / 2);
  const MEASURE upper = point_of(right, opens - 1).x, lower = point_of(right, closes + 1).x;
  if (!chain_turns_nonneg(coarse, chain_last_x_at_most(coarse, lower - 1), coarse.segs())) return refuse();
  if (!chain_turns_nonneg(coarse, 0, chain_first_x_at_least(coarse, upper + 1))) return refuse();
  if (right.angle[closes] > -60) return refuse();
  if (is_outside(percent_of((upper + lower) / 2, height), 35, 80)) return refuse();

  // Below it one stroke goes on to the right, and no second one joins it.
  i32 single = 0;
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

  const i32 fullest = range_argmax_last(ink.y, 0, ink.segs()), bar = ink.x[fullest];
  if (ink.y[fullest] > glyph.columns(109) && bar > glyph.rows(38) && percent_of(upper - bar, height) > 10 &&
      glyph.row_runs(bar, upper - 1).share[2] > 67)
    return refuse();

  GLYPH_PROFILES eye = part_above(glyph, mouth);
  if (!has_eye(glyph, eye, right.x[bay])) {
    if (!glyph_close_gaps(eye, GLYPH_SIDE_OF::right, false)) return refuse();
    run_profile_build(eye), edge_profile_right(eye);
    const bool is_low = eye.runs.share[2] >= 15 && percent_of(eye.width, eye.height) > 120;
    if (is_low || !has_eye(glyph, eye, right.x[bay])) return refuse();
  }
  const POINT_CHAIN& below = eye.right.fit;
  const i32 from = chain_last_x_at_most(below, width - depth - 1);
  const i32 rise = chain_mean_angle(below, from, below.segs()), place = percent_of(right.x[bay], height);
  if (place > 70) {
    if (percent_of(right.y[bay], width) < 60) return refuse();
    const bool is_bent = rise > 20 && chain_mean_angle_dev(below, from, below.segs(), rise) > 10;
    if (is_bent && (place > 80 || chain_mean_angle(top) > -10)) return refuse();
  }

  SHAPE_TEST_OUT shape;
  const i32 slant = -chain_mean_angle(glyph.left().fit);
  if (slant > (height < 18 ? 8 : 4) || reach > 86) shape.slant = slant;
  if (rise > 20 && shape.slant >= 6) shape.style = SHAPE_TEST_OUT::ITALIC;
  const RUN_SHARES& columns = glyph.across.runs;
  const i32 column = columns.pos[3] * width / 100;
  const bool shows_eye = columns.share[3] && runs_of(glyph.across.runs, column) == 3;
  return accept('e', shape, measure_opening(glyph, shows_eye));
}

}  // namespace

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

}  // namespace zenk
