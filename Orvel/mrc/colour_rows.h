// One colour for each row of text, and few colours for a page.
#pragma once

#include <span>
#include <vector>

#include "host/image/ink_colours.h"

namespace zenk {

inline constexpr i32 NO_INK = -1;  // of what is no more than a shade of the paper

struct ROW_COLOURS {
  std::vector<RGB8> palette;
  std::vector<i32> colours;  // of each piece: its place in the palette, or NO_INK
};

// `resolution` is that of the pieces, dots per inch.
ROW_COLOURS mrc_row_colours(std::span<const INK_PIECE> pieces, i32 resolution);

}  // namespace zenk
