// What csel's shapes are compared by: the ink of a letter in 8 rows of 5 cells, its place between the lines, its holes.
//
// Everything is whole numbers, so a letter has the same features on every machine. The trainer calls the same function
// as the engine.
#pragma once

#include <array>

#include "host/base/types.h"

namespace zenk {

struct GLYPH_BITS;

struct GLYPH_FEATURES {
  static constexpr int ROWS = 8, COLUMNS = 5, CELLS = ROWS * COLUMNS;
  // Behind the cells: width against height, top and bottom against the baseline, width against the x-height.
  static constexpr int WIDE = CELLS, TOP = CELLS + 1, BOTTOM = CELLS + 2, WIDTH = CELLS + 3, VALUES = CELLS + 4;
  static constexpr int MOST_HOLES = 2, ZONES = 16;

  std::array<u8, VALUES> values{};  // cells row by row, 50 when full of ink
  u8 holes = 0;                     // patches of paper that ink encloses, MOST_HOLES at most
  bool has_lines = false;           // else the last three values are 0 and mean nothing
  // The lines that the ink's top and bottom lie nearest to, 4 * upper + lower: 0 descender line, 1 baseline, 2 x-line,
  // 3 cap line.
  u8 zone = 0;
  // The ink's box in the bitmap.
  i16 left = 0, top = 0, width = 0, height = 0;  // width 0: no ink
};

GLYPH_FEATURES glyph_features(const GLYPH_BITS& glyph);

}  // namespace zenk
