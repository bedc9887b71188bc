// The rules of $ ( ) / and \.
#include "Engine/classifiers/sisits/signs/sign_verifiers.h"

namespace zenk {
namespace {

// --- $ ---

// A full column in the middle, which stands out from the S.
bool dollar_bar_found(const GLYPH_VIEWS& glyph) {
  // Two points are sought on either side of the fully inked column, where the column ink has
  // dropped to about 77/128 of the height. A narrow foot with steep flanks is enough. Otherwise
  // many rows with three or four strokes decide, and then ink that stays low on both sides.
  const POINT_CHAIN& ink = glyph.column_ink();
  const i32 height = glyph.height(), most = glyph.rows(77);
  if (ink.count < 6) return false;
  const i32 bar = chain_peak_point(ink);
  if (bar == 0 || ink.y[bar] != height || is_outside(ink.x[bar], glyph.columns(45), glyph.columns(83))) return false;
  // `from` and `to` come back negative when no column on that side is low enough, so they must be
  // tested before they index the chain.
  const i32 from = last_index_at_most(ink.y, 0, bar - 1, most),
            to = first_index_at_most(ink.y, bar + 1, ink.segs(), most);
  if (from < 0 || to < 0) return false;
  // angle[k] belongs to the step from point k to k + 1, so the rise ends at bar - 1 and the fall
  // starts at bar.
  if (ink.x[to] - ink.x[from] - 1 <= glyph.columns(51) && range_max(ink.angle, from, bar - 1) >= 80 &&
      range_min(ink.angle, bar, to - 1) < -79)
    return true;
  const RUN_SHARES strokes = run_profile_of_glyph(glyph.upright);
  if (strokes.share[3] + strokes.share[4] > 15) return true;
  // With flanks that are less steep, the feet must lie in the middle columns, and no column beyond
  // them may rise above the limit again.
  if (ink.x[from] < glyph.columns(38) || ink.x[to] > glyph.columns(90)) return false;
  return range_max(ink.y, 0, from) <= most && range_max(ink.y, to, ink.segs()) <= most;
}

enum class TIP_END { top, bottom };

// Whether the bar stands out from the upper or lower arc.
enum class TIP { none, found, sharp, no_dollar };
// `left`, `right`: how deep the arc's ends lie.
TIP dollar_end_ok(const GLYPH_VIEWS& glyph, TIP_END end, i32 left, i32 right) {
  // Depths are measured from the chosen edge, so a bar that sticks out shows as points near 0 with
  // a steep approach before them and a steep retreat after them.
  const bool is_bottom = end == TIP_END::bottom;
  const EDGE_PROFILE& edge = is_bottom ? glyph.bottom() : glyph.top();
  const POINT_CHAIN &fit = edge.fit, &bays = edge.notch;
  const i32 width = glyph.width(), height = glyph.height(), steep = is_bottom ? 40 : 30;
  const i32 from = first_index_at_most(fit.y, 0, fit.segs(), left),
            to = last_index_at_most(fit.y, 0, fit.segs(), right);
  const i32 first = first_index_at_most(fit.y, from, to, 2), last = last_index_at_most(fit.y, from, to, 2);
  // `first` and `last` search the same range with the same limit, so testing `first` covers both.
  // The negative checks stand ahead of the reads of fit.x.
  if (from < 0 || to < 0 || first < 0 || fit.x[to] - fit.x[from] < glyph.columns(83)) return TIP::none;
  if (is_outside((fit.x[last] + fit.x[first]) / 2, glyph.columns(35), glyph.columns(96))) return TIP::none;
  // One arm of the arc is checked for running the wrong way: the right arm at the bottom, the left
  // arm at the top. The check is left out when the tip has no points beyond it on both sides.
  if (first - 1 > from && last + 1 < to &&
      (is_bottom ? chain_mean_angle(fit, last + 1, to) < -5 : chain_mean_angle(fit, from, first - 1) > 5))
    return TIP::none;

  const MEASURE before = point_of(fit, first - 1).angle, after = MEASURE(fit.angle[last]);
  const i32 tip = fit.x[last] - fit.x[first];
  // A single notch inside the tip may be the hollow of an open bar. Too deep a hollow rules out
  // the whole sign, not just this end, and so has its own result, no_dollar.
  if (const PEAKS found = chain_peaks(bays); first < last && found.count == 1 && found[0] > first && found[0] < last) {
    const i32 depth = bays.y[found[0]];  // between two ends of an open bar
    if (depth > glyph.rows(26)) return TIP::no_dollar;
    if (depth < 2 || before > -steep || after < steep || tip > glyph.columns(51)) return TIP::none;
    const i32 beside = std::min<i32>(point_of(fit, last + 1).y, point_of(fit, first - 1).y);
    // The ends of the bar should stand out from the arc by about the depth of the hollow or more.
    // With height 50, shoulders at depth 9 and a hollow of 4 give 10 percent, which passes.
    return is_outside(percent_of(beside - depth, height), -5, 25) ? TIP::none : TIP::found;
  }
  // The third row from the edge shows how wide the tip really is. verify_dollar refuses heights
  // below 6 first, so this row exists at both ends.
  const i32 row = is_bottom ? height - 3 : 2;
  if (tip > glyph.columns(28) || width - glyph.left()[row] - glyph.right()[row] > glyph.columns(is_bottom ? 41 : 54))
    return TIP::none;
  if (before > -steep || after < steep) return TIP::none;
  if (!is_bottom) return TIP::found;
  // sharp is given for the bottom end alone. It marks a tip convincing enough for verify_dollar to
  // accept without any tip at the top.
  if (before < -70 && after > 70) return TIP::sharp;
  return first != last || fit.turn[first] < 131 ? TIP::found : TIP::sharp;
}

// Both gaps beside the bar show within the upper or lower part of the S.
bool dollar_bowl_ok(const GLYPH_VIEWS& glyph, TIP_END end, i32 row) {
  // The part is cut from the `across` profile, so the x of a bay counts columns and its y counts
  // into the cut rows. The upper part is looked at from its right profile, the lower one from its
  // left.
  const bool is_bottom = end == TIP_END::bottom;
  const i32 from = is_bottom ? row : 0, to = is_bottom ? glyph.height() - 1 : row;
  GLYPH_PROFILES part = glyph_copy_rect(glyph.across, 0, from, glyph.width() - 1, to);
  is_bottom ? edge_profile_left(part) : edge_profile_right(part);
  const POINT_CHAIN& bays = is_bottom ? part.left.notch : part.right.notch;
  const PEAKS found = chain_peaks(bays);
  // The count is tested first because found[1] needs at least two bays. Gaps too far apart cannot
  // lie on both sides of one bar.
  if (is_outside(found.count, 2, 3) || bays.x[found[1]] - bays.x[found[0]] > glyph.columns(70)) return false;
  // A bay as deep as the part met no ink at all, so no arc closes it.
  for (const i32 bay : found)
    if (bays.y[bay] == part.width) return false;
  // Rows crossed by three strokes show bowl, bar and bowl side by side. From 40 percent on that
  // settles it; with no row of three or four strokes there is no bar.
  const RUN_SHARES rows = glyph.row_runs(from, to);
  if (rows.share[3] >= 40) return true;
  if (rows.share[3] == 0 && rows.share[4] == 0) return false;
  const RUN_PROFILE columns = run_profile_of_glyph(part);
  // Columns between the outer bays that touch the cut, with neighbours one column away on each
  // side, belong to the bar. Each must be one unbroken run of ink. k stays between two bays, so k
  // - 1 and k + 1 are valid points.
  for (i32 k = found[0] + 1; k < found.back(); ++k)
    if (bays.y[k] == 0 && bays.x[k - 1] == bays.x[k] - 1 && bays.x[k + 1] == bays.x[k] + 1 &&
        columns.runs[bays.x[k]] > 1)
      return false;
  return true;
}

// The opening of the S on one side: where it is deepest, and where the diagonal begins.
struct OPENING {
  i32 at = 0, row = 0, depth = 0;  // point
  i32 stroke = 0;                  // point
};

// Fills `opening` for the later steps and reports by the verdict. On success the caller looks just
// at whether there is an answer, not at which letter it is.
VERDICT test_left_opening(const GLYPH_VIEWS& glyph, OPENING& opening) {
  const POINT_CHAIN &side = glyph.left().fit, &bays = glyph.left().notch;
  const PEAKS found = chain_peaks(bays);
  if (is_outside(found.count, 1, 2)) return refuse();
  // `above` and `below` are the points nearest the left edge before and after the bay, so they
  // frame the opening.
  const i32 bay = found[0], above = range_argmin_last(side.y, 0, bay),
            below = range_argmin_last(side.y, bay, side.segs());
  // The stroke is the end point of the steepest step back towards the edge. The + 1 moves from the
  // step to its end, and a value below 1 means there is no such step to read.
  opening = {bay, bays.x[bay], side.y[bay], range_argmin_last(side.angle, bay, below) + 1};
  if (opening.stroke < 1 || side.angle[opening.stroke - 1] > -40) return refuse();
  if (is_outside(opening.row, glyph.rows(49), glyph.rows(101))) return refuse();
  if (opening.depth < glyph.columns(24) || opening.depth == glyph.width()) return refuse();
  if (is_outside(side.x[above], glyph.rows(15), glyph.rows(67)) || side.y[above] > glyph.columns(45)) return refuse();
  return is_outside(chain_mean_angle(side, above, bay), 10, 82) ? refuse() : accept('$');
}

VERDICT test_right_opening(const GLYPH_VIEWS& glyph, OPENING& opening) {
  const POINT_CHAIN &side = glyph.right().fit, &bays = glyph.right().notch;
  if (is_outside(chain_peaks(bays).count, 1, 2)) return refuse();
  // Here the deepest bay is taken, while the left side takes the first one.
  const i32 bay = range_argmax_last(bays.y, 0, bays.segs()), below = range_argmin(side.y, bay, side.segs());
  // On this side the stroke is the start of the steepest step into the opening, so no + 1 is
  // added. has_bowls and test_diagonal_of_dollar rely on this difference.
  opening = {bay, bays.x[bay], side.y[bay], range_argmax(side.angle, range_argmin_last(side.y, 0, bay), bay)};
  if (side.angle[opening.stroke] < 37 || is_outside(opening.row, glyph.rows(17), glyph.rows(67))) return refuse();
  if (opening.depth < glyph.columns(24) || is_outside(side.x[below], glyph.rows(56), glyph.rows(108))) return refuse();
  if (side.y[below] > glyph.columns(29)) return refuse();
  return is_outside(chain_mean_angle(side, bay, below), -87, -8) ? refuse() : accept('$');
}

bool has_bowls(const GLYPH_VIEWS& glyph, const OPENING& on_left, const OPENING& on_right) {
  const POINT_CHAIN &left = glyph.left().fit, &right = glyph.right().fit;
  const i32 end = on_left.stroke, start = on_right.stroke;
  // Both rows start at the outer end of the steep step and move along it until the raw edge has
  // covered half of it. A left step from depth 20 to 4 has dy -16, so `lower` moves up while the
  // edge is shallower than 4 + 8 = 12.
  i32 lower = left.x[end], upper = right.x[start];
  while (lower > left.x[end - 1] && glyph.left()[lower] < left.y[end] - (left.dy[end - 1] >> 1)) --lower;
  while (upper < point_of(right, start + 1).x && glyph.right()[upper] < right.y[start] + (right.dy[start] >> 1))
    ++upper;
  // The upper cut moves up to a row with at least three strokes, so that it passes through the bar
  // and both sides. If none is found above row 0, the row just above the step is used instead.
  i32 row = upper - 1;
  while (row > 0 && runs_of(glyph.upright.runs, row) < 3) --row;
  return dollar_bowl_ok(glyph, TIP_END::top, row > 0 ? row : std::max(upper - 1, 0)) &&
         dollar_bowl_ok(glyph, TIP_END::bottom, lower + 1);
}

// The S's middle stroke, straight and without the bar.
VERDICT test_diagonal_of_dollar(const GLYPH_VIEWS& glyph, const OPENING& on_left, const OPENING& on_right) {
  const POINT_CHAIN &left = glyph.left().fit, &right = glyph.right().fit;
  // The steep steps themselves are left out: the left piece ends where its step starts, and the
  // right piece starts where its step ends. test_left_opening has made sure that `end` is not
  // negative.
  const i32 height = glyph.height(), end = on_left.stroke - 1, start = on_right.stroke + 1;
  // Each piece has one step at first and grows over points that turn by less than 10 degrees, so
  // it stays nearly straight.
  i32 first = std::max(end - 1, 0), last = std::min(start + 1, right.segs());
  while (first > 0 && std::abs(left.turn[first]) < 10) --first;
  while (last < right.segs() && std::abs(right.turn[last]) < 10) ++last;
  const i32 left_angle = chain_angle(left, first, end), right_angle = chain_angle(right, start, last);
  // segs() is the index of the last point, so this is the lean of the whole side from top to
  // bottom. A diagonal that differs from it by more than 20 degrees is refused.
  const auto lean = [&](const POINT_CHAIN& side) { return int_atan_deg(height - 1, side.y[side.segs()] - side.y[0]); };
  if (std::abs(left_angle - lean(left)) > 20 || std::abs(right_angle - lean(right)) > 20) return refuse();
  if (std::abs(left_angle - right_angle) > 22) return refuse();
  // Beside the diagonal, at least 40 percent of the rows must have two strokes, and none may show
  // a share of three or four.
  const auto is_parted = [&](i32 from, i32 to) {
    const RUN_SHARES strokes = glyph.row_runs(from, to);
    return strokes.share[2] >= 40 && !strokes.share[3] && !strokes.share[4];
  };
  return is_parted(left.x[first], left.x[end]) && is_parted(point_of(right, start).x, right.x[last]) ? accept('$')
                                                                                                     : refuse();
}

// --- ( and ) ---

struct PAREN {
  // Both sets of limits are filled by position in verify_paren_open and verify_paren_close, so
  // changing the order of these fields shifts the numbers without an error.
  i32 least_angle = 0, most_angle = 0;  // of the longest piece outside
  i32 first_row = 0, last_row = 0;      // of the middle of its back, in 128ths
  i32 least_bent = 0, most_bent = 0;    // its sides against the lean of the letter
  // The upper limit for the inside is the same for both signs and stands in test_bend.
  i32 least_bent_inside = 0;
  // Largest gap between the lean of the letter and the mean angle of its left side. The right side
  // has a fixed limit of 8.
  i32 most_slanted = 0;
  i32 sharpest = 0;  // turn inside
};

bool is_one_stroke(const GLYPH_VIEWS& glyph) {
  // A curved stroke crosses a column once or twice but a row once. The thickest row must also
  // leave part of the width free: in a box 10 wide, a row of 8 passes and one of 9 is refused as
  // too straight.
  const RUN_SHARES& columns = glyph.across.runs;
  return percent_of(glyph.width(), glyph.height()) <= 60 && columns.share[1] + columns.share[2] >= 95 &&
         glyph.upright.runs.share[1] >= 95 &&
         percent_of(glyph.row_ink().y[chain_peak_point(glyph.row_ink())], glyph.width()) <= 85;
}

VERDICT test_outside(const GLYPH_VIEWS& glyph, const EDGE_PROFILE& back, const PAREN& paren) {
  const POINT_CHAIN& fit = back.fit;
  const i32 height = glyph.height();
  if (!chain_turns_nonneg_all(back.coarse)) return refuse();
  // A straight piece over 72 percent of the height is refused outright, and one over 40 percent
  // must also be close to upright. With height 50, a step of 25 rows is 50 percent, so its angle
  // counts.
  const i32 longest = chain_longest_step(fit), length = percent_of(fit.dx[longest], height);
  if (length > 72 || (length > 40 && is_outside(fit.angle[longest], paren.least_angle, paren.most_angle)))
    return refuse();
  // The height test also protects test_bend, which measures over height - 5 rows. That is why this
  // test has to run before it.
  if (fit.turn[chain_low_point(fit)] > 55 || height < 6) return refuse();
  // The back is where the raw edge lies within 1 of the box. If rows 40 to 100 of 128 touch it,
  // its middle is 70, which lies in the range of both signs.
  const i32 first = first_index_at_most(back.sample, 0, height - 1, 1),
            last = last_index_at_most(back.sample, 0, height - 1, 1);
  const i32 middle = first < 0 ? height / 2 : (first + last) / 2;
  return is_outside(middle, glyph.rows(paren.first_row), glyph.rows(paren.last_row)) ? refuse() : accept('(');
}

VERDICT test_bend(const GLYPH_VIEWS& glyph, bool is_open, const PAREN& paren) {
  const POINT_CHAIN &left = glyph.left().fit, &right = glyph.right().fit;
  const i32 height = glyph.height();
  // The lean is taken between the third row from the top and the third from the bottom, which are
  // height - 5 rows apart. It is negative when the letter leans like a slash.
  const i32 slant = int_atan_deg(height - 5, glyph.middle_of(height - 3) - glyph.middle_of(2));
  // Depths on the right are measured from the right edge, so the same lean has the opposite sign
  // there.
  const i32 left_bent = chain_mean_angle_dev(left, slant), right_bent = chain_mean_angle_dev(right, -slant);
  const i32 outside = is_open ? left_bent : right_bent, inside = is_open ? right_bent : left_bent;
  if (is_outside(outside, paren.least_bent, paren.most_bent)) return refuse();
  if (is_open && outside > 28 && percent_of(height, glyph.width()) < 175) return refuse();
  // Both sides must bend by similar amounts. An outside of 24 with an inside of 9 differs by 15
  // and is refused.
  if (is_outside(inside, paren.least_bent_inside, 34) || is_outside(outside - inside, -6, 14)) return refuse();
  return std::abs(slant - chain_mean_angle(left)) > paren.most_slanted || std::abs(chain_mean_angle(right) + slant) > 8
             ? refuse()
             : accept('(');
}

struct HOLLOW {
  i32 from = 0, at = 0, to = 0;  // points
};

// Finds the hollow of the inner side and hands it back as points of `fit`, which the callers use
// to check where it starts and ends.
VERDICT test_inside(const GLYPH_VIEWS& glyph, const EDGE_PROFILE& inside, const PAREN& paren, HOLLOW& hollow) {
  const POINT_CHAIN& fit = inside.fit;
  const PEAKS bays = chain_peaks(inside.notch);
  if (bays.count > 1) return refuse();
  if (bays.count) {
    const FEET feet = chain_peak_feet(inside.notch, bays[0]);
    hollow = {feet.left, bays[0], feet.right};
  } else {
    // Without a notch the whole side may still be one hollow. The coarse outline must then bend
    // inwards throughout, and the point around 77/128 of the height stands in for the deepest one.
    if (inside.coarse.count < 3 || !chain_turns_nonpos_all(inside.coarse)) return refuse();
    hollow = {0, std::max(chain_last_x_at_most(fit, glyph.rows(77)), 0), fit.segs()};
  }
  if (percent_of(fit.dx[chain_longest_step(fit)], glyph.height()) > 72) return refuse();
  const i32 steepest = range_argmax(fit.angle, hollow.from, hollow.at);
  if (fit.angle[steepest] > 75 || point_of(fit, steepest + 1).turn < paren.sharpest) return refuse();
  // A very steep or sharply turning start is let through if the steepest step of the second half
  // follows directly after it.
  return (fit.angle[steepest] < -75 || fit.turn[steepest] < -50) &&
                 range_argmin(fit.angle, hollow.at, hollow.to) != steepest + 1
             ? refuse()
             : accept('(');
}

// Ink of the upper half, percent of the lower one.
i32 balance_of_halves(const GLYPH_VIEWS& glyph) {
  // An odd height shares the middle row. For rows 2, 2, 5, 2, 1 the upper half gets 4 + 2 = 6 and
  // the lower one 8 - 2 = 6, so the result is 100.
  const auto& ink = glyph.upright.ink.sample;
  const i32 height = glyph.height(), half = height / 2, shared = height % 2 ? ink[half] / 2 : 0;
  return percent_of(range_sum(ink, 0, half - 1) + shared, range_sum(ink, half, height - 1) - shared);
}

// --- / and \ ---

// The direction of a straight side, without the short end of its stroke; 0: it is not straight.
i32 slash_side_angle(const EDGE_PROFILE& side) {
  const POINT_CHAIN& fit = side.fit;
  if (!chain_turns_nonneg_all(side.coarse)) return 0;
  // An exactly upright side also gives 0, so the caller refuses it in the same way as a crooked
  // one.
  const i32 angle = fit.angle[chain_longest_step(fit)], first = chain_low_point(fit),
            last = range_argmin_last(fit.y, 0, fit.segs());
  i32 from = 0, to = fit.segs();
  // The flat end of the stroke is cut off where the side touches the box near the top or bottom.
  // With a range of 41 and angle 20, a last touch at row 8 is 20 percent and becomes the start; at
  // row 12 it is 30 percent and nothing is cut.
  if (angle >= 1 && last > 0 && percent_of(fit.x[last], side.range - 1) < 25) from = last;
  if (angle < 0 && first < to && percent_of(fit.x[first], side.range - 1) >= 76) to = first;
  return chain_mean_angle_dev(fit, from, to, angle) <= 9 ? angle : 0;
}

}  // namespace

VERDICT verify_dollar(const GLYPH_VIEWS& glyph) {
  const POINT_CHAIN &left = glyph.left().fit, &right = glyph.right().fit, &ink = glyph.row_ink();
  const POINT_CHAIN &top = glyph.top().fit, &dips = glyph.top().notch, &bottom = glyph.bottom().fit;
  const i32 width = glyph.width(), height = glyph.height();
  if (height < 6 || glyph.upright.runs.share[0] > 5 || height < glyph.columns(115)) return refuse();
  // The arc of the S must curve away from the upper left corner, so an edge that starts close to
  // the left is refused.
  if (left.y[0] < glyph.columns(26)) return refuse();
  OPENING on_left, on_right;
  if (const VERDICT found = test_left_opening(glyph, on_left); !found.answer) return found;
  if (const VERDICT found = test_right_opening(glyph, on_right); !found.answer) return found;
  // The left opening normally lies below the right one. With height 50, rows 30 and 18 give 24
  // percent.
  if (is_outside(percent_of(on_left.row - on_right.row, height), -4, 56)) return refuse();
  // The two strokes should lie about equally far from the top and the bottom. With height 50, rows
  // 18 and 34 add up to 52, which is 4 percent off.
  if (percent_of(std::abs(right.x[on_right.stroke] - height + left.x[on_left.stroke]), height) > 30) return refuse();

  if (const PEAKS found = chain_peaks(dips); found.count == 1) {
    if (percent_of(dips.y[found[0]], height - 1) > 30) return refuse();
  } else if (found.count == 2) {
    if (dips.y[found[0]] < top.y[found[0]] - 1 && percent_of(top.y[found[0]], height) < 70) return refuse();
  }
  if (percent_of(bottom.dx[chain_longest_step(bottom)], width) > 90) return refuse();
  if (percent_of(deepest_of(glyph.bottom().notch), height - 1) > 17) return refuse();
  if (chain_peaks(ink).count == 2 && range_max(ink.turn, 1, ink.segs() - 1) > 120) return refuse();
  const SHAPE_TEST_OUT shape{.slant = -int_atan_deg(height - 5, glyph.middle_of(height - 3) - glyph.middle_of(2))};
  // From here on any one proof of the bar is enough: a full column, the tips, the gaps in the
  // bowls, and last the diagonal. The openings must be filled before the last three.
  if (dollar_bar_found(glyph)) return accept('$', shape);
  const TIP above = dollar_end_ok(glyph, TIP_END::top, on_left.row, on_right.row);
  if (above == TIP::no_dollar) return refuse();
  // Seen from below, a row turns into height - row - 1: row 30 of 50 lies at depth 19.
  const TIP below = dollar_end_ok(glyph, TIP_END::bottom, height - on_left.row - 1, height - on_right.row - 1);
  if (below == TIP::no_dollar) return refuse();
  if (above == TIP::none ? below == TIP::sharp : below != TIP::none) return accept('$', shape);
  // The bowls are tried when the two openings overlap little. With width 40, depths of 24 and 22
  // overlap by 6, which is below the limit of about 11.
  if (on_right.depth + on_left.depth - width < glyph.columns(38) && has_bowls(glyph, on_left, on_right))
    return accept('$', shape);
  const VERDICT diagonal = test_diagonal_of_dollar(glyph, on_left, on_right);
  return diagonal.answer ? accept('$', shape) : diagonal;
}

VERDICT verify_paren_open(const GLYPH_VIEWS& glyph) {
  constexpr PAREN OPEN{-35, 30, 49, 99, 7, 32, 7, 6, -50};
  const POINT_CHAIN &left = glyph.left().fit, &right = glyph.right().fit, &top = glyph.top().fit;
  const i32 height = glyph.height(), last = left.segs() - 1;
  if (!is_one_stroke(glyph)) return refuse();
  // The outer side must move towards the left edge right from the top, and its first bend must not
  // be a corner.
  if (left.angle[std::max(chain_last_x_at_most(left, 1), 0)] > -10 || left.turn[1] > 60) return refuse();
  if (const POINT end = point_of(left, last); end.angle < 4 && end.dx > glyph.rows(26)) return refuse();
  if (const VERDICT back = test_outside(glyph, glyph.left(), OPEN); !back.answer) return back;
  if (const VERDICT bend = test_bend(glyph, true, OPEN); !bend.answer) return bend;
  HOLLOW hollow;
  if (const VERDICT inside = test_inside(glyph, glyph.right(), OPEN, hollow); !inside.answer) return inside;
  if (range_min(right.turn, 1, right.segs() - 1) < -58) return refuse();
  // The hollow must reach almost from top to bottom. With height 41, a start at row 4 is 10
  // percent and an end at row 36 is 90, so both pass.
  if (percent_of(right.x[hollow.from], height - 1) > 15 || percent_of(right.x[hollow.to], height - 1) < 85)
    return refuse();
  // The upper outline, as far as it stays in the upper half, must not bend inwards.
  if (!chain_turns_nonneg(top, 0, last_index_at_most(top.y, 0, top.segs(), height / 2))) return refuse();
  return balance_of_halves(glyph) < 50 ? refuse() : accept('(');
}

VERDICT verify_paren_close(const GLYPH_VIEWS& glyph) {
  constexpr PAREN CLOSE{-30, 35, 27, 79, 9, 34, 6, 7, -55};
  const POINT_CHAIN &left = glyph.left().fit, &right = glyph.right().fit, &bottom = glyph.bottom().fit;
  const i32 height = glyph.height();
  if (!is_one_stroke(glyph)) return refuse();
  // The last step on the right must lead away from the edge, which is the lower end curving back
  // to the left.
  if (point_of(right, right.segs() - 1).angle < 7) return refuse();
  if (const VERDICT back = test_outside(glyph, glyph.right(), CLOSE); !back.answer) return back;
  if (const VERDICT bend = test_bend(glyph, false, CLOSE); !bend.answer) return bend;
  HOLLOW hollow;
  if (const VERDICT inside = test_inside(glyph, glyph.left(), CLOSE, hollow); !inside.answer) return inside;
  // A side that starts at the edge and is hardly hollow is closer to a straight bar. With height
  // 60, a depth of 3 or less is refused.
  if (left.y[hollow.from] < 2 && left.y[hollow.at] <= height / 20) return refuse();
  if (is_outside(percent_of((left.x[hollow.to] + left.x[hollow.from]) / 2, height), 40, 60)) return refuse();
  if (!chain_turns_nonneg(bottom, first_index_at_most(bottom.y, 0, bottom.segs(), height / 2), bottom.segs()))
    return refuse();
  // Unlike the opening sign, this one also has an upper limit, so a top much heavier than the
  // bottom is refused.
  return is_outside(balance_of_halves(glyph), 50, 130) ? refuse() : accept(')');
}

VERDICT verify_slash(const GLYPH_VIEWS& glyph) {
  const POINT_CHAIN& ink = glyph.row_ink();
  const i32 thickest = range_max(ink.y, 0, ink.segs());
  // The shares are percentages, so a sum of 200 means one stroke in each row and in each column.
  if (glyph.upright.runs.share[1] + glyph.across.runs.share[1] != 200 || thickest > glyph.rows(35)) return refuse();
  const i32 left = slash_side_angle(glyph.left()), right = slash_side_angle(glyph.right());
  if (left == 0 || right == 0) return refuse();
  // The end rows may taper and are left out. With a thickest row of 9, an inner row of 2 is 22
  // percent and is refused.
  if (ink.count > 2 && percent_of(range_min(ink.y, 1, ink.segs() - 1), thickest) < 33) return refuse();
  // The right angle has the opposite sign, so half the difference is the mean of both sides: -30
  // and 28 give -29, a slash. Angles from -20 to -10 are left open between similar letters, and -9
  // to 10 is too upright.
  const i32 angle = (left - right) >> 1;
  const SHAPE_TEST_OUT shape{.slant = -angle};
  if (angle < -20) return accept('/', shape);
  if (angle < -9) return accept(look_alikes("lI1/"), shape);
  return angle < 11 ? refuse() : accept('\\', shape);
}

}  // namespace zenk
