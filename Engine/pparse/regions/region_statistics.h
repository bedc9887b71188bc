// How much text, drawing and picture a region holds, and what that makes of it.
#pragma once

#include "Core/ocrclass/records/region.h"

namespace zenk {

// Sums over a subtree. Areas are pixels.
struct CONTENT_SUMS {
  i64 textline = 0;         // of its text regions
  f64 weighted_height = 0;  // their outlines' mean heights, weighted with `textline`
  i64 line_area = 0;        // outlines that are parts of lines
  i64 text_area = 0;
  i64 graphic_area = 0;
  i64 picture_area = 0;
  i64 part_length = 0;  // of rule lines
  I2BOX text_box, nontext_box;
};
// Adds to what the sums hold.
void region_statistics(const POLY_BASE& node, CONTENT_SUMS& sums);

// Makes a region with such content a picture, a graphic or a NONBOX_REGN, and takes in weak texts below it.
void type_nontext_region(POLY_REGN& region, const CONTENT_SUMS& sums, i32 y_res, bool lenient);
// Text with at most that much evidence and that many clumps becomes CONT_GR_REGN, at any depth. Lines of light letters
// stay.
void demote_small_text_regions(DLIST<POLY_BASE>& nodes, i64 textline_limit, i32 clump_limit);

}  // namespace zenk
