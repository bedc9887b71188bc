// Where on the page the print is darker or lighter: by how much strokes are thicker there, for each step of outline.
//
// Learned from the words themselves while they find their fonts. A cell that has seen few words answers for its
// surroundings.
#pragma once

#include <span>
#include <vector>

#include "Core/ocrclass/records/region.h"

namespace zenk {

struct FONTSTAT;
struct FONT_WORD;

struct STROKE_CELL {
  f32 mean = 0;
  i32 count = 0;  // words
};
struct STROKE_GRID {
  i32 columns = 1, rows = 1;
  std::vector<STROKE_CELL> cells;  // row by row
};

STROKE_GRID fontmgr_grid_build(std::span<POLY_REGN* const> regions);
STROKE_CELL& fontmgr_grid_lookup(STROKE_GRID& grid, i32 x, i32 y);
// The cell learns by how much the word's letters differ from those of its font.
void fontmgr_grid_update(const FONT_WORD& word, const FONTSTAT& font, STROKE_CELL& cell);

}  // namespace zenk
