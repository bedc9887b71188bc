// Gives regions the block geometry that outlines are made from: a box for each line, and how far it may be widened.
//
// A line's box covers its letters, the underlines below it and pieces of rules that belong to it. Lines on one row
// share their box. To be called whenever lines have come to a region or have left it.
#pragma once

#include <memory>
#include <span>
#include <vector>

#include "Core/ocrclass/records/region.h"
#include "host/base/types.h"

namespace zenk {

using REGION_LIST = std::vector<POLY_REGN*>;

// What left the page: still alive, so that the caller can take it out of lists of its own.
using DISSOLVED = std::vector<std::unique_ptr<POLY_REGN>>;

// Text regions without letters, and others without content, leave their list and the tree. `others` may be null.
// `one_line_regions`: the texts were made from zones, and are numbered anew. `flags` are those of the blocking job.
DISSOLVED Boxup(REGION_LIST& texts, REGION_LIST* others, bool one_line_regions, u32 flags);

// Whether the region stays a text; lines without letters end. `texts` are all texts of the page.
bool box_up_region(std::span<POLY_REGN* const> texts, POLY_REGN& region);
void box_up_nontext_region(POLY_REGN& region, u32 flags);

// Numbers the regions without gaps, in the order that they have; equal ones go by their position.
void renumber_regions(std::span<POLY_REGN* const> regions);
i32 compare_region_order(const POLY_REGN& a, const POLY_REGN& b);
i32 compare_region_position(const POLY_REGN& a, const POLY_REGN& b);  // no strict order

// Whether another region below the node, one that keeps its box, reaches into the line.
bool line_touches_flagged_sibling(const I2BOX& line, const POLY_REGN& region, const POLY_BASE& node);

// Makes the box the region's outline, which stays at its height in the tree.
void set_region_box(POLY_REGN& region, const I2BOX& box);

// The tree's part of ending a region. It must have a parent.
std::unique_ptr<POLY_REGN> take_out_of_tree(POLY_REGN& region);

}  // namespace zenk
