/*
 * Gathers edge segments of one direction into lines and keeps a line's measures in step with its
 * segments. cluster_line_segments gives the segments to a CLUSTERING, which starts with one
 * cluster a segment and joins close ones in two passes, the second at twice the tolerance.
 * Clusters are stretches of a shared index list, so segments are copied only when the finished
 * lines are filled. The functions after it change one line at a time: line_add_edge_segment
 * updates the measures as it goes, while line_drop_edge_segment and split_line_at have
 * line_measure take them anew.
 */
#include "Core/ocrclass/line_clusters.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace zenk {

namespace {

i32 way_along(const EDGE_SEGMENT& segment, DIRECTION d) {
  return place_along(segment.end, d) - place_along(segment.start, d);
}

// Too short to tell where it runs, or a slanted stroke.
bool is_no_edge(const EDGE_SEGMENT& segment) {
  const i32 dx = std::abs(segment.end.x - segment.start.x), dy = std::abs(segment.end.y - segment.start.y);
  const i32 longer = std::max(dx, dy), shorter = std::min(dx, dy);
  // Slant matters only below 10 steps: with 8 along and 2 across, 4 * 2 is not above 8 and the
  // segment stays; with 3 across it goes.
  return longer < 3 || (longer < 10 && 4 * shorter > longer);
}

void set_fill(LINE_SEGMENT& line) {
  // The covered share of the way from start to end: two segments of 10 with a gap of 5 between
  // them give 20 / 25 = 0.8. Overlapping segments count twice and can lift it above 1.
  const i32 span = place_along(line.end, line.direction) - place_along(line.start, line.direction);
  line.fill = span != 0 ? static_cast<f32>(line.length) / static_cast<f32>(span) : 0;
}

// A line in the making: so many segments of an order.
struct CLUSTER {
  // A stretch of CLUSTERING::order_, whose entries index the segments. It is sorted along the
  // line, as insert_sorted needs it.
  std::size_t first, count;
  f32 offset;  // grows in the order in which lines are looked at
  i32 length;
};

// Joins the segments of one direction. Each pass looks at every line with those that lie close behind it, and finds the
// nearest of its segments by bisection, so the whole costs O(n log n) on pages that can be.
class CLUSTERING {
 public:
  // Keeps a reference to `segments`, which must outlive the object. Segments refused here never
  // enter order_ and so end up in no line.
  CLUSTERING(DIRECTION d, const std::vector<EDGE_SEGMENT>& segments, i32 largest_gap)
      : d_(d), sign_(d == EAST || d == NORTH ? 1.0f : -1.0f), largest_gap_(largest_gap), segments_(segments) {
    for (std::size_t i = 0; i < segments.size(); ++i) {
      if (is_no_edge(segments[i])) continue;
      clusters_.push_back({order_.size(), 1, sign_ * segments[i].offset, std::abs(way_along(segments[i], d))});
      order_.push_back(i);
    }
  }

  void join(f32 tolerance, i32 least_length);

  const std::vector<CLUSTER>& clusters() const { return clusters_; }
  const EDGE_SEGMENT& segment(std::size_t i) const { return segments_[order_[i]]; }

 private:
  // Equal starts fall back on the index, so no two segments tie and std::sort has just one
  // possible result.
  bool is_before(std::size_t a, std::size_t b) const {
    const i32 place_a = place_along(segments_[a].start, d_), place_b = place_along(segments_[b].start, d_);
    return place_a != place_b ? place_a < place_b : a < b;
  }
  f32 middle(const EDGE_SEGMENT& first, const EDGE_SEGMENT& last) const {
    return static_cast<f32>(place_along(first.start, d_) + place_along(last.end, d_)) / 2;
  }
  bool lines_continue_on_outline(const CLUSTER& other) const;
  f32 line_offset_gap(const CLUSTER& other) const;
  void merge_line_segments(const CLUSTER& other);
  void merge_added();
  template <class ITERATOR>
  void insert_sorted(std::vector<std::size_t>& line, ITERATOR from, ITERATOR to) const;
  void split_line_at_gaps(i32 least_length, std::vector<std::size_t>& order, std::vector<CLUSTER>& clusters) const;

