// The colour parse: a page's areas of one colour as a tree of polygons, and the edges where colours meet.
//
// It runs beside page parse, in a thread of its own: it works on the image that it is given and on nothing else.
#pragma once

#include <vector>

#include "Core/ocrclass/records/outline_node.h"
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

}  // namespace zenk
