// The colour parse: a page's areas of one colour as a tree of polygons, and the edges where colours meet.
//
// To be written; until then a page has neither.
#pragma once

#include <vector>

#include "Core/ocrclass/records/outline_node.h"
#include "Engine/pparse/records/cell_map.h"
#include "host/image/image.h"

namespace zenk {

struct COLOUR_SOURCE {
  const CImage& image;       // 8 or 24 bit
  f32 scale = 1;             // pixels of the page image to one of this image
  bool textual_pdf = false;  // its letters are known
  bool is_palette = false;   // 8 bit with a palette, and no scan
};

// Fills the tree, in page coordinates, and the palette of its colours, 256 x (R, G, B). `edges` (or null) becomes an
// 8-bit image that shows them. False: nothing was found.
bool color_decomp_image(const COLOUR_SOURCE& source, POLY_LIST& tree, std::vector<u8>& palette, CImage* edges);
// An image that is smaller by a whole factor; `smooth` mixes colours, for images without a palette.
RECERR reduce_color_image(const CImage& image, i32 factor, bool smooth, CImage& reduced);

// Marks the cells that hold an edge.
void edge_image(const CImage& edges, CellMap& map);
// Clears those that only follow a rule line. `resolution` is the map's own, in cells to the inch.
void remove_lines_from_edge_map(CellMap& map, tagSIZE resolution);

}  // namespace zenk
