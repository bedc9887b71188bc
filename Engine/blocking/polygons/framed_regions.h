// Frames that page parse has found around other regions: each becomes a box, or a picture when it holds nothing else.
#pragma once

#include "Engine/blocking/polygons/polygon_job.h"

namespace zenk {

// Whether a frame was converted that holds anything but text.
bool convert_framed_regions(POLYGON_JOB& job);

// Pictures all the way down.
bool subtree_all_graphic(const POLY_REGN& region);

}  // namespace zenk
