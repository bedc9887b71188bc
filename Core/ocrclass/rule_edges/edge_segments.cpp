#include "Core/ocrclass/rule_edges/edge_segments.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <span>

namespace zenk {

namespace {

constexpr f64 COLUMN_TOLERANCE = 2.25;  // how far an edge may wander along a column
constexpr i32 LONG = 38;                // pixels; from here on an edge tells how the page slopes
constexpr i32 WINDOW = 10;              // points at an end whose mean is its fitted place

// The middle one of five steps in a row, and the direction that three of them take while no other has more than one; 4:
// none. The first step is in the high bits.
constexpr int NONE = 4;
constexpr i32 WINDOWS = 1 << 10;
struct MIDDLE_STEP {
  u8 main;
  i8 x, y;
};
constexpr auto MIDDLE_STEPS = [] {
  std::array<MIDDLE_STEP, WINDOWS> table{};
  for (i32 window = 0; window < WINDOWS; ++window) {
    i32 counts[4] = {}, most = 0;
    for (i32 step = 0; step < 5; ++step) ++counts[window >> 2 * step & 3];
    for (i32 d = 1; d < 4; ++d)
      if (counts[d] > counts[most]) most = d;
    bool is_clear = counts[most] >= 3;
    for (i32 d = 0; d < 4; ++d) is_clear = is_clear && (d == most || counts[d] <= 1);
    const I2COORD step = step_vector(window >> 4 & 3);
    table[window] = {static_cast<u8>(is_clear ? most : NONE), static_cast<i8>(step.x), static_cast<i8>(step.y)};
  }
  return table;
}();

// A point of a chain. The index runs on to the step count, which stands for the start.
struct PLACE {
  i32 index = 0, x = 0, y = 0;

  I2COORD point() const { return {static_cast<i16>(x), static_cast<i16>(y)}; }
  void move(int code, i32 steps) {
    const I2COORD v = step_vector(code);
    x += steps * v.x, y += steps * v.y, index += steps;
  }
};

// Points of a chain side by side, by that index. Only those around one run are known at a time: most of a chain lies
// far from any line.
class CHAIN {
 public:
  void open(const POLY_STEP& outline) {
    outline_ = &outline;
    const std::size_t count = static_cast<std::size_t>(outline.count);
    if (points_.size() < count + 4) points_.resize(count + 4);  // the last byte has spare codes
  }
  // Reads the points from one place to another one.
  void read(const PLACE& from, i32 end) {
    I2COORD at = from.point();
    i32 i = from.index;
    for (; i % 4 != 0 && i <= end; ++i) {
      point(i) = at;
      at += step_vector(code(i));
    }
    for (; i <= end && i < count(); i += 4) {
      const std::array<I2COORD, 5>& ways = WAYS[outline_->steps.data()[i / 4]];
      for (i32 k = 0; k < 4; ++k) point(i + k) = at + ways[k];
      at += ways[4];
    }
    if (end == count()) point(end) = outline_->start;
  }
  // Reads one more point before the first, or behind the last.
  void read_before(i32 i) { point(i - 1) = point(i) - step_vector(code(i - 1)); }
  void read_behind(i32 i) { point(i + 1) = point(i) + step_vector(code(i)); }
  const POLY_STEP& outline() const { return *outline_; }
  i32 count() const { return outline_->count; }
  I2COORD operator[](i32 i) const { return points_[i]; }
  int code(i32 i) const { return step_code_at(*outline_, i); }

 private:
  // How far the four steps of a byte lead: the ways before each, and behind all.
  static constexpr auto WAYS = [] {
    std::array<std::array<I2COORD, 5>, 256> table{};
    for (std::size_t codes = 0; codes < 256; ++codes)
      for (std::size_t i = 0; i < 4; ++i)
        table[codes][i + 1] = table[codes][i] + step_vector(static_cast<int>(codes >> 2 * i & 3));
    return table;
  }();
  I2COORD& point(i32 i) { return points_[i]; }