  const DIRECTION d_;
  const f32 sign_;
  const i32 largest_gap_;
  const std::vector<EDGE_SEGMENT>& segments_;
  std::vector<std::size_t> order_;
  std::vector<CLUSTER> clusters_;
  // The segments of the line that is being joined, in order along it. What is added one by one is kept apart until
  // there are many.
  static constexpr std::size_t MANY = 64;
  std::vector<std::size_t> line_, added_;
};

// Whether one of the two lines goes on where the other ends, a few steps farther along the same outline.
bool CLUSTERING::lines_continue_on_outline(const CLUSTER& other) const {
  constexpr i32 NEAR = 5;
  const auto goes_on = [](const EDGE_SEGMENT& last, const EDGE_SEGMENT& first) {
    return last.outline_number == first.outline_number && std::abs(last.end_index - first.start_index) < NEAR;
  };
  for (const std::vector<std::size_t>* part : {&line_, &added_})
    if (!part->empty() && (goes_on(segments_[part->back()], segment(other.first)) ||
                           goes_on(segment(other.first + other.count - 1), segments_[part->front()])))
      return true;
  return false;
}

// How far the other line lies behind the segment of this one that is nearest to its middle.
f32 CLUSTERING::line_offset_gap(const CLUSTER& other) const {
  const f32 place = middle(segment(other.first), segment(other.first + other.count - 1));
  const auto distance = [&](std::size_t i) { return std::abs(middle(segments_[i], segments_[i]) - place); };
  std::size_t nearest = line_.front();
  for (const std::vector<std::size_t>* part : {&line_, &added_}) {
    // The bisection relies on middles that rise along each list; then only the two neighbours of
    // the place can be nearest.
    const auto behind = std::partition_point(part->begin(), part->end(),
                                             [&](std::size_t i) { return middle(segments_[i], segments_[i]) < place; });
    if (behind != part->end() && distance(*behind) < distance(nearest)) nearest = *behind;
    if (behind != part->begin() && distance(*(behind - 1)) < distance(nearest)) nearest = *(behind - 1);
  }
  // Measured against one nearby segment, not the line's mean, so a line that leans slowly can be
  // followed. A negative gap counts as close in join.
  return other.offset - sign_ * segments_[nearest].offset;
}

void CLUSTERING::merge_line_segments(const CLUSTER& other) {
  const auto from = order_.begin() + static_cast<std::ptrdiff_t>(other.first);
  insert_sorted(added_, from, from + static_cast<std::ptrdiff_t>(other.count));
  // Merging moves much of line_, so it waits for more than 64 segments whose count squared exceeds
  // the size of line_. With 10000 in line_ it comes at 101, since 100 * 100 is not above 10000.
  if (added_.size() > MANY && added_.size() * added_.size() > line_.size()) merge_added();
}

void CLUSTERING::merge_added() {
  insert_sorted(line_, added_.begin(), added_.end());
  added_.clear();
}

template <class ITERATOR>
void CLUSTERING::insert_sorted(std::vector<std::size_t>& line, ITERATOR from, ITERATOR to) const {
  // The line and the added range must each be sorted by is_before already, or the merge leaves no
  // sorted line.
  const auto middle_of_line = static_cast<std::ptrdiff_t>(line.size());
  line.insert(line.end(), from, to);
  std::inplace_merge(line.begin(), line.begin() + middle_of_line, line.end(),
                     [this](std::size_t a, std::size_t b) { return is_before(a, b); });
}

// Appends the line, in parts where it has wide gaps, to the results.
void CLUSTERING::split_line_at_gaps(i32 least_length, std::vector<std::size_t>& order,
                                    std::vector<CLUSTER>& clusters) const {
  for (std::size_t i = 0; i < line_.size();) {
    CLUSTER part{order.size(), 0, 0, 0};
    f64 offsets = 0;
    i32 reached = place_along(segments_[line_[i]].end, d_);
    // The gap counts from the farthest end so far, not from the last segment's: after segments
    // from 0 to 40 and from 5 to 10, a start at 60 is 20 away, not 50.
    for (; i < line_.size() && place_along(segments_[line_[i]].start, d_) - reached <= largest_gap_; ++i) {
      const EDGE_SEGMENT& segment = segments_[line_[i]];
      const i32 length = std::abs(way_along(segment, d_));
      reached = std::max(reached, place_along(segment.end, d_));
      offsets += static_cast<f64>(length) * sign_ * segment.offset;
      part.length += length;
      order.push_back(line_[i]);
    }
    part.count = order.size() - part.first;
    part.offset = part.length > 0 ? static_cast<f32>(offsets / part.length) : 0;
    // A part that is too short is taken out of `order` again, so its segments are lost to the next
    // pass too.
    if (part.length > least_length)
      clusters.push_back(part);
    else
      order.resize(part.first);
  }
}

void CLUSTERING::join(f32 tolerance, i32 least_length) {
  constexpr f32 WINDOW = 4;  // tolerances; that far a line may have moved from where it began
  std::stable_sort(clusters_.begin(), clusters_.end(),
                   [](const CLUSTER& a, const CLUSTER& b) { return a.offset < b.offset; });
  std::vector<std::size_t> order;
  std::vector<CLUSTER> joined;
  std::vector<bool> taken(clusters_.size());
  for (std::size_t i = 0; i < clusters_.size(); ++i) {
    if (taken[i]) continue;
    line_.clear();
    // The closest ones at once; in any order, so that one sort does.
    std::size_t next = i;
    for (; next < clusters_.size() && (next == i || clusters_[next].offset - clusters_[i].offset < tolerance); ++next) {
      if (taken[next]) continue;
      const auto from = order_.begin() + static_cast<std::ptrdiff_t>(clusters_[next].first);
      line_.insert(line_.end(), from, from + static_cast<std::ptrdiff_t>(clusters_[next].count));
      taken[next] = true;
    }
    std::sort(line_.begin(), line_.end(), [this](std::size_t a, std::size_t b) { return is_before(a, b); });
    for (; next < clusters_.size(); ++next) {
      const f32 behind = clusters_[next].offset - clusters_[i].offset;
      if (behind >= WINDOW * tolerance) break;
      // Joins a cluster whose gap to the nearest segment is below the tolerance, or one that
      // continues the outline and lies less than tolerance + 1 behind the first cluster. With
      // tolerance 2 and a line begun at 0 that has reached 1.5, a cluster at 3 there has a gap of
      // 1.5 and joins.
      if (taken[next] || (line_offset_gap(clusters_[next]) >= tolerance &&
                          (behind >= tolerance + 1 || !lines_continue_on_outline(clusters_[next]))))
        continue;
      merge_line_segments(clusters_[next]);
      taken[next] = true;
    }
    // split_line_at_gaps reads line_ alone, and added_ must be empty when the next line begins.
    merge_added();
    split_line_at_gaps(least_length, order, joined);
  }
  order_ = std::move(order);
  clusters_ = std::move(joined);
}

}  // namespace

