// Finds cuts in the projection profiles of a region, and measures how well they part its text.
//
// Positions are cells from the corner of the region's box, and so are boxes. A horizontal cut parts what is above from
// what is below; a vertical one parts columns. What is told of one holds for the other with the axes exchanged.
#pragma once

#include "Core/ocrclass/records/zone_part.h"
#include "Engine/pparse/columns/column_cuts.h"
#include "Engine/pparse/records/axis.h"
#include "Engine/pparse/records/cell_lines.h"

namespace zenk {

inline constexpr u8 CUT_UNKNOWN_SIZE = 128;  // stands for the size of text that has none
inline constexpr f64 CUT_SIZES_ALIKE = 1.2;  // ratio

// One region whose cuts are sought.
struct CUT_AREA {
  // `text` holds the size of the text in each cell, a quarter of its height in pixels, and 0 where there is none.
  CUT_AREA(const CellMap& text, const CUT_OPTIONS& cut_options);
  const CellLines& lines(Axis axis) const { return axis == Axis::X ? rows : columns; }

  const CUT_OPTIONS& options;
  I2BOX box;  // all of it
  const CellMap& sizes;
  CellLines rows, columns;
};

// Where cuts are sought: in all of a region, or beside the end of a cut.
struct CUT_SEARCH {
  I2BOX box;       // that they may span
  I2BOX profile;   // the part of it in which the text must give way
  int level = 1;   // 2 beside an end: limits are looser
  f32 meets = -1;  // at such a search: the place of that cut, which they must reach
};
// Append the cuts that they find.
void find_horizontal_cuts(const CUT_AREA& area, const CUT_SEARCH& search, DLIST<ZONE_PART>& cuts);
void find_vertical_cuts(const CUT_AREA& area, const CUT_SEARCH& search, DLIST<ZONE_PART>& cuts);

// Measure a cut again after its ends have moved.
void measure_horizontal_cut(const CUT_AREA& area, const I2BOX& box, ZONE_PART& cut);
void measure_vertical_cut(const CUT_AREA& area, const I2BOX& box, ZONE_PART& cut);
// How well it parts the text beside it; 0: not at all.
i32 horizontal_cut_strength(const CUT_AREA& area, const I2BOX& box, const ZONE_PART& cut);
i32 vertical_cut_strength(const CUT_AREA& area, const I2BOX& box, const ZONE_PART& cut);
// Whether a short and narrow vertical cut is hardly wider than the gaps between the words beside it. In typewriting,
// those of three or four lines often lie one below the other.
bool vertical_cut_parts_words(const CUT_AREA& area, const ZONE_PART& cut);
// The same for one of any width that has a single line beside it.
bool vertical_cut_parts_one_line(const CUT_AREA& area, const ZONE_PART& cut);

// A cut's line: where it lies across its direction, and its ends along it.
inline f32 cut_place(const ZONE_PART& cut, Axis axis) { return coordinate(cut.p1, across(axis)); }
inline f32 cut_start(const ZONE_PART& cut, Axis axis) { return coordinate(cut.p1, axis); }
inline f32 cut_end(const ZONE_PART& cut, Axis axis) { return coordinate(cut.p2, axis); }

}  // namespace zenk
