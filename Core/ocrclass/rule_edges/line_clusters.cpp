#include "Core/ocrclass/rule_edges/line_clusters.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstdlib>
#include <numeric>
#include <span>
#include <utility>

namespace zenk {

namespace {

// Too short to tell where it runs, or a slanted stroke.
bool is_no_edge(const EDGE_SEGMENT& segment) {
  const i32 dx = std::abs(segment.end.x - segment.start.x), dy = std::abs(segment.end.y - segment.start.y);
  const i32 longer = std::max(dx, dy), shorter = std::min(dx, dy);
  return longer < 3 || (longer < 10 && 4 * shorter > longer);
}

void set_fill(LINE_SEGMENT& line) {
  const i32 span = place_along(line.end, line.direction) - place_along(line.start, line.direction);
  line.fill = span != 0 ? static_cast<f32>(line.length) / static_cast<f32>(span) : 0;
}

// A segment of a direction, as far as it matters here. Places are counted along it.
struct ITEM {
  i32 from, to;
  f32 offset;  // grows in the order in which lines are looked at
  u32 number;

  i32 length() const { return std::abs(to - from); }
  f32 middle() const { return static_cast<f32>(from + to) / 2; }
};
bool is_before(const ITEM& a, const ITEM& b) { return a.from != b.from ? a.from < b.from : a.number < b.number; }

// A line in the making: so many items of a list.
struct CLUSTER {
  std::size_t first, count;
  f32 offset;
};

// Sorts clusters by their offsets; those with the same one stay in their order. Where letters cut up the rules of a
// table there are thousands, which are dealt out by the digits of their offsets.
void sort_by_offset(std::vector<CLUSTER>& clusters) {
  constexpr std::size_t MANY = 300;
  constexpr u32 DIGIT = 11, DIGITS = 1 << DIGIT;  // bits, and what they can tell
  if (clusters.size() < MANY) {
    std::ranges::sort(clusters, [](const CLUSTER& a, const CLUSTER& b) {
      return a.offset != b.offset ? a.offset < b.offset : a.first < b.first;
    });
    return;
  }
  const auto key = [](const CLUSTER& cluster) {  // in the order of the offsets; 0 has but one
    const u32 bits = std::bit_cast<u32>(cluster.offset + 0.0f), sign = 1u << 31;
    return bits & sign ? ~bits : bits | sign;
  };
  std::vector<CLUSTER> dealt(clusters.size());
  for (u32 shift = 0; shift < 32; shift += DIGIT) {
    std::array<u32, DIGITS + 1> places{};
    for (const CLUSTER& cluster : clusters) ++places[(key(cluster) >> shift) % DIGITS + 1];
    std::partial_sum(places.begin(), places.end(), places.begin());
    for (const CLUSTER& cluster : clusters) dealt[places[(key(cluster) >> shift) % DIGITS]++] = cluster;
    clusters.swap(dealt);
  }
}

// Joins the segments of one direction. Each pass looks at every line with those that lie close behind it, and finds the
// nearest of its segments by bisection, so the whole costs O(n log n) on pages that can be.
class CLUSTERING {
 public:
  CLUSTERING(DIRECTION d, const std::vector<EDGE_SEGMENT>& segments, i32 largest_gap)
      : segments_(segments), largest_gap_(largest_gap) {
    const f32 sign = d == EAST || d == NORTH ? 1.0f : -1.0f;
    items_.reserve(segments.size());
    clusters_.reserve(segments.size());
    for (std::size_t i = 0; i < segments.size(); ++i) {
      const EDGE_SEGMENT& segment = segments[i];
      if (is_no_edge(segment)) continue;
      clusters_.push_back({items_.size(), 1, sign * segment.offset});
      items_.push_back(
          {place_along(segment.start, d), place_along(segment.end, d), sign * segment.offset, static_cast<u32>(i)});
    }
  }

  void join(f32 tolerance, i32 least_length);

  const std::vector<CLUSTER>& clusters() const { return clusters_; }
  std::span<const ITEM> items(const CLUSTER& cluster) const { return {items_.data() + cluster.first, cluster.count}; }

