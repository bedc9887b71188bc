// Finds cuts in the projection profiles of a region, and measures how well they part its text.
//
// Positions are cells from the corner of the region's box, and so are boxes. A horizontal cut parts what is above from
// what is below; a vertical one parts columns. What is told of one holds for the other with the axes exchanged.
#pragma once

#include <vector>

#include "Core/ocrclass/zone_part.h"
#include "Engine/pparse/axis.h"
#include "Engine/pparse/column_cuts.h"

namespace zenk {

// The cells that hold text, as bits in lines: all rows of a region, or all its columns.
class CellLines {
 public:
  CellLines(i32 lines, i32 length)
      : words_(length / 64 + 1), bits_(static_cast<std::size_t>(lines) * static_cast<std::size_t>(words_)) {}
  void set(i32 line, i32 at) { word(line, at / 64) |= u64{1} << at % 64; }
  // Of a line, from one cell to before another.
  i32 count(i32 line, i32 from, i32 to) const;
  // For each place where a window of so many lines fits between `first` and `last`: the share of the cells
  // [from, to) that stand in its shadow. Costs a word operation for 64 cells, times the logarithm of the window.
  std::vector<f32> window_profile(i32 first, i32 last, i32 window, i32 from, i32 to) const;

 private:
  u64& word(i32 line, i32 i) { return bits_[static_cast<std::size_t>(line * words_ + i)]; }
  const u64& word(i32 line, i32 i) const { return bits_[static_cast<std::size_t>(line * words_ + i)]; }

  i32 words_;  // of each line
  std::vector<u64> bits_;
};

// One region whose cuts are sought.
struct CUT_AREA {
  // The region's own cells, and the text sizes there.
  CUT_AREA(const CellMap& cells, const CellMap& levels, const CUT_OPTIONS& cut_options);
  const CellLines& lines(Axis axis) const { return axis == Axis::X ? rows : columns; }

  const CUT_OPTIONS& options;
  I2BOX box;      // all of it
  CellMap sizes;  // of the text in each cell, a quarter of its height in pixels; 0: blank, or not known
  CellLines rows, columns;
};

// Append the cuts that may span `search`. Their profile is taken inside `profile`, which is the same box, but for the
// search beside the end of a cut; that one has level 2 and looser limits.
void find_horizontal_cuts(const CUT_AREA& area, const I2BOX& search, const I2BOX& profile, int level,
                          DLIST<ZONE_PART>& cuts);
void find_vertical_cuts(const CUT_AREA& area, const I2BOX& search, const I2BOX& profile, int level,
                        DLIST<ZONE_PART>& cuts);

// Measure a cut again after its ends have moved.
void measure_horizontal_cut(const CUT_AREA& area, const I2BOX& search, ZONE_PART& cut);
void measure_vertical_cut(const CUT_AREA& area, const I2BOX& search, ZONE_PART& cut);
// How well it parts the text beside it; 0: not at all.
i32 horizontal_cut_strength(const CUT_AREA& area, const I2BOX& search, const ZONE_PART& cut);
i32 vertical_cut_strength(const CUT_AREA& area, const I2BOX& search, const ZONE_PART& cut);

// A cut's line: where it lies across its direction, and its ends along it.
inline f32 cut_place(const ZONE_PART& cut, Axis axis) { return coordinate(cut.p1, across(axis)); }
inline f32 cut_start(const ZONE_PART& cut, Axis axis) { return coordinate(cut.p1, axis); }
inline f32 cut_end(const ZONE_PART& cut, Axis axis) { return coordinate(cut.p2, axis); }

}  // namespace zenk
