// The rules of ligatures: fi, fl, ff, ffi and ffl.
#include "Engine/classifiers/sisits/letters/fitted_limits.h"
#include "Engine/classifiers/sisits/letters/letter_verifiers.h"
#include "Engine/classifiers/sisits/letters/three_legs.h"

namespace zenk {
namespace {

// Recognises joined f shapes by their outlines seen from the sides and by how many runs of ink
// their rows and columns cross. Each rule set starts with the shares of such runs, then follows
// the outlines to find hook, crossbar, gaps and stems, and accepts only at its end; one failed
// test refuses the glyph. The codes are the answers given: ffi has a code but shares its rules
// with ffl. No state is kept between calls.
constexpr i32 FI = 0x86, FL = 0x87, FFL = 0x88, FF = 0x89, FFI = 0x90;

// How wide a bay is where it is two deep, in percent; 101: it has no walls.
i32 mouth_of(const POINT_CHAIN& bays, i32 bay, i32 range) {
  // Goes from the bay to both sides until the depth is 2 or less. With those points at 10 and 18
  // and a range of 41, the mouth is 8 of 40, 20 percent. The 101 lies above the callers' upper
  // limits, so a bay without walls is refused.
  const i32 from = last_index_at_most(bays.y, 0, bay, 2), to = first_index_at_most(bays.y, bay, bays.segs(), 2);
  return from < 0 || to < 0 ? 101 : percent_of(bays.x[to] - bays.x[from], range - 1);
}

// The two gaps between three legs, from below: as deep as each other, and less than the letter. The deeper one in
// pixels.
std::optional<i32> gaps_between_legs(const POINT_CHAIN& bays, i32 height, i32 least) {
  const PEAKS found = chain_peaks(bays);
  if (found.count < 2) return {};
  // Two peaks are taken as they are; with three or more the first is passed over and the next two
  // are compared. At height 40, depths of 24 and 20 are 60 and 50 percent, and 24 comes back; 24
  // and 16 are 20 percent apart and give nothing.
  const i32 first = found.count > 2;
  const i32 a = bays.y[found[first]], b = bays.y[found[first + 1]];
  const i32 left = percent_of(a, height), right = percent_of(b, height);
  if (std::max(left, right) >= 100 || std::min(left, right) < least || std::abs(left - right) >= 18) return {};
  return std::max(a, b);
}

}  // namespace

VERDICT verify_86(const GLYPH_VIEWS& glyph) {
  const RUN_SHARES& rows = glyph.upright.runs;
  const POINT_CHAIN &right = glyph.right().fit, &left = glyph.left().fit, &dips = glyph.top().notch;
  const i32 width = glyph.width(), height = glyph.height();
  if (is_outside(rows.share[1], 16, 64) || is_outside(rows.pos[1], 6, 59)) return refuse();
  if (is_outside(rows.share[2], 26, 89) || is_outside(rows.pos[2], 41, 81)) return refuse();
  if (deepest_of(glyph.left().notch) > width / 4) return refuse();

  // The hook of the f bulges out over the i.
  i32 hook = 1;
  while (hook < right.segs() && right.turn[hook] >= 1) ++hook;
  if (hook >= right.segs() || is_outside(right.x[hook], glyph.rows(14), glyph.rows(42))) return refuse();
  // A steep negative angle means that the paper on the right ends abruptly: the i juts out under
  // the hook. It must do so in the upper half.
  const i32 stem = first_index_at_most(right.angle, hook, right.segs() - 1, -66);
  if (stem < 0 || right.x[stem] > height / 2) return refuse();
  if (is_outside(right.y[stem], glyph.columns(38), glyph.columns(97))) return refuse();
  const i32 reach = range_min(right.y, 0, hook), below = range_min(right.y, stem, right.segs());
  if (is_outside(right.y[stem] - reach, glyph.columns(45), glyph.columns(90))) return refuse();
  if (glyph.row_runs(right.x[hook], right.x[stem] - 1).share[2]) return refuse();
  // Both values are paper left at the right edge, so the smaller reaches further. In a width of
  // 40, a hook that stops at 10 over an i that stops at 2 falls short by 20 percent and passes; at
  // 14 it is 30 percent and is refused.
  if (reach > below && percent_of(reach - below, width) > 25) return refuse();

  const PEAKS found = chain_peaks(dips);
  if (found.count > 1) return refuse();
  if (found.count == 1) {
    const i32 dip = found[0], depth = percent_of(dips.y[dip], height);
    // A dip is judged by how far down its ground lies. Above 81 percent of the height it is a gap
    // between f and i and needs a fitting depth and place; with lower ground the dip itself may be
    // no more than 10 percent deep.
    const bool is_gap = percent_of(glyph.top().fit.y[dip], height) < 81;
    if (is_gap ? is_outside(depth, 15, 35) || is_outside(percent_of(dips.x[dip], width), 65, 75) : depth > 10)
      return refuse();
    if (mouth_of(dips, dip, width) > 30) return refuse();
  }
  if (chain_mean_abs_angle(glyph.top().fit) < 15) return refuse();
  if (glyph.row_runs(right.x[stem], height - 2).share[2] < 40) return refuse();
  const RUN straight = chain_straight_run(left, ANY_ANGLE, 15, true);
  const i32 slope = chain_mean_angle(right, 0, stem);
  if (chain_angle(left, straight.start, straight.end) - slope > 30 || slope > 30) return refuse();
  // What curls under the hook of a 6, s or G is no second leg.
  return range_max(glyph.bottom().sample, width / 4, 3 * width / 4) < glyph.rows(26) ? refuse() : accept(FI);
}

VERDICT verify_88(const GLYPH_VIEWS& glyph) {
  const RUN_SHARES& rows = glyph.upright.runs;
  const POINT_CHAIN &dips = glyph.top().notch, &ink = glyph.row_ink(), &bays = glyph.right().notch;
  const i32 width = glyph.width();
  i32 height = glyph.height();
  if (rows.share[3] < 30 || is_outside(rows.pos[3], 35, 72) || rows.share[2] > 45) return refuse();
  const PEAKS found = chain_peaks(dips);
  if (found.count > 2) return refuse();
  if (found.count) {
    const i32 last = found.back();
    if (percent_of(glyph.top().fit.y[last], height - 1) > (found.count == 1 ? 15 : 40)) return refuse();
    if (found.count == 2 && mouth_of(dips, last, width) > 23) return refuse();
  }
  if (!has_even_legs(glyph)) return refuse();
  auto gap = gaps_between_legs(glyph.bottom().notch, height, 45);
  // Feet can spoil the gaps seen from below, so they are looked for again in the part above the
  // feet. That part is turned on its side: its width becomes the height and its right side looks
  // down. From here on height is that of the shortened letter, and the limits below follow it.
  if (!gap) {
    const auto upper = part_above_feet(glyph, height);
    if (!upper) return refuse();
    height = upper->width;
    gap = gaps_between_legs(upper->right.notch, height, 40);
    if (!gap) return refuse();
  }
  const i32 deepest = chain_peak_point(bays);
  if (bays.y[deepest] && glyph.right().fit.y[deepest] == width) return refuse();
  // The last row above the deeper gap. With height 40 and a gap of 24 it is 15, and the least
  // allowed is (38 * 40 + 26) / 128 = 12; a gap of 28 leaves 11 and is refused.
  const i32 bar_end = height - 1 - *gap;
  if (bar_end < (38 * height + 26) / 128) return refuse();

  // What lies above the bar tells whether an i or an l follows.
  bool is_ffl = false, is_ffi = false;
  const i32 bar = range_argmax(ink.y, 0, chain_last_x_at_most(ink, bar_end));
  if (bar > 0 && ink.y[bar] > glyph.columns(90) && chain_peak_feet(ink, bar).left > 0) {
    const RUN_SHARES above = glyph.row_runs(0, ink.x[bar] - 1);
    const PEAKS on_right = chain_peaks(bays);
    // Three runs above the bar are the two f and an l that rises beside them. Where two or four
    // runs take too large a share, a single bay on the right, no lower than the bar, is asked
    // instead: deeper than a quarter of the width, it speaks for the i.
    if (above.share[2] <= 20 && above.share[4] <= 35) {
      is_ffl = above.share[3] > 35;
    } else if (on_right.count == 1 && bays.x[on_right[0]] <= ink.x[bar]) {
      is_ffi = bays.y[on_right[0]] > width / 4;
      is_ffl = above.share[3] >= 66;
    }
  }
  if (!is_ffl && !is_ffi) return refuse();
  const auto part = [&](i32 parts) { return GLYPH_VIEWS::part_of(height, parts); };
  const bool has_feet = ink_band_is_thin(glyph.upright.ink, part(77), part(90), {.from = part(90)}, 3, width < 16);
  // Both flags can be set together, by a deep bay and three runs in 66 percent of the rows; ffl
  // then wins.
  return accept(is_ffl ? FFL : FFI, {.style = has_feet ? SHAPE_TEST_OUT::SERIF : SHAPE_TEST_OUT::SANS});
}

// Finds one crossbar in the fullness of the rows, then ties the other outlines to its row: the bay
// on the right above it, the two stems of like height, and the corner where it leaves the left
// stem.
VERDICT verify_89(const GLYPH_VIEWS& glyph) {
  const RUN_SHARES &rows = glyph.upright.runs, &columns = glyph.across.runs;
  const POINT_CHAIN &left = glyph.left().fit, &right = glyph.right().fit, &ink = glyph.row_ink();
  const POINT_CHAIN &right_bays = glyph.right().notch, &column_ink = glyph.column_ink();
  const i32 width = glyph.width(), height = glyph.height();
  if (rows.share[0] || columns.share[0] || rows.share[4] || columns.share[4]) return refuse();
  if (rows.share[2] < 55 || rows.share[3] > 15 || columns.share[1] < 30 || columns.share[2] < 7) return refuse();
  if (glyph.row_runs(glyph.rows(86), height - 1).share[3]) return refuse();

  // One bar through both stems, above the middle.
  constexpr i32 APART = 4;
  const BROAD_PEAKS bars = chain_count_peaks(ink, APART);
  const auto is_in_place = [&](i32 k) { return !is_outside(percent_of(ink.x[k], height - 1), 24, 50); };
  if (std::count_if(bars.begin(), bars.end(), is_in_place) != 1) return refuse();
  const auto at = static_cast<std::size_t>(std::find_if(bars.begin(), bars.end(), is_in_place) - bars.begin());
  const i32 bar = bars.at[at], row = ink.x[bar];
  const auto [from, to] = bars.feet[at];
  const i32 fall = first_index_at_most(ink.angle, bar, ink.segs(), -60);
  if (fall < 0 || percent_of(ink.x[fall], height) > 55) return refuse();
  // A lower peak as long as the bar to within one pixel, or longer, would be a second bar. The
  // last three rows are exempt, as feet may be that wide. With a bar of 30, a later 29 refuses and
  // 28 passes.
  for (i32 i = static_cast<i32>(at) + 1; i < bars.count; ++i)
    if (ink.y[bar] - ink.y[bars[i]] < 2 && ink.x[bars[i]] < height - 3) return refuse();
  if (percent_of(ink.y[bar], width - 1) < 65 || from >= to) return refuse();
  bool has_edge = false;
  for (i32 k = from; k < to; ++k) {
    const i32 steep = std::abs(ink.angle[k]);
    has_edge |= steep > 75 || (steep > 60 && std::abs(ink.dy[k]) >= 5);
  }
  // A gap from below must end under the bar. At height 40 with the bar starting at row 12, a gap
  // 28 deep fills rows 12 to 39 and so cuts into it.
  if (!has_edge || deepest_of(glyph.bottom().notch) + ink.x[from] >= height) return refuse();

  if (left.count < 3 || (left.turn[1] < 0 && percent_of(left.x[1], height) < 20)) return refuse();
  if (percent_of(deepest_of(glyph.left().notch), width) > 17) return refuse();
  const i32 deepest = chain_peak_point(right_bays), dip = percent_of(deepest_of(glyph.top().notch), height);
  if (right.count < 3 || percent_of(right_bays.y[deepest], width) > 30) return refuse();
  if (dip < 10 ? percent_of(right.y[deepest], width) < 17 : dip > 42) return refuse();
  const BROAD_PEAKS stems = chain_count_peaks(column_ink, APART);
  // The tolerance grows with the size: at height 40 the stems may differ by (40 + 15) / 16 + 1 = 4
  // pixels.
  if (stems.count != 2 || std::abs(column_ink.y[stems[0]] - column_ink.y[stems[1]]) > (height + 15) / 16 + 1)
    return refuse();
  if (range_max(left.angle, 0, chain_last_x_at_most(left, row) - 1) > 0) return refuse();
  const PEAKS bays = chain_peaks(right_bays);
  if (bays.count == 0 || right.x[bays[0]] >= row) return refuse();
  const auto longest = [&](const POINT_CHAIN& c) { return percent_of(c.dx[chain_longest_step(c)], height); };
  if (longest(left) >= 66 && longest(right) > 65) return refuse();

  const i32 first = chain_first_x_at_least(left, glyph.rows(26)), last = chain_last_x_at_most(left, glyph.rows(96));
  const POINT corner = point_of(left, range_argmax(left.turn, first, last));
  if (corner.turn < 20 || is_outside(corner.x, ink.x[from], ink.x[to])) return refuse();
  const i32 end = last_index_at_least(right.x, 0, right.segs(), glyph.rows(96));
  i32 turned = 0;
  // Bends are added without their sign, since the end of the bar turns out and back and signed
  // turns would cancel out.
  for (i32 k = bays[0] + 1; k <= end; ++k) turned += std::abs(right.turn[k]);
  if (bays[0] >= end || turned < 85) return refuse();
  const POINT_CHAIN& top = glyph.top().fit;
  if (percent_of(point_of(top, chain_last_y_at_most(top, 2)).x, width) < 83) return refuse();
  return accept(FF);
}

VERDICT verify_87(const GLYPH_VIEWS& glyph) {
  const RUN_SHARES &rows = glyph.upright.runs, &columns = glyph.across.runs;
  const POINT_CHAIN &left = glyph.left().fit, &right = glyph.right().fit, &coarse = glyph.right().coarse;
  const POINT_CHAIN &gaps = glyph.bottom().notch, &ink = glyph.row_ink();
  const i32 width = glyph.width(), height = glyph.height();
  if (rows.share[1] >= 65 || rows.share[2] < 36 || is_outside(rows.pos[2], 41, 74)) return refuse();
  if (rows.share[3] >= 10 || rows.share[4] >= 5) return refuse();
  if (columns.share[1] < 26 || is_outside(columns.pos[1], 31, 69) || glyph.right_gap_closed) return refuse();

  // The l is straight on the right from top to foot.
  const auto bump = chain_find_zigzag(right, -1, 50, glyph.rows(26), glyph.rows(77));
  if (bump && bump->first != bump->second) return refuse();
  const RUN stem = chain_straight_run(coarse, ANY_ANGLE, 15, true);
  if (percent_of(stem.length, height) < 50 || is_outside(chain_angle(coarse, stem.start, stem.end), -8, 30))
    return refuse();
  if (deepest_of(glyph.top().notch) > 1 || percent_of(chain_area_all(glyph.right().notch), height * width) > 5)
    return refuse();
  const PEAKS found = chain_peaks(gaps);
  if (found.count != 1 || percent_of(gaps.y[found[0]], height) < 40) return refuse();
  if (percent_of(glyph.bottom().fit.y[found[0]], height) < 45) return refuse();

  const i32 bar = range_argmax_last(ink.y, 0, chain_last_x_at_most(ink, height / 2)), row = ink.x[bar];
  // The bar is measured against what lies right of the left outline in its own row: 20 pixels of
  // ink in a width of 30, with 5 of paper before them, are 80 percent.
  if (percent_of(ink.y[bar], width - glyph.left()[row]) < 61) return refuse();
  const i32 above = chain_peak_feet(ink, bar).left;
  if (above + (ink.y[above + 1] == ink.y[above]) == 0) return refuse();
  if (glyph.row_runs(0, row - 1).share[2] < 35) return refuse();
  const MEASURE from = depth_of(glyph.left(), row + 1), to = width - depth_of(glyph.right(), row + 1) - 1;
  // Takes the columns between the outlines just under the bar, from the top down to there. Some
  // must cross two runs, the hook and the bar with paper between them.
  if (run_profile_of_area(glyph.across, from, 0, to, row + 1).share[2] < 10) return refuse();
  if (percent_of(deepest_of(glyph.left().notch), width) > 22) return refuse();
  if (chain_turns_nonneg_all(left) && chain_mean_abs_angle(left) > 20) return refuse();
  const i32 hook = chain_last_x_at_most(left, row);
  if (hook <= 0 || row - left.x[hook] > glyph.rows(13) || chain_mean_angle(left, 0, hook) > -10) return refuse();
  return accept(FL);
}

}  // namespace zenk
