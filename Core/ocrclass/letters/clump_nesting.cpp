// Which clumps lie inside an outline or a region.
#include <vector>

#include "Core/ocrclass/letters/clump_measures.h"
#include "Core/ocrclass/outlines/outline_nesting.h"
#include "Core/ocrclass/outlines/polygon_points.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/vector_polygon.h"

namespace zenk {

// Tests one point for each clump instead of its whole shape. Boxes sort out most of the work
// first, and a nonzero winding number of the container around the point then means inside.
void outline_nest_in_box(const POLY_BASE& container, DLIST<CLUMP>& clumps, DLIST<CLUMP>& out) {
  constexpr i32 MARGIN = 16;  // pixels that a clump may stick out
  I2BOX reach = container.box;
  reach.outset(MARGIN);

  std::vector<CLUMP*> candidates;
  std::vector<NEST_PROBE> probes;
  for (CLUMP* clump : clumps) {
    const I2BOX& box = clump->box;
    if (!reach.contains(box)) continue;
    POLY_STEP* outline = clump->outlines.empty() ? nullptr : clump->outlines.front();
    const I2COORD centre{static_cast<i16>((box.x0 + box.x1) / 2), static_cast<i16>((box.y0 + box.y1) / 2)};
    // The centre of a box may fall into a hole or beside a curved stroke, so a point of the
    // outline's inside is preferred; the centre serves clumps without outlines.
    const I2COORD point = outline ? outline_inside_point(*outline) : centre;
    // The margin lets a box stick out, but not the point.
    if (!container.box.contains(point)) continue;
    probes.push_back({outline, static_cast<i32>(candidates.size()), point});
    candidates.push_back(clump);
  }
  if (probes.empty()) return;

  if (const POLY_STEP* outline = as_outline(&container))
    outline_winding_batch(*outline, probes);
  else if (const POLY_VECT* polygon = as_polygon(&container))
    vect_points_winding(*polygon, probes);

  std::vector<bool> inside(candidates.size());
  // Results are assigned by index, so the order of the probes does not matter.
  for (const NEST_PROBE& probe : probes) inside[probe.index] = probe.result != 0;
  for (std::size_t i = 0; i < candidates.size(); ++i) {
    if (!inside[i]) continue;
    // Clumps move after the list has been walked, and they keep their order.
    clumps.unlink(candidates[i]);
    out.append_at_end(candidates[i]);
  }
}

}  // namespace zenk
