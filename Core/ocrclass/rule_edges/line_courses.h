// Finds where the edges of a line run below what touches them.
//
// Both edges are straight over an inch or so, and side by side. Letters only add to an edge, and mostly to one of the
// two; what is left of both tells to a small part of a pixel where each of them runs.
#pragma once

#include <vector>

#include "Core/ocrclass/rule_edges/edge_course.h"
#include "Core/ocrclass/rule_edges/line_habits.h"
#include "host/base/types.h"

namespace zenk {

// Pixels of an edge that lie side by side in one row.
struct EDGE_STRETCH {
  i32 place, length;  // along the line, from the origin of its course on
  i32 across;
  bool beside_stroke;  // something joins the edge close by, and this may be its foot
  bool faces_stroke;   // something joins the other edge there, and may come out here
};

struct SEEN_EDGE {
  EDGE_COURSE& course;                  // all but its rows is known
  std::vector<EDGE_STRETCH> stretches;  // none longer than a bin
};

// What this line tells about others goes to the habits. Costs O(stretches).
void fit_line_courses(SEEN_EDGE& a, SEEN_EDGE& b, LINE_HABITS& habits);

}  // namespace zenk
