// Small pictures in the lines of a drawn page, as "Press the (picture) and wait".
//
// They are no blocks: each becomes a region below that of its text, where post-processing gives it a place among the
// letters.
#pragma once

#include <span>
#include <vector>

#include "Core/ocrclass/records/region.h"
#include "host/page/page.h"

namespace zenk {

struct PICTURE_IN_LINE {
  tagRECT box;    // as much of it as stands in the line
  I2COORD text;   // the middle of a letter beside it
  tagRECT whole;  // the picture
};

// Those beside letters that lie in a zone of text. The page's information on them is marked.
std::vector<PICTURE_IN_LINE> find_pictures_in_lines(CPage& page, std::span<const CZone> text_zones);
// Gives them the colour of the ground, so that nobody takes them for a part of the drawing.
void paint_out(std::span<const PICTURE_IN_LINE> pictures, CImage& drawing);
// Hangs each below the region of its text, whose zone grows where the picture ends its line.
void add_to_text(std::span<const PICTURE_IN_LINE> pictures, CPage& page, std::span<POLY_REGN* const> text_blocks);

}  // namespace zenk
