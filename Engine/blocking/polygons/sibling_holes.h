// Cuts out of a region's outline what stands in its gaps: a text in the bay of a drawing, a column between its parts.
#pragma once

#include <vector>

#include "Engine/blocking/polygons/polygon_job.h"

namespace zenk {

// Draws the outline around the region's block boxes, which lie below each other, and frees the texts and pictures
// beside it. Where they cut the region in two, the parts take its place in the list and in the tree. At last the
// outline is drawn in to the region's content.
void consolidate_region_polygon(POLYGON_JOB& job, POLY_REGN& region);

// The gaps of the region in which block boxes of the sibling stand, with content on both sides; from top to bottom.
// Both leave each other that room from now on.
std::vector<I2BOX> collect_sibling_holes(const POLY_REGN& region, POLY_REGN& sibling);

// Takes holes out of the region that open to a side of it. The parts, when it falls into several: then it has ended.
REGION_LIST cut_sibling_holes(POLYGON_JOB& job, POLY_REGN& region, const std::vector<I2BOX>& holes);

// Nodes below an outline that lie outside of it, and what is below them, go to the list. For rings of a union of boxes:
// what an open bay holds hangs below the outline that forms the bay.
void promote_outside_children(POLY_BASE& node, POLY_LIST& outlines, const POLY_VECT& polygon);

}  // namespace zenk
