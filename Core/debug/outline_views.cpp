/*
 * Draws outlines into a window, alone, with their tree, or for a whole clump. Each node ends in
 * one function, which draws a polygon vector by vector and a chain as the polygon of its corners.
 */
#include "Core/debug/outline_views.h"

#include <utility>
#include <vector>

#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/vector_polygon.h"
#include "host/image/debug_window.h"

namespace zenk {

void display_outline(const POLY_BASE& node, MANWIN& window, i32 colour) {
  if (const POLY_VECT* polygon = as_polygon(&node)) return display_outline_steps(*polygon, window, colour);
  const POLY_STEP* outline = as_outline(&node);
  if (!outline) return;
  std::vector<F4COORD> corners;
  int before = -1;
  for_each_step(*outline, [&](i32 x, i32 y, int code) {
    // Only a change of direction gives a corner: the codes 0, 0, 1, 1, 1, 2 leave three points.
    // The start value -1 lets the first step count.
    if (code != before) corners.push_back({static_cast<f32>(x), static_cast<f32>(y)});
    before = code;
  });
  window.pen_color(colour);
  window.polygon(corners);
}

void display_outline_steps(const POLY_VECT& polygon, MANWIN& window, i32 colour) {
  window.pen_color(colour);
  window.move(polygon.start.x, polygon.start.y);
  // The pen already stands at the vector's start, so only its end is needed.
  for_each_vector(polygon,
                  [&](i32 x, i32 y, I2COORD v) { window.draw(static_cast<f32>(x + v.x), static_cast<f32>(y + v.y)); });
}

void display_outline_tree(const POLY_BASE& node, MANWIN& window, i32 colour) {
  poly_tree_visit(node, [&](const POLY_BASE& n) { display_outline(n, window, colour); });
}

void display_outline_tree_by_depth(const POLY_BASE& node, MANWIN& window, i32 colour) {
  // A stack in place of recursion; each node carries its colour. A root in colour 3 gives 4 to its
  // children and 5 to theirs.
  std::vector<std::pair<const POLY_BASE*, i32>> open{{&node, colour}};
  while (!open.empty()) {
    // A copy, since pop_back() ends the entry.
    const auto [next, own_colour] = open.back();
    open.pop_back();
    display_outline(*next, window, own_colour);
    for (const POLY_BASE* child : next->children) open.emplace_back(child, own_colour + 1);
  }
}

void display_outlines(const CLUMP& clump, MANWIN& window, i32 colour) {
  for (const POLY_STEP* outline : clump.outlines) display_outline_tree(*outline, window, colour);
}

}  // namespace zenk
