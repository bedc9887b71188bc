// Finds cuts in the projection profiles of a region, and measures how well they part its text.
//
// Boxes are boxes of cells. What is told of horizontal cuts holds for vertical ones with the axes exchanged.
#pragma once

#include <vector>

#include "Core/ocrclass/owned_list.h"
#include "Core/ocrclass/zone_part.h"
#include "Engine/pparse/column_cuts.h"

namespace zenk {

inline constexpr u8 CUT_TEXT = 127;     // of a work map: a cell of the region's text
inline constexpr u8 CUT_PAINTED = 255;  // a blank cell under a cut

// One region whose cuts are sought.
struct CUT_AREA {
  const CellMap& work;    // CUT_TEXT, CUT_PAINTED or 0
  const CellMap& levels;  // text sizes
  const CUT_OPTIONS& options;
  I2BOX box;                     // of the region
  std::vector<f32> profiles[2];  // scratch
};

// Append the cuts that may span `search`. Their profile is taken inside `profile`, which is the same box, but for the
// search beside the end of a cut; that one has level 2 and looser limits.
void find_horizontal_cuts(CUT_AREA& area, const I2BOX& search, const I2BOX& profile, int level, DLIST<ZONE_PART>& cuts);
void find_vertical_cuts(CUT_AREA& area, const I2BOX& search, const I2BOX& profile, int level, DLIST<ZONE_PART>& cuts);

// Measure a cut again after its ends have moved.
void measure_horizontal_cut(const CUT_AREA& area, const I2BOX& box, ZONE_PART& cut);
void measure_vertical_cut(const CUT_AREA& area, const I2BOX& box, ZONE_PART& cut);
// 0: no cut.
i32 horizontal_cut_strength(const CUT_AREA& area, const I2BOX& box, const ZONE_PART& cut);
i32 vertical_cut_strength(const CUT_AREA& area, const I2BOX& box, const ZONE_PART& cut);

}  // namespace zenk