  const POLY_STEP* outline_ = nullptr;
  std::vector<I2COORD> points_;  // the room is used again for the next chain
};

// The mean of so many points from one on, forwards or backwards, but none past `limit`.
F4COORD mean_point(const CHAIN& chain, i32 from, i32 points, i32 limit) {
  const i32 lo = from <= limit ? from : std::max(from - points + 1, limit);
  const i32 hi = from <= limit ? std::min(from + points - 1, limit) : from;
  i32 x = 0, y = 0;
  for (i32 i = lo; i <= hi; ++i) x += chain[i].x, y += chain[i].y;
  const f32 n = static_cast<f32>(hi - lo + 1);
  return {static_cast<f32>(x) / n, static_cast<f32>(y) / n};
}

F4COORD as_float(I2COORD p) { return {static_cast<f32>(p.x), static_cast<f32>(p.y)}; }

// The line through the middle of an edge, to which its ends are trimmed.
struct MIDDLE_LINE {
  F4COORD point, way;
  f64 limit;      // largest squared distance of the edge
  f64 allowance;  // by which the squared distance may grow towards the end

  f64 distance(I2COORD at) const { return cross(as_float(at) - point, way); }
};

// The last place on the way from `at` to the end of the edge before the outline leaves the line for good. From `at` it
// first goes inwards to the line.
template <i32 OUTWARDS>
i32 trim_end(const CHAIN& chain, const MIDDLE_LINE& line, i32 at, i32 middle, i32 end) {
  f64 before = line.distance(chain[at]);
  while (before * before > line.limit && at != middle) before = line.distance(chain[at -= OUTWARDS]);
  i32 best = at;
  f64 best2 = before * before, limit = best2 + line.allowance;
  while (at != end) {
    at += OUTWARDS;
    const f64 here = line.distance(chain[at]), here2 = here * here, before2 = before * before;
    if (here2 > line.limit) break;
    if (here * before > 0) {
      if (here2 <= best2 || here2 < limit) best = at, best2 = here2;
    } else if (before2 >= here2) {  // across the line
      best = at, best2 = here2;
      limit = std::max(before2, here2 + line.allowance);
    } else {
      best = at - OUTWARDS, best2 = before2;
      limit = std::max(before2 + line.allowance, here2);
    }
    before = here;
  }
  return best;
}

// Moves both ends to where the outline runs along the line of the edge's middle. At first the edge went from one end of
// the run to the other.
void trim_segment_ends(const CHAIN& chain, DIRECTION d, f64 tolerance, i32 window, i32 run_start, i32 run_end,
                       i32& start, i32& end) {
  constexpr f64 ALLOWANCE = 1.5;
  const i32 middle = (start + end) / 2;
  const i32 inset = std::clamp((end - start) / 4, 10, 20);
  i32 first = std::min(start + inset, middle), last = std::max(end - inset, middle);
  MIDDLE_LINE line;
  const bool is_straight = place_along(chain[run_end], d) - place_along(chain[run_start], d) == run_end - run_start;
  if (is_straight && run_start <= first && last <= run_end) {
    first = run_start, last = run_end;  // nothing is to be found out between them
    line.point = as_float(chain[first]);
    line.way = as_float(step_vector(d));
  } else {
    line.point = mean_point(chain, first, window, middle);
    line.way =
        middle - first + 1 < window ? as_float(step_vector(d)) : mean_point(chain, last, window, middle) - line.point;
  }
  const f64 length2 = dot(line.way, line.way);
  line.limit = tolerance * tolerance * length2;
  line.allowance = ALLOWANCE * length2;
  start = trim_end<-1>(chain, line, first, middle, start);
  end = trim_end<1>(chain, line, last, middle, end);
}

// Whether nine in ten points of a long edge lie on one row.
bool is_flat_row(const CHAIN& chain, i32 start, i32 end) {
  constexpr i32 REACH = 4;  // rows on either side of the start
  const i32 length = std::abs(chain[end].x - chain[start].x), y = chain[start].y;
  if (length <= LONG) return false;
  i32 counts[2 * REACH + 1] = {};
  while (start < end) {
    const int code = chain.code(start);
    const i32 steps = std::min(count_equal_steps(chain.outline(), start, code), end - start);
    const i32 off = chain[start].y - y;
    if (std::abs(off) <= REACH) counts[off + REACH] += is_row(static_cast<DIRECTION>(code)) ? steps : 1;
    start += steps;
  }
  return *std::max_element(std::begin(counts), std::end(counts)) > 9 * length / 10;
}

// Places the ends on the line through the means of the edge around them. Without it the means would stand for places
// too far outwards, and every edge would seem flatter than it is.
void fit_ends(DIRECTION d, F4COORD near_start, F4COORD near_end, EDGE_SEGMENT& segment) {
  const f32 way = place_along(near_end, d) - place_along(near_start, d);
  const f32 slope = way >= WINDOW ? (place_across(near_end, d) - place_across(near_start, d)) / way : 0;
  const auto fit = [&](I2COORD end, F4COORD mean) {
    const auto along = static_cast<f32>(place_along(end, d));
    const f32 across = place_across(mean, d) + slope * (along - place_along(mean, d));
    return is_row(d) ? F4COORD{static_cast<f32>(end.x), across} : F4COORD{across, static_cast<f32>(end.y)};
  };
  segment.fitted_start = fit(segment.start, near_start);
  segment.fitted_end = fit(segment.end, near_end);
}

// A straight run as the chain shows it at first sight.
struct RUN {
  i32 outline_number;
  DIRECTION direction;
  PLACE start, end;
};

// The chain's last segment so far ends at `taken`; the new one may not reach behind that.
void add_edge_segment(CHAIN& chain, POLY_STEP& outline, const RUN& run, f64 tolerance, i32& taken,
                      std::vector<EDGE_SEGMENT>& segments) {
  const DIRECTION d = run.direction;
  i32 start = std::max(run.start.index, std::min(taken + 1, run.end.index)), end = run.end.index;
  if (start == end) return;
  chain.read(run.start, end);
  i32 window = WINDOW;
  if (is_row(d) && is_flat_row(chain, start, end)) tolerance = 2.0, window = 40;

  const i32 run_start = start, run_end = end;
  // Around the corners at both ends, which turn to the left.
  const int before = (d + 3) & 3, behind = (d + 1) & 3;
  for (i32 off = 0; off < tolerance && start > 0 && start > taken; --start) {
    const int code = chain.code(start - 1);
    if (code != d && code != before) break;
    chain.read_before(start);
    off += code != d;
  }
  for (i32 off = 0; off < tolerance && end < chain.count(); ++end) {
    const int code = chain.code(end);
    if (code != d && code != behind) break;
    chain.read_behind(end);
    off += code != d;
  }
  trim_segment_ends(chain, d, tolerance, window, run_start, run_end, start, end);
  const I2COORD a = chain[start], b = chain[end];
  if (place_along(b, d) <= place_along(a, d)) return;

  EDGE_SEGMENT& segment = segments.emplace_back();
  segment.start = a;
  segment.end = b;
  segment.start_index = start;
  segment.end_index = end;
  fit_ends(d, mean_point(chain, start, window, end), mean_point(chain, end, window, start), segment);
  segment.outline = &outline;
  segment.outline_number = run.outline_number;
  taken = end;
}

// The place on which a run goes on: a mean in which each step counts a tenth, and all before it the rest.
class RUN_MEAN {
 public:
  void begin(i32 place) { mean_ = static_cast<f32>(place), place_ = place, steps_ = 0; }
  // Takes one more step; false, and nothing changes, when it lies too far aside.
  bool add(i32 place, f32 tolerance) {
    if (place != place_) {
      // Steps on one place only bring the mean closer, so they are taken in at once.
      const f32 mean = static_cast<f32>(place_) + (mean_ - static_cast<f32>(place_)) * POWERS[std::min(steps_, MOST)];
      if (std::abs(mean - static_cast<f32>(place)) > tolerance) return false;
      mean_ = mean, place_ = place, steps_ = 0;
    }
    ++steps_;
    return true;
  }
  void add_straight(i32 steps) { steps_ += steps; }

