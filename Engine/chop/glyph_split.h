// Cuts a glyph that holds several characters, by its projection on the line and its upper and lower contours.
#pragma once

#include <optional>
#include <vector>

#include "host/base/geometry.h"
#include "host/base/types.h"
#include "host/image/glyph_record.h"

namespace zenk {

// A glyph with a byte for each pixel; there is paper all around it.
struct SPLIT_GLYPH {
  i32 width = 0, height = 0;
  std::vector<u8> ink;

  SPLIT_GLYPH(i32 w, i32 h) : width(w), height(h), ink(static_cast<std::size_t>(w) * static_cast<std::size_t>(h)) {}
  bool at(i32 x, i32 y) const { return x >= 0 && y >= 0 && x < width && y < height && ink[place(x, y)]; }
  std::size_t place(i32 x, i32 y) const {
    return static_cast<std::size_t>(y) * static_cast<std::size_t>(width) + static_cast<std::size_t>(x);
  }
};

enum SPLIT_STRATEGY : u8 {
  SPLIT_LEAST_SPAN,  // the column whose ink reaches over the fewest rows
  SPLIT_NEAR,        // from contour to contour, near the place where the next character should begin
  SPLIT_WINDOW,      // the same in a wide window
  SPLIT_LEAST_INK,   // the column with the least ink
  SPLIT_BRIDGE,      // the same between two characters that a long bridge joins
  SPLIT_STRATEGIES
};
struct GLYPH_CUT {
  I2COORD start;   // below the ink: column and row of the glyph
  I2COORD vector;  // upwards; without x for a cut on the right of the start's column
};
// One cut for a glyph of about `characters` characters, 1 or more.
std::optional<GLYPH_CUT> split_glyph(const SPLIT_GLYPH& glyph, i32 characters, u8 strategy);

// For the exported function: the cut as x, y, dx, dy. 1 when there is one, else -1. The record is checked.
i32 split_glyph(const GLYPH_RECORD& record, i32 characters, u8 strategy, i32 cut[4]);

// Whether the glyph's ink lies in two pieces, one beside the other. Dots and accents belong to what they stand over;
// more than five pieces are no two characters.
bool vp_trace_pieces(const SPLIT_GLYPH& glyph);

}  // namespace zenk
