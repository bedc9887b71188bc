// Block boxes: the boxes that together cover a region, from top to bottom. They are records of its list of lines.
//
// A text has one for each line. Anything else begins with a single one, which is cut where a neighbour reaches into it;
// what is left of it is measured anew by the region's content. LINE_REC::extent says more of a box: the window within
// which content counts for it, and the limits up to which an outline may widen it.
#pragma once

#include <memory>
#include <vector>

#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/text_line.h"
#include "Engine/blocking/records/region_blocking.h"
#include "Engine/blocking/tidy/regions/boxup.h"
#include "host/base/geometry.h"
#include "host/base/types.h"

namespace zenk {

struct X_RANGE {
  i32 lo = 0, hi = 0;
};

// In no list yet; window and limits are the box's own sides.
std::unique_ptr<LINE_REC> make_block_box(POLY_REGN& region, const I2BOX& box);
inline X_RANGE window_of(const LINE_REC& block) { return {block.extent.left_window, block.extent.right_window}; }

// From top to bottom, then from left to right.
i32 compare_block_boxes(const LINE_REC& a, const LINE_REC& b);
void sort_block_boxes(POLY_REGN& region);

// Whether the region's own outline tells where it is, and not what lies in it.
bool is_measured_by_outline(const POLY_REGN& region);
// Widen the box to the content of some rows, as far as that reaches into the window. Only x0 and x1 are of use.
void block_content_extent(const POLY_REGN& region, i32 y0, i32 y1, I2BOX& box, X_RANGE window);
void node_extent_in_band(const POLY_BASE& node, i32 y0, i32 y1, I2BOX& box, X_RANGE window);
void fix_subbox_tb_chop(const POLY_VECT& polygon, i32 y0, i32 y1, I2BOX& box, X_RANGE window);

// Cut the region's boxes above and below a box that reaches into them; each part keeps what there is in its rows.
void trim_blocks_by_box(POLY_REGN& region, const I2BOX& box);
void trim_block_by_box(POLY_REGN& region, LINE_REC& block, const I2BOX& box);  // `block` may end

// The rows free of the region's content above and below a point: from the last one above to the first one below.
struct Y_RANGE {
  i32 lo = 0, hi = 0;
};
Y_RANGE content_gap_at_point(const POLY_REGN& region, I2COORD point);
// Parts the boxes in some rows left and right of a column, where one of the parts is a thin one. They may be widened up
// to `limits`, the sides of what stands between them.
void cut_block_column(POLY_REGN& region, i32 x, Y_RANGE rows, X_RANGE limits);

// Boxes that overlap in their rows become slabs across all of them.
void slab_block_boxes(POLY_REGN& region);
void split_block_at_row(POLY_REGN& text, i32 row);
// Gives the region the outline of its boxes. Where these do not hang together, each further part becomes a region of
// its own, with the content that lies in it, right behind this one in the tree and in the list.
void split_unconnected_blocks(POLY_REGN& region, REGION_LIST& others);

i32 count_descendants(const POLY_BASE& node);

// A new outline leaves a region at its height in the tree; so does set_region_box.
void set_region_outline(POLY_REGN& region, const POLY_VECT& outline);
void set_region_points(POLY_REGN& region, I2COORD start, std::vector<I2COORD> vectors);

// A region of the same kind and parent, right behind this one in the tree, without outline and content.
POLY_REGN& add_region_beside(POLY_REGN& region);

constexpr I2COORD centre_of(const I2BOX& box) {
  return {static_cast<i16>((box.x0 + box.x1) / 2), static_cast<i16>((box.y0 + box.y1) / 2)};
}
constexpr I2BOX common_box(const I2BOX& a, const I2BOX& b) {
  return {std::max(a.x0, b.x0), std::max(a.y0, b.y0), std::min(a.x1, b.x1), std::min(a.y1, b.y1)};
}

}  // namespace zenk
