// A letter's profiles from all four sides, and what a look at its shape may tell beside its character.
#pragma once

#include <algorithm>

#include "Engine/classifiers/glyphs/chain_measures.h"
#include "Engine/classifiers/glyphs/glyph_shapes.h"

namespace zenk {

struct GLYPH_VIEWS {
  GLYPH_PROFILES upright, across;  // across: rows are the letter's columns

  // What was done to the letter before it came here.
  const GLYPH_PROFILES* before_erosion = nullptr;  // null: it was not eroded
  bool top_gap_closed = false, bottom_gap_closed = false, right_gap_closed = false;

  i32 height() const { return upright.height; }
  i32 width() const { return upright.width; }
  const EDGE_PROFILE& left() const { return upright.left; }
  const EDGE_PROFILE& right() const { return upright.right; }
  const EDGE_PROFILE& top() const { return across.left; }
  const EDGE_PROFILE& bottom() const { return across.right; }
  const POINT_CHAIN& row_ink() const { return upright.ink.fit; }
  const POINT_CHAIN& column_ink() const { return across.ink.fit; }

  // Shares of the letter's height or width in 128ths, rounded.
  static i32 part_of(i32 value, i32 parts) { return (value * parts + 64) / 128; }
  i32 rows(i32 parts) const { return part_of(height(), parts); }
  i32 columns(i32 parts) const { return part_of(width(), parts); }

  // Rows y0 to y1 are a stem that widens behind row `from`, or in front of row `to`. `kind`: how strict, 1 to 3.
  bool has_foot(i32 y0, i32 y1, i32 from, i32 kind) const {
    return ink_band_is_thin(upright.ink, y0, y1, {.from = std::max(from, 1)}, kind);
  }
  bool has_head(i32 y0, i32 y1, i32 to, i32 kind) const {
    return ink_band_is_thin(upright.ink, y0, y1, {.to = to}, kind);
  }
  // Ink of the second column: a stem without serifs fills it. Percent of the height.
  i32 stem_edge() const { return width() < 2 ? 0 : percent_of(across.ink.sample[1], height()); }
  RUN_SHARES row_runs(i32 from, i32 to) const { return runs_between(upright, from, to); }
  RUN_SHARES column_runs(i32 from, i32 to) const { return runs_between(across, from, to); }
  // The middle of a row's ink.
  i32 middle_of(i32 row) const { return (left()[row] - right()[row] + width()) >> 1; }

 private:
  static RUN_SHARES runs_between(const GLYPH_PROFILES& glyph, i32 from, i32 to) {
    from = std::clamp(from, 0, glyph.height), to = std::clamp(to, from - 1, glyph.height - 1);
    return run_class_stats(std::span(glyph.runs.runs).subspan(from, to + 1 - from));
  }
};

struct SHAPE_TEST_OUT {
  enum STYLE : u8 { NO_STYLE = 0, SERIF = 1, SANS = 2, ITALIC = 4 };
  static constexpr i32 NOT_MEASURED = -90;

  STYLE style = NO_STYLE;
  i32 slant = NOT_MEASURED;  // degrees to the right
};

// From the upright glyph of `views`: crops it to its ink, and builds all profiles. False: there is no ink.
bool glyph_views_build(GLYPH_VIEWS& views);
// The letter without its slant.
GLYPH_VIEWS straightened(const GLYPH_VIEWS& views, i32 slant);

}  // namespace zenk
