// Draws outlines back into 1-bit images, to rebuild an image from those that are to stay.
//
// An object is an outline with its holes, which are its children. Two marks in the tree tell objects apart: pieces of
// rule lines carry POLY_PART_OF_LINE, and what counts as a clump POLY_CLUMP. A function whose name begins with render_
// wants an empty bitmap, one whose name begins with add_ leaves the ink that is there.
#pragma once

#include <span>
#include <vector>

#include "Core/ocrclass/records/outline_node.h"
#include "host/image/image.h"
#include "host/page/page.h"

namespace zenk {

struct POLY_REGN;

using OBJECT_LIST = std::span<POLY_BASE* const>;

// --- Trees and objects ---

// Every outline that is no piece of a line. Pixel (0, 0) stands for `origin`.
void render_tree_without_lines(const POLY_LIST& tree, PIXELS& bitmap, I2COORD origin = {0, 0});
// The topmost clumps of a tree, with all that lies inside them.
void render_clump_objects(const POLY_LIST& tree, PIXELS& bitmap);
// The objects that are clumps; of all others the clumps inside them.
void render_selector_objects(OBJECT_LIST objects, PIXELS& bitmap);
// The objects whatever their marks, without what lies in their holes.
void render_objects_with_holes(OBJECT_LIST objects, PIXELS& bitmap);

// The pieces of lines of a tree, with their holes.
void add_line_objects(const POLY_LIST& tree, PIXELS& bitmap);
void add_line_objects_to_image(CImage& image, const POLY_LIST& tree);
// Those among the objects that are pieces of lines, and what lies in their holes.
void add_selector_line_objects(OBJECT_LIST objects, PIXELS& bitmap);

// The selector of the mixed-raster layers, into an empty image: clumps, and lines only where layers may have several
// selectors.
void selector_without_lines(OBJECT_LIST objects, CImage& image);

// These only mark the edges, for pixels_parity_fill to turn into ink.
enum class LINE_PIECES : bool { LEAVE_OUT, ONLY };
void render_outline_list(const POLY_LIST& tree, PIXELS& bitmap, LINE_PIECES pieces, I2COORD origin = {0, 0});
void render_clump_subtrees(const POLY_LIST& tree, PIXELS& bitmap);
inline void draw_line_outlines(const POLY_LIST& tree, PIXELS& bitmap) {
  render_outline_list(tree, bitmap, LINE_PIECES::ONLY);
}

// --- Pages ---

// What the engine found in the page's zones. Both ways of zconv_rendering_method.
void zconv_render_blocks(const std::vector<POLY_REGN*>& text_blocks, const POLY_LIST& tree, const CPage& page,
                         PIXELS& bitmap);
// Gives the blocks the order of the page's zones, and drops those that are in none.
void order_blocks_by_zones(CPage& page, std::vector<POLY_REGN*>& text_blocks);

// Renews image 4 from the page's text blocks; with `reorder_only` the blocks only take the order of the zones.
RECERR render_ocr_image(CPage& page, bool reorder_only);

}  // namespace zenk
