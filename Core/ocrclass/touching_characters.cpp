#include "Core/ocrclass/touching_characters.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <span>
#include <utility>
#include <vector>

#include "Core/ocrclass/line_pair_passes.h"
#include "thresholds/line_removal_thresholds.h"

namespace zenk {

namespace {

// Weighted points, for a line through them.
struct SUMS {
  f64 n = 0, x = 0, y = 0, xx = 0, xy = 0;

  void add(const SUMS& other, f64 sign) {
    n += sign * other.n, x += sign * other.x, y += sign * other.y;
    xx += sign * other.xx, xy += sign * other.xy;
  }
  f64 spread() const { return xx - x * x / n; }
  f64 drift() const { return xy - x * y / n; }
  f64 at(f64 place, f64 slope) const { return y / n + slope * (place - x / n); }
};

// Places along a line, counted from its first end on.
struct LINE_SPAN {
  DIRECTION d;
  i32 origin, length;
  i32 bin;  // on so many places an edge is taken for straight

  template <class POINT>
  i32 place(const POINT& p) const {
    return std::clamp(place_along(p, d) - origin, 0, length);
  }
};

// One edge of a line, with what touches it.
//
// Both edges of a rule are straight over an inch or so, and run side by side. Once it is known where, all that stands
// out of an edge is its own roughness or a part of a character: the foot of one that stands on the line, or the end of
// one that crosses it.
class TOUCHED_EDGE {
 public:
  TOUCHED_EDGE(LINE_SEGMENT& edge, const LINE_SPAN& span, i32 resolution, bool inverse);
  // Finds where both edges run.
  static void fit_rows(TOUCHED_EDGE& a, TOUCHED_EDGE& b);
  // Whether it runs as straight as pixels can: then nothing that stands out of it is its own.
  bool flat_row_line_test() const { return limit_ < ROUGH; }
  // Cuts off what belongs to characters. True when there was any.
  bool cut_bumps(const TOUCHED_EDGE& other);
  // Leaves of the edge what has not been cut off.
  void trim_line_to_row();

 private:
  static constexpr f32 CLEAN = 0.6f, ROUGH = 0.7f;  // pixels by which a straight edge may stand out of its row

  // Steps of one code within a segment.
  struct RUN {
    std::size_t segment;
    OUTLINE_WALKER start;
    i32 index, length;  // steps from the segment's start on
    i32 place;          // the first one along the line
    i32 across;         // of the point that lies farthest outside
    bool along;         // runs along the line
    bool juts = false;  // comes out and goes back in
    bool cut = false;

    f32 middle() const { return static_cast<f32>(place) + static_cast<f32>(along ? length : 0) / 2; }
    i32 end() const { return along ? place + length : place; }
    SUMS points(f64 weight) const {
      const f64 n = weight * length, x = middle(), y = across;
      return {n, n * x, n * y, n * (x * x + (static_cast<f64>(length) * length - 1) / 12), n * x * y};
    }
  };

  void add_runs(std::size_t segment);
  void mark_juts();
  f32 height(f32 place, f32 across) const;  // how far a point stands out of the line
  f32 height(const RUN& run) const { return height(run.middle(), static_cast<f32>(run.across)); }
  // Whether something joins this edge there, or close by.
  bool has_stroke(i32 from, i32 to) const {
    const auto first = covered_.begin() + std::max(from, 0);
    const auto last = covered_.begin() + std::min(to, span_.length);
    return first < last && std::find(first, last, false) != last;
  }
  bool has_stroke(const RUN& run) const { return has_stroke(run.place, run.end()); }
  bool is_character(std::span<const RUN> bump, const TOUCHED_EDGE& other) const;

