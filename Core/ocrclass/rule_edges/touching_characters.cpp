#include "Core/ocrclass/rule_edges/touching_characters.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <optional>
#include <utility>
#include <vector>

#include "Core/ocrclass/rule_edges/line_courses.h"
#include "Core/ocrclass/rule_edges/line_pair_passes.h"
#include "thresholds/line_removal_thresholds.h"

namespace zenk {

namespace {

// A pair of edges as if it lay flat: places count from its first end on.
struct LINE_SPAN {
  DIRECTION d;
  i32 origin, length;
  i32 bin;  // on so many places an edge is taken for straight

  template <class POINT>
  i32 place(const POINT& p) const {
    return std::clamp(place_along(p, d) - origin, 0, length);
  }
};

LINE_SPAN span_of_pair(const LINE_SEGMENT& line, const LINE_SEGMENT& partner) {
  const DIRECTION d = line.direction;
  i32 lo = 2147483647, hi = -2147483647;
  for (const LINE_SEGMENT* edge : {&line, &partner})
    for (const EDGE_SEGMENT& segment : edge->segments)
      for (const I2COORD end : {segment.start, segment.end})
        lo = std::min(lo, place_along(end, d)), hi = std::max(hi, place_along(end, d));
  return {d, lo, hi - lo, std::max<i32>(touchline_touchchar_MeanCalculatingLength, 1)};
}

// One edge of a line, with what touches it.
//
// Once it is known where the line runs, all that stands out of an edge is its own wear or a part of a character: the
// foot of one that stands on the line, or the end of one that crosses it. On worn edges the height of a foot does not
// tell; there its place does, beside a stroke that rises from the line, or across from one.
class TOUCHED_EDGE {
 public:
  TOUCHED_EDGE(LINE_SEGMENT& edge, const LINE_SPAN& span, i32 resolution, bool inverse);
  // Whether the edge passes far from the middle of its fitted line; nothing when it is not seen there.
  std::optional<bool> is_off_centre() const;
  // What is seen of both edges, for the fit.
  static void find_stretches(TOUCHED_EDGE& a, TOUCHED_EDGE& b);
  bool is_untouched() const;
  // Finds how far each pixel stands out, and what joins the edge.
  void measure();
  // How far both edges stand off where no character is near.
  static EDGE_WEAR wear_of(const TOUCHED_EDGE& a, const TOUCHED_EDGE& b);
  // Marks what belongs to characters. True when there was any.
  bool cut_bumps(const TOUCHED_EDGE& other);
  // Marks what a worn edge lacks right beside characters, up to where it is back on its row.
  void take_wear_beside_characters(const TOUCHED_EDGE& other);
  // Marks where the line is broken, and only a character that stands on the other edge goes on.
  void take_breaks(const TOUCHED_EDGE& other);
  // Leaves of the edge what has not been marked.
  void trim_line_to_row();

  SEEN_EDGE seen;
  i32 strokes = 0;  // places where one joins the edge
  f32 limit = 0;    // what stands out farther is a character's

 private:
  static constexpr f32 NOTHING = -100, STROKE = 100;  // heights where there is no edge; at STROKE something rises
  static constexpr f32 UNSURE = 0.15f;                // pixels, on worn edges
  static constexpr f32 OUT = 0.5f;                    // pixels; more than rounding makes

  // Steps along the line within a segment, all of one code and in one bin.
  struct RUN {
    std::size_t segment;
    OUTLINE_WALKER start;
    i32 index, length;  // steps from the segment's start on
    i32 place;          // the first one along the line

    i32 end() const { return place + length; }
  };
  struct PIECE {
    i32 from, to;
    const EDGE_SEGMENT* segment;
  };

  void add_runs(std::size_t segment);
  std::vector<PIECE> pieces() const;
  void find_strokes();
  enum class LEADS { INWARDS, TO_CHARACTER, TO_LINE };
  LEADS leads(const PIECE& piece, bool at_end) const;

  // Whether it runs as straight as pixels can: then nothing that stands out of it is its own.
  bool flat_row_line_test() const { return limit <= 0.6f; }
  f32 height(i32 place) const { return place >= 0 && place < span_.length ? heights_[place] : NOTHING; }
  bool has_character(i32 place) const {
    return place >= 0 && place < span_.length && (characters_[place] || height(place) == STROKE);
  }
  void mark(i32 from, i32 to) { std::fill(characters_.begin() + from, characters_.begin() + to, true); }