 private:
  bool lines_continue_on_outline(const CLUSTER& other) const;
  f32 line_offset_gap(const CLUSTER& other) const;
  void merge_line_segments(const CLUSTER& other);
  void merge_added();
  void split_line_at_gaps(i32 least_length, std::vector<ITEM>& items, std::vector<CLUSTER>& clusters) const;

  const std::vector<EDGE_SEGMENT>& segments_;
  const i32 largest_gap_;
  std::vector<ITEM> items_;
  std::vector<CLUSTER> clusters_;
  // The line that is being joined, in order. What is added one by one is kept apart until there is much.
  static constexpr std::size_t MANY = 64;
  std::vector<ITEM> line_, added_;
};

// Whether one of the two lines goes on where the other ends, a few steps farther along the same outline.
bool CLUSTERING::lines_continue_on_outline(const CLUSTER& other) const {
  constexpr i32 NEAR = 5;
  const auto goes_on = [this](const ITEM& a, const ITEM& b) {
    const EDGE_SEGMENT &last = segments_[a.number], &first = segments_[b.number];
    return last.outline_number == first.outline_number && std::abs(last.end_index - first.start_index) < NEAR;
  };
  const std::span<const ITEM> next = items(other);
  for (const std::vector<ITEM>* part : {&line_, &added_})
    if (!part->empty() && (goes_on(part->back(), next.front()) || goes_on(next.back(), part->front()))) return true;
  return false;
}

// How far the other line lies behind the segment of this one that is nearest to its middle.
f32 CLUSTERING::line_offset_gap(const CLUSTER& other) const {
  const std::span<const ITEM> next = items(other);
  const f32 place = static_cast<f32>(next.front().from + next.back().to) / 2;
  const auto distance = [&](const ITEM& item) { return std::abs(item.middle() - place); };
  const ITEM* nearest = &line_.front();
  for (const std::vector<ITEM>* part : {&line_, &added_}) {
    const auto behind =
        std::partition_point(part->begin(), part->end(), [&](const ITEM& item) { return item.middle() < place; });
    if (behind != part->end() && distance(*behind) < distance(*nearest)) nearest = &*behind;
    if (behind != part->begin() && distance(behind[-1]) < distance(*nearest)) nearest = &behind[-1];
  }
  return other.offset - nearest->offset;
}

void CLUSTERING::merge_line_segments(const CLUSTER& other) {
  const std::span<const ITEM> next = items(other);
  const auto middle = static_cast<std::ptrdiff_t>(added_.size());
  added_.insert(added_.end(), next.begin(), next.end());
  std::inplace_merge(added_.begin(), added_.begin() + middle, added_.end(), is_before);
  if (added_.size() > MANY && added_.size() * added_.size() > line_.size()) merge_added();
}

void CLUSTERING::merge_added() {
  if (added_.empty()) return;
  const auto middle = static_cast<std::ptrdiff_t>(line_.size());
  line_.insert(line_.end(), added_.begin(), added_.end());
  std::inplace_merge(line_.begin(), line_.begin() + middle, line_.end(), is_before);
  added_.clear();
}

// Appends the line, in parts where it has wide gaps, to the results.
void CLUSTERING::split_line_at_gaps(i32 least_length, std::vector<ITEM>& items, std::vector<CLUSTER>& clusters) const {
  for (std::size_t i = 0; i < line_.size();) {
    CLUSTER part{items.size(), 0, 0};
    f64 offsets = 0;
    i32 length = 0;
    i32 reached = line_[i].from;  // so that each part takes an item
    for (; i < line_.size() && line_[i].from - reached <= largest_gap_; ++i) {
      const ITEM& item = line_[i];
      reached = std::max(reached, item.to);
      offsets += static_cast<f64>(item.length()) * item.offset;
      length += item.length();
      items.push_back(item);
    }
    part.count = items.size() - part.first;
    part.offset = length > 0 ? static_cast<f32>(offsets / length) : 0;
    if (length > least_length)
      clusters.push_back(part);
    else
      items.resize(part.first);
  }
}

void CLUSTERING::join(f32 tolerance, i32 least_length) {
  constexpr f32 WINDOW = 4;  // tolerances; that far a line may have moved from where it began
  if (items_.size() < 2) {   // most outlines of letters have no more
    if (!items_.empty() && items_.front().length() <= least_length) items_.clear(), clusters_.clear();
    return;
  }
  sort_by_offset(clusters_);
  std::vector<ITEM> all;
  all.reserve(items_.size());
  std::vector<CLUSTER> joined;
  std::vector<u8> taken(clusters_.size());
  for (std::size_t i = 0; i < clusters_.size(); ++i) {
    if (taken[i]) continue;
    line_.clear();
    // The closest ones at once; in any order, so that one sort does.
    std::size_t next = i;
    for (; next < clusters_.size() && (next == i || clusters_[next].offset - clusters_[i].offset < tolerance); ++next) {
      if (taken[next]) continue;
      const std::span<const ITEM> part = items(clusters_[next]);
      line_.insert(line_.end(), part.begin(), part.end());
      taken[next] = true;
    }
    std::sort(line_.begin(), line_.end(), is_before);
    for (; next < clusters_.size(); ++next) {
      const f32 behind = clusters_[next].offset - clusters_[i].offset;
      if (behind >= WINDOW * tolerance) break;
      if (taken[next] || (line_offset_gap(clusters_[next]) >= tolerance &&
                          (behind >= tolerance + 1 || !lines_continue_on_outline(clusters_[next]))))
        continue;
      merge_line_segments(clusters_[next]);
      taken[next] = true;
    }
    merge_added();
    split_line_at_gaps(least_length, all, joined);
  }
  items_ = std::move(all);
  clusters_ = std::move(joined);
}

}  // namespace

i32 compare_line_offset(const LINE_SEGMENT& a, const LINE_SEGMENT& b) {
  return a.offset < b.offset ? -1 : a.offset > b.offset;
}

void cluster_line_segments(DIRECTION d, f64 tolerance, const std::vector<EDGE_SEGMENT>& segments, i32 resolution,
                           LINE_LIST& lines) {
  constexpr i32 LEAST_LENGTH = 10;
  if (segments.empty()) return;
  CLUSTERING clustering(d, segments, std::max(resolution, 100) / 2);
  clustering.join(static_cast<f32>(tolerance / 2), 0);
  clustering.join(static_cast<f32>(tolerance), LEAST_LENGTH);
  for (const CLUSTER& cluster : clustering.clusters()) {
    auto* line = new LINE_SEGMENT;
    line->direction = d;
    line->segments.reserve(cluster.count);
    for (const ITEM& item : clustering.items(cluster)) line_add_edge_segment(*line, segments[item.number]);
    lines.append_at_end(line);
  }
  lines.sort(compare_line_offset);
}

void line_add_edge_segment(LINE_SEGMENT& line, const EDGE_SEGMENT& segment) {
  const DIRECTION d = line.direction;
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
  if (line.length + length > 0)
    line.offset =
        static_cast<f32>((static_cast<f64>(length) * segment.offset + static_cast<f64>(line.length) * line.offset) /
                         (line.length + length));
  line.length += length;
  set_fill(line);
}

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

void line_signed_length(LINE_SEGMENT& line) {
  line.length = 0;
  for (const EDGE_SEGMENT& segment : line.segments) line.length += way_along(segment, line.direction);
}

void line_drop_edge_segment(LINE_SEGMENT& line, std::size_t index) {
  if (line.segments.size() < 2) return;
  line.segments.erase(line.segments.begin() + static_cast<std::ptrdiff_t>(index));
  line_measure(line);
}

void drop_empty_edge_segments(LINE_SEGMENT& line) {
  std::erase_if(line.segments, [](const EDGE_SEGMENT& segment) { return segment.start == segment.end; });
}

std::unique_ptr<LINE_SEGMENT> split_line_at(LINE_SEGMENT& line, std::size_t index) {
  const auto cut = line.segments.begin() + static_cast<std::ptrdiff_t>(index);
  auto behind = std::make_unique<LINE_SEGMENT>();
  behind->direction = line.direction;
  behind->own = line.own;
  behind->segments.assign(cut, line.segments.end());
  line.segments.erase(cut, line.segments.end());
  line_measure(line);
  line_measure(*behind);
  return behind;
}

}  // namespace zenk
