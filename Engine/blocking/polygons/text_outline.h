// The outlines of texts: staircases around their lines, with straight sides where the lines have room.
//
// A line stands where its letters are, and may be widened up to its limits (LINE_EXTENT). Lines that can share a side
// form a run.
#pragma once

#include <span>
#include <vector>

#include "Engine/blocking/polygons/staircase.h"
#include "Engine/blocking/tidy/regions/boxup.h"
#include "host/base/types.h"

namespace zenk {

// For each of some block boxes, from top to bottom, the end of its run: of a left run the last box, of a right run the
// first.
struct EDGE_RUNS {
  i32 count = 0;
  std::vector<std::size_t> ends;
};
// Move the window edges of the block boxes to the side that their run shares.
EDGE_RUNS even_left_edges(std::span<LINE_REC* const> blocks);
EDGE_RUNS even_right_edges(std::span<LINE_REC* const> blocks);

// Sets the outline. Where the lines of a text do not hang together, the upper ones become regions of their own, which
// are returned from top to bottom; each has its outline. With `one_line_regions` ragged texts keep theirs.
REGION_LIST text_region_polygons(POLY_REGN& text, f64 skew, bool one_line_regions);

// The rows of a region's block boxes, as boxes that lie below each other.
std::vector<I2BOX> block_row_bands(const POLY_REGN& region);

}  // namespace zenk