 private:
  static constexpr f32 INERTIA = 0.9f;
  static constexpr i32 MOST = 100;
  static constexpr auto POWERS = [] {
    std::array<f32, MOST + 1> powers{1};
    for (std::size_t i = 1; i < powers.size(); ++i) powers[i] = INERTIA * powers[i - 1];
    return powers;
  }();
  f32 mean_ = 0;  // before the steps on `place_`
  i32 place_ = 0, steps_ = 0;
};

void find_runs(const POLY_STEP& outline, i32 outline_number, f64 row_tolerance, std::vector<RUN>& runs) {
  const i32 n = outline.count;
  if (n < 4) return;
  const f32 tolerances[] = {static_cast<f32>(COLUMN_TOLERANCE), static_cast<f32>(row_tolerance)};
  int run = NONE;    // direction of the open run
  PLACE start, end;  // and its ends; the latter behind its latest step
  PLACE at{0, outline.start.x, outline.start.y};
  RUN_MEAN mean;
  u32 window = 0;
  for (const i32 i : {n - 2, n - 1, 0, 1}) window = window << 2 | static_cast<u32>(step_code_at(outline, i));
  while (at.index < n) {
    const i32 ahead = at.index + 2 < n ? at.index + 2 : at.index + 2 - n;
    window = (window << 2 | static_cast<u32>(step_code_at(outline, ahead))) & (WINDOWS - 1);
    const MIDDLE_STEP& step = MIDDLE_STEPS[window];
    const int d = step.main;
    if (d == NONE) {
      at.x += step.x, at.y += step.y, ++at.index;
      continue;
    }
    const i32 place = d & 1 ? at.x : at.y;
    // Between two straight stretches the dots of a halftone may lead the chain back, even behind where the run began.
    const bool goes_on =
        d == run && place_along(at, static_cast<DIRECTION>(d)) >= place_along(start, static_cast<DIRECTION>(d));
    if (!goes_on || !mean.add(place, tolerances[~d & 1])) {
      if (run != NONE) runs.push_back({outline_number, static_cast<DIRECTION>(run), start, end});
      run = d;
      start = at;
      mean.begin(place);
    }
    at.x += step.x, at.y += step.y, ++at.index;
    if (window == static_cast<u32>(d) * (WINDOWS / 3)) {  // straight on: the same holds as far as the codes do
      const i32 more = count_equal_steps(outline, at.index + 2, d);
      at.move(d, more);
      mean.add_straight(more);
    }
    end = at;
  }
  if (run != NONE) runs.push_back({outline_number, static_cast<DIRECTION>(run), start, end});
}

// Where on the page long runs are near. Every line has an edge with long runs, if only between the words that touch it,
// while most edges of a page's letters lie far from any.
class LONG_RUNS {
 public:
  LONG_RUNS(const LINE_WORK_RECORD& work, const I2BOX& area)
      : work_(work),
        rows_(area.x0, area.x1, area.y0, area.y1),
        columns_(area.y0, area.y1, area.x0, area.x1),
        long_(work.long_run),
        reach_(work_image_resolution(work) / 2) {}