i32 compare_line_offset(const LINE_SEGMENT& a, const LINE_SEGMENT& b) {
  return a.offset < b.offset ? -1 : a.offset > b.offset;
}

void cluster_line_segments(DIRECTION d, f64 tolerance, const std::vector<EDGE_SEGMENT>& segments, i32 resolution,
                           LINE_LIST& lines) {
  constexpr i32 LEAST_LENGTH = 10;
  CLUSTERING clustering(d, segments, std::max(resolution, 100) / 2);
  // The first pass drops only parts without length along `d`, so that short pieces can still grow
  // together; the second keeps only parts longer than LEAST_LENGTH.
  clustering.join(static_cast<f32>(tolerance / 2), 0);
  clustering.join(static_cast<f32>(tolerance), LEAST_LENGTH);
  for (const CLUSTER& cluster : clustering.clusters()) {
    auto* line = new LINE_SEGMENT;
    line->direction = d;
    line->segments.reserve(cluster.count);
    for (std::size_t i = 0; i < cluster.count; ++i) line_add_edge_segment(*line, clustering.segment(cluster.first + i));
    lines.append_at_end(line);
  }
  lines.sort(compare_line_offset);
}

void line_add_edge_segment(LINE_SEGMENT& line, const EDGE_SEGMENT& segment) {
  const DIRECTION d = line.direction;
  // Finds the last segment that starts no later than the new one; base() is the place right after
  // it, so among equal starts the new one comes last.
  const auto behind = std::ranges::find_if(line.segments.rbegin(), line.segments.rend(), [&](const EDGE_SEGMENT& s) {
                        return place_along(s.start, d) <= place_along(segment.start, d);
                      }).base();
  const auto added = line.segments.insert(behind, segment);
  added->line = &line;
  line.start = line.segments.front().start;
  line.fitted_start = line.segments.front().fitted_start;
  line.end = line.segments.back().end;
  line.fitted_end = line.segments.back().fitted_end;
  line.box |= I2BOX(segment.start, segment.end);
  const i32 length = std::abs(way_along(segment, d));
  // The mean needs the old length, which is therefore raised only afterwards. A line of 30 at
  // offset 10 that gains 10 at offset 14 moves to (300 + 140) / 40 = 11.
  if (line.length + length > 0)
    line.offset =
        static_cast<f32>((static_cast<f64>(length) * segment.offset + static_cast<f64>(line.length) * line.offset) /
                         (line.length + length));
  line.length += length;
  set_fill(line);
}

