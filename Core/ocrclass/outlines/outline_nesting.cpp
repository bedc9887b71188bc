#include "Core/ocrclass/outlines/outline_nesting.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstdlib>
#include <new>
#include <optional>
#include <utility>

#include "Core/ocrclass/outlines/outline_crossings.h"
#include "Core/ocrclass/outlines/outline_drawing.h"
#include "Core/ocrclass/outlines/polygon_points.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/vector_polygon.h"
#include "Core/ocrclass/regions/polygon_areas.h"
#include "Core/ocrclass/regions/polygon_spans.h"
#include "host/image/image.h"

namespace zenk {

namespace {

// How far the four steps of a byte lead.
struct FOUR_STEPS {
  i8 dx = 0, dy = 0;
};
constexpr std::array<FOUR_STEPS, 256> FOUR_STEPS_OF = [] {
  std::array<FOUR_STEPS, 256> table;
  for (int codes = 0; codes < 256; ++codes)
    for (int i = 0; i < 4; ++i) {
      const I2COORD v = step_vector(codes >> 2 * i);
      table[codes].dx += static_cast<i8>(v.x);
      table[codes].dy += static_cast<i8>(v.y);
    }
  return table;
}();

// Calls visit(x, y, code) for the points where is_near(y), and for others. Of four steps that begin on another row,
// none may lead to a row that matters.
template <class NEAR, class VISIT>
void for_steps_near(const POLY_STEP& outline, NEAR&& is_near, VISIT&& visit) {
  i32 x = outline.start.x, y = outline.start.y;
  const u8* bytes = outline.steps.data();
  for (i32 left = outline.count; left > 0; left -= 4) {
    u32 codes = *bytes++;
    if (left >= 4 && !is_near(y)) {
      x += FOUR_STEPS_OF[codes].dx;
      y += FOUR_STEPS_OF[codes].dy;
      continue;
    }
    for (i32 i = std::min(left, 4); i > 0; --i, codes >>= 2) {
      const int code = codes & 3;
      visit(x, y, code);
      x += STEP_VECTORS[code].x;
      y += STEP_VECTORS[code].y;
    }
  }
}

// Sorts by row, then by column, then by the number below.
constexpr u64 sort_key(i32 x, i32 y, std::size_t number) {
  return static_cast<u64>(y + 32768) << 48 | static_cast<u64>(x + 32768) << 32 | number;
}
constexpr i32 row_of(u64 key) { return static_cast<i32>(key >> 48) - 32768; }

// The first of the sorted keys in [begin, end) that is not below `key`; computes instead of branching.
std::size_t find_key(const u64* keys, std::size_t begin, std::size_t end, u64 key) {
  for (std::size_t n = end - begin; n > 0;) {
    const std::size_t half = (n + 1) / 2;
    begin += keys[begin + half - 1] < key ? half : 0;
    n -= half;
  }
  return begin;
}

// Keys of a page's outlines stand in few sorted stretches, which are merged.
void sort_keys(std::vector<u64>& keys) {
  constexpr std::size_t SHORT = 16;  // stretches of that length on average are better sorted
  std::vector<std::ptrdiff_t> ends{0};
  for (std::size_t i = 1; i < keys.size(); ++i)
    if (keys[i] < keys[i - 1]) ends.push_back(static_cast<std::ptrdiff_t>(i));
  if (SHORT * ends.size() > keys.size()) {
    std::ranges::sort(keys);
    return;
  }
  ends.push_back(std::ssize(keys));
  while (ends.size() > 2) {
    std::size_t kept = 1;
    for (std::size_t i = 2; i < ends.size(); i += 2) {
      std::inplace_merge(keys.begin() + ends[i - 2], keys.begin() + ends[i - 1], keys.begin() + ends[i]);
      ends[kept++] = ends[i];
    }
    if (ends.size() % 2 == 0) ends[kept++] = ends.back();
    ends.resize(kept);
  }
}

struct KEY_ROWS {
  i32 top;
  std::size_t count;
  std::vector<std::size_t> begins;  // of the rows, among the keys
};
// Sorts the keys, of which there is one at least, and ends them with one that is larger than all.
KEY_ROWS sort_by_rows(std::vector<u64>& keys) {
  sort_keys(keys);
  const i32 top = row_of(keys.front());
  const std::size_t count = static_cast<std::size_t>(row_of(keys.back()) - top) + 1;
  std::vector<std::size_t> begins(count + 1);
  for (const u64 key : keys) ++begins[static_cast<std::size_t>(row_of(key) - top) + 1];
  for (std::size_t row = 0; row < count; ++row) begins[row + 1] += begins[row];
  keys.push_back(~u64{0});
  return {top, count, std::move(begins)};
}

// The winding values of points in a container of any kind, in their order.
std::vector<i32> winding_values(const POLY_BASE& container, std::span<const I2COORD> points) {
  std::vector<NEST_PROBE> probes(points.size());
  for (std::size_t i = 0; i < points.size(); ++i) probes[i] = {.index = static_cast<i32>(i), .point = points[i]};
  if (const POLY_STEP* outline = as_outline(&container))
    outline_winding_batch(*outline, probes);
  else if (const POLY_VECT* polygon = as_polygon(&container))
    vect_points_winding(*polygon, probes);
  std::vector<i32> values(points.size());
  for (const NEST_PROBE& probe : probes) values[probe.index] = probe.result;
  return values;
}

I2COORD centre_of(const I2BOX& box) {
  return {static_cast<i16>((box.x0 + box.x1) / 2), static_cast<i16>((box.y0 + box.y1) / 2)};
}

// Which of the candidates lie inside the container. The first point off its outline decides; who has none lies inside.
std::vector<bool> are_inside(const POLY_BASE& container, std::span<POLY_BASE* const> candidates) {
  struct OPEN {
    std::size_t candidate;
    I2COORD point;  // the next one to be tested
    i32 index = 0;  // its number
    std::size_t tested = 0;
  };
  std::vector<OPEN> open, still_open;
  for (std::size_t i = 0; i < candidates.size(); ++i)
    if (candidates[i] != &container && container.box.contains(centre_of(candidates[i]->box)))
      open.push_back({i, candidates[i]->start});

  // Few nodes stay on the outline for long: each pass over it tests more of their points than the one before.
  constexpr std::size_t GROWTH = 8;
  std::vector<bool> inside(candidates.size());
  std::vector<I2COORD> points;
  for (std::size_t reach = 1; !open.empty(); reach *= GROWTH) {
    points.clear();
    for (OPEN& o : open) {
      const POLY_BASE& node = *candidates[o.candidate];
      for (o.tested = 0; o.tested < reach && o.index < std::max(node.count, 1); ++o.tested, ++o.index) {
        points.push_back(o.point);
        if (node.count > 0) o.point += poly_vector_at(node, o.index);
      }
    }
    const std::vector<i32> values = winding_values(container, points);
    std::span<const i32> left = values;
    still_open.clear();
    for (const OPEN& o : open) {
      const std::span<const i32> own = left.first(o.tested);
      left = left.subspan(o.tested);
      const auto off_outline = std::ranges::find_if(own, [](i32 value) { return value != ON_OUTLINE; });
      if (off_outline != own.end())
        inside[o.candidate] = *off_outline != 0;
      else if (o.index < candidates[o.candidate]->count)
        still_open.push_back(o);
      else
        inside[o.candidate] = true;
    }
    open.swap(still_open);
  }
  return inside;
}

enum class NESTED_PLACE : u8 {
  OUTSIDE,
  INSIDE,
  ALONG_OUTLINE
};  // along it: inside, but its inside point does not tell
std::vector<NESTED_PLACE> places_by_inside_point(const POLY_BASE& container, std::span<POLY_BASE* const> nodes) {
  std::vector<NESTED_PLACE> places(nodes.size());
  std::vector<std::size_t> near, on_outline;
  std::vector<I2COORD> points;
  const I2BOX& around = container.box;
  for (std::size_t i = 0; i < nodes.size(); ++i) {
    const I2BOX& box = nodes[i]->box;
    const bool reaches_in = around.contains(box.top_left()) || around.contains(box.bottom_right());
    if (nodes[i] == &container || !reaches_in || !around.contains(centre_of(box))) continue;
    near.push_back(i);
    points.push_back(outline_inside_point(*nodes[i]));
  }
  const std::vector<i32> values = winding_values(container, points);
  std::vector<POLY_BASE*> undecided;
  for (std::size_t i = 0; i < near.size(); ++i) {
    if (values[i] == ON_OUTLINE) {
      on_outline.push_back(near[i]);
      undecided.push_back(nodes[near[i]]);
    } else if (values[i] != 0) {
      places[near[i]] = NESTED_PLACE::INSIDE;
    }
  }
  const std::vector<bool> inside = are_inside(container, undecided);
  for (std::size_t i = 0; i < on_outline.size(); ++i)
    if (inside[i]) places[on_outline[i]] = NESTED_PLACE::ALONG_OUTLINE;
  return places;
}

// The point of a polygon that is nearest to `c`, on an edge as well.
I2COORD nearest_on_polygon(const POLY_VECT& polygon, I2COORD c) {
  I2COORD nearest = polygon.start;
  i64 least = INT64_MAX;
  for_each_vector(polygon, [&](i32 x, i32 y, I2COORD v) {
    const i64 dx = c.x - x, dy = c.y - y;
    if (const i64 d = dx * dx + dy * dy; d < least) {
      least = d;
      nearest = {static_cast<i16>(x), static_cast<i16>(y)};
    }
    const i64 along = dx * v.x + dy * v.y, length2 = static_cast<i64>(v.x) * v.x + static_cast<i64>(v.y) * v.y;
    if (along < 1 || along >= length2) return;  // beside one of the ends
    const f64 across = static_cast<f64>(v.y * dx - dy * v.x);
    const i64 d = static_cast<i64>(across * across / static_cast<f64>(length2));
    if (d >= least) return;
    least = d;
    const f32 share = static_cast<f32>(along) / static_cast<f32>(length2);
    const auto foot = [share](i32 from, i32 by) {
      return static_cast<i16>(static_cast<f32>(from) + static_cast<f32>(by) * share + 0.5f);
    };
    nearest = {foot(x, v.x), foot(y, v.y)};
  });
  return nearest;
}

}  // namespace

i32 probe_compare_row_x(const NEST_PROBE& a, const NEST_PROBE& b) {
  return a.point.y != b.point.y ? (a.point.y < b.point.y ? -1 : 1) : a.point.x - b.point.x;
}

i32 outline_winding_at(const POLY_STEP& outline, I2COORD point) {
  i32 winding = 0;
  i32 x = outline.start.x - point.x, y = outline.start.y - point.y;
  const u8* bytes = outline.steps.data();
  for (i32 left = outline.count; left > 0; left -= 4) {
    u32 codes = *bytes++;
    if (left >= 4 && (y > 4 || y < -4)) {  // none of the four steps comes near the row
      x += FOUR_STEPS_OF[codes].dx;
      y += FOUR_STEPS_OF[codes].dy;
      continue;
    }
    for (i32 i = std::min(left, 4); i > 0; --i, codes >>= 2) {
      const int code = codes & 3;
      if (x == 0 && y == 0) return ON_OUTLINE;
      if (x > 0) winding += (code == 3 && y == 0) - (code == 1 && y == 1);
      x += STEP_VECTORS[code].x;
      y += STEP_VECTORS[code].y;
    }
  }
  return winding;
}

// A vertical step winds around all points of its row that lie left of it. It is noted once, at its place among them,
// and the notes of a row are summed up in the end.
void outline_winding_batch(const POLY_STEP& container, std::span<NEST_PROBE> probes) {
  constexpr std::size_t FEW = 4;
  if (probes.size() <= FEW) {
    for (NEST_PROBE& probe : probes) probe.result = outline_winding_at(container, probe.point);
    return;
  }
  std::vector<u64> keys;
  keys.reserve(probes.size() + 1);
  for (const NEST_PROBE& probe : probes) keys.push_back(sort_key(probe.point.x, probe.point.y, keys.size()));
  const auto [top, rows, begins] = sort_by_rows(keys);

  std::vector<i32> windings(probes.size() + rows);  // a row has a place before each point and one behind the last
  std::vector<u8> on_outline(probes.size() + 1);
  if (container.count > 0) {
    int before = step_code_at(container, container.count - 1);
    for_each_step(container, [&](i32 x, i32 y, int code) {
      const int came_by = std::exchange(before, code);
      const std::size_t row = static_cast<std::size_t>(y - top);
      if (row >= rows || begins[row] == begins[row + 1]) return;
      const u64 key = sort_key(x, y, 0);
      const std::size_t i = find_key(keys.data(), begins[row], begins[row + 1], key);
      windings[i + row] += (code == 3) - (came_by == 1);
      on_outline[i] |= keys[i] >> 32 == key >> 32;
    });
  }
  for (std::size_t row = 0; row < rows; ++row) {
    for (std::size_t i = begins[row] + 1; i < begins[row + 1]; ++i)
      on_outline[i] |= on_outline[i - 1] & (keys[i] >> 32 == keys[i - 1] >> 32);
    i32 winding = 0;
    for (std::size_t i = begins[row + 1]; i-- > begins[row];) {
      winding += windings[i + 1 + row];
      probes[keys[i] & 0xffffffff].result = on_outline[i] ? ON_OUTLINE : winding;
    }
  }
}

bool outline_inside_outline(const POLY_STEP& a, const POLY_STEP& b) {
  if (!b.box.contains(a.box)) return false;
  if (a.box.is_empty()) return true;
  PIXELS ink_a, ink_b;
  const auto draw = [&a](const POLY_STEP& outline, PIXELS& ink) {
    if (!ink.allocate(a.box.width(), a.box.height(), 1, 300, 300)) throw std::bad_alloc();
    outline_draw_into_pixels(outline, outline.box.x0 - a.box.x0, outline.box.y0 - a.box.y0, ink);
    pixels_parity_fill(ink);
  };
  draw(a, ink_a);
  draw(b, ink_b);
  const u8 *in_a = ink_a.image_data(), *in_b = ink_b.image_data();
  for (i32 i = 0; i < ink_a.bytes_per_line() * ink_a.y_size(); ++i)
    if (in_a[i] & ~in_b[i]) return false;
  return true;
}

bool outline_inside_polygon(const POLY_STEP& a, const POLY_VECT& b) {
  if (!b.box.contains(a.box)) return false;
  if (const std::optional<I2BOX> box = vect_as_box(b)) return box->contains(a.box);
  bool edge_comes_near = false;
  for_each_vector(b, [&](i32 x, i32 y, I2COORD v) {
    const I2COORD from{static_cast<i16>(x), static_cast<i16>(y)};
    edge_comes_near |= I2BOX_touches(I2BOX(from, from + v), a.box);
  });
  if (!edge_comes_near) return vect_point_inside(b, a.start) != 0;

  ROW_CROSSINGS ink;
  ink.build(a);
  POLY_SPAN_MAP polygon(b, false);
  for (i32 y = ink.first(); y < ink.end(); ++y) {
    const std::span<const i16> runs = ink.line(y), spans = polygon.row(y);
    for (std::size_t i = 0; i + 1 < runs.size(); i += 2) {
      const auto next = std::ranges::upper_bound(spans, runs[i]);  // the first border right of the run's first pixel
      const bool begins_inside = (next - spans.begin()) % 2 == 1;
      if (!begins_inside || *next < runs[i + 1]) return false;
    }
  }
  return true;
}

I2COORD outline_inside_point(POLY_BASE& node) {
  const I2COORD centre = centre_of(node.box);
  const POLY_STEP* outline = as_outline(&node);
  const POLY_VECT* polygon = as_polygon(&node);
  if (!poly_test_flag(node, POLY_WRAPS_TESTED)) {
    const bool wraps = outline   ? outline_winding_at(*outline, centre) != 0
                       : polygon ? vect_point_inside(*polygon, centre) != 0
                                 : false;
    poly_set_flag(node, POLY_WRAPS_TESTED);
    poly_set_flag(node, POLY_WRAPS_CENTRE, wraps);
  }
  if (poly_test_flag(node, POLY_WRAPS_CENTRE) || node.count == 0) return centre;
  if (polygon) return nearest_on_polygon(*polygon, centre);
  if (!outline) return centre;
  I2COORD nearest;
  i32 least = 2147483647;
  for_each_step(*outline, [&](i32 x, i32 y, int) {
    const i32 d = std::abs(x - centre.x) + std::abs(y - centre.y);
    if (d >= least) return;
    least = d;
    nearest = {static_cast<i16>(x), static_cast<i16>(y)};
  });
  return nearest;
}

void outline_nest_dlist_into(POLY_BASE& container, DLIST<POLY_BASE>& candidates, DLIST<POLY_BASE>& out) {
  std::vector<POLY_BASE*> nodes;
  for (POLY_BASE* node : candidates) nodes.push_back(node);
  const std::vector<bool> inside = are_inside(container, nodes);
  for (std::size_t i = 0; i < nodes.size(); ++i) {
    if (!inside[i]) continue;
    candidates.unlink(nodes[i]);
    out.append_at_end(nodes[i]);
  }
}

void outline_nest_into(POLY_BASE& container, std::vector<POLY_BASE*>& candidates, std::vector<POLY_BASE*>& out) {
  const std::vector<bool> inside = are_inside(container, candidates);
  std::vector<POLY_BASE*> outside;
  for (std::size_t i = 0; i < candidates.size(); ++i) (inside[i] ? out : outside).push_back(candidates[i]);
  candidates.swap(outside);
}

void outline_tree_nest(POLY_BASE& container, DLIST<POLY_BASE>& candidates, DLIST<POLY_BASE>& out,
                       const POLY_BASE* skip) {
  std::vector<POLY_BASE*> nodes;
  for (POLY_BASE* node : candidates)
    if (node != skip) nodes.push_back(node);
  const std::vector<NESTED_PLACE> places = places_by_inside_point(container, nodes);
  for (std::size_t i = 0; i < nodes.size(); ++i) {
    if (places[i] == NESTED_PLACE::OUTSIDE) continue;
    candidates.unlink(nodes[i]);
    places[i] == NESTED_PLACE::INSIDE ? out.append_at_end(nodes[i]) : out.push_front(nodes[i]);
  }
}

std::vector<bool> outline_tree_inside(POLY_BASE& container, std::span<POLY_BASE* const> candidates) {
  std::vector<bool> inside;
  for (const NESTED_PLACE place : places_by_inside_point(container, candidates))
    inside.push_back(place != NESTED_PLACE::OUTSIDE);
  return inside;
}

// The nearest edge on the left of a node's top tells where it lies: in that edge's outline, or beside it in what holds
// that one.
std::vector<i32> innermost_containers(std::span<POLY_BASE* const> nodes, std::size_t containers) {
  constexpr i32 REACH = 5;  // rows that four steps may cross, and one for the pixels above a point
  // Holes lie in ink, and ink in holes. Most nodes are larger than anything that could be around them.
  struct SIZE {
    i32 width = 0, height = 0;
  } largest[2];  // of ink, of holes
  for (const POLY_BASE* node : nodes.first(containers)) {
    SIZE& size = largest[node->area < 0];
    size = {std::max(size.width, node->box.width()), std::max(size.height, node->box.height())};
  }
  std::vector<i32> found(nodes.size(), -1);
  std::vector<u64> keys;  // the left end of each node's top row
  keys.reserve(nodes.size() + 1);
  for (std::size_t i = 0; i < nodes.size(); ++i) {
    const POLY_BASE* node = nodes[i];
    const SIZE& around = largest[node->area >= 0];
    if (node->box.width() > around.width || node->box.height() > around.height) continue;
    u64 first = sort_key(node->box.x0, node->box.y0, 0);
    if (const POLY_STEP* outline = as_outline(node); outline && outline->count > 0) {
      first = ~u64{0};
      for_steps_near(
          *outline, [near = outline->box.y0 + REACH](i32 y) { return y <= near; },
          [&first](i32 x, i32 y, int) { first = std::min(first, sort_key(x, y, 0)); });
    }
    keys.push_back(first + i);
  }
  if (keys.empty()) return found;
  const auto [top, rows, begins] = sort_by_rows(keys);

  struct EDGE {
    i32 x = -2147483647;
    std::size_t node = 0;
    bool goes_in = false;  // the node's inside lies right of it
  };
  std::vector<EDGE> edges(keys.size());  // the last one between each node and the one before it on that row
  const auto row_number = [top](i32 y) { return static_cast<std::size_t>(y - top); };
  enum ROW : u8 { IDLE, NEAR, ASKS };
  std::vector<u8> row_states;  // of the outline: it asks where a node begins within the outline's box
  for (std::size_t i = 0; i < containers; ++i) {
    const I2BOX& box = nodes[i]->box;
    const auto state = [&](i32 y) -> u8& { return row_states[y - box.y0 + REACH]; };
    bool any = false;
    row_states.assign(static_cast<std::size_t>(box.height() + 2 * REACH + 1), IDLE);
    for (i32 y = std::max<i32>(box.y0, top); y < box.y1 && row_number(y) < rows; ++y) {
      const std::size_t row = row_number(y);
      const std::size_t next = find_key(keys.data(), begins[row], begins[row + 1], sort_key(box.x0 + 1, y, 0));
      if (next == begins[row + 1] || keys[next] >= sort_key(box.x1, y, 0)) continue;
      any = true;
      for (i32 k = -REACH; k <= REACH; ++k) state(y + k) = std::max<u8>(state(y + k), k == 0 ? ASKS : NEAR);
    }
    if (!any) continue;
    const int down = nodes[i]->area < 0 ? 1 : 3;
    for_steps_near(
        *as_outline(nodes[i]), [&](i32 y) { return state(y) != IDLE; },
        [&](i32 x, i32 y, int code) {
          if (code == 1) --y;  // to the row of pixels
          if (code % 2 == 0 || state(y) != ASKS) return;
          const std::size_t row = row_number(y);
          const std::size_t next = find_key(keys.data(), begins[row], begins[row + 1], sort_key(x + 1, y, 0));
          if (next < begins[row + 1] && edges[next].x < x) edges[next] = {x, i, code == down};
        });
  }
  for (std::size_t row = 0; row < rows; ++row) {
    EDGE last;
    for (std::size_t i = begins[row]; i < begins[row + 1]; ++i) {
      if (edges[i].x > last.x) last = edges[i];
      // What holds the edge's outline is known: that began on a row above, or farther left.
      if (last.x > -32768 - 1)
        found[keys[i] & 0xffffffff] = last.goes_in ? static_cast<i32>(last.node) : found[last.node];
    }
  }
  return found;
}

}  // namespace zenk
