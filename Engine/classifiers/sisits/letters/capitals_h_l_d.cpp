// The rules of H, L and D.
#include "Engine/classifiers/sisits/letters/capitals.h"
#include "Engine/classifiers/sisits/letters/letter_verifiers.h"

namespace zenk {
namespace {

// --- H ---

// Both ends of a side bend out to rules that touch the letter. `least`: how much the upper end turns.
bool bends_to_rules(const GLYPH_VIEWS& glyph, const POINT_CHAIN& side, i32 least) {
  // `least` applies to the upper end alone; the lower needs 60. Traced with turns of 75, -75, -70
  // and 70 at points 1 to 4 of five segments: `upper` is 75, the two negative ones are passed
  // over, `lower` is 70 and k stops at 5. That is the end of the side, so it bends to both rules.
  const i32 half = glyph.height() / 2, end = side.segs();
  if (end < 2 || side.x[1] >= half) return false;
  i32 k = 1, upper = 0, lower = 0;
  while (k <= end && side.turn[k] >= 1) {
    upper += side.turn[k++];
    // The upper end may not take turns from the lower half.
    if (k <= end && side.x[k] >= half) break;
  }
  if (upper < least || side.x[k - 1] > glyph.rows(19)) return false;
  while (k < end && side.turn[k] <= 0) ++k;
  while (k < end && side.turn[k] >= 1) lower += side.turn[k++];
  // If k stops before the end, the side bends back once more after the lower turn, and this is no
  // plain rule.
  return lower >= 60 && k == end && side.x[end - 1] >= glyph.rows(109);
}

// Rules above and below the bar, all three as rows full of ink.
bool has_rules(const GLYPH_VIEWS& glyph, const BROAD_PEAKS& bars) {
  const POINT_CHAIN& ink = glyph.row_ink();
  // Reads three bars, so the caller has to make sure that there are three.
  const i32 above = ink.y[bars[0]], bar = ink.y[bars[1]], below = ink.y[bars[2]];
  // A rule reaches past the stems and so has at least a quarter more ink than the bar: with 16
  // pixels in the bar, 20 in both rules. The two rules must also be about equally long.
  if (std::min(above, below) < bar + bar / 4 || std::abs(above - below) > 3) return false;
  if (ink.x[bars[0]] > (glyph.height() + 2) / 4 || ink.x[bars[2]] < glyph.rows(96)) return false;
  const POINT_CHAIN &left = glyph.left().notch, &right = glyph.right().notch;
  const PEAKS on_left = chain_peaks(left), on_right = chain_peaks(right);
  if (on_left.count != 1 || on_right.count != 1) return false;
  // The stems stand back behind the rules, so both sides have one bay that runs over nearly the
  // full height.
  if (left.x[chain_peak_feet(left, on_left[0]).left] > glyph.rows(19) ||
      right.x[chain_peak_feet(right, on_right[0]).right] < glyph.rows(109))
    return false;
  return bends_to_rules(glyph, glyph.left().fit, 65) && bends_to_rules(glyph, glyph.right().fit, 60);
}

// The gap between the legs, above or below the bar.
struct GAP_OF_H {
  i32 depth = 0, share = 0;  // pixels, percent of the height
  i32 width = 0;
};

// Limits for one gap. The caller gives other ones for above and below, as the lower gap is held to
// a stricter shape.
struct WALLS {
  i32 steep = 0;                        // least angle of the gap's walls
  i32 most_bent = 0, most_slanted = 0;  // of its ground
};

// Finds the one gap in the top or bottom edge and checks its depth, its walls and its ground.
// `gap` is filled in on the way, before the last tests, so its values count only when the verdict
// is not a refusal.
VERDICT test_gap_of_h(const EDGE_PROFILE& side, i32 height, i32 least, const WALLS& walls, GAP_OF_H& gap) {
  const POINT_CHAIN &bays = side.notch, &fit = side.fit;
  const BROAD_PEAKS found = chain_count_peaks(bays, 2);
  if (found.count != 1) return refuse();
  gap.depth = bays.y[found[0]], gap.share = percent_of(gap.depth, height - 1);
  if (gap.share < least) return refuse();
  // The walls are the steepest segment going in and the steepest coming out. The width is taken
  // from outer end to outer end: a wall that starts in column 8 and one that ends in 22 give 14.
  const i32 in = range_argmax(bays.angle, 0, bays.segs()), out = range_argmin_last(bays.angle, 0, bays.segs());
  gap.width = point_of(bays, out + 1).x - MEASURE(bays.x[in]);
  if (bays.angle[in] < walls.steep || bays.angle[out] > -walls.steep) return refuse();
  // With fewer than three segments there is no ground between the walls, and the gap comes to a
  // point. The walls must then be about equally steep: 70 and -68 differ by 2 and pass, but a
  // slant on one side only is refused.
  if (out + 1 - in < 3) return std::abs(bays.angle[in] + bays.angle[out]) > 10 ? refuse() : accept('H');
  // A ground that is level within two pixels is accepted at once. This spares short, stepped
  // grounds the angle tests, where a single pixel can make a steep segment.
  if (range_max(bays.y, in + 1, out) - range_min(bays.y, in + 1, out) <= 2) return accept('H');
  return chain_mean_abs_angle(fit, in + 1, out) >= walls.most_bent ||
                 std::abs(chain_mean_angle(fit, in + 1, out)) > walls.most_slanted
             ? refuse()
             : accept('H');
}

// Checks that both outer sides are straight stems with the same lean, and sets `slant` from them.
// The caller passes in the part between the rules, if there are rules, as their ends would break
// the straight runs.
VERDICT test_stems_of_h(const GLYPH_VIEWS& glyph, i32& slant) {
  const POINT_CHAIN &left = glyph.left().fit, &right = glyph.right().fit, &columns = glyph.column_ink();
  const i32 width = glyph.width(), height = glyph.height();
  const RUN on_left = chain_straight_run(left, ANY_ANGLE, 21, true),
            on_right = chain_straight_run(right, ANY_ANGLE, 21, true);
  const i32 first = range_max(columns.y, 0, chain_last_x_at_most(columns, (width + 2) / 4)),
            last = range_max(columns.y, chain_first_x_at_least(columns, glyph.columns(96)), columns.segs());
  // One long straight side is enough. Otherwise both outer quarters need a column that is full but
  // for three pixels.
  if (percent_of(std::max(on_left.length, on_right.length), height - 1) < 50 && std::min(first, last) < height - 3)
    return refuse();
  const i32 left_angle = chain_mean_angle(left, on_left.start, on_left.end),
            right_angle = chain_mean_angle(right, on_right.start, on_right.end);
  // The right side is measured from the right, so parallel stems have opposite angles: -12 and 12
  // add up to 0. Half of their difference, 12, is the slant, positive for a lean to the right.
  if (std::abs(left_angle + right_angle) > 15 || is_outside(left_angle, -25, 10)) return refuse();
  slant = (right_angle - left_angle) >> 1;
  // The middle rows are tested in two ways: no bend inwards of more than 15 degrees, and further
  // down none outwards of more than 30. On the right the latter counts only where the side then
  // comes out.
  for (const POINT_CHAIN* side : {&left, &right}) {
    const i32 end = chain_last_x_at_most(*side, glyph.rows(96));
    for (i32 k = chain_first_x_at_least(*side, (height + 2) / 4) + 1; k < end; ++k)
      if (std::abs(side->turn[k]) > 15) return refuse();
    const i32 below = chain_last_x_at_most(*side, glyph.rows(83));
    for (i32 k = chain_first_x_at_least(*side, glyph.rows(45)); k <= below; ++k)
      if (side->turn[k] < -30 && (side == &left || side->angle[k] < 0)) return refuse();
  }
  return accept('H');
}

// --- D ---

VERDICT test_stem_of_d(const GLYPH_VIEWS& glyph, i32 stem) {
  // Tests the left side as a stem, first on the fine chain and then on the coarse one. `stem` is
  // the index of the longest segment on the left, as verify_cap_d finds it.
  const POINT_CHAIN &left = glyph.left().fit, &right = glyph.right().fit, &coarse = glyph.left().coarse;
  const i32 height = glyph.height(), half = height / 2, length = left.dx[stem];
  if (chain_turns_nonneg_all(left)) {
    if (length < half) {
      // A stem shorter than half the height may be one line broken by a pixel. If the segment
      // before it is nearly level with it, the two lengths are added; otherwise the one after gets
      // the chance. With 40 rows, 17 and 4 make 21 and pass.
      const POINT before = point_of(left, stem - 1), after = point_of(left, stem + 1);
      if (abs(before.dy) < 2) {
        if (length + before.dx < half) return refuse();
      } else if (abs(after.dy) > 1 || length + after.dx < half) {
        return refuse();
      }
    }
    const i32 bent = chain_mean_angle_dev(left, left.angle[stem]);
    // The right side has to stray from the stem's direction by at least 5 degrees more than the
    // left. Otherwise both sides are equally round, as in an O.
    if (bent > 15 || chain_mean_angle_dev(right, left.angle[stem]) - bent < 5) return refuse();
  }
  if (!chain_turns_nonneg_all(coarse)) return accept('D');
  // The slant below is measured from row 2 to row height - 3, which are height - 5 rows apart. Six
  // rows are the least for which this is above zero.
  if (height < 6) return refuse();
  const i32 slant = int_atan_deg(height - 5, glyph.middle_of(height - 3) - glyph.middle_of(2));
  return chain_mean_angle_dev(coarse, slant) > 15 ? refuse() : accept('D');
}

// The corners on the right are cut off more than those on the left.
VERDICT test_corners_of_d(const GLYPH_VIEWS& glyph) {
  constexpr i32 PIXEL = 256;
  const POINT_CHAIN &left = glyph.left().fit, &right = glyph.right().fit;
  // An outermost row or column with at most half the ink of its neighbour is a ragged fringe. The
  // result, 0 or 1, moves the start of the corner measure in by that one line.
  const auto has_little = [](const INK_PROFILE& ink, i32 end, i32 next) {
    return static_cast<i32>(2 * ink_of(ink, end) <= ink_of(ink, next));
  };
  const INK_PROFILE &rows = glyph.upright.ink, &columns = glyph.across.ink;
  const i32 width = glyph.width(), height = glyph.height();
  const i32 top = has_little(rows, 0, 1), foot = has_little(rows, height - 1, height - 2);
  const i32 start = has_little(columns, 0, 1), end = has_little(columns, width - 1, width - 2);
  const i32 top_left = chain_diagonal_cross_start(left, top, start),
            bottom_left = chain_diagonal_cross_end(left, foot, start);
  const i32 top_right = chain_diagonal_cross_start(right, top, end),
            bottom_right = chain_diagonal_cross_end(right, foot, end);
  const i32 on_left = top_left + bottom_left, on_right = top_right + bottom_right;
  // The left passes alone if its upper corner is cut off much more than its lower one, as by a
  // slant. Otherwise the right must win: with 300 and 200 on the left and 900 and 700 on the
  // right, 500 is 31 percent of 1600, under the limit of 45.
  if (top_left - bottom_left < PIXEL || percent_of(bottom_left, top_left) >= 46)
    if (on_right - on_left < PIXEL || percent_of(on_left, on_right) > 45) return refuse();
  // Both right corners have to be round; 700 against 900 is 77 percent and passes. One round
  // corner above a sharp one is no D.
  return bottom_right < PIXEL || percent_of(bottom_right, top_right) < 50 ? refuse() : accept('D');
}

}  // namespace

// Verifies an H: one bar in the middle of the rows, two parallel stems, and a gap above and one
// below that fit together with the bar. The first tests use the whole glyph. If rules touch the
// letter, they are cut off before stems and gaps are measured.
VERDICT verify_cap_h(const GLYPH_VIEWS& glyph) {
  const RUN_SHARES &rows = glyph.upright.runs, &columns = glyph.across.runs;
  const POINT_CHAIN &ink = glyph.row_ink(), &left = glyph.left().fit, &top = glyph.top().fit;
  const i32 width = glyph.width(), height = glyph.height();
  if (rows.share[0] || columns.share[0] || rows.share[4] || columns.share[4]) return refuse();
  if (rows.share[3] > 7 || rows.share[2] < 55 || columns.share[3] > 50 || std::abs(50 - rows.pos[2]) > 10)
    return refuse();
  if (columns.share[1] < 10 || std::abs(50 - columns.pos[1]) > 15) return refuse();

  const BROAD_PEAKS bars = chain_count_peaks(ink, 4);
  const auto is_middle = [&](i32 k) { return std::abs(percent_of(ink.x[k], height - 1) - 50) <= 20; };
  // Other bars may be there, such as serifs or rules, but exactly one may lie from 30 to 70
  // percent of the height.
  if (bars.count < 1 || std::count_if(bars.begin(), bars.end(), is_middle) != 1) return refuse();
  // The position among the bars is needed, not the point, because `at` and `feet` are parallel
  // lists.
  const auto number = static_cast<std::size_t>(std::find_if(bars.begin(), bars.end(), is_middle) - bars.begin());
  const FEET feet = bars.feet[number];
  if (percent_of(ink.y[bars.at[number]], width - 1) < 55 || feet.left >= feet.right) return refuse();
  bool has_edge = false;
  // The bar must set itself off from the stems by a sharp change of ink on at least one flank.
  // Strokes that slowly close up, as in an X, have none.
  for (i32 k = feet.left; k < feet.right; ++k)
    has_edge |= std::abs(ink.angle[k]) > 75 || (std::abs(ink.angle[k]) > 60 && std::abs(ink.dy[k]) >= 5);
  if (!has_edge) return refuse();

  // A long slanted start of the left side with a bend after it is a cut-off corner and not the top
  // of a stem.
  if (!is_outside(left.angle[0], -66, -34) && percent_of(left.dx[0], height - 1) >= 16 && left.turn[1] > 40)
    return refuse();
  if (percent_of(inner_depth(left), width - 1) > 35 || percent_of(inner_depth(glyph.right().fit), width - 1) > 35)
    return refuse();
  if (!is_outside(top.angle[0], 21, 69) && percent_of(top.dx[0], width) > 20) return refuse();

  std::optional<GLYPH_VIEWS> between;
  if (bars.count == 3 && has_rules(glyph, bars)) {
    const FEET last = chain_peak_feet(ink, bars[2]);
    const i32 from = range_argmin(ink.angle, bars[0], chain_peak_feet(ink, bars[0]).right),
              to = range_argmax(ink.angle, last.left, bars[2]);
    // Cuts only if rows are left between the end of the upper rule and the start of the lower.
    // Otherwise the whole glyph is measured.
    if (from < ink.segs() && ink.x[to] > ink.x[from + 1])
      between = rows_between_rules(glyph, ink.x[from + 1], ink.x[to], true);
  }
  const GLYPH_VIEWS& letter = between ? *between : glyph;
  SHAPE_TEST_OUT shape;
  if (const VERDICT stems = test_stems_of_h(letter, shape.slant); !stems.answer) return stems;
  GAP_OF_H above, below;
  const i32 rest = letter.height();
  // The gap below has to be deeper than the one above, 35 against 22 percent, and its walls and
  // ground are held to closer limits.
  if (const VERDICT gap = test_gap_of_h(letter.bottom(), rest, 35, {65, 15, 10}, below); !gap.answer) return gap;
  if (const VERDICT gap = test_gap_of_h(letter.top(), rest, 22, {63, 25, 15}, above); !gap.answer) return gap;
  if (percent_of(above.depth + below.depth, rest - 1) > 100) return refuse();
  // Going down the letter one meets the upper gap, the bar and the lower gap, so their shares make
  // up about the whole. Gaps of 42 and 45 percent with 12 percent of single-stroke rows leave 1;
  // more than 13 means that the gaps overlap or miss the bar.
  if (std::abs(100 - letter.upright.runs.share[1] - above.share - below.share) > 13) return refuse();
  // Both gaps lie between the same stems. A difference of up to 3 pixels is let through whatever
  // the size, as it says little in a small letter.
  if (const i32 wider = std::abs(below.width - above.width); wider > 3 && percent_of(wider, width - 1) > 15)
    return refuse();

  // Back to the whole glyph, since the points of `bars` belong to its rows. The upper of three
  // bars is a serif if the rows between it and the middle bar are thin in ink.
  if (bars.count == 3) {
    const i32 from = ink.x[chain_peak_feet(ink, bars[0]).right], to = ink.x[chain_peak_feet(ink, bars[1]).left];
    if (ink_band_is_thin(glyph.upright.ink, from, to, {.to = from}, 2, width < 16)) {
      shape.style = SHAPE_TEST_OUT::SERIF;
      return accept('H', shape);
    }
  }
  if (glyph.stem_edge() > 90 || shape.slant >= 5) shape.style = SHAPE_TEST_OUT::SANS;
  return accept('H', shape);
}

// Verifies an L: a stem on the left, a long level foot, and a right side that stays far in until
// it steps out to the foot. The top must be clearly narrower than the foot, which keeps out
// letters with a bar at both ends.
VERDICT verify_cap_l(const GLYPH_VIEWS& glyph) {
  const RUN_SHARES& columns = glyph.across.runs;
  const POINT_CHAIN &left = glyph.left().fit, &right = glyph.right().fit, &ink = glyph.row_ink();
  const POINT_CHAIN &bottom = glyph.bottom().fit, &dips = glyph.top().notch;
  const i32 width = glyph.width(), height = glyph.height(), quarter = height / 4;
  if (percent_of(height, width) < 80) return refuse();
  const auto stem = find_stem(glyph, {.column = chain_last_x_at_most(glyph.column_ink(), width / 2)});
  if (!stem) return refuse();
  SHAPE_TEST_OUT shape{.slant = -stem->angle};
  if (const i32 k = steepest_of_stem(glyph); k >= 0 && left.angle[k] >= 21 && (left.angle[k] > 65 || left.dx[k] > 2))
    return refuse();
  const i32 bay = chain_peak_point(glyph.left().notch), bay_depth = percent_of(glyph.left().notch.y[bay], width);
  // A bay on the left is allowed up to 27 percent, for serifs, but the stem behind it must not
  // stand in the right half of the letter.
  if (bay_depth > 27 || (bay_depth && percent_of(left.y[bay], width) > 55)) return refuse();
  if (shape.slant < 0 && left.count > 2 && percent_of(inner_depth(left), width) >= 26 && bay_depth < 15)
    return refuse();

  i32 foot = percent_of(range_max(ink.y, chain_first_x_at_least(ink, height - quarter), ink.segs()), width);
  if (foot < 70) return refuse();
  // The fullest row is below 90 percent, perhaps because the foot is slanted or broken. The
  // longest nearly level piece of the lower hull is then taken as its length, and this value is
  // also the one compared with the head further down.
  if (foot < 90) foot = percent_of(chain_straight_run(glyph.bottom().hull, 0, 20, true).length, width);
  if (foot < 65) return refuse();
  // Looks for a step in the middle half of the lower edge. A rise in the last segment is the end
  // of the foot and is let through.
  const i32 rise = range_argmax(bottom.angle, chain_first_x_at_least(bottom, width / 4),
                                chain_last_x_at_most(bottom, width / 4 * 3));
  if (rise >= 0 && rise != bottom.segs() - 1) {
    const i32 angle = bottom.angle[rise], columns_of_it = bottom.dx[rise];
    if ((angle >= 31 && columns_of_it > 2) || angle > 65 || (columns_of_it == 2 && angle > 50)) return refuse();
  }
  if (const i32 uneven = chain_mean_abs_angle(bottom);
      uneven > 20 && (uneven > 23 || percent_of(ink_of(glyph.upright.ink, height - 2), width - 1) < 80))
    return refuse();

  if (is_outside(chain_mean_angle(right), -15, 25)) return refuse();
  // The second quarter of the height, above the foot and below a serif at the top. There the right
  // side has to stand well back, less so for a slanted stem, whose upper part leans over to the
  // right.
  const i32 start = std::max(chain_last_x_at_most(right, quarter), 0), end = chain_first_x_at_least(right, 2 * quarter);
  if (range_min(right.y, start, end) < glyph.columns(stem->is_slanted ? 26 : 51)) return refuse();
  if (range_max(right.angle, start, end) > 45) return refuse();
  // The step where the side comes out to the foot. Narrow letters may have a less steep one, as a
  // pixel weighs more there. A result of -1 means that there is no step, and the glyph is refused.
  const i32 step = first_index_at_most(right.angle, end, right.segs() - 1, width < 13 ? -51 : -61);
  if (end >= right.segs() || step <= 0) return refuse();
  // The foot must stand out far enough from the stem: with a width of 24 and the side 12 columns
  // in before the step, it is 50 percent.
  if (percent_of(right.y[step], width) < (stem->is_slanted ? 40 : 45)) return refuse();
  const i32 head = percent_of(range_max(ink.y, 0, chain_last_x_at_most(ink, quarter)), width);
  if (head > 70 || foot - head < 15) return refuse();
  const i32 dip = range_argmax_last(dips.y, 0, dips.segs());
  // A dip at the top in the left half, with a steep way out after it, belongs to a letter with two
  // uprights.
  if (percent_of(dips.y[dip], height) > 15 && dips.x[dip] < width / 2 && dips.angle[dip] < -20) return refuse();
  if (columns.share[3] > (stem->is_slanted ? 20 : 5)) return refuse();
  const i32 opposite = percent_of(deepest_of(glyph.right().notch), width);
  // With hardly a bay on either side the letter is a solid shape, and many columns of two strokes
  // then mean a closed one.
  if (opposite + bay_depth < 10 && columns.share[2] > 30) return refuse();
  if (glyph.upright.runs.share[2] >= 5)
    shape.style = SHAPE_TEST_OUT::SERIF;
  else if (glyph.stem_edge() > 90 || shape.slant >= 5)
    shape.style = SHAPE_TEST_OUT::SANS;
  return accept('L', shape);
}

// Verifies a D: a straight stem on the left, one smooth arc on the right, and ends without bays.
// The right side decides against B, the stem and the corners against O and 0. The corner test is
// left for the cases where the left side shows no bay that could be a serif.
VERDICT verify_cap_d(const GLYPH_VIEWS& glyph) {
  const RUN_SHARES &rows = glyph.upright.runs, &columns = glyph.across.runs;
  const POINT_CHAIN &left = glyph.left().fit, &right = glyph.right().fit, &bays = glyph.left().notch;
  const i32 width = glyph.width(), height = glyph.height(), area = width * height;
  // Three strokes in a column come from serifs at the stem, so from 6 percent on they have to lie
  // in the left part.
  if (columns.share[3] > 19 || (columns.share[3] >= 6 && columns.pos[3] > 36) || columns.share[4]) return refuse();
  if (rows.share[2] < 40 || is_outside(rows.pos[2], 40, 60)) return refuse();
  if (rows.share[1] > 40 && is_outside(rows.pos[1], 40, 60)) return refuse();
  // One bend inwards on the right would be a waist, so the arc must be free of them.
  if (!chain_turns_nonneg_all(right)) return refuse();
  // A low glyph with an almost straight right side and nothing to mark the stem is a box.
  if (percent_of(height, width) < 130 && chain_mean_abs_angle(right) < 15 && percent_of(chain_area_all(bays), area) < 3)
    return refuse();
  const i32 stem = chain_longest_step(left);
  if (const VERDICT found = test_stem_of_d(glyph, stem); !found.answer) return found;

  if (percent_of(chain_area_all(glyph.top().notch), area) > 1) return refuse();
  if (percent_of(chain_area_all(glyph.bottom().notch), area) > 1) return refuse();
  if (chain_mean_abs_angle(glyph.bottom().fit) < 5) return refuse();
  for (const POINT_CHAIN* end : {&glyph.top().fit, &glyph.bottom().fit}) {
    if (end->count < 4) continue;
    // Past the lowest point of the edge, a sharp bend back with no steep way out after it shows a
    // second stroke. Starting at 1 at the least keeps the end point out, which has no segment
    // before it.
    const i32 k = range_argmin(end->turn, std::max(chain_low_point(*end), 1), end->segs() - 1);
    if (k >= 0 && end->turn[k] < -50 && end->angle[k] > -35) return refuse();
  }
  if (range_max(left.y, 1, left.segs() - 1) > glyph.columns(58)) return refuse();
  if (const i32 bay = chain_peak_point(bays);
      bays.y[bay] > 1 && bays.x[bay] > (height + 2) / 4 && bays.x[bay] < glyph.rows(96)) {
    const FEET feet = chain_peak_feet(bays, bay);
    // A sharp V with one segment on each side, away from both ends, is a dent that no stem has.
    if (feet.right - feet.left == 2 && bays.turn[bay] < -30) return refuse();
  }
  SHAPE_TEST_OUT shape;
  if (const i32 k = range_argmin(left.turn, 1, left.segs() - 1); k >= 0) {
    if (left.turn[k] < -89) {
      // The side goes in by three pixels or more and comes out again by more than two: a notch cut
      // into the stem. Smaller ones pass as noise.
      if (left.dy[k] < -2 && left.dy[k - 1] >= 3) return refuse();
    } else if (left.turn[k] < -30 && left.angle[stem] > -5) {
      // A milder bend on a stem that does not lean is where the serif joins it.
      shape.style = SHAPE_TEST_OUT::SERIF;
    }
  }
  // Without bays there are no serifs to tell the stem from an arc, so the corners must do it. A
  // left side that is one straight line has no bend outwards at all and needs no such proof.
  if (chain_area_all(bays) == 0 && !chain_turns_nonpos_all(left))
    if (const VERDICT corners = test_corners_of_d(glyph); !corners.answer) return corners;
  const auto until_near = [](const EDGE_PROFILE& side) {
    // The first place where the edge is within a pixel of the glyph's border. An edge that does
    // not get there counts with its full length, which is over the limit for the right side. The
    // arc has to reach the right by half the height, and the lower edge the foot close to the
    // left.
    const i32 near = first_index_at_most(side.sample, 0, side.count - 1, 1);
    return near < 0 ? side.count : near;
  };
  if (until_near(glyph.right()) > height / 2 || until_near(glyph.bottom()) > glyph.columns(19)) return refuse();
  if (glyph.stem_edge() > 90) shape.style = SHAPE_TEST_OUT::SANS;
  // A steep first or last segment is a cut-off corner. Leaving it out of the mean keeps it from
  // bending the slant: both conditions count as 0 or 1 and move the ends of the range by one
  // segment.
  const i32 from = left.angle[0] < -55, to = left.segs() - (left.angle[std::max(left.segs() - 1, 0)] >= 56);
  shape.slant = -chain_mean_angle(left, from, to);
  return accept('D', shape);
}

}  // namespace zenk