  bool comes_out_and_goes_back(i32 from, i32 to) const;
  bool is_character(i32 from, i32 to, const TOUCHED_EDGE& other) const;
  template <class TEST>
  bool has_across(i32 from, i32 to, i32 most, TEST test) const;
  bool has_character_across(i32 from, i32 to) const;
  bool mark_peaks(i32 from, i32 to);
  void take_foot(i32 from, i32 way, f32 row);

  LINE_SEGMENT& edge_;
  const LINE_SPAN span_;
  const i32 foot_;        // places beside a stroke that may be its foot
  const i32 highest_;     // pixels that a character may stand above the line
  const i32 dot_;         // the width of a dot or comma that lies in the line but for a pixel or two
  const f32 dot_height_;  // what is left of it is higher
  std::vector<RUN> runs_;
  std::vector<f32> heights_;    // pixels by which the edge stands out of the line
  std::vector<u8> characters_;  // places where that is a character's
  bool starts_at_stroke_ = false, ends_at_stroke_ = false;
};

TOUCHED_EDGE::TOUCHED_EDGE(LINE_SEGMENT& edge, const LINE_SPAN& span, i32 resolution, bool inverse)
    : seen{edge.course, {}},
      edge_(edge),
      span_(span),
      foot_(touchline_touchchar_MaxTruncSize * resolution / 300),
      highest_(resolution / 4),
      dot_(resolution / 30),
      dot_height_(static_cast<f32>(resolution) / 150 - 0.6f) {
  const i32 outwards = (edge.direction == EAST || edge.direction == NORTH) != inverse ? 1 : -1;
  edge.course = {span.d, span.origin, span.bin, outwards,
                 std::vector<f32>(static_cast<std::size_t>(span.length / span.bin + 1))};
  for (std::size_t i = 0; i < edge.segments.size(); ++i) add_runs(i);
}

void TOUCHED_EDGE::add_runs(std::size_t number) {
  const EDGE_SEGMENT& segment = edge_.segments[number];
  const POLY_STEP& outline = *segment.outline;
  const i32 steps = segment.end_index - segment.start_index;
  OUTLINE_WALKER at = segment_start(segment);
  for (i32 index = 0; index < steps;) {
    const OUTLINE_WALKER start = at;
    const int code = at.code();
    const bool is_along = is_row(static_cast<DIRECTION>(code)) == is_row(span_.d);
    const i32 from = span_.place(at);
    const i32 room = !is_along         ? steps
                     : code == span_.d ? span_.bin - from % span_.bin
                                       : (from + span_.bin - 1) % span_.bin + 1;
    const i32 most = std::min(steps - index, room);
    i32 length = count_equal_steps(outline, at.index, code, most);
    if (length < most && at.index + length == outline.count)
      length += count_equal_steps(outline, 0, code, most - length);
    at.index = (at.index + length) % outline.count;
    at.x += length * step_vector(code).x, at.y += length * step_vector(code).y;
    if (is_along) {
      RUN run{number, start, index, std::abs(span_.place(at) - from), std::min(from, span_.place(at))};
      // Between its ends an edge may go beyond them: what lies there does not count.
      if (const i32 outside = std::abs(place_along(start, span_.d) - span_.origin - from)) {
        run.index += outside;
        run.start.index = (start.index + outside) % outline.count;
        run.start.x += outside * step_vector(code).x, run.start.y += outside * step_vector(code).y;
      }
      if (run.length > 0) runs_.push_back(run);
    }
    index += length;
  }
}

std::optional<bool> TOUCHED_EDGE::is_off_centre() const {
  constexpr i32 AROUND = 10;  // pixels
  const F4COORD centre = (edge_.fitted_start + edge_.fitted_end) * 0.5;
  const i32 middle = static_cast<i32>(place_along(centre, span_.d)) - span_.origin;
  i32 seen_there = 0, rows = 0;
  for (const RUN& run : runs_) {
    const i32 n = std::min(run.end(), middle + AROUND) - std::max(run.place, middle - AROUND);
    if (n > 0) seen_there += n, rows += n * place_across(run.start, span_.d);
  }
  if (seen_there == 0) return std::nullopt;
  const f32 mean = static_cast<f32>(rows) / static_cast<f32>(seen_there);
  return std::abs(mean - place_across(centre, span_.d)) > AROUND;
}

void TOUCHED_EDGE::find_stretches(TOUCHED_EDGE& a, TOUCHED_EDGE& b) {
  struct GAP {
    i32 from, to;
  };
  const auto gaps_of = [](const TOUCHED_EDGE& edge) {
    std::vector<GAP> gaps;
    i32 reached = edge.span_.length;
    for (const PIECE& piece : edge.pieces()) {
      if (piece.from > reached) gaps.push_back({reached, piece.from});
      reached = gaps.empty() && reached == edge.span_.length ? piece.to : std::max(reached, piece.to);
    }
    return gaps;
  };
  const std::vector<GAP> gaps[2] = {gaps_of(a), gaps_of(b)};
  for (const int k : {0, 1}) {
    TOUCHED_EDGE& edge = k ? b : a;
    edge.seen.stretches.reserve(edge.runs_.size());
    // The first gaps that begin behind a run, and behind its end. Runs stand side by side, so these are soon found.
    auto behind = gaps[k].begin(), beyond = gaps[!k].begin();
    for (const RUN& run : edge.runs_) {
      while (behind != gaps[k].begin() && behind[-1].from > run.place) --behind;
      while (behind != gaps[k].end() && behind->from <= run.place) ++behind;
      while (beyond != gaps[!k].begin() && beyond[-1].from >= run.end()) --beyond;
      while (beyond != gaps[!k].end() && beyond->from < run.end()) ++beyond;
      // A foot may go over into the line: then only the rest of it counts.
      i32 first = run.place, last = run.end();
      if (behind != gaps[k].begin()) first = std::max(first, behind[-1].to + edge.foot_);
      if (behind != gaps[k].end()) last = std::min(last, behind->from - edge.foot_);
      const bool is_foot = first >= last;
      if (is_foot) first = run.place, last = run.end();
      const bool faces_gap = beyond != gaps[!k].begin() && beyond[-1].to > run.place;
      edge.seen.stretches.push_back({first, last - first, place_across(run.start, a.span_.d), is_foot, faces_gap});
    }
  }
}

// Then there is nothing to be cut off.
bool TOUCHED_EDGE::is_untouched() const {
  const bool stands_off = std::ranges::any_of(runs_, [this](const RUN& run) {
    const auto row = static_cast<f32>(place_across(run.start, span_.d));
    return std::abs(seen.course.height(static_cast<f32>(run.place) + 0.5f, row)) > EDGE_WEAR::LEAST_LIMIT ||
           std::abs(seen.course.height(static_cast<f32>(run.end()) - 0.5f, row)) > EDGE_WEAR::LEAST_LIMIT;
  });
  if (stands_off) return false;
  const std::vector<PIECE> all = pieces();
  return std::ranges::none_of(all, [this](const PIECE& piece) {
    return leads(piece, false) == LEADS::TO_CHARACTER || leads(piece, true) == LEADS::TO_CHARACTER;
  });
}

void TOUCHED_EDGE::measure() {
  heights_.assign(static_cast<std::size_t>(span_.length), NOTHING);
  characters_.assign(static_cast<std::size_t>(span_.length), false);
  for (const RUN& run : runs_) {
    const f32 row = static_cast<f32>(place_across(run.start, span_.d));
    const f32 first = seen.course.height(static_cast<f32>(run.place) + 0.5f, row);
    const f32 last = run.length > 1 ? seen.course.height(static_cast<f32>(run.end()) - 0.5f, row) : first;
    const f32 rise = run.length > 1 ? (last - first) / static_cast<f32>(run.length - 1) : 0;
    for (i32 i = 0; i < run.length; ++i) {
      const f32 height = first + rise * static_cast<f32>(i);
      f32& highest = heights_[run.place + i];
      highest = std::max(highest, height);
    }
  }
  find_strokes();
}

EDGE_WEAR TOUCHED_EDGE::wear_of(const TOUCHED_EDGE& a, const TOUCHED_EDGE& b) {
  EDGE_WEAR wear;
  const auto has_stroke = [&](i32 i) { return a.height(i) == STROKE || b.height(i) == STROKE; };
  i32 next = 0;    // the first stroke that is not far behind
  i32 on_row = 0;  // pixels that stand off no farther than rounding makes
  for (i32 i = 0; i < a.span_.length; ++i) {
    while (next < a.span_.length && (next < i - a.foot_ || !has_stroke(next))) ++next;
    if (next <= i + a.foot_) continue;
    for (const TOUCHED_EDGE* edge : {&a, &b})
      if (const f32 off = std::abs(edge->height(i)); off <= EDGE_WEAR::ROUNDED)
        ++on_row;
      else if (off < 1)
        wear.add(off);
  }
  wear.add(0, static_cast<f32>(on_row));
  return wear;
}

bool segment_order_start_x(const auto& a, const auto& b) { return a.from < b.from; }

std::vector<TOUCHED_EDGE::PIECE> TOUCHED_EDGE::pieces() const {
  std::vector<PIECE> pieces;
  for (const EDGE_SEGMENT& segment : edge_.segments) {
    const auto [from, to] = std::minmax({span_.place(segment.start), span_.place(segment.end)});
    pieces.push_back({from, to, &segment});
  }
  std::stable_sort(pieces.begin(), pieces.end(), segment_order_start_x<PIECE, PIECE>);
  return pieces;
}

// Where the edge is missing, the line may just be broken. A stroke is where the outline leads away from it.
void TOUCHED_EDGE::find_strokes() {
  const std::vector<PIECE> all = pieces();
  const auto join = [this](i32 from, i32 to, bool is_stroke) {
    if (!is_stroke || from >= to) return;
    std::fill(heights_.begin() + from, heights_.begin() + to, STROKE);
    strokes += to - from;
  };
  for (std::size_t i = 1; i < all.size(); ++i) {
    if (all[i - 1].to >= all[i].from) continue;
    const LEADS a = leads(all[i - 1], true), b = leads(all[i], false);
    join(all[i - 1].to, all[i].from,
         (a == LEADS::TO_CHARACTER || b == LEADS::TO_CHARACTER) && a != LEADS::TO_LINE && b != LEADS::TO_LINE);
  }
  if (all.empty()) return;
  starts_at_stroke_ = leads(all.front(), false) == LEADS::TO_CHARACTER;
  join(0, all.front().from, starts_at_stroke_);
  ends_at_stroke_ = leads(all.back(), true) == LEADS::TO_CHARACTER;
  join(all.back().to, span_.length, ends_at_stroke_);
}

// Where the outline goes on beyond one end of a piece. Other lines that cross this one run straight on for longer than
// strokes of characters.
TOUCHED_EDGE::LEADS TOUCHED_EDGE::leads(const PIECE& piece, bool at_end) const {
  constexpr f32 AWAY = 1.5f, INSIDE = 0.9f;  // pixels
  constexpr i32 MOST_STEPS = 16, WANDERS = 2;
  const bool forward = at_end == (edge_.direction == span_.d);
  OUTLINE_WALKER at = forward ? segment_end(*piece.segment) : segment_start(*piece.segment);
  const auto height_at = [&] {
    return seen.course.height(static_cast<f32>(span_.place(at)), static_cast<f32>(place_across(at, span_.d)));
  };
  f32 height = height_at();
  const f32 inside = std::min(height, 0.0f) - INSIDE;
  for (i32 i = 0; height <= AWAY; ++i) {
    if (height < inside) return LEADS::INWARDS;
    if (i == MOST_STEPS) return LEADS::TO_CHARACTER;
    forward ? at.next() : at.previous();
    height = height_at();
  }
  const i32 place = place_along(at, span_.d), row = place_across(at, span_.d);
  const I2BOX& box = piece.segment->outline->box;
  const I2COORD farthest = seen.course.outwards > 0 ? box.bottom_right() : box.top_left();
  if ((place_across(farthest, span_.d) - row) * seen.course.outwards < 2 * highest_ / 3) return LEADS::TO_CHARACTER;
  for (i32 i = 0; i < 2 * highest_ && std::abs(place_along(at, span_.d) - place) <= WANDERS; ++i) {
    const i32 way = (place_across(at, span_.d) - row) * seen.course.outwards;
    if (way >= 2 * highest_ / 3) return LEADS::TO_LINE;
    if (way < 0) break;
    forward ? at.next() : at.previous();
  }
  return LEADS::TO_CHARACTER;
}

// No step of the line itself does that.
bool TOUCHED_EDGE::comes_out_and_goes_back(i32 from, i32 to) const {
  const auto row = [this](i32 place) {
    return std::lround(height(place) +
                       static_cast<f32>(seen.course.outwards) * seen.course.row_at(static_cast<f32>(place) + 0.5f));
  };
  return height(from - 1) != NOTHING && row(from) > row(from - 1) && height(to) != NOTHING && row(to - 1) > row(to);
}

// Whether something that passes the test lies across from there, and is not wider than `most`.
template <class TEST>
bool TOUCHED_EDGE::has_across(i32 from, i32 to, i32 most, TEST test) const {
  i32 first = from;
  while (first < to && !test(first)) ++first;
  if (first == to) return false;
  i32 end = first + 1;
  while (end - first <= most && test(first - 1)) --first;
  while (end - first <= most && test(end)) ++end;
  return end - first <= most;
}

// Whether the other edge has a character there that could come out here: about as wide.
bool TOUCHED_EDGE::has_character_across(i32 from, i32 to) const {
  constexpr i32 WIDER = 2, MORE = 3;
  return has_across(from - 1, to + 1, WIDER * (to - from) + MORE, [this](i32 i) { return has_character(i); });
}

// Whether what stands out of the line between two places is a character's. By itself the edge may wander by a pixel,
// but not as shortly as a dot or comma is wide.
bool TOUCHED_EDGE::is_character(i32 from, i32 to, const TOUCHED_EDGE& other) const {
  constexpr i32 TINY = 2;  // so narrow that its height may not tell
  if (to - from > highest_) return false;
  const bool is_beside_stroke = height(from - 1) == STROKE || height(to) == STROKE ||
                                (from == 0 && starts_at_stroke_) || (to == span_.length && ends_at_stroke_);
  const bool is_flat = flat_row_line_test(), is_narrow = to - from <= dot_;
  if (is_beside_stroke && is_flat) return true;
  f32 least = limit + (is_flat ? 0 : UNSURE);
  if (!is_beside_stroke) least = is_narrow ? std::max(least, dot_height_) : least + 1;
  const f32 highest = *std::max_element(heights_.begin() + from, heights_.begin() + to);
  if (highest > least || (other.strokes < strokes && other.has_character_across(from, to))) return true;
  if (is_beside_stroke || highest <= dot_height_) return false;
  if (is_flat) return (is_narrow || other.has_character_across(from, to)) && comes_out_and_goes_back(from, to);
  return to - from <= TINY && other.has_across(from, to, TINY, [&](i32 i) { return other.height(i) > OUT; });
}

// A comma may stand on a bump that is the edge's own.
bool TOUCHED_EDGE::mark_peaks(i32 from, i32 to) {
  bool any = false;
  for (i32 end = from; from < to; from = ++end) {
    while (end < to && height(end) > std::max(limit + UNSURE, dot_height_)) ++end;
    if (end == from || end - from > dot_) continue;
    any = true;
    mark(from, end);
  }
  return any;
}

bool TOUCHED_EDGE::cut_bumps(const TOUCHED_EDGE& other) {
  const auto stands_out = [this](i32 place) { return height(place) > OUT && !has_character(place); };
  bool any = false;
  for (i32 from = 0, to = 0; from < span_.length; from = to) {
    while (from < span_.length && heights_[from] <= OUT) ++from;
    if (from == span_.length) break;
    to = from;
    while (to < span_.length && stands_out(to)) ++to;
    if (to == from) {
      ++to;
    } else if (is_character(from, to, other)) {
      any = true;
      mark(from, to);
    } else if (!flat_row_line_test()) {
      any = mark_peaks(from, to) || any;
    }
  }
  return any;
}

// Takes the edge beside a stroke for its foot, when it soon comes back to the row.
void TOUCHED_EDGE::take_foot(i32 from, i32 way, f32 row) {
  const i32 most = 3 * foot_ / 2;
  i32 end = from;
  while (height(end) > row && !has_character(end) && std::abs(end - from) < most) end += way;
  if (height(end) > row || (height(end) == NOTHING && std::abs(end - from) > foot_)) return;
  way > 0 ? mark(from, end) : mark(end + 1, from + 1);
}

// Worn edges have some pixels only here and there. Below characters these are taken for theirs.
void TOUCHED_EDGE::take_wear_beside_characters(const TOUCHED_EDGE& other) {
  if (flat_row_line_test()) return;
  constexpr f32 HIGH = 1;  // pixels
  const f32 inner_row = 0.95f - limit;
  const auto has_stroke = [](const TOUCHED_EDGE& edge, i32 from, i32 to) {
    for (i32 i = from; i < to; ++i)
      if (edge.has_character(i) && edge.height(i) > HIGH) return true;
    return false;
  };
  for (const PIECE& piece : pieces()) {  // the floors of counters, as in an o
    const I2BOX& box = piece.segment->outline->box;
    if (std::max(box.width(), box.height()) > highest_ / 2 || piece.from == piece.to ||
        has_stroke(other, piece.from - 3, piece.to + 3))
      continue;
    if (*std::min_element(heights_.begin() + piece.from, heights_.begin() + piece.to) > inner_row)
      mark(piece.from, piece.to);
  }
  if (other.strokes < strokes)
    for (i32 from = 0, to = 0; from < span_.length; from = to) {
      while (to < span_.length && height(to) > inner_row && !has_character(to)) ++to;
      if (to == from)
        ++to;
      else if (to - from <= 3 * foot_ / 4 && has_stroke(other, from, to) && !has_stroke(*this, from - 1, to + 1) &&
               other.has_character_across(from, to))
        mark(from, to);
    }
  for (i32 first = 0, end = 0; first < span_.length; first = end) {
    end = first + 1;
    if (height(first) != STROKE) continue;
    const auto widen = [&] {
      while (has_character(end)) ++end;
      while (has_character(first - 1)) --first;
    };
    widen();
    if (other.height((first + end) / 2) == NOTHING) continue;  // another line
    take_foot(first - 1, -1, OUT);
    take_foot(end, 1, OUT);
    widen();
    if (has_stroke(other, first - 2, end + 2)) continue;  // it crosses the line, and has no foot
    take_foot(first - 1, -1, inner_row);
    take_foot(end, 1, inner_row);
    widen();
  }
  for (f32& row : seen.course.rows) row -= static_cast<f32>(seen.course.outwards) * (limit - OUT);
}

void TOUCHED_EDGE::take_breaks(const TOUCHED_EDGE& other) {
  constexpr i32 SHORTEST = 3;
  constexpr f32 DEEP = 0.9f;  // pixels
  const auto is_in_break = [&](i32 i) { return height(i) < -DEEP && height(i) != NOTHING && other.has_character(i); };
  for (i32 from = 0; from < span_.length; ++from) {
    if (heights_[from] >= -DEEP) continue;
    i32 to = from;
    while (is_in_break(to)) ++to;
    if (to - from >= SHORTEST) mark(from, to);
    from = to;
  }
}

void TOUCHED_EDGE::trim_line_to_row() {
  if (std::ranges::find(characters_, true) == characters_.end()) return;
  std::vector<EDGE_SEGMENT> segments;
  const std::size_t none = edge_.segments.size();
  std::size_t open = none;  // the segment that the last one is cut from, while that goes on
  i32 end = 0;              // where it ends so far
  for (const RUN& run : runs_) {
    const EDGE_SEGMENT& whole = edge_.segments[run.segment];
    const bool forward = run.start.code() == span_.d;
    const auto at = [&](i32 steps) {
      OUTLINE_WALKER walker = run.start;
      const I2COORD step = step_vector(walker.code());
      walker.x += steps * step.x, walker.y += steps * step.y;
      walker.index = (walker.index + steps) % whole.outline->count;
      return walker;
    };
    const auto is_cut = [&](i32 step) { return characters_[forward ? run.place + step : run.end() - 1 - step] != 0; };
    const bool is_whole = !std::memchr(&characters_[run.place], true, static_cast<std::size_t>(run.length));
    for (i32 first = 0, last = is_whole ? run.length : 0; first < run.length; first = last) {
      while (last < run.length && !is_cut(last)) ++last;
      if (last == first) {
        ++last;
        open = none;
        continue;
      }
      if (open != run.segment) {
        segments.push_back(whole);
        end = whole.end_index - whole.start_index;
        open = run.segment;
        set_segment_end(segments.back(), at(last), run.index + last - end);
        set_segment_start(segments.back(), at(first), run.index + first);
      } else {
        set_segment_end(segments.back(), at(last), run.index + last - end);
      }
      end = run.index + last;
    }
  }
  edge_.segments = std::move(segments);
}

// Joins the segments on both sides of a small notch or bump. What it is will show.
void connect_close_segments(LINE_SEGMENT& edge) {
  std::vector<EDGE_SEGMENT> joined;
  for (const EDGE_SEGMENT& segment : edge.segments) {
    if (!joined.empty() && joined.back().outline_number == segment.outline_number) {
      EDGE_SEGMENT& last = joined.back();
      const i32 count = segment.outline->count;
      const i32 steps = (segment.start_index - last.end_index + 2 * count) % count;
      if (steps < touchline_touchchar_MaxConnectLength) {
        last.end = segment.end, last.fitted_end = segment.fitted_end;
        last.end_index += steps + segment.end_index - segment.start_index;
        continue;
      }
    }
    joined.push_back(segment);
  }
  edge.segments = std::move(joined);
}

// The side on which characters stand is searched for them, the other one for what comes out of the line there.
bool cut_bumps_upper(TOUCHED_EDGE& upper, const TOUCHED_EDGE& lower) { return upper.cut_bumps(lower); }
bool cut_bumps_lower(TOUCHED_EDGE& lower, const TOUCHED_EDGE& upper) { return lower.cut_bumps(upper); }

// Whether the edges were taken for one line though they lead elsewhere.
bool pair_centre_off_line(const TOUCHED_EDGE& a, const TOUCHED_EDGE& b) {
  const std::optional<bool> first = a.is_off_centre(), second = b.is_off_centre();
  return (first || second) && first.value_or(true) && second.value_or(true);
}

void touch_cut_search(TOUCHED_EDGE& a, TOUCHED_EDGE& b, LINE_HABITS& habits) {
  TOUCHED_EDGE::find_stretches(a, b);
  fit_line_courses(a.seen, b.seen, habits);
  if (a.is_untouched() && b.is_untouched()) {
    habits.wear.add(0, static_cast<f32>(a.seen.course.rows.size()) * static_cast<f32>(a.seen.course.bin));
    return;
  }
  a.measure();
  b.measure();
  const EDGE_WEAR wear = TOUCHED_EDGE::wear_of(a, b);
  a.limit = b.limit = habits.wear.limit(wear);
  habits.wear.add(wear);
  cut_bumps_lower(a, b);
  if (cut_bumps_upper(b, a)) cut_bumps_lower(a, b);
  a.take_wear_beside_characters(b);
  b.take_wear_beside_characters(a);
  a.take_breaks(b);
  b.take_breaks(a);
  a.trim_line_to_row();
  b.trim_line_to_row();
}

}  // namespace

void improve_touching_characters(LINE_WORK_RECORD& work, const POLY_STEP& outline, LINE_SEGMENT& line,
                                 LINE_SEGMENT& partner) {
  if (line.segments.empty() || partner.segments.empty()) return;
  connect_close_segments(line);
  connect_close_segments(partner);
  const LINE_SPAN span = span_of_pair(line, partner);
  const bool inverse = poly_test_flag(outline, POLY_INVERSE);
  TOUCHED_EDGE a(line, span, work_image_resolution(work), inverse);
  TOUCHED_EDGE b(partner, span, work_image_resolution(work), inverse);
  if (pair_centre_off_line(a, b)) {
    line.segments.clear();
    partner.segments.clear();
    return;
  }
  touch_cut_search(a, b, is_row(span.d) ? work.row_habits : work.column_habits);
  if (touchline_touchchar_DisplayDebugWin && work.draw)
    for (const LINE_SEGMENT* edge : {&line, &partner})
      for (const EDGE_SEGMENT& segment : edge->segments)
        work.draw("Improving touching characters", segment.start, segment.end,
                  edge == &line ? LINE_MARK::FIRST_EDGE : LINE_MARK::SECOND_EDGE);
}

}  // namespace zenk
