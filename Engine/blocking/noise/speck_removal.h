// Takes specks out of letters once these are read.
//
// How large a speck may be follows from the text itself: its full stops and the dots of its "i" must stay.
#pragma once

#include <span>
#include <vector>

#include "Core/ocrclass/records/region.h"
#include "Engine/pparse/records/parse_job.h"

namespace zenk {

// Splits specks off the letters of all text regions; they go to reference_clumps. Letters that lost some are read
// again, those that were nothing else end. The regions learn their noise (max_noise_area, dot_area, thickness,
// noisiness).
void preclassify_clumps(std::span<POLY_REGN* const> regions, const CLUMP_READER& reader);

// The same by the mean size of the text's dots instead of their areas (mean_dot_size). Regions that are left without
// letters end.
void remove_specks_by_dot_size(std::vector<POLY_REGN*>& regions, const CLUMP_READER& reader);

// Small outlines up to each size of 1 to 4 pixels, and the letters of the region.
struct SPECK_COUNTS {
  i32 up_to[4] = {};
  i32 letters = 0;
};
SPECK_COUNTS measure_speck_statistics(POLY_REGN& region);

}  // namespace zenk
