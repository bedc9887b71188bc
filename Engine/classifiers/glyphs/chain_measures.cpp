/*
 * Measures outlines that are given as chains of points, with the width, height, angle and turn of
 * the pieces between them kept in lists of their own. The searches over a range of values come
 * first, and the chain measures build on them: means and areas over pieces, then peaks with their
 * feet, straight runs, zigzags and crossings. All of it is whole-number arithmetic on the
 * arguments, with no state between calls. Searches for an index answer -1 when they find nothing,
 * while most measures answer 0.
 */
#include "Engine/classifiers/glyphs/chain_measures.h"

#include <algorithm>
#include <cstdlib>

namespace zenk {
namespace {

// Both ends belong to the range, and they are cut to the list: -2 to 9 over five values becomes 0
// to 4. An empty list gives 0 to -1, which the loops pass over.
struct RANGE {
  i32 first = 0, last = 0;
  RANGE(VALUES a, i32 i, i32 j) : first(std::max(i, 0)), last(std::min(j, static_cast<i32>(a.size()) - 1)) {}
};

// Whether the first or the last of equal values wins is up to `is_better`: a strict comparison
// keeps the first, one that accepts equality moves on to the last.
template <class BETTER>
i32 search(VALUES a, i32 from, i32 to, BETTER is_better) {
  const auto [i, j] = RANGE(a, from, to);
  if (i > j) return -1;
  i32 best = i;
  for (i32 k = i + 1; k <= j; ++k)
    if (is_better(a[k], a[best])) best = k;
  return best;
}

template <class FITS>
i32 find_up(i32 i, i32 j, FITS fits) {
  for (; i <= j; ++i)
    if (fits(i)) return i;
  return -1;
}
template <class FITS>
i32 first_of(VALUES a, i32 from, i32 to, FITS fits) {
  const auto [i, j] = RANGE(a, from, to);
  return find_up(i, j, [&](i32 k) { return fits(a[k]); });
}
template <class FITS>
i32 last_of(VALUES a, i32 from, i32 to, FITS fits) {
  for (auto [i, j] = RANGE(a, from, to); i <= j; --j)
    if (fits(a[j])) return j;
  return -1;
}

// Twice the area under piece k.
i32 area2(const POINT_CHAIN& c, i32 k) { return (c.y[k] + c.y[k + 1]) * c.dx[k]; }
// Points i and j bound the pieces i to j - 1. The doubled area stays whole: heights 2 and 5 over a
// width of 3 give 21, where the area itself would be 10.5.
i32 area2(const POINT_CHAIN& c, i32 i, i32 j) {
  i32 sum = 0;
  for (i32 k = i; k < j; ++k) sum += area2(c, k);
  return sum;
}

// False: there are no pieces between the points.
bool cut_to_points(const POINT_CHAIN& c, i32& i, i32& j) {
  // Changes the caller's `j`, which is then a valid point. A negative `i` is not raised but
  // refused.
  j = std::min(j, c.segs());
  return i >= 0 && i < j;
}

template <class MEASURE>
i32 mean_over(const POINT_CHAIN& c, i32 i, i32 j, MEASURE measure) {
  if (!cut_to_points(c, i, j)) return 0;
  i32 sum = 0;
  // Each piece counts by its width: an angle of 10 over 3 columns and one of 40 over 1 give 70 / 4
  // = 17. When every piece has width 0 the sum is 0 as well, and nothing is divided.
  for (i32 k = i; k < j; ++k) sum += measure(c.angle[k]) * c.dx[k];
  return sum == 0 ? 0 : sum / (c.x[j] - c.x[i]);
}

// Walks from a peak to one side, `step` is -1 or 1.
i32 foot(const POINT_CHAIN& c, i32 peak, i32 step, bool strict) {
  // Remembers the lowest point so far and stops at the first one that lies above it. `at` moves
  // only on a real fall, so on level ground it stays at the point nearest to the peak.
  const i32 end = step < 0 ? -1 : c.count;
  i32 lowest = c.y[peak], at = peak;
  bool rises = false;
  for (i32 k = peak + step; k != end && !rises; k += step) {
    const i32 fall = c.y[at] - c.y[k];
    if (c.y[k] > lowest) rises = true;
    if (c.y[k] < lowest) lowest = c.y[k], at = k;
    // The level piece against the fall that led to it.
    if (strict && fall == 0 && at != peak && std::abs(c.x[k] - c.x[at]) > c.y[at - step] - c.y[at]) break;
  }
  if (strict) return at;
  // A valley above the ground needs a rise behind it to be a foot; without one, the foot is the
  // end of the chain.
  if (lowest > 1) return rises ? at : step < 0 ? 0 : c.segs();
  const i32 before = at - step;
  // Near the ground a last fall of 1 does not count: for heights 9 4 1 0 with the peak in front,
  // the foot is the point of height 1.
  return std::abs(at - peak) > 1 && c.y[before] == lowest + 1 ? before : at;
}

}  // namespace

// Rounded to the nearest for a and b that are not negative: 2 of 3 gives 201 / 3 = 67.
i32 percent_of(i32 a, i32 b) { return b == 0 ? 0 : (100 * a + (b >> 1)) / b; }
// For positive b, halves go away from zero: 7 / 2 gives 4 and -7 / 2 gives -4. A divisor of 0
// returns `a` unchanged.
i32 div_round(i32 a, i32 b) { return b == 0 ? a : (a < 0 ? a - b / 2 : a + b / 2) / b; }

i32 range_argmax(VALUES a, i32 i, i32 j) {
  return search(a, i, j, [](i32 x, i32 best) { return x > best; });
}
i32 range_argmin(VALUES a, i32 i, i32 j) {
  return search(a, i, j, [](i32 x, i32 best) { return x < best; });
}
i32 range_argmax_last(VALUES a, i32 i, i32 j) {
  return search(a, i, j, [](i32 x, i32 best) { return x >= best; });
}
i32 range_argmin_last(VALUES a, i32 i, i32 j) {
  return search(a, i, j, [](i32 x, i32 best) { return x <= best; });
}
// An empty range gives -1 as well, which can be told from a value only in lists without negative
// ones.
i32 range_max(VALUES a, i32 i, i32 j) {
  const i32 at = range_argmax(a, i, j);
  return at < 0 ? -1 : a[at];
}
i32 range_min(VALUES a, i32 i, i32 j) {
  const i32 at = range_argmin(a, i, j);
  return at < 0 ? -1 : a[at];
}
i32 first_index_at_least(VALUES a, i32 i, i32 j, i32 value) {
  return first_of(a, i, j, [&](i32 x) { return x >= value; });
}
i32 last_index_at_least(VALUES a, i32 i, i32 j, i32 value) {
  return last_of(a, i, j, [&](i32 x) { return x >= value; });
}
i32 first_index_at_most(VALUES a, i32 i, i32 j, i32 value) {
  return first_of(a, i, j, [&](i32 x) { return x <= value; });
}
i32 last_index_at_most(VALUES a, i32 i, i32 j, i32 value) {
  return last_of(a, i, j, [&](i32 x) { return x <= value; });
}
i32 range_sum(VALUES a, i32 from, i32 to) {
  i32 sum = 0;
  for (auto [i, j] = RANGE(a, from, to); i <= j; ++i) sum += a[i];
  return sum;
}

// The direction of the straight line between the two points, whatever lies between them; 0 when
// one of them is not in the chain.
i32 chain_angle(const POINT_CHAIN& c, i32 i, i32 j) {
  return c.has(i) && c.has(j) ? int_atan_deg(c.x[j] - c.x[i], c.y[j] - c.y[i]) : 0;
}
i32 chain_peak_point(const POINT_CHAIN& c) { return range_argmax(c.y, 0, c.segs()); }
i32 chain_low_point(const POINT_CHAIN& c) { return range_argmin(c.y, 0, c.segs()); }
// There is one piece less than points, so the last has index count - 2. A chain without pieces
// gives 0, not -1.
i32 chain_longest_step(const POINT_CHAIN& c) { return std::max(range_argmax(c.dx, 0, c.count - 2), 0); }
i32 chain_first_x_at_least(const POINT_CHAIN& c, i32 x) { return first_index_at_least(c.x, 0, c.segs(), x); }
i32 chain_last_x_at_most(const POINT_CHAIN& c, i32 x) { return last_index_at_most(c.x, 0, c.segs(), x); }
i32 chain_first_y_at_most(const POINT_CHAIN& c, i32 y) { return first_index_at_most(c.y, 0, c.segs(), y); }
i32 chain_last_y_at_most(const POINT_CHAIN& c, i32 y) { return last_index_at_most(c.y, 0, c.segs(), y); }

i32 chain_mean_angle(const POINT_CHAIN& c, i32 i, i32 j) {
  return mean_over(c, i, j, [](i32 angle) { return angle; });
}
i32 chain_mean_abs_angle(const POINT_CHAIN& c, i32 i, i32 j) {
  return mean_over(c, i, j, [](i32 angle) { return std::abs(angle); });
}
i32 chain_mean_angle_dev(const POINT_CHAIN& c, i32 i, i32 j, i32 reference) {
  return mean_over(c, i, j, [&](i32 angle) { return std::abs(angle - reference); });
}
i32 chain_mean_angle_capped(const POINT_CHAIN& c, i32 i, i32 j) {
  if (!cut_to_points(c, i, j)) return 0;
  const i32 length = 2 * (c.x[j] - c.x[i]);
  i32 angle = chain_mean_angle(c, i, j);
  // The rise from 0 to the first point is taken as a step one column wide, and so is the drop from
  // the last point to 0. Each is added only when the range reaches that end of the chain.
  if (i == 0) angle += int_atan_deg(1, c.y[0]) / length;
  if (j == c.segs()) angle += int_atan_deg(1, -c.y[j]) / length;
  return angle;
}
i32 chain_mean_y(const POINT_CHAIN& c, i32 i, i32 j) {
  if (cut_to_points(c, i, j)) return area2(c, i, j) / (2 * (c.x[j] - c.x[i]));
  // A range of a single point has no area, so its own height is the mean. As `j` has been cut by
  // now, a range from the last point onwards ends here too.
  return i >= 0 && i == j ? c.y[i] : 0;
}
i32 chain_area(const POINT_CHAIN& c, i32 i, i32 j) { return cut_to_points(c, i, j) ? area2(c, i, j) >> 1 : 0; }
i32 chain_area_all(const POINT_CHAIN& c) { return chain_area(c, 0, c.segs()); }
i32 chain_area_median_x(const POINT_CHAIN& c, i32 i, i32 j) {
  if (!cut_to_points(c, i, j)) return i >= 0 && i == j ? c.x[i] : 0;
  // Takes whole pieces off half the area, then goes into piece k in proportion, as if it were
  // level. For height 2 at x = 0, 4 and 10, the doubled area is 40 and half of it 20; the first
  // piece takes 16, and the other 4 of 24 lead to 4 + 1 = 5.
  i32 half = area2(c, i, j) >> 1, k = i;
  if (half == 0) return (c.x[i] + c.x[j]) >> 1;
  for (; k + 1 < j && area2(c, k) < half; ++k) half -= area2(c, k);
  return c.x[k] + div_round(c.dx[k] * half, area2(c, k));
}

i32 steep_step_max(const POINT_CHAIN& c, i32 x) {
  constexpr i32 STEEP = 75;
  i32 most = 0;
  // Falling pieces have a negative dy and never raise the maximum, so only steep rises that end by
  // `x` count.
  for (i32 k = 0; k < c.segs() && c.x[k + 1] <= x; ++k)
    if (std::abs(c.angle[k]) > STEEP) most = std::max(most, c.dy[k]);
  return most;
}

i32 chain_segment_zero_x8(const POINT_CHAIN& c, i32 k) {
  if (!c.has(k) || c.dy[k] == 0) return 0;
  // Extends the line of the piece down to height 0, starting from its lower end, with the result
  // in eighths. From (4, 2) to (8, 4) it gives 32 - 8 * 2 * 4 / 2 = 0. A level piece has no such
  // place and gives 0.
  const i32 from = c.dy[k] > 0 ? k : k + 1;
  return 8 * c.x[from] - 8 * c.y[from] * c.dx[k] / c.dy[k];
}

bool chain_turns_nonneg(const POINT_CHAIN& c, i32 i, i32 j) {
  // Only the points strictly between i and j are looked at; if there are none, the answer is true.
  return find_up(std::max(i + 1, 0), std::min(j, c.segs()) - 1, [&](i32 k) { return c.turn[k] < 0; }) < 0;
}
bool chain_turns_nonpos(const POINT_CHAIN& c, i32 i, i32 j) {
  return find_up(std::max(i + 1, 0), std::min(j, c.segs()) - 1, [&](i32 k) { return c.turn[k] > 0; }) < 0;
}

PEAKS chain_peaks(const POINT_CHAIN& c) {
  PEAKS peaks;
  if (c.count < 3) return peaks;
  // The height before the chain counts as 0, so a first point above it is a rise already. Level
  // points change nothing, and a flat top is reported by its first point: heights 0 3 3 1 4 give
  // the peaks 1 and 4, the last one added after the loop.
  i32 value = 0, rising = -1;
  for (i32 k = 0; k < c.count; ++k) {
    if (c.y[k] > value) rising = k;
    if (c.y[k] < value && rising >= 0) peaks.add(rising), rising = -1;
    value = c.y[k];
  }
  if (rising >= 0) peaks.add(rising);
  return peaks;
}

PEAKS chain_peaks_hyst(const POINT_CHAIN& c) {
  constexpr i32 LEAST = 2;
  PEAKS peaks;
  if (c.count < 3) return peaks;
  i32 value = 0, rising = -1;
  for (i32 k = 0; k < c.count; ++k) {
    // Compared with the last height accepted, not with the point before, so that slow climbs add
    // up: after 5, a 7 is skipped but an 8 counts. The peak reported can therefore be up to 2
    // lower than a skipped neighbour.
    if (std::abs(c.y[k] - value) <= LEAST) continue;
    if (c.y[k] > value) rising = k;
    if (c.y[k] < value && rising >= 0) peaks.add(rising), rising = -1;
    value = c.y[k];
  }
  if (rising >= 0) peaks.add(rising);
  return peaks;
}

FEET chain_peak_feet(const POINT_CHAIN& c, i32 peak) {
  return c.has(peak) ? FEET{foot(c, peak, -1, false), foot(c, peak, 1, false)} : FEET{};
}
FEET chain_peak_feet_strict(const POINT_CHAIN& c, i32 peak) {
  return c.has(peak) ? FEET{foot(c, peak, -1, true), foot(c, peak, 1, true)} : FEET{};
}

BROAD_PEAKS chain_count_peaks(const POINT_CHAIN& c, i32 depth) {
  BROAD_PEAKS broad;
  for (const i32 next : chain_peaks(c)) {
    const FEET feet = chain_peak_feet(c, next);
    const i32 last = broad.count - 1;
    if (last >= 0) {
      i32& current = broad.at[last];
      // The dip must be deeper than `depth` seen from both peaks. With depth 3, peaks of 10 and 8
      // around a valley of 6 become one, since 8 - 6 is too little; the higher peak stays, with
      // the right foot of the second.
      const bool apart = c.y[current] - c.y[broad.feet[last].right] > depth && c.y[next] - c.y[feet.left] > depth;
      if (!apart) {
        if (c.y[next] > c.y[current]) current = next;
        broad.feet[last].right = feet.right;
        continue;
      }
    }
    // The feet go in first, while `count` is still the place of the new peak.
    broad.feet[broad.count] = feet;
    broad.add(next);
  }
  if (broad.count == 1 && c.y[broad[0]] < depth) broad.count = 0;
  return broad;
}

RUN chain_straight_run(const POINT_CHAIN& c, i32 angle, i32 tolerance, bool ends_at_miss) {
  RUN best;
  const bool is_fixed = std::abs(angle) < ANY_ANGLE;
  for (i32 k = 0; k < c.segs(); ++k) {
    // Without a fixed angle, each piece in turn sets the direction for the run that starts with
    // it.
    const i32 way = is_fixed ? angle : c.angle[k];
    const auto fits = [&](i32 direction) { return std::abs(direction - way) <= tolerance; };
    if (!fits(c.angle[k])) continue;
    RUN run{k, k + 1, c.dx[k]};
    for (i32 m = k + 1; m < c.segs(); ++m) {
      if (!fits(c.angle[m])) {
        if (ends_at_miss) break;
        continue;
      }
      // Fitting pieces are not enough, as small errors could add up to a bend: the straight lines
      // from the start to both ends of piece m must fit too. Pieces passed over add nothing to the
      // length.
      if (fits(chain_angle(c, k, m)) && fits(chain_angle(c, k, m + 1))) run.length += c.dx[m], run.end = m + 1;
    }
    if (run.length > best.length) best = run;
  }
  return best;
}

std::optional<SWING> chain_find_zigzag(const POINT_CHAIN& c, i32 from, i32 angle, i32 lo, i32 hi) {
  const i32 sign = angle >= 1 ? 1 : -1, steep = std::abs(angle);
  for (i32 first = from; first < c.segs(); ++first) {
    // A negative `from` brings in the edge that climbs from 0 to the first point, as a step one
    // column wide that starts at x = -1.
    const i32 way = first < 0 ? int_atan_deg(1, c.y[0]) : c.angle[first];
    if (sign * way <= steep) continue;
    const i32 start = first < 0 ? -1 : c.x[first];
    for (i32 second = first + 1; second < c.segs(); ++second) {
      const i32 length = c.x[second + 1] - start;
      // Looks for a steep piece the other way that ends at least `lo` from the start and less than
      // `hi`. With 3 and 8, one that ends after 2 columns is passed over and one after 5 is taken;
      // if the first wide enough ends after 10, the search goes on from the next `first`.
      if (-sign * c.angle[second] <= steep || length < lo) continue;
      if (length < hi) return SWING{first + 1, second};
      break;
    }
  }
  return {};
}

namespace {

// Points as they lie from (x, y), in the order of the walk.
template <class POINT>
i32 diagonal_cross(i32 count, POINT point) {
  for (i32 k = 0; k < count; ++k) {
    const auto [u, v] = point(k);
    if (u == 0 && v == 0) return 0;
    // Passes over the points that are still above the diagonal u = v or not yet to the right of
    // the start. The first one on or below it ends the walk.
    if (u <= 0 || v > u) continue;
    if (k == 0) return 0;
    const auto [u0, v0] = point(k - 1);
    // Where the piece meets the diagonal, in 256ths: from (1, 3) to (4, 2), `part` is 4 and
    // `cross` is 10, which gives 640, or 2.5 columns.
    const i32 part = (v0 - u0) - (v - u), cross = u * v0 - u0 * v;
    return cross < 1 || part <= 0 ? 0 : (256 * cross + part / 2) / part;
  }
  return 0;
}

}  // namespace

i32 chain_diagonal_cross_start(const POINT_CHAIN& c, i32 x, i32 y) {
  return diagonal_cross(c.count, [&](i32 k) { return std::pair(c.x[k] - x, c.y[k] - y); });
}
i32 chain_diagonal_cross_end(const POINT_CHAIN& c, i32 x, i32 y) {
  const i32 last = c.segs();
  // Counts x backwards from the last point, so that the same walk runs in from the right.
  return diagonal_cross(c.count, [&](i32 k) { return std::pair(c.x[last] - c.x[last - k] - x, c.y[last - k] - y); });
}

i32 fit_span_if_straight(const EDGE_PROFILE& profile, i32 i, i32 j) {
  const POINT_CHAIN& c = profile.fit;
  if (!c.has(i) || !c.has(j)) return 0;
  const i32 length = c.x[j] - c.x[i];
  // With fewer than two pieces there is no point in between that could stray from the line.
  if (j - i < 2) return length;
  const i32 slope = div_round(256 * (c.y[j] - c.y[i]), length);
  const i32 band = band_width(fit_tolerance(profile.count, profile.range), chain_angle(c, i, j));
  const bool is_straight = find_up(i + 1, j - 1, [&](i32 k) {
                             // The height of point k above or below the line from i to j, in
                             // 256ths: from (0, 0) to (10, 5) the slope is 128, and a point (4, 3)
                             // gives -768 + 512 = -256, one row off.
                             return std::abs(256 * (c.y[i] - c.y[k]) + (c.x[k] - c.x[i]) * slope) > band;
                           }) < 0;
  return is_straight ? length : 0;
}

i32 run_sequence_code(VALUES runs, i32 rows) {
  constexpr i32 MOST = 5, NO_INK = 7;
  i32 taken = 0, code = 0, last = -1, lasts = 0;
  for (std::size_t i = 0; i < runs.size(); ++i) {
    lasts = i > 0 && runs[i] == runs[i - 1] ? lasts + 1 : 1;
    // With `rows` above 0, a value counts once, at the moment it has been repeated `rows` times;
    // shorter stretches are ignored. With 0, every entry counts.
    if (rows > 0 && lasts != rows + 1) continue;
    if (++taken > MOST) return -1;
    const i32 value = runs[i] ? runs[i] : NO_INK;
    // One octal digit for each change, with 7 in place of 0 so that it is not lost in front: 1 1 2
    // 2 0 0 with `rows` 1 gives the digits 1 2 7, which is 87. A repeated value adds no digit, yet
    // counts towards the limit of five.
    if (value != last) code = code * 8 + value;
    last = value;
  }
  return code;
}

}  // namespace zenk
