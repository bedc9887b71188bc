// One colour for each row of text, and few colours for a page.
#pragma once

#include <span>
#include <vector>

#include "host/base/geometry.h"

namespace zenk {

// A piece of ink.
struct MRC_COLOUR_ENTRY {
  tagRECT box;
  RGB8 colour;
  u32 size = 0;            // pixels
  bool has_colour = true;  // else it takes that of its row
  bool is_faint = false;   // and is ink only beside others
  bool is_rule = false;    // and stands in no row
};

struct MRC_ROW {
  std::vector<u32> entries;  // from left to right
  tagRECT box;
  i32 colour = 0;  // its place in the palette
};

struct COLOUR_ROWS {
  std::vector<RGB8> palette;
  std::vector<MRC_ROW> rows;  // from top to bottom
};

// `resolution` is that of the pieces, dots per inch.
COLOUR_ROWS mrc_row_colours(std::span<const MRC_COLOUR_ENTRY> entries, i32 resolution);

// Takes out the rows that are no more than a speck.
void mrc_small_object_dropout(COLOUR_ROWS& rows);

}  // namespace zenk