  // Whether it can have any.
  bool is_large(const I2BOX& box) const { return std::max(box.width(), box.height()) >= long_; }
  void add(const RUN& run, const POLY_STEP& outline) {
    if (long_ == 0) return;
    const bool row = is_row(run.direction);
    I2COORD from = run.start.point(), to = run.end.point();
    if (!row) std::swap(from.x, from.y), std::swap(to.x, to.y);
    // The start of the chain parts the run on which it lies: then one half has half the length.
    const bool is_part = run.start.index == 0 || run.end.index == outline.count;
    if (std::abs(to.x - from.x) < std::max(is_part ? long_ / 2 : long_, 1)) return;
    if (from.x > to.x) std::swap(from, to);
    (row ? rows_ : columns_).mark(from, to, reach_, thickness_at(run, outline));
  }
  bool has_near(const RUN& run) const {
    if (long_ == 0) return true;
    return is_row(run.direction) ? rows_.holds(run.start.x, run.start.x, run.start.y, run.start.y)
                                 : columns_.holds(run.start.y, run.start.y, run.start.x, run.start.x);
  }
  bool has_near(const I2BOX& box) const {
    return long_ == 0 || rows_.holds(box.x0, box.x1, box.y0, box.y1) || columns_.holds(box.y0, box.y1, box.x0, box.x1);
  }

