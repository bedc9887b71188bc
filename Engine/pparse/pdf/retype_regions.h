// What the boxes and cells of a drawn page really are: filled rectangles make tables, panels and diagrams alike.
#pragma once

#include "Engine/pparse/pdf/region_moves.h"

namespace zenk {

// The third kind of a page's descriptor: its regions are known, and only cells are settled.
bool knows_its_regions(u32 descriptor);

// Cells become boxes. A group of seven to nine is a diagram; other groups that were taken for tables end.
void retype_cells(POLY_LIST& tree, u32 descriptor);
// A box that holds pictures and drawings for the most part becomes one.
void retype_boxes(const CPage& page, POLY_LIST& tree);
// Four thin boxes or more in a row are the bars of one drawing.
void retype_box_stacks(const CPage& page, POLY_LIST& tree);
// So are three areas of a colour or more that lie near each other, as the bars of a chart do.
void join_plain_areas(POLY_LIST& tree);

}  // namespace zenk
