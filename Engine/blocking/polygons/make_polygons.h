// Gives the regions of a page their final outlines.
//
// Every region is covered by block boxes. These are trimmed where regions stand in each other's way, drawings take in
// their labels, and what is left of the boxes becomes the outline.
#pragma once

#include "Engine/blocking/records/blocking_job.h"
#include "Engine/blocking/tidy/regions/boxup.h"

namespace zenk {

// `texts` are those of the job whose lines are made. Regions that join others, fall apart or hold nothing enter and
// leave the job's lists and the tree; the tree's order is to be made anew.
void MakePolygons(BlockingJob& job, REGION_LIST& texts);

}  // namespace zenk
