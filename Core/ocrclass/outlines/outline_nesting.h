// Which outlines lie inside which: tests of points and outlines, and the passes that sort nodes into their containers.
#pragma once

#include <span>
#include <vector>

#include "host/base/geometry.h"
#include "host/base/lists.h"
#include "host/base/types.h"

namespace zenk {

struct POLY_BASE;
struct POLY_STEP;
struct POLY_VECT;

// Winding values: 0 outside, ON_OUTLINE on a point of the outline, anything else inside. The sign differs between
// chains and polygons; test for 0 only. For a chain, a point stands for the pixel whose top left corner it is.
inline constexpr i32 ON_OUTLINE = -2147483647 - 1;

// A point to be tested together with many others.
struct NEST_PROBE {
  POLY_BASE* node = nullptr;  // whom the point belongs to
  i32 index = 0;              // which of the node's points it is
  I2COORD point;
  i32 result = 0;  // the winding value
};
// By y, then by x.
i32 probe_compare_row_x(const NEST_PROBE& a, const NEST_PROBE& b);

i32 outline_winding_at(const POLY_STEP& outline, I2COORD point);
// Fills the results of all probes and may reorder them. O((steps + probes) log probes).
void outline_winding_batch(const POLY_STEP& container, std::span<NEST_PROBE> probes);

// True when a lies inside b; their edges may touch.
bool outline_inside_outline(const POLY_STEP& a, const POLY_STEP& b);
bool outline_inside_polygon(const POLY_STEP& a, const POLY_VECT& b);

// A point to test a node by: the centre of its box when that lies inside, else the outline's point nearest to it.
// Remembers the first test in the node's flags.
I2COORD outline_inside_point(POLY_BASE& node);

// Moves the candidates that lie inside the container to the end of `out`, in order. Of each, the first point off the
// container's outline decides; one that has none lies inside. The container is a chain or a polygon, and never moves
// itself.
void outline_nest_dlist_into(POLY_BASE& container, DLIST<POLY_BASE>& candidates, DLIST<POLY_BASE>& out);
void outline_nest_into(POLY_BASE& container, std::vector<POLY_BASE*>& candidates, std::vector<POLY_BASE*>& out);
// The same by each candidate's inside point alone, but for candidates whose point lies on the outline: those go to the
// front of `out`. `skip` (or null) stays.
void outline_tree_nest(POLY_BASE& container, DLIST<POLY_BASE>& candidates, DLIST<POLY_BASE>& out,
                       const POLY_BASE* skip);
// The same, but the candidates stay where they are: which of them lie inside, in order.
std::vector<bool> outline_tree_inside(POLY_BASE& container, std::span<POLY_BASE* const> candidates);

// For each node the index of the innermost one around it, or -1. Only the first so many may hold others; they are
// outlines and must not cross each other. O((steps + nodes) log nodes).
std::vector<i32> innermost_containers(std::span<POLY_BASE* const> nodes, std::size_t containers);

}  // namespace zenk