 private:
  // Cells that are long in the direction of the runs.
  class MAP {
   public:
    MAP(i32 along_lo, i32 along_hi, i32 across_lo, i32 across_hi)
        : along_(along_lo),
          across_(across_lo),
          width_((along_hi - along_lo) / ALONG + 1),
          height_((across_hi - across_lo) / ACROSS + 1),
          cells_(static_cast<std::size_t>(width_ * height_)) {}
    // What lies along an edge and beyond its ends, and so far aside.
    void mark(I2COORD from, I2COORD to, i32 reach, i32 aside) {
      const i32 first = std::max((from.x - reach - along_) / ALONG, 0);
      const i32 last = std::min((to.x + reach - along_) / ALONG, width_ - 1);
      for (i32 x = first; x <= last; ++x) {
        const i32 middle = along_ + x * ALONG + ALONG / 2;
        const i32 place = from.y + (to.y - from.y) * (middle - from.x) / (to.x - from.x) - across_;
        const i32 upper = (place + std::min(aside, 0)) / ACROSS - 1, lower = (place + std::max(aside, 0)) / ACROSS + 1;
        for (i32 y = std::max(upper, 0); y <= std::min(lower, height_ - 1); ++y) cells_[y * width_ + x] = 1;
      }
    }
    bool holds(i32 from, i32 to, i32 top, i32 bottom) const {
      for (i32 y = (top - across_) / ACROSS; y <= (bottom - across_) / ACROSS; ++y)
        for (i32 x = (from - along_) / ALONG; x <= (to - along_) / ALONG; ++x)
          if (cells_[y * width_ + x]) return true;
      return false;
    }

   private:
    static constexpr i32 ALONG = 64, ACROSS = 8;  // pixels
    i32 along_, across_, width_, height_;
    std::vector<u8> cells_;
  };

  // How far the ink reaches behind the run when that is a stroke, else 0: so far off may its other edge be, which
  // halftone dots or letters may have cut into short runs.
  i32 thickness_at(const RUN& run, const POLY_STEP& outline) const {
    const PIXELS& image = work_.image;
    if (image.bits_per_pixel() != 1) return 0;
    const bool inverse = poly_test_flag(outline, POLY_INVERSE), row = is_row(run.direction);
    const i32 step = (run.direction == EAST || run.direction == NORTH) != inverse ? -1 : 1;
    const i32 most = static_cast<i32>(work_.thickest_line) + 1;
    const auto depth_at = [&](i32 x, i32 y) {
      i32& across = row ? y : x;
      across += step < 0 ? -2 : 1;  // the edge may wander by a pixel
      if (x < 0 || y < 0 || x >= image.x_size() || y >= image.y_size()) return 0;
      const i32 room = step < 0 ? across + 1 : (row ? image.y_size() : image.x_size()) - across;
      const i32 end = std::min(most, room);
      const u8* at = image.image_data(x, y);
      i32 depth = 0;
      if (row)
        for (const u32 pixel = 0x80u >> x % 8; depth < end && ((*at & pixel) != 0) != inverse; ++depth)
          at += step * image.bytes_per_line();
      else
        while (depth < end && ((*image.image_data(x, y) << x % 8 & 0x80) != 0) != inverse) ++depth, x += step;
      return depth;
    };
    std::array<i32, 5> depths{};
    for (i32 i = 0; i < 5; ++i) {
      depths[i] = depth_at(run.start.x + (run.end.x - run.start.x) * (i + 1) / 6,
                           run.start.y + (run.end.y - run.start.y) * (i + 1) / 6);
      if (i == 2 && depths[0] == depths[1] && depths[1] == depths[2]) break;  // the median already
    }
    if (depths[0] != depths[1] || depths[1] != depths[2]) std::ranges::sort(depths);
    return depths[2] < most ? step * depths[2] : 0;
  }

