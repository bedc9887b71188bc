// Glyphs cut, turned, made smaller, slanted and mended, and walks through the paper between their strokes.
//
// What is made has a size and bits; its profiles are those of nothing until they are built.
#pragma once

#include <vector>

#include "Engine/classifiers/glyphs/glyph_profiles.h"

namespace zenk {

// Sets the size and level that a letter of so many pixels has as a glyph: it is halved until it fits. False for one
// that is too long for that.
bool glyph_set_size(GLYPH_PROFILES& glyph, i32 height, i32 width);
// Rows and columns, both ends included; what lies outside the glyph is left out, but for one row and column.
GLYPH_PROFILES glyph_copy_rect(const GLYPH_PROFILES& glyph, i32 y0, i32 x0, i32 y1, i32 x1);
bool glyph_crop(GLYPH_PROFILES& glyph);  // false: there is none
GLYPH_PROFILES glyph_transpose(const GLYPH_PROFILES& glyph);
// Half as large, again and again, until no side is longer than that. Columns are joined, of rows every second one
// stays, so that thin strokes last and narrow gaps between lines do, too. False when no ink is left.
bool glyph_reduce_to_fit(GLYPH_PROFILES& glyph, i32 most_rows, i32 most_columns);
// Each row moved by its distance from the top: above 0 the foot goes to the right. Throws beyond 89 degrees.
GLYPH_PROFILES glyph_shear(const GLYPH_PROFILES& glyph, i32 degrees);

// Draws ink across narrow steep bays of one side; false when there are none. Such a gap is a stroke that broke. With
// `again` it may be a little wider.
enum class GLYPH_SIDE_OF { left, right };
bool glyph_close_gaps(GLYPH_PROFILES& glyph, GLYPH_SIDE_OF side, bool again);

struct GLYPH_PLACE {
  i32 row = 0, column = 0;
};
enum class WAY_UP { up, down };
enum class WAY_SIDE { left, right };
// A diagonal walk through paper, which follows ink that is in its way until it is in a corner. Both walks begin inside
// the glyph, whatever place they are given.
GLYPH_PLACE bitmap_diagonal_probe(const GLYPH_PROFILES& glyph, GLYPH_PLACE from, WAY_UP up, WAY_SIDE side);
// A walk row by row, which goes around ink to the side that is free, or to the middle, and ends between strokes or at
// the edge. `track` gets the column of each row.
GLYPH_PLACE bitmap_edge_trace(const GLYPH_PROFILES& glyph, GLYPH_PLACE from, WAY_UP up,
                              std::vector<i32>* track = nullptr);

// Whether rows y0 to y1 have clearly less ink than the fullest row behind row `from`, or in front of row `to`: a stem
// above its serifs. `kind` from 1 to 3 is how strict the answer is. `knows_even`: rows of equal length need less.
struct INK_BESIDE {
  i32 from = 0, to = 0;  // one of them
};
bool ink_band_is_thin(const INK_PROFILE& ink, i32 y0, i32 y1, INK_BESIDE beside, i32 kind, bool knows_even = true);

}  // namespace zenk