// Needs at least one segment, and takes them to be in order along the line already. It also points
// every segment back to this line.
void line_measure(LINE_SEGMENT& line) {
  const EDGE_SEGMENT &first = line.segments.front(), &last = line.segments.back();
  line.start = first.start;
  line.fitted_start = first.fitted_start;
  line.end = last.end;
  line.fitted_end = last.fitted_end;
  line.box = {};
  line.length = 0;
  f64 offsets = 0;
  for (EDGE_SEGMENT& segment : line.segments) {
    const i32 length = std::abs(way_along(segment, line.direction));
    segment.line = &line;
    line.box |= I2BOX(segment.start, segment.end);
    line.length += length;
    offsets += static_cast<f64>(length) * segment.offset;
  }
  if (line.length > 0) line.offset = static_cast<f32>(offsets / line.length);
  set_fill(line);
}

// Changes the length alone; the fill stays as it was. Ways of 10, -3 and 8 make 15, where
// line_measure gives 21.
void line_signed_length(LINE_SEGMENT& line) {
  line.length = 0;
  for (const EDGE_SEGMENT& segment : line.segments) line.length += way_along(segment, line.direction);
}

void line_drop_edge_segment(LINE_SEGMENT& line, std::size_t index) {
  if (line.segments.size() < 2) return;
  line.segments.erase(line.segments.begin() + static_cast<std::ptrdiff_t>(index));
  line_measure(line);
}

// Leaves the measures as they were and may leave no segment at all; line_measure must not be
// called on such a line.
void drop_empty_edge_segments(LINE_SEGMENT& line) {
  std::erase_if(line.segments, [](const EDGE_SEGMENT& segment) { return segment.start == segment.end; });
}

// `index` must leave a segment on both sides, since line_measure runs on both lines. Besides the
// segments, only the direction and `own` are handed on.
std::unique_ptr<LINE_SEGMENT> split_line_at(LINE_SEGMENT& line, std::size_t index) {
  const auto cut = line.segments.begin() + static_cast<std::ptrdiff_t>(index);
  auto behind = std::make_unique<LINE_SEGMENT>();
  behind->direction = line.direction;
  behind->own = line.own;
  behind->segments.assign(cut, line.segments.end());
  line.segments.erase(cut, line.segments.end());
  line_measure(line);
  // Until this call the copied segments still name the old line as theirs.
  line_measure(*behind);
  return behind;
}

}  // namespace zenk