  const LINE_WORK_RECORD& work_;
  MAP rows_, columns_;
  i32 long_, reach_;
};

// --- Skew ---

i32 length_along(const EDGE_SEGMENT& segment, DIRECTION d) {
  return std::abs(place_along(segment.end, d) - place_along(segment.start, d));
}

// Whether most of the edges' length is made of long runs without a step aside, as in drawings that were never scanned.
bool segments_axis_aligned(const EDGE_LISTS& segments) {
  constexpr i32 RUN = 6, LONG_RUN = 31;
  constexpr i32 ROWS = 3;                               // an edge is looked at on so many
  constexpr f64 LEAST_LONG = 0.7, LEAST_ALL = 0.85;     // shares of the total length
  constexpr f64 SEGMENT_LONG = 0.6, SEGMENT_ALL = 0.7;  // and of one edge's
  i64 total = 0, candidates = 0, total_long = 0, total_all = 0;
  const auto may_count = [](const EDGE_SEGMENT& segment, DIRECTION d) {
    return length_along(segment, d) >= LONG_RUN &&
           std::abs(place_across(segment.end, d) - place_across(segment.start, d)) < ROWS;
  };
  for (const DIRECTION d : {EAST, NORTH, WEST, SOUTH})
    for (const EDGE_SEGMENT& segment : segments[d]) {
      const i32 length = length_along(segment, d);
      total += length;
      if (may_count(segment, d)) candidates += length;
    }
  if (static_cast<f64>(candidates) <= LEAST_ALL * static_cast<f64>(total)) return false;

  for (const DIRECTION d : {EAST, NORTH, WEST, SOUTH})
    for (const EDGE_SEGMENT& segment : segments[d]) {
      if (!may_count(segment, d)) continue;
      const i32 first_row = std::min(place_across(segment.start, d), place_across(segment.end, d));
      i32 in_long[ROWS] = {}, in_all[ROWS] = {};
      PLACE at{segment.start_index, segment.start.x, segment.start.y};
      for (i32 run = 0; at.index <= segment.end_index;) {
        const bool is_end = at.index == segment.end_index;
        const int code = is_end ? NONE : step_code_at(*segment.outline, at.index);
        if (code == d) {
          ++run;
        } else {
          const i32 row = place_across(at, d) - first_row;
          if (run >= RUN && row >= 0 && row < ROWS) {
            in_all[row] += run;
            if (run >= LONG_RUN) in_long[row] += run;
          }
          run = 0;
          if (is_end) break;
        }
        at.move(code, 1);
      }
      const f64 length = length_along(segment, d);
      for (i32 row = 0; row < ROWS; ++row)
        if (in_long[row] > SEGMENT_LONG * length && in_all[row] > SEGMENT_ALL * length) {
          total_long += in_long[row];
          total_all += in_all[row];
          break;
        }
    }
  return static_cast<f64>(total_long) > LEAST_LONG * static_cast<f64>(total) &&
         static_cast<f64>(total_all) > LEAST_ALL * static_cast<f64>(total);
}

// Long edges tell the slope of their own band, and ever less that of bands farther away.
void vote_for_skew(DIRECTION d, const EDGE_LISTS& segments, i32 first, std::span<SKEW_TABLE::VOTES> bands) {
  constexpr f32 FALL = 0.04f;  // with the square of the distance
  std::vector<SKEW_TABLE::VOTES> votes(bands.size());
  i32 voters = 0;
  F4COORD sum;
  for (const DIRECTION side : {d, opposite(d)})
    for (const EDGE_SEGMENT& segment : segments[side]) {
      const F4COORD way = segment.fitted_end - segment.fitted_start;
      const f32 along = is_row(d) ? way.x : way.y, across = is_row(d) ? way.y : way.x, length = std::abs(along);
      sum += side == d ? way : F4COORD{-way.x, -way.y};
      if (length <= LONG) continue;
      ++voters;
      const f32 middle = (place_across(segment.fitted_start, d) + place_across(segment.fitted_end, d)) / 2;
      const i32 band =
          std::clamp(static_cast<i32>(middle) / SKEW_TABLE::BAND - first, 0, static_cast<i32>(bands.size()) - 1);
      // A pixel more or less at an end tells less, the longer an edge is.
      votes[band].slopes += across / along * length * length;
      votes[band].weight += length * length;
    }
  if (voters == 0) {
    const f32 along = is_row(d) ? sum.x : sum.y, across = is_row(d) ? sum.y : sum.x;
    std::ranges::fill(bands, SKEW_TABLE::VOTES{along != 0 ? across / along : 0, 1});
    return;
  }
  std::ranges::fill(bands, SKEW_TABLE::VOTES{});
  for (std::size_t k = 0; k < votes.size(); ++k) {
    if (votes[k].weight == 0) continue;
    for (std::size_t i = 0; i < bands.size(); ++i) {
      const f32 distance = static_cast<f32>(i) - static_cast<f32>(k), share = 1 / (1 + FALL * distance * distance);
      bands[i].slopes += share * votes[k].slopes;
      bands[i].weight += share * votes[k].weight;
    }
  }
}

// Turns every edge around its middle to the slope of its place.
template <DIRECTION AXIS>
void align_segments(const SKEW_TABLE& table, std::vector<EDGE_SEGMENT>& segments) {
  constexpr bool ROWS = is_row(AXIS);
  for (EDGE_SEGMENT& segment : segments) {
    F4COORD &a = segment.fitted_start, &b = segment.fitted_end;
    f32 &across_a = ROWS ? a.y : a.x, &across_b = ROWS ? b.y : b.x;
    const f32 middle = (across_a + across_b) / 2, slope = table.slope_at(middle);
    const f32 half = slope * (ROWS ? b.x - a.x : b.y - a.y) / 2;
    across_a = middle - half, across_b = middle + half;
    segment.offset = edge_offset(AXIS, a, b, slope);
  }
}
constexpr auto align_row_segments = align_segments<EAST>;
constexpr auto align_column_segments = align_segments<NORTH>;

}  // namespace

void extract_edge_segments(const LINE_WORK_RECORD& work, std::span<POLY_STEP* const> outlines, EDGE_LISTS& segments) {
  constexpr i32 SPECK = 2;  // pixels; a halftone has thousands
  I2BOX area;
  for (const POLY_STEP* outline : outlines) area |= outline->box;
  LONG_RUNS long_runs(work, work.long_run == 0 ? I2BOX(0, 0, 0, 0) : area);
  std::vector<RUN> runs;
  std::vector<i32> small;  // that are no specks
  for (i32 i = 0; i < std::ssize(outlines); ++i) {
    const POLY_STEP& outline = *outlines[i];
    if (long_runs.is_large(outline.box))
      find_runs(outline, i, work.row_tolerance, runs);
    else if (std::max(outline.box.width(), outline.box.height()) > SPECK)
      small.push_back(i);
  }
  for (const RUN& run : runs) long_runs.add(run, *outlines[run.outline_number]);
  for (const i32 i : small)
    if (const POLY_STEP& outline = *outlines[i]; long_runs.has_near(outline.box))
      find_runs(outline, i, work.row_tolerance, runs);

  CHAIN chain;
  i32 outline_number = -1, taken = -1;
  for (const RUN& run : runs) {
    if (!long_runs.has_near(run)) continue;
    POLY_STEP& outline = *outlines[run.outline_number];
    if (run.outline_number != outline_number) {
      outline_number = run.outline_number, taken = -1;
      chain.open(outline);
    }
    add_edge_segment(chain, outline, run, is_row(run.direction) ? work.row_tolerance : COLUMN_TOLERANCE, taken,
                     segments[run.direction]);
  }
}

void estimate_skew_field(LINE_WORK_RECORD& work, const I2BOX& area, EDGE_LISTS& segments) {
  const bool is_aligned = segments_axis_aligned(segments);
  for (const DIRECTION d : {EAST, NORTH}) {
    SKEW_TABLE& table = is_row(d) ? work.row_skew : work.column_skew;
    const i32 last = static_cast<i32>(table.bands.size()) - 1;
    const i32 from = is_row(d) ? area.y0 : area.x0, to = is_row(d) ? area.y1 : area.x1;
    const auto first_band = table.bands.begin() + std::clamp(from / SKEW_TABLE::BAND, 0, last);
    const auto bands = std::span(first_band, table.bands.begin() + std::clamp(to / SKEW_TABLE::BAND, 0, last) + 1);
    if (is_aligned)
      std::ranges::fill(bands, SKEW_TABLE::VOTES{0, 1});
    else
      vote_for_skew(d, segments, static_cast<i32>(first_band - table.bands.begin()), bands);
  }
  for (const DIRECTION d : {EAST, WEST}) align_row_segments(work.row_skew, segments[d]);
  for (const DIRECTION d : {NORTH, SOUTH}) align_column_segments(work.column_skew, segments[d]);
}

f32 edge_offset(const LINE_WORK_RECORD& work, DIRECTION d, F4COORD a, F4COORD b) {
  const f32 middle = (place_across(a, d) + place_across(b, d)) / 2;
  return edge_offset(d, a, b, work.skew(is_row(d)).slope_at(middle));
}

}  // namespace zenk