  LINE_SEGMENT& edge_;
  const LINE_SPAN span_;
  const i32 resolution_;
  const f32 outwards_;  // sign
  std::vector<RUN> runs_;
  std::vector<u8> covered_;  // places with a run of this edge, or beyond its ends
  std::vector<f32> rows_;    // across the line, in the middle of each bin
  f32 limit_ = 0;            // what stands out farther does not belong to the line
};

TOUCHED_EDGE::TOUCHED_EDGE(LINE_SEGMENT& edge, const LINE_SPAN& span, i32 resolution, bool inverse)
    : edge_(edge),
      span_(span),
      resolution_(resolution),
      outwards_((edge.direction == EAST || edge.direction == NORTH) != inverse ? 1.0f : -1.0f),
      covered_(static_cast<std::size_t>(span.length), true),
      rows_(static_cast<std::size_t>(span.length / span.bin + 1)) {
  i32 lo = span.length, hi = 0;
  for (const EDGE_SEGMENT& segment : edge.segments)
    for (const I2COORD end : {segment.start, segment.end})
      lo = std::min(lo, span.place(end)), hi = std::max(hi, span.place(end));
  std::fill(covered_.begin() + lo, covered_.begin() + hi, false);
  for (std::size_t i = 0; i < edge.segments.size(); ++i) add_runs(i);
  mark_juts();
}

// Runs along the line end with their bin.
void TOUCHED_EDGE::add_runs(std::size_t number) {
  const EDGE_SEGMENT& segment = edge_.segments[number];
  const POLY_STEP& outline = *segment.outline;
  const i32 steps = segment.end_index - segment.start_index;
  OUTLINE_WALKER at = segment_start(segment);
  for (i32 index = 0; index < steps;) {
    const OUTLINE_WALKER start = at;
    const int code = at.code();
    const bool along = is_row(static_cast<DIRECTION>(code)) == is_row(span_.d);
    const i32 from = span_.place(at), across = place_across(at, span_.d);
    const i32 room = !along            ? steps
                     : code == span_.d ? span_.bin - from % span_.bin
                                       : (from + span_.bin - 1) % span_.bin + 1;
    const i32 most = std::min(steps - index, room);
    i32 length = 0;
    do {
      ++length;
      if (++at.index == outline.count) at.index = 0;
    } while (length < most && step_code_at(outline, at.index) == code);
    at.x += length * step_vector(code).x, at.y += length * step_vector(code).y;
    const i32 to = span_.place(at), end = place_across(at, span_.d);
    const i32 outermost = outwards_ > 0 ? std::max(across, end) : std::min(across, end);
    runs_.push_back({number, start, index, length, std::min(from, to), outermost, along});
    if (along) std::fill(covered_.begin() + std::min(from, to), covered_.begin() + std::max(from, to), true);
    index += length;
  }
}

void TOUCHED_EDGE::mark_juts() {
  for (std::size_t i = 1; i < runs_.size(); ++i) {
    if (!runs_[i].along || runs_[i - 1].along) continue;
    std::size_t behind = i;
    while (behind < runs_.size() && runs_[behind].along) ++behind;
    if (behind == runs_.size() || runs_[i - 1].segment != runs_[behind].segment) continue;
    if (runs_[i - 1].across != runs_[i].across || runs_[behind].across != runs_[i].across) continue;
    for (std::size_t k = i - 1; k <= behind; ++k) runs_[k].juts = true;
  }
}

f32 TOUCHED_EDGE::height(f32 place, f32 across) const {
  const f32 bin = place / static_cast<f32>(span_.bin) - 0.5f;
  const i32 last = static_cast<i32>(rows_.size()) - 1;
  const i32 i = std::clamp(static_cast<i32>(bin), 0, std::max(last - 1, 0));
  const f32 a = rows_[static_cast<std::size_t>(i)], b = rows_[static_cast<std::size_t>(std::min(i + 1, last))];
  return outwards_ * (across - a - (b - a) * (bin - static_cast<f32>(i)));
}

// Fits parallel lines to the points of both edges around each bin.
void TOUCHED_EDGE::fit_rows(TOUCHED_EDGE& a, TOUCHED_EDGE& b) {
  constexpr std::size_t AROUND = 8;                   // bins on each side; rules of bound books bend
  constexpr f64 FACING_STROKE = 0.05, OUTSIDE = 0.1;  // weights
  constexpr f32 ANY = 1000;
  // What stands farther off does not count, in each round. To begin with all does; but characters only stand out of a
  // line, so what lies farther inside counts for more.
  constexpr f32 REACHES[] = {ANY, ANY, 1.5f, 0.8f};
  struct POINTS {
    SUMS sums;
    f32 middle, across;
    std::size_t bin;
  };
  TOUCHED_EDGE* const edges[2] = {&a, &b};
  std::vector<POINTS> points[2];
  for (const int k : {0, 1})
    for (const RUN& run : edges[k]->runs_)
      if (run.along)
        points[k].push_back({run.points(edges[!k]->has_stroke(run) ? FACING_STROKE : 1), run.middle(),
                             static_cast<f32>(run.across), static_cast<std::size_t>(run.place / a.span_.bin)});
  const std::size_t bins = a.rows_.size();
  std::vector<SUMS> sums[2];
  bool is_first = true;
  for (const f32 reach : REACHES) {
    for (const int k : {0, 1}) {
      sums[k].assign(bins, {});
      f64 n = 0, squares = 0;
      for (const POINTS& p : points[k]) {
        const f64 off = is_first ? 0 : edges[k]->height(p.middle, p.across);
        if (std::abs(off) > reach) continue;
        sums[k][p.bin].add(p.sums, reach == ANY && off > 0 ? OUTSIDE : 1);
        n += p.sums.n, squares += p.sums.n * off * off;
      }
      constexpr f64 OF_PIXELS = 0.3;  // spread of a straight edge
      const f64 spread = n > 0 ? std::sqrt(squares / n) : 0;
      edges[k]->limit_ = CLEAN + static_cast<f32>(std::max(0.0, spread - OF_PIXELS));
    }
    is_first = false;
    SUMS windows[2];
    for (std::size_t i = 0, end = 0; i < bins; ++i) {
      for (; end < std::min(i + AROUND + 1, bins); ++end)
        for (const int k : {0, 1}) windows[k].add(sums[k][end], 1);
      if (i > AROUND)
        for (const int k : {0, 1}) windows[k].add(sums[k][i - AROUND - 1], -1);
      if (windows[0].n < 1 || windows[1].n < 1) continue;
      const f64 spread = windows[0].spread() + windows[1].spread();
      const f64 slope = spread > 1 ? (windows[0].drift() + windows[1].drift()) / spread : 0;
      for (const int k : {0, 1})
        edges[k]->rows_[i] = static_cast<f32>(windows[k].at((static_cast<f64>(i) + 0.5) * a.span_.bin, slope));
    }
  }
}

// Runs that stand out of the row belong to a character when they are too high for a rough edge, or when it joins the
// line close by, on either edge.
bool TOUCHED_EDGE::is_character(std::span<const RUN> bump, const TOUCHED_EDGE& other) const {
  constexpr f32 HIGH = 2;  // pixels, beside the limit
  f32 highest = 0, size = 0;
  i32 from = span_.length, to = 0, steps = 0;
  for (const RUN& run : bump) {
    const f32 h = height(run);
    highest = std::max(highest, h);
    if (run.along) size += h * static_cast<f32>(run.length);
    from = std::min(from, run.place), to = std::max(to, run.end());
    steps += run.length;
  }
  if (highest >= HIGH + limit_) return true;
  const EDGE_SEGMENT& segment = edge_.segments[bump.front().segment];
  const bool at_end =
      bump.front().index == 0 || bump.back().index + bump.back().length == segment.end_index - segment.start_index;
  if (at_end && steps <= touchline_touchchar_MaxTruncSize * resolution_ / 300) return true;
  from -= touchline_touchchar_DistanceFromGap, to += touchline_touchchar_DistanceFromGap;
  if (!flat_row_line_test()) return size >= touchline_touchchar_MinHupSize && other.has_stroke(from, to);
  return other.has_stroke(from, to) || has_stroke(from, to);
}

bool TOUCHED_EDGE::cut_bumps(const TOUCHED_EDGE& other) {
  constexpr f32 LEAST = 0.1f;  // of what comes out and goes back in beside a stroke, on a clean edge
  const auto stands_out = [&](const RUN& run) {
    const f32 h = height(run);
    return !run.cut && (h > limit_ || (run.juts && h > LEAST && flat_row_line_test() && other.has_stroke(run)));
  };
  bool any = false;
  for (auto first = runs_.begin(), end = first; first != runs_.end(); first = end) {
    while (end != runs_.end() && end->segment == first->segment && stands_out(*end)) ++end;
    if (end == first) {
      ++end;
    } else if (is_character({first, end}, other)) {
      any = true;
      for (auto run = first; run != end; ++run) {
        run->cut = true;
        std::fill(covered_.begin() + run->place, covered_.begin() + run->end(), false);
      }
    }
  }
  return any;
}

void TOUCHED_EDGE::trim_line_to_row() {
  std::vector<EDGE_SEGMENT> segments;
  for (auto first = runs_.begin(), end = first; first != runs_.end(); first = end) {
    while (end != runs_.end() && end->segment == first->segment && !end->cut) ++end;
    if (end == first) {
      ++end;
      continue;
    }
    EDGE_SEGMENT segment = edge_.segments[first->segment];
    const i32 left = segment.end_index - segment.start_index - end[-1].index - end[-1].length;
    if (left > 0) set_segment_end(segment, end->start, -left);
    set_segment_start(segment, first->start, first->index);
    segments.push_back(segment);
  }
  edge_.segments = std::move(segments);
}

// Each side of the line is searched for what the strokes on the other side leave there.
void touch_cut_search(TOUCHED_EDGE& a, TOUCHED_EDGE& b) {
  TOUCHED_EDGE::fit_rows(a, b);
  a.cut_bumps(b);
  if (b.cut_bumps(a)) a.cut_bumps(b);
  a.trim_line_to_row();
  b.trim_line_to_row();
}

}  // namespace

void improve_touching_characters(const LINE_WORK_RECORD& work, const POLY_STEP& outline, LINE_SEGMENT& line,
                                 LINE_SEGMENT& partner) {
  if (line.segments.empty() || partner.segments.empty()) return;
  const DIRECTION d = line.direction;
  i32 lo = 2147483647, hi = -2147483647;
  for (const LINE_SEGMENT* edge : {&line, &partner})
    for (const EDGE_SEGMENT& segment : edge->segments)
      for (OUTLINE_WALKER at : {segment_start(segment), segment_end(segment)})
        lo = std::min(lo, place_along(at, d)), hi = std::max(hi, place_along(at, d));
  const LINE_SPAN span{d, lo, hi - lo, std::max<i32>(touchline_touchchar_MeanCalculatingLength, 1)};
  const bool inverse = poly_test_flag(outline, POLY_INVERSE);
  TOUCHED_EDGE a(line, span, work_image_resolution(work), inverse);
  TOUCHED_EDGE b(partner, span, work_image_resolution(work), inverse);
  touch_cut_search(a, b);
  if (touchline_touchchar_DisplayDebugWin && work.draw)
    for (const LINE_SEGMENT* edge : {&line, &partner})
      for (const EDGE_SEGMENT& segment : edge->segments)
        work.draw("Improving touching characters", segment.start, segment.end,
                  edge == &line ? LINE_MARK::FIRST_EDGE : LINE_MARK::SECOND_EDGE);
}

}  // namespace zenk
