// Cleans the lines of a page that a file has drawn. A rule comes as several strokes there, a double one as two lines
// side by side, and the side of a box stands next to the line that is drawn along it.
#pragma once

#include "Core/ocrclass/records/outline_node.h"
#include "host/image/image.h"
#include "host/page/page.h"

namespace zenk::drawn_lines {

// Appends the rules of all regions to the page's lines, in the colours of the image.
void write_line_records(CPage& page, const PIXELS& image, const DLIST<POLY_BASE>& tree);
// Makes one line of pieces that follow each other, and keeps one of two equal neighbours. `resolution`: of the image.
void merge_line_pieces(CPage& page, i32 resolution);
// Makes a double line of each two that run side by side, and sorts the list: level lines from the top, then upright
// ones from the left.
void make_double_lines(CPage& page);
// Moves ends that all but reach a line across, or the side of a box, to it. Only lines of one colour meet.
void snap_line_ends(const PIXELS& image, CPage& page, const DLIST<POLY_BASE>& tree);
// Appends the four sides of a box.
void add_sides(CPage& page, const tagRECT& box);
// Appends the sides of boxes without a drawn frame, and marks the lines that are drawn along the side of a box.
void add_box_sides(CPage& page, const DLIST<POLY_BASE>& tree);

}  // namespace zenk::drawn_lines
