// The rules of t: a stem that a bar crosses near its top, and a foot that turns right.
//
// Lengths along bar and foot are sixteenths of a pixel, measured from the stem's axis.
#include "Engine/classifiers/sisits/letters/letter_verifiers.h"

namespace zenk {
namespace {

// Fractions of a pixel are kept because the axis often runs between two columns and a slanted one
// crosses them gradually.
constexpr i32 PIXEL = 16;

// A small t whose bar and stem are one outline, without any gap between them.
bool t_quick_test(const GLYPH_VIEWS& glyph) {
  const RUN_SHARES &rows = glyph.upright.runs, &columns = glyph.across.runs;
  const POINT_CHAIN &left = glyph.left().fit, &right = glyph.right().fit;
  const i32 width = glyph.width(), height = glyph.height();
  if (rows.share[1] != 100 || columns.share[0] || columns.share[3] || columns.share[4]) return false;
  if (is_outside(percent_of(height, width), 190, 310)) return false;
  // Follows the right side down past the points that turn outwards. The first that does not is the
  // corner under the bar, where the stem begins; all later tests of this side start from it.
  i32 bend = 1;
  while (bend < right.segs() && right.turn[bend] >= 1) ++bend;
  if (percent_of(right.x[bend], height) > 40 || percent_of(right.y[bend], width) < 40) return false;
  if (percent_of(glyph.right().notch.y[bend], width) < 25 || is_outside(right.angle[bend], -3, 13)) return false;
  // The foot begins where the right side runs out sharply again. There has to be one, and not
  // above 66 percent of the height.
  const i32 foot = first_index_at_most(right.angle, bend, right.segs(), -55);
  if (point_of(right, bend - 1).angle > 73 || foot < 0 || percent_of(right.x[foot], height) < 66) return false;
  // The left side may show no arm at all: it has no inward turn and no bay, stays nearly upright
  // and curves away only at its end.
  return chain_turns_nonneg_all(left) && point_of(left, left.segs() - 1).angle >= 30 &&
         glyph.left().notch.y[chain_peak_point(glyph.left().notch)] == 0 && chain_mean_abs_angle(left) < 16;
}

// The bar in the ink of the rows, and the stem below it.
struct BAR {
  i32 row = 0;
  // Not necessarily the ink at row: a foot can be wider than the bar, and then this is the foot's.
  i32 full = 0;                    // the widest row, pixels
  // The nearest rows above and below the bar at which the ink has narrowed to the stem, so the bar
  // lies between them.
  i32 stem_top = 0, stem_end = 0;  // rows
};

// Where the ink has narrowed to a stem, walking from the bar to one end: -1 up, 1 down.
i32 bar_shoulder(const POINT_CHAIN& ink, i32 bar, i32 step) {
  const i32 end = step < 0 ? -1 : ink.count;
  i32 narrow = bar, k = bar + step;
  // Walks on as long as the ink does not grow, and remembers the first point with the least of it.
  for (; k != end && ink.y[k] <= ink.y[k - step]; k += step) {
    const i32 piece = std::abs(ink.x[k] - ink.x[k - step]), way = std::abs(ink.x[k - step] - ink.x[bar]);
    // An even stretch longer than the whole way walked so far is already the stem, so thinner ink
    // beyond it is not looked for. The first step is exempt, as nothing has been walked before it.
    if (ink.y[k] == ink.y[narrow] && k != bar + step && piece > way) break;
    if (ink.y[k] < ink.y[narrow]) narrow = k;
  }
  if (k == end && ink.y[narrow] >= 2) narrow = end - step;
  const i32 before = narrow - step;
  // One pixel of difference is not a shoulder. With ink 12, 4, 3 the stem begins at the 4, one
  // point nearer to the bar.
  return std::abs(narrow - bar) > 1 && ink.y[before] == ink.y[narrow] + 1 ? before : narrow;
}

VERDICT find_bar(const GLYPH_VIEWS& glyph, BAR& bar) {
  const POINT_CHAIN& ink = glyph.row_ink();
  const i32 width = glyph.width(), height = glyph.height();
  if (percent_of(ink_of(glyph.upright.ink, 1), width) > 75) return refuse();
  const i32 fullest = chain_peak_point(ink);
  bar.full = ink.y[fullest];
  const PEAKS peaks = chain_peaks(ink);
  const bool is_full_below = ink.x[fullest] > (90 * height - 26) / 128;
  const auto is_bar = [&](i32 k) {
    // The bar lies between 10 and 49 percent of the height. It is normally the fullest row, but if
    // that one lies below about 70 percent it is the foot, and a peak above three quarters of it
    // will do: 10 passes beside a foot of 12.
    return !is_outside(percent_of(ink.x[k], height - 1), 10, 49) &&
           (k == fullest || (ink.y[k] > GLYPH_VIEWS::part_of(bar.full, 96) && is_full_below));
  };
  const i32* const found = std::find_if(peaks.begin(), peaks.end(), is_bar);
  if (found == peaks.end()) return refuse();
  const i32 at = *found;
  bar.row = ink.x[at];
  // A second peak in the upper half with more than 70 percent of the bar's ink would be a second
  // bar.
  if (found + 1 != peaks.end() && ink.x[found[1]] < height / 2 && percent_of(ink.y[found[1]], ink.y[at]) > 70)
    return refuse();

  const i32 above = bar_shoulder(ink, at, -1), below = bar_shoulder(ink, at, 1);
  // The bar must stand out by 3 pixels from the ink on at least one side. Below it, the stem has
  // to be under 74 percent of the fullest row, unless it is 2 pixels or thinner.
  if (bar.full - ink.y[below] < 3 && bar.full - ink.y[above] < 3) return refuse();
  if (percent_of(ink.y[below], bar.full) >= 74 && ink.y[below] > 2) return refuse();
  // If the last step down to the shoulder is almost level, the stem had already begun at the point
  // before it, so the range starts there.
  i32 from = point_of(ink, below - 1).angle < -14 ? below : below - 1;
  if (from == ink.segs() && !is_outside(point_of(ink, from - 1).angle, -9, -1) && point_of(ink, from - 1).x > bar.row)
    --from;
  const i32 to = point_of(ink, above + 1).y == ink.y[above] ? above + 1 : above;
  bar.stem_end = ink.x[std::max(from, 0)], bar.stem_top = ink.x[to];
  // Somewhere under the bar the ink must fall steeply, and more so the higher the bar is. At
  // height 40 a bar in row 8 needs an angle below 10 - 38 = -28, one in row 16 below -18.
  if (at >= from || range_min(ink.angle, at, from - 1) >= percent_of(bar.row, 2 * height) - 38) return refuse();
  if (to >= at || range_max(ink.angle, to, at - 1) < 41) return refuse();
  // What sticks out above the bar may be at most 38/128 of what the bar itself adds to the stem.
  if (found != peaks.begin() && ink.y[peaks[0]] - ink.y[above] > GLYPH_VIEWS::part_of(ink.y[at] - ink.y[above], 38))
    return refuse();
  return accept('t');
}

// --- The stem ---

// Where a side bends outwards to the bar: the points at the bar's upper and lower edge.
struct BEND {
  i32 upper = 0, lower = 0;
};

std::optional<BEND> side_bend_in_stem(const EDGE_PROFILE& side, i32 from, const BAR& bar) {
  const POINT_CHAIN& fit = side.fit;
  // Climbs from the stem to the nearest outward turn, the bar's lower edge, then on through the
  // outward turns directly above it to the upper edge. Both are inner points, so a step exists on
  // either side of them.
  i32 lower = from;
  while (lower >= 1 && fit.turn[lower] <= 0) --lower;
  if (lower < 1) return {};
  i32 upper = lower;
  while (upper > 1 && fit.turn[upper - 1] > 0) --upper;
  // The fitted corner can lie a little too high, so it is moved down while the measured side keeps
  // the same depth. The bend counts only if its middle falls between the two shoulder rows, as
  // otherwise it does not belong to the bar.
  i32 stop = fit.x[lower];
  while (depth_of(side, stop + 1) == fit.y[lower]) ++stop;
  const i32 middle = (stop + fit.x[upper]) / 2;
  return is_outside(middle, bar.stem_top, bar.stem_end) ? std::nullopt : std::optional(BEND{upper, lower});
}

// The last point behind `from` where a side does not bend outwards; 0: none.
i32 last_bend_point(const POINT_CHAIN& c, i32 from) {
  i32 k = c.segs() - 1;
  while (k > from && c.turn[k] >= 1) --k;
  if (k <= from) return 0;
  // A short step between two inward turns is one rounded corner, and the stem's edge ends at the
  // first of the two.
  const bool is_short = c.dx[k] <= GLYPH_VIEWS::part_of(point_of(c, k - 1).dx, 51);
  return k > from + 1 && c.turn[k - 1] < 0 && is_short ? k - 1 : k;
}

// Filled in a fixed order: left edge, right edge, then measure_stem. left_to is known only after
// that last step, because it is matched to the row of right_to.
struct STEM_OF_T {
  std::optional<BEND> left_bend, right_bend;
  i32 left_from = 0, left_to = 0;    // points of the left side between which the stem's edge runs
  i32 right_from = 0, right_to = 0;  // and of the right side
  bool has_no_foot = false;          // its right edge runs down to the end
  bool starts_at_edge = false;       // the right side begins at the letter's edge
  // The distance from the first to the last column of the stem, so three pixels of ink give 2.
  i32 width = 0, middle = 0;         // less one pixel; a row
  i32 left_angle = 0, right_angle = 0;
};

VERDICT find_left_edge(const GLYPH_VIEWS& glyph, const BAR& bar, STEM_OF_T& stem) {
  const POINT_CHAIN& left = glyph.left().fit;
  const i32 longest = chain_longest_step(left), height = glyph.height();
  i32& from = stem.left_from = std::max(chain_last_x_at_most(left, bar.stem_end), 0);
  // Without an inward turn the left side has no arm of the bar. It must then be nearly straight,
  // and whether the right side starts at the edge is kept for a test of the lean in verify_t.
  if (chain_turns_nonneg_all(left)) {
    if (chain_mean_angle_dev(left, left.angle[longest]) > 21) return refuse();
    stem.starts_at_edge = glyph.right().fit.y[0] == 0;
  } else {
    stem.left_bend = side_bend_in_stem(glyph.left(), from, bar);
    if (!stem.left_bend) return refuse();
    if (stem.left_bend->lower == from && from != longest) {
      const i32 next = range_argmax(left.dx, from + 1, left.segs() - 1);
      // The edge moves to the longest step below the bend. The comparison counts as 0 or 1, so the
      // point before is taken when the longest step is the last one considered and lies well below
      // the bend.
      if (next >= 0) from = next - (next == left.segs() - 1 && next >= stem.left_bend->lower + 2);
    }
  }
  // The last point has no step after it, so no edge could run from there.
  if (from == left.segs()) return refuse();
  if (glyph.row_runs(0, bar.stem_end - 1).share[2] > 20) return refuse();
  if (const i32 bend = last_bend_point(left, from); bend > 0) {
    // Sharp inward turns at the foot are refused, and near the end even slight ones. With 40 rows
    // and the stem from row 12, near the end means below row 31: a turn of -20 is refused there
    // and passes higher up.
    const i32 near_end = bar.stem_end + ((height - bar.stem_end) * 90 - 26) / 128;
    if (left.turn[bend] < (left.x[bend] > near_end ? -10 : -40)) return refuse();
  }
  return accept('t');
}

VERDICT find_right_edge(const GLYPH_VIEWS& glyph, const BAR& bar, STEM_OF_T& stem) {
  const POINT_CHAIN& right = glyph.right().fit;
  const i32 width = glyph.width();
  i32& from = stem.right_from = std::max(chain_last_x_at_most(right, bar.stem_end), 0);
  // A short side that only turns outwards and stays near the letter's edge has no arm to look for.
  const bool is_plain =
      right.count < 4 && chain_turns_nonneg_all(right) && chain_mean_y(right, 0, right.segs()) < width / 4;
  if (!is_plain) stem.right_bend = side_bend_in_stem(glyph.right(), from, bar);
  if (const auto& bend = stem.right_bend) {
    const i32 far = (15 * glyph.height() + 49) / 128;
    // The stem's edge may start one point off: it moves down if the step at the bend hardly gets
    // below the upper shoulder, and up if the step before is long enough to be part of the stem.
    if (bend->lower == from && point_of(right, from + 1).x - bar.stem_top < 3)
      ++from;
    else if (from > bend->lower + 1 && right.dx[from - 1] > far)
      --from;
  } else if (bar.row < glyph.rows(19)) {
    return refuse();
  }
  if (from == right.segs()) return refuse();
  i32& to = stem.right_to = last_bend_point(right, from);
  stem.has_no_foot = to == 0;
  // The 0 of last_bend_point means that no foot turns out. The edge then runs to the last point,
  // and the bar's right arm becomes indispensable.
  if (stem.has_no_foot) {
    if (!stem.right_bend) return refuse();
    // A foot without a right arm is possible, but then the right side must be straight from the
    // top down to the foot.
    to = right.segs();
  } else if (!stem.right_bend && !fit_span_if_straight(glyph.right(), 0, to)) {
    return refuse();
  }
  if (to == chain_longest_step(right) && to == right.segs() - 1 && point_of(right, to - 1).dx < glyph.rows(15)) ++to;
  // Compares the mean depth of the edge with the middle of its two ends. The difference is how far
  // it bows, and more than 20 percent of the width is no stem.
  const i32 bulge = std::abs(chain_mean_y(right, from, to) - (right.y[from] + right.y[to]) / 2);
  return percent_of(bulge, width - 1) > 20 ? refuse() : accept('t');
}

// The stem is narrow against the top, straight, and leans as one.
VERDICT measure_stem(const GLYPH_VIEWS& glyph, const BAR& bar, STEM_OF_T& stem) {
  const POINT_CHAIN &left = glyph.left().fit, &right = glyph.right().fit, &top = glyph.top().fit;
  // Needs the right edge, so find_right_edge has to come first. The width is read in this row,
  // half way along that edge.
  stem.middle = (right.x[stem.right_from] + right.x[stem.right_to]) / 2;
  stem.width = glyph.width() - glyph.left()[stem.middle] - glyph.right()[stem.middle] - 1;
  if (stem.width > glyph.height() / 2) return refuse();
  const MEASURE top_end = point_of(top, chain_last_y_at_most(top, bar.stem_top / 2)).x;
  const MEASURE head = top_end - point_of(top, chain_first_y_at_most(top, bar.stem_top / 2)).x - 1;
  if (PIXEL * (head - stem.width) > PIXEL && PIXEL * head > 6 * PIXEL * stem.width / 10) return refuse();

  const i32 end = right.x[stem.right_to];
  const i32 above = chain_last_x_at_most(left, end), below = chain_first_x_at_least(left, end);
  // The left end is the point nearest in height to the right one, so that both edges cover the
  // same rows. On a tie the upper point is taken.
  i32& to = stem.left_to = below >= 0 && left.x[below] - end < end - left.x[above] ? below : above;
  const i32 from = stem.left_from;
  if (to < from) return refuse();
  // The edge needs at least one step, and a short first step must not stand for it when the
  // longest one follows.
  if (to == from || (to == chain_longest_step(left) && left.dx[from] <= glyph.rows(19)))
    to = std::min(to + 1, left.segs());
  if (to == left.segs() && to > from + 1 && left.turn[to - 1] > 0) --to;
  stem.left_angle = chain_angle(left, from, to);
  if (is_outside(stem.left_angle, -30, 20)) return refuse();
  // The angle from end to end and the mean of the steps agree only if the edge is straight.
  if (std::abs(stem.left_angle - chain_mean_angle(left, from, to)) > 10) return refuse();
  if (to < left.segs() && chain_mean_angle(left, to, left.segs()) < stem.left_angle) return refuse();
  stem.right_angle = chain_angle(right, stem.right_bend ? stem.right_from : 0, stem.right_to);
  if (is_outside(stem.right_angle, -20, 30)) return refuse();
  // The right angle is mirrored, so parallel edges such as -12 and 12 add up to 0. The sum
  // measures how much the stem tapers.
  if (is_outside(stem.left_angle + stem.right_angle, -20, 26)) return refuse();
  return accept('t');
}

// The middle of the stem, as a line through two of its rows.
struct AXIS {
  // Adding both edges avoids halving: columns 7 and 10 give 17, twice the middle of 8.5.
  i32 row0 = 0, row1 = 0, sum0 = 0, sum1 = 0;  // sums of both edges' columns
  AXIS(const GLYPH_VIEWS& glyph, const STEM_OF_T& stem) {
    const POINT_CHAIN &left = glyph.left().fit, &right = glyph.right().fit;
    const auto at = [&](i32 l, i32 r, i32& row, i32& sum) {
      row = (left.x[l] + right.x[r]) / 2;
      sum = left.y[l] + glyph.width() - 1 - right.y[r];
    };
    at(stem.left_from, stem.right_bend ? stem.right_from : 0, row0, sum0);
    at(stem.left_to, stem.right_to, row1, sum1);
  }
  // The rows are doubled because the sums are twice a column; otherwise the lean would come out
  // too steep.
  i32 angle() const { return int_atan_deg(2 * (row1 - row0), sum1 - sum0); }
  // Sixteenths of a pixel.
  i32 column_at(i32 row) const {
    constexpr i32 HALF = PIXEL / 2;
    // A sum times 8 is the middle in sixteenths: 17 gives 136, or 8.5 pixels. The line is also
    // extended beyond its two rows, as bar and foot lie there. Equal rows would divide by zero and
    // are handled first.
    return row1 == row0 ? HALF * sum0 : HALF * sum0 + div_round(HALF * (sum1 - sum0) * (row - row0), row1 - row0);
  }
};

// --- Bar and foot beside the stem ---

// How far both reach beyond the stem's edges.
struct BAR_ARMS {
  i32 left = 0, right = 0;
};

BAR_ARMS arms_of_bar(const GLYPH_VIEWS& glyph, const STEM_OF_T& stem, const AXIS& axis, i32 first, i32 last) {
  const POINT_CHAIN &top = glyph.top().fit, &right = glyph.right().fit;
  const i32 width = glyph.width(), half = PIXEL / 2 * stem.width;
  // The arm ends at the last point of the top outline, or at the right side's bend if that reaches
  // nearer to the edge. The row goes with it, since the axis is read there.
  i32 margin = PIXEL * (width - top.x[last] - 1), row = top.y[last];
  if (stem.right_bend && PIXEL * right.y[stem.right_bend->lower] < margin) {
    const i32 bend = stem.right_bend->lower, depth = right.y[bend];
    margin = PIXEL * depth, row = right.x[bend];
    // Looks for ink one column further out than the fitted depth. A hit moves row as well as
    // margin, so the loop can climb on past the three rows it starts with while the ink continues.
    for (i32 y = row + 1; y >= row - 1; --y)
      if (depth > 0 && y >= 0 && y < glyph.height() && glyph.upright.has_ink(y, width - depth))
        margin = PIXEL * (depth - 1), row = y;
  }
  // Each arm runs from the stem's outer column to the bar's. With width 12, a margin of 1 pixel,
  // the axis at 80 and stem width 2, the right arm is 192 - 16 - 16 - 80 - 16 = 64, or 4 pixels.
  return {axis.column_at(top.y[first]) - half - PIXEL * top.x[first],
          PIXEL * width - half - margin - axis.column_at(row) - PIXEL};
}

BAR_ARMS arms_of_foot(const GLYPH_VIEWS& glyph, const STEM_OF_T& stem, const AXIS& axis) {
  const POINT_CHAIN& bottom = glyph.bottom().fit;
  const i32 width = glyph.width(), height = glyph.height(), half = PIXEL / 2 * stem.width;
  // The foot is sought in the lowest tenth of the rows, but in at least 2 and at most 4 of them.
  const i32 low = height >= 39 ? 4 : std::max(2, (13 * height + 51) / 128), from = std::max(height - low, 0);
  const auto end_of = [&](const EDGE_PROFILE& side, i32 point, i32 margin, i32& row) {
    // Two measures of the foot's end compete, the side in the lowest rows and the bottom outline,
    // and the one nearer to the letter's edge wins. The row is returned with it, so that a slanted
    // axis is read at the right height.
    row = range_argmin(side.sample, from, height - 1);
    const i32 end = PIXEL * side[row];
    if (point < 0 || margin >= end) return end;
    row = height - bottom.y[point] - 1;
    return margin;
  };
  // Bottom depths count from below, so this limit takes in what lies under the middle of the stem.
  const i32 first = chain_first_y_at_most(bottom, height - stem.middle);
  const i32 last = chain_last_y_at_most(bottom, height - stem.middle);
  i32 left_row = 0, right_row = 0;
  const i32 left = end_of(glyph.left(), first, PIXEL * point_of(bottom, first).x, left_row);
  const i32 right = end_of(glyph.right(), last, PIXEL * (width - point_of(bottom, last).x - 1), right_row);
  return {axis.column_at(left_row) - half - left, PIXEL * width - half - right - axis.column_at(right_row) - PIXEL};
}

// How much steeper the bar's end is at one edge than at the other.
i32 weight_of(const POINT_CHAIN& c, const BEND& bend) {
  const POINT above = point_of(c, bend.upper - 1), below = point_of(c, bend.lower);
  // Height times angle lets long steep steps weigh most. Steps of 8 at 60 and 6 at 50 give 480 -
  // 300 = 180, which passes on either side.
  return std::abs(below.dy * below.angle - above.dy * above.angle);
}

VERDICT test_arms(const GLYPH_VIEWS& glyph, const STEM_OF_T& stem, const BAR_ARMS& arms) {
  const POINT_CHAIN &left = glyph.left().fit, &right = glyph.right().fit;
  const bool differ = std::abs(arms.left - arms.right) >= 2 * PIXEL, leans = stem.left_angle < -10;
  const auto &on_left = stem.left_bend, &on_right = stem.right_bend;
  constexpr i32 FAR = 816;  // 128ths of a letter's height or width, in sixteenths of a pixel
  // Without a right arm there is nothing to balance, but the left one must not reach beyond about
  // 40 percent of the width if the arms differ by 2 pixels or more.
  if (!on_right) return on_left && differ && arms.left > glyph.columns(FAR) ? refuse() : accept('t');

  if (right.angle[on_right->lower] < 1 || weight_of(right, *on_right) > (leans ? 340 : 300)) return refuse();
  // Above the bar, the right side may not lean inwards by more than 20 degrees beyond the stem at
  // a point that turns outwards.
  for (i32 k = on_right->upper - 1; k >= 1; --k)
    if (right.turn[k] > 0 && stem.right_angle - right.angle[k] < -20) return refuse();
  if (!on_left) {
    const bool is_loose = stem.left_from > 0 && stem.left_to < left.segs() && on_right->upper < 2;
    return arms.right > glyph.rows(FAR) && is_loose ? refuse() : accept('t');
  }
  if (weight_of(left, *on_left) > (leans ? 750 : 650)) return refuse();
  if (stem.has_no_foot) {
    // With no foot to confirm the letter, the stem above the bar has to continue the one below.
    // Both values are differences in lean between the two parts.
    const i32 fall = stem.right_angle - chain_mean_angle(right, 0, on_right->upper - 1);
    const i32 rise = stem.left_angle - chain_mean_angle(left, 0, on_left->upper - 1);
    if (on_left->upper > 1 ? rise >= 11 && fall < -10 : fall < -25) return refuse();
  }
  // A right arm under about 30 percent of the left one needs a sharp inward turn on the left to be
  // believed: 16 against 64 fails without it, since 38/128 of 64 is 19.
  if (differ && GLYPH_VIEWS::part_of(arms.left, 38) > arms.right && range_min(left.turn, 1, stem.left_from - 1) > -45)
    return refuse();
  return accept('t');
}

VERDICT test_foot(const GLYPH_VIEWS& glyph, const BAR& bar, const STEM_OF_T& stem, const AXIS& axis) {
  const POINT_CHAIN &left = glyph.left().fit, &right = glyph.right().fit;
  const i32 height = glyph.height();
  const BAR_ARMS foot = arms_of_foot(glyph, stem, axis);
  // If the foot sticks out to the left by a pixel or more, the left side below the stem may not
  // lean further left than the stem does.
  if (foot.left >= PIXEL) {
    const bool is_end = stem.left_to == left.segs();
    const i32 angle = is_end ? stem.left_angle : chain_mean_angle(left, stem.left_to, left.segs());
    if (angle < (is_end ? axis.angle() : stem.left_angle)) return refuse();
  }
  const bool is_short = foot.right < GLYPH_VIEWS::part_of(PIXEL * stem.width, 51);
  if (stem.right_bend && stem.left_bend) {
    // With both arms but practically no foot, a wide bar that sits low is refused. No foot means
    // under 30 sixteenths, not quite 2 pixels, on both sides.
    const bool has_none = stem.has_no_foot || (foot.left < 30 && foot.right < 30);
    if (has_none && bar.full >= (96 * height - 32) / 128 && right.x[stem.right_bend->lower] > (51 * height + 13) / 128)
      return refuse();
  } else if (stem.right_bend ? is_short : stem.left_bend && foot.right < PIXEL / 2 * stem.width) {
    return refuse();
  }
  if (stem.right_bend && is_short && !fit_span_if_straight(glyph.right(), stem.right_from, right.segs()))
    return refuse();
  return accept('t');
}

}  // namespace

VERDICT verify_t(const GLYPH_VIEWS& glyph) {
  const RUN_SHARES &rows = glyph.upright.runs, &columns = glyph.across.runs;
  const POINT_CHAIN &right = glyph.right().fit, &top = glyph.top().fit, &dips = glyph.top().notch;
  const i32 width = glyph.width(), height = glyph.height();
  // The shares of rows and columns by number of runs come first, so that most of the geometry is
  // skipped for plainly different shapes.
  if (rows.share[0] || rows.share[1] < 64 || is_outside(rows.pos[1], 28, 56)) return refuse();
  if (rows.share[2] >= 35 || rows.share[3] || rows.share[4]) return refuse();
  if (columns.share[0] || columns.share[3] >= 30 || columns.share[4]) return refuse();
  if (chain_mean_y(right, 0, right.segs()) == 0 && chain_mean_abs_angle(right) < 10) return refuse();
  if (percent_of(chain_area_all(glyph.bottom().notch), width * height) > 1) return refuse();
  if (percent_of(chain_area_all(dips), width * height)) {
    const PEAKS found = chain_peaks(dips);
    const i32 dip = found.count ? found[0] : 0;
    const auto is_deep = [&](i32 k) { return dips.y[k] >= 2; };
    // A single bay is refused if it lies in the left two thirds and is about as deep as the
    // outline itself there. Of several bays, one at most may be 2 pixels deep or more.
    if (found.count < 2 ? top.x[dip] < (86 * width - 22) / 128 && dips.y[dip] >= top.y[dip] - 1
                        : std::count_if(found.begin(), found.end(), is_deep) > 1)
      return refuse();
  }
  const POINT_CHAIN& column_ink = glyph.column_ink();
  const i32 fullest = chain_peak_point(column_ink);
  // A column filled over nearly the whole height is an upright stem. It may not start in the last
  // quarter of the width, and if such columns spread over more than 25 percent of it, at least 60
  // percent of that stretch must be one run each.
  if (percent_of(column_ink.y[fullest], height) > 90) {
    const i32 from = column_ink.x[fullest];
    const i32 to = column_ink.x[range_argmax_last(column_ink.y, fullest, column_ink.segs())];
    if (percent_of(from, width) > 75) return refuse();
    if (percent_of(to - from, width) > 25 && glyph.column_runs(from, to - 1).share[1] < 60) return refuse();
  }
  // Has to stay behind the tests above, which it does not repeat in full. A match skips all the
  // measuring below and leaves the style open.
  if (t_quick_test(glyph)) return accept('t');

  BAR bar;
  STEM_OF_T stem;
  // The order is fixed: find_bar supplies the rows within which the edges are sought, and each
  // later step reads what the earlier ones stored in bar and stem.
  if (const VERDICT found = find_bar(glyph, bar); !found.answer) return found;
  if (const VERDICT found = find_left_edge(glyph, bar, stem); !found.answer) return found;
  if (const VERDICT found = find_right_edge(glyph, bar, stem); !found.answer) return found;
  if (const VERDICT found = measure_stem(glyph, bar, stem); !found.answer) return found;
  const AXIS axis(glyph, stem);
  // A letter without a left arm whose right side starts at the edge is accepted only if it leans
  // to the right by more than 7 degrees, which is negative here.
  if (stem.starts_at_edge && axis.angle() >= -7) return refuse();

  // The ends of the bar are the outermost points of the top outline that lie above the middle of
  // the stem; without one there is nothing to measure.
  const i32 first = chain_first_y_at_most(top, stem.middle), last = chain_last_y_at_most(top, stem.middle);
  if (first < 0) return refuse();
  if (const VERDICT arms = test_arms(glyph, stem, arms_of_bar(glyph, stem, axis, first, last)); !arms.answer)
    return arms;
  if (const VERDICT foot = test_foot(glyph, bar, stem, axis); !foot.answer) return foot;
  // A top that is level and almost at the upper edge all the way means that no stem rises above
  // the bar.
  if (chain_mean_abs_angle(top, first, last) < 10 && chain_mean_y(top, first, last) < 3) return refuse();
  return accept('t', {.style = stem.has_no_foot ? SHAPE_TEST_OUT::SANS : SHAPE_TEST_OUT::NO_STYLE});
}

}  // namespace zenk
