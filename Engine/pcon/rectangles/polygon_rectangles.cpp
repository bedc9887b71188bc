/*
 * Cuts a polygon into bands at the heights where its edges begin or end, and turns the spans
 * between left and right edges of each band into rectangles. The edges are sorted by their tops,
 * and a sweep keeps those that pass the current band in order from left to right. A span with the
 * same sides as a rectangle that ends at the top of its band only lengthens that rectangle.
 * Poly2Shape hands the result out as a plain array.
 */
#include "Engine/pcon/rectangles/polygon_rectangles.h"

#include <algorithm>
#include <exception>
#include <span>

#include "Core/ocrclass/records/vector_polygon.h"
#include "host/base/log.h"

namespace zenk {

namespace {

// An edge that is not horizontal, as upright as its band needs it.
struct POLY_EDGE {
  i32 top, bottom, x;
  bool left;  // the interior lies on its right
};

std::vector<POLY_EDGE> sorted_edges(const POLY_VECT& polygon) {
  // Twice the signed area. Its sign tells which way the outline runs: left edges go up when it is
  // positive and down when it is negative.
  i64 area = 0;
  for_each_vector(polygon, [&](i32 x, i32, I2COORD v) { area += (2 * i64{x} + v.x) * v.y; });
  std::vector<POLY_EDGE> edges;
  for_each_vector(polygon, [&](i32 x, i32 y, I2COORD v) {
    if (v.y == 0) return;
    const bool left = (v.y < 0) == (area > 0);
    edges.push_back(
        {std::min(y, y + v.y), std::max(y, y + v.y), left ? std::min(x, x + v.x) : std::max(x, x + v.x), left});
  });
  std::ranges::stable_sort(
      edges, [](const POLY_EDGE& a, const POLY_EDGE& b) { return a.top != b.top ? a.top < b.top : a.x < b.x; });
  return edges;
}

// The spans between edges that stand from left to right. Spans that touch are one.
void find_spans(std::span<const POLY_EDGE> edges, i32 top, i32 bottom, std::vector<tagRECT>& spans) {
  spans.clear();
  const POLY_EDGE* opening = nullptr;
  i32 depth = 0;
  for (const POLY_EDGE& edge : edges) {
    if (depth == 0) opening = &edge;
    // Slanted edges count with their outer ends, so a right edge may come before its left one.
    // Either kind can open a span, which closes when as many of the other have followed.
    depth += edge.left == opening->left ? 1 : -1;
    if (depth > 0 || opening->x >= edge.x) continue;
    if (!spans.empty() && spans.back().right == opening->x)
      spans.back().right = edge.x;
    else
      spans.push_back({opening->x, top, edge.x, bottom});
  }
}

}  // namespace

std::vector<tagRECT> polygon_rectangles(const POLY_VECT& polygon) {
  if (polygon.points.size() <= 4) return {to_rect(polygon.box)};
  const std::vector<POLY_EDGE> edges = sorted_edges(polygon);
  std::vector<tagRECT> rectangles, spans;
  std::vector<POLY_EDGE> band;              // the edges that pass it
  std::vector<std::size_t> above, in_band;  // rectangles that reach down to it, and those that stand in it
  i32 top = 0;
  for (auto next = edges.begin(); next != edges.end() || !band.empty();) {
    // When no edge is left to come, the band still holds one, whose bottom replaces the large
    // value.
    i32 bottom = next != edges.end() ? next->top : 2147483647;
    for (const POLY_EDGE& edge : band) bottom = std::min(bottom, edge.bottom);

    find_spans(band, top, bottom, spans);
    in_band.clear();
    auto over = above.begin();
    for (const tagRECT& span : spans) {
      while (over != above.end() && rectangles[*over].left < span.left) ++over;
      const bool goes_on =
          over != above.end() && rectangles[*over].left == span.left && rectangles[*over].right == span.right;
      if (goes_on)
        rectangles[*over].bottom = bottom;
      else
        rectangles.push_back(span);
      in_band.push_back(goes_on ? *over : rectangles.size() - 1);
    }
    // Only rectangles of this band can go on in the next; a gap without spans empties the list.
    above.swap(in_band);

    std::erase_if(band, [bottom](const POLY_EDGE& edge) { return edge.bottom == bottom; });
    for (; next != edges.end() && next->top == bottom; ++next)
      band.insert(std::ranges::upper_bound(band, next->x, {}, &POLY_EDGE::x), *next);
    top = bottom;
  }
  return rectangles;
}

int Poly2Shape(const POLY_VECT& polygon, tagRECT*& rects) {
  // Cleared first, so that a failed allocation leaves null beside the count of 0.
  rects = nullptr;
  try {
    const std::vector<tagRECT> rectangles = polygon_rectangles(polygon);
    rects = new tagRECT[rectangles.size()];
    std::ranges::copy(rectangles, rects);
    return static_cast<int>(rectangles.size());
  } catch (const std::exception&) {
    ZENK_LOG(LOG_GENERAL, 1, "GPF in Poly2Shape\n");
    return 0;
  }
}

void free_shape_rects(tagRECT* rects) { delete[] rects; }

}  // namespace zenk
