// Prepares palette images of PDF pages for their parse: fewer colours, and no texture.
//
// Colours are indices of a palette of 256 entries; entries at its end that repeat the last one are not in use. The
// distance of two colours is the sum of the differences of their red, green and blue.
#pragma once

#include <memory>

#include "host/image/image.h"

namespace zenk {

// The image with colours that hardly differ made one, and near black and near white made pure; null when there is
// nothing to do.
std::unique_ptr<CImage> merge_near_palette_colours(const CImage& image);
// Makes room for two more colours at the end of a full palette.
void free_two_palette_entries(CImage& image);
// Gives areas of changing colours, as patterns and pictures are, the last entry of the palette. Whether there were any.
bool whiten_colour_texture(CImage& image);

// A 1-bit map with a pixel for each 8 x 8 pixels of the image, set where many colours meet; false when none is.
bool find_colour_texture_blocks(const CImage& image, CImage& map);
// What a frame of one colour, at most 8 pixels wide, leaves of the image; false without such a frame on all sides.
bool uniform_border_rect(const CImage& image, tagRECT& inside);

}  // namespace zenk
