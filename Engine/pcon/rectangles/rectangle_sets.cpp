/*
 * Cuts rectangles out of others and tidies what remains. Both jobs work on rectangles with real
 * tops and order the result with chained() at the end, which replaces the tops of followers by
 * CONTINUES. Subtraction splits each rectangle that is hit into at most four pieces. Tidying
 * alternates between joining stacks and filtering flat or narrow rectangles until neither changes
 * anything, since each can make new work for the other.
 */
#include "Engine/pcon/rectangles/rectangle_sets.h"

#include <algorithm>
#include <map>
#include <tuple>
#include <utility>

#include "Core/ocrclass/regions/polygon_boxes.h"
#include "host/page/page.h"

namespace zenk {

namespace {

// Right and bottom sides are exclusive here: rectangles that merely touch do not overlap.
bool overlap_across(const tagRECT& a, const tagRECT& b) { return a.left < b.right && b.left < a.right; }
bool overlap(const tagRECT& a, const tagRECT& b) {
  return overlap_across(a, b) && a.top < b.bottom && b.top < a.bottom;
}

// Appends what lies of `rect` above, left of, right of and below the hole.
void append_around(const tagRECT& rect, const tagRECT& hole, std::vector<tagRECT>& pieces) {
  if (!overlap(rect, hole)) {
    pieces.push_back(rect);
    return;
  }
  // The pieces beside the hole take only the rows it shares with the rectangle, those above and
  // below the full width, so no two overlap. A hole {3, 4, 6, 7} in {0, 0, 10, 10} leaves {0, 0,
  // 10, 4}, {0, 4, 3, 7}, {6, 4, 10, 7} and {0, 7, 10, 10}.
  const i32 top = std::max(rect.top, hole.top), bottom = std::min(rect.bottom, hole.bottom);
  if (rect.top < top) pieces.push_back({rect.left, rect.top, rect.right, top});
  if (rect.left < hole.left) pieces.push_back({rect.left, top, hole.left, bottom});
  if (hole.right < rect.right) pieces.push_back({hole.right, top, rect.right, bottom});
  if (bottom < rect.bottom) pieces.push_back({rect.left, bottom, rect.right, rect.bottom});
}

// Puts rectangles that stand on each other behind one another, from the upper left on. All but the first of a chain are
// marked; with `join_equal` those of equal sides become one.
std::vector<tagRECT> chained(std::vector<tagRECT> rects, bool join_equal) {
  std::ranges::stable_sort(rects, {}, [](const tagRECT& r) { return std::pair(r.top, r.left); });
  std::vector<bool> taken(rects.size());
  std::vector<tagRECT> chains;
  chains.reserve(rects.size());
  // The first rectangle that stands on the bottom of that one.
  const auto next_of = [&](std::size_t i) {
    const i32 bottom = rects[i].bottom;
    // The order by top and then left allows a binary search for the first candidate, and lets the
    // loop stop at the first one that begins right of this rectangle.
    auto k = static_cast<std::size_t>(std::ranges::lower_bound(rects, bottom, {}, &tagRECT::top) - rects.begin());
    for (; k < rects.size() && rects[k].top == bottom && rects[k].left < rects[i].right; ++k)
      if (!taken[k] && overlap_across(rects[k], rects[i])) return k;
    return rects.size();
  };
  for (std::size_t head = 0; head < rects.size(); ++head) {
    if (taken[head]) continue;
    // Follows the stack downwards until nothing free stands on the last rectangle. {0, 0, 10, 5}
    // with {2, 5, 8, 9} below it gives a second entry {2, CONTINUES, 8, 9}, which has meaning only
    // directly behind the first.
    for (std::size_t i = head; i < rects.size(); i = next_of(i)) {
      taken[i] = true;
      const tagRECT& r = rects[i];
      if (i == head)
        chains.push_back(r);
      else if (join_equal && chains.back().left == r.left && chains.back().right == r.right)
        chains.back().bottom = r.bottom;
      else
        chains.push_back({r.left, CONTINUES, r.right, r.bottom});
    }
  }
  return chains;
}

std::vector<tagRECT> without_marks(std::span<const tagRECT> chains) {
  std::vector<tagRECT> rects(chains.begin(), chains.end());
  for (std::size_t i = 1; i < rects.size(); ++i)
    if (rects[i].top == CONTINUES) rects[i].top = rects[i - 1].bottom;
  return rects;
}

// Joins each rectangle with those of equal sides below it. True when there were any.
bool join_stacks(std::vector<tagRECT>& rects) {
  std::map<std::tuple<i32, i32, i32>, std::size_t> by_top;  // and sides
  const auto key = [](const tagRECT& r, i32 y) { return std::tuple(y, r.left, r.right); };
  // Entered from the last to the first, so that of several equal keys the lowest index stays.
  for (std::size_t i = rects.size(); i-- > 0;) by_top[key(rects[i], rects[i].top)] = i;
  std::vector<bool> absorbed(rects.size());
  bool any = false;
  for (std::size_t i = 0; i < rects.size(); ++i) {
    if (absorbed[i]) continue;
    // The bottom moves down with each one taken in, so the search is repeated from there. A stack
    // listed from the bottom up is joined as well: the middle one takes the lowest, then the top
    // one takes the middle with its new bottom.
    for (auto below = by_top.find(key(rects[i], rects[i].bottom)); below != by_top.end();
         below = by_top.find(key(rects[i], rects[i].bottom))) {
      // A rectangle of no height finds itself here, and one already taken in must not be used
      // twice.
      if (below->second == i || absorbed[below->second]) break;
      rects[i].bottom = rects[below->second].bottom;
      absorbed[below->second] = any = true;
    }
  }
  std::size_t kept = 0;
  for (std::size_t i = 0; i < rects.size(); ++i)
    if (!absorbed[i]) rects[kept++] = rects[i];
  rects.resize(kept);
  return any;
}

// Drops what is too narrow, and trims flat rectangles to the columns of what touches them from above and below. True
// when anything changed.
bool filter_flat(std::vector<tagRECT>& rects, const RECT_LIMITS& limits) {
  const i32 width_ratio = std::max(limits.width_ratio, 1), height_ratio = std::max(limits.height_ratio, 1);
  std::multimap<i32, std::size_t> by_top, by_bottom;
  const auto enter = [&](std::size_t i) {
    by_top.emplace(rects[i].top, i);
    by_bottom.emplace(rects[i].bottom, i);
  };
  for (std::size_t i = 0; i < rects.size(); ++i) enter(i);

  std::vector<bool> dropped(rects.size());
  std::vector<std::pair<i32, i32>> touching;        // columns of the neighbours
  for (std::size_t i = 0; i < rects.size(); ++i) {  // pieces come in at the end
    // A copy, because the pieces appended below may move the vector's storage.
    const tagRECT r = rects[i];
    // With a width ratio of 4, a rectangle 10 wide and 48 high is dropped, as 48 / 4 = 12 is more
    // than its width.
    if (r.width() < limits.least_width || r.width() < r.height() / width_ratio) {
      dropped[i] = true;
      continue;
    }
    if (r.height() >= limits.least_height && r.height() >= r.width() / height_ratio) continue;

    // A flat rectangle stays whole only if the joined columns of its neighbours span its full
    // width. Otherwise each group of overlapping columns leaves a piece cut to it, and without
    // neighbours nothing remains. Pieces are narrower than their source and are tested themselves
    // later in this pass.
    touching.clear();
    const auto collect = [&](const std::multimap<i32, std::size_t>& edges, i32 y) {
      for (auto [at, end] = edges.equal_range(y); at != end; ++at)
        if (const tagRECT& other = rects[at->second]; !dropped[at->second] && overlap_across(other, r))
          touching.emplace_back(other.left, other.right);
    };
    collect(by_bottom, r.top);
    collect(by_top, r.bottom);
    std::ranges::sort(touching);
    dropped[i] = true;
    for (std::size_t k = 0; k < touching.size();) {
      const i32 left = std::max(touching[k].first, r.left);
      i32 right = touching[k].second;
      while (++k < touching.size() && touching[k].first < right) right = std::max(right, touching[k].second);
      right = std::min(right, r.right);
      if (left == r.left && right == r.right) {
        dropped[i] = false;
        break;
      }
      rects.push_back({left, r.top, right, r.bottom});
      dropped.push_back(false);
      enter(rects.size() - 1);
    }
  }
  std::size_t kept = 0;
  for (std::size_t i = 0; i < rects.size(); ++i)
    if (!dropped[i]) rects[kept++] = rects[i];
  // Pieces are only added when their source is dropped, so any change leaves fewer kept than the
  // list now holds.
  const bool any = kept < rects.size();
  rects.resize(kept);
  return any;
}

}  // namespace

std::vector<tagRECT> poly_main_rect(const POLY_VECT& polygon) {
  std::vector<tagRECT> rects;
  for (const I2BOX& box : vect_to_slab_boxes(polygon)) rects.push_back(to_rect(box));
  return rects;
}

i64 rect_overlap_area(const tagRECT& a, const tagRECT& b) {
  const tagRECT common = intersection(a, b);
  // Widened before the multiplication, so that large areas do not overflow 32 bits.
  return common.is_empty() ? 0 : static_cast<i64>(common.width()) * common.height();
}

i64 rect_list_overlap_area(std::span<const tagRECT> a, std::span<const tagRECT> b) {
  i64 area = 0;
  for (const tagRECT& r : a)
    for (const tagRECT& s : b) area += rect_overlap_area(r, s);
  return area;
}

bool rect_hits_any(const tagRECT& rect, std::span<const tagRECT> set) {
  return std::ranges::any_of(set, [&rect](const tagRECT& other) { return overlap(rect, other); });
}

std::optional<std::vector<tagRECT>> rect_list_subtract(std::span<const tagRECT> a, std::span<const tagRECT> b,
                                                       i32 grow_x, i32 grow_y) {
  // Tops are taken as they stand, so a chained set has to go through unchained() first.
  std::vector<tagRECT> left(a.begin(), a.end()), pieces;
  bool cut = false;
  for (const tagRECT& r : b) {
    if (!rect_hits_any(r, left)) continue;
    cut = true;
    const tagRECT hole{r.left - grow_x, r.top - grow_y, r.right + grow_x, r.bottom + grow_y};
    pieces.clear();
    for (const tagRECT& rect : left) {
      // The test uses the ungrown rectangle, the cut the grown one. With grow_x 5 and an obstacle
      // from 100 to 120, a rectangle ending at 98 stays whole, while one ending at 101 is cut back
      // to 95.
      if (overlap(rect, r))
        append_around(rect, hole, pieces);
      else
        pieces.push_back(rect);
    }
    left.swap(pieces);
  }
  if (!cut) return std::nullopt;
  return chained(std::move(left), true);
}

std::vector<tagRECT> rect_list_tidy(std::span<const tagRECT> rects, const RECT_LIMITS& limits) {
  std::vector<tagRECT> left = without_marks(rects);
  // Dropping a rectangle can take away the support of a flat one that was judged before it, and
  // trimming can make sides equal, so both steps run again after a change.
  for (bool changed = true; changed;) {
    changed = join_stacks(left);
    changed |= filter_flat(left, limits);
  }
  return chained(std::move(left), false);
}

std::vector<tagRECT> unchained(std::vector<tagRECT> rects) {
  for (std::size_t i = 1; i < rects.size(); ++i)
    if (rects[i].top == CONTINUES) rects[i].top = rects[i - 1].bottom;
  return rects;
}

bool zone_flag_bit0(const CZone& zone) { return zone.flags16 & 1; }

}  // namespace zenk
