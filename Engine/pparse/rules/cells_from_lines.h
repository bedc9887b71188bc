// Makes regions of the rectangles that rule lines enclose: cells, boxes, and the frame of a table.
#pragma once

#include "Core/ocrclass/records/region.h"
#include "Engine/pparse/rules/line_scan.h"

namespace zenk {

struct LinedOutline {
  POLY_STEP& outline;
  bool rectangular;
  bool lower_table_part;  // what was cut off below the header of a table
};

// Moves the parts, and the neighbours of the outline, that lie inside a cell into it, and searches them. New regions
// stand ahead of the iterator's outline; the frame is returned, or null when there is none.
POLY_REGN* make_cells_from_lines(LineScan& scan, const LinedOutline& source, DLIST_ITERATOR<POLY_BASE>& at,
                                 LineCollection* lines, OutlineParts& parts);

// Makes the cells of the tables that the whole rules of a region form, in the place of those that were made of pieces.
void make_cells_of_whole_rules(const LineScan& scan, POLY_REGN& region);
// Makes the four sides of a small square frame, which is a line then, where it stands. The box through their middles.
I2BOX make_sides_of_frame(LineScan& scan, POLY_STEP& frame);
// The same, and a region that takes what lies in the hole of the frame. It is not in the tree yet.
POLY_REGN& make_box_of_frame(LineScan& scan, POLY_STEP& frame, POLY_STEP& hole);

}  // namespace zenk
