// The pictures of a page as a reader sees them: each photograph, drawing or logo by itself.
//
// Page parse finds areas without text. Several pictures may lie in one, with all the paper between them, and the text
// around them is cut out of it piece by piece. Where each picture ends, its ink tells.
#pragma once

#include <span>
#include <vector>

#include "host/image/image.h"

namespace zenk {

struct PICTURE_PLACES {
  std::span<const std::vector<tagRECT>> zones;  // that hold the pictures
  std::span<const tagRECT> photographs;         // known from the greys; light ones have no ink
  std::span<const tagRECT> obstacles;           // text and the sides of frames
  std::span<const tagRECT> scales;              // texts that may stand within a drawing
};

// One list of rectangles for each picture, from top to bottom. `ink` is the page in black and white.
std::vector<std::vector<tagRECT>> whole_pictures(const CImage& ink, const PICTURE_PLACES& places);

}  // namespace zenk
