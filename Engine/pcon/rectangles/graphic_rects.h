// Few plain rectangles for the pictures of a page.
//
// Pictures come as many rectangles with notches and thin strips. These are trimmed, filled up and joined, as far as
// text and frames leave room, and put out in chains of rectangles that stand one below the other.
#pragma once

#include <span>
#include <vector>

#include "host/base/geometry.h"

namespace zenk {

struct GRAPHIC_PAGE {
  tagSIZE size;  // pixels
  tagSIZE dpi;
  bool textual_pdf = false;
};

// `obstacles` are text zones and the sides of frames. One list for each picture, from top to bottom.
std::vector<std::vector<tagRECT>> simplify_graphic_rects(std::vector<tagRECT> rects, std::span<const tagRECT> obstacles,
                                                         const GRAPHIC_PAGE& page);

// A strip that is too thin to be of a picture. Mode 0 looks for flat ones, 2 for upright ones, 1 for both.
bool rect_is_sliver(int mode, const tagRECT& rect, const GRAPHIC_PAGE& page);

}  // namespace zenk
