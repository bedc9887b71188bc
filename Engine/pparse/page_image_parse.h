// The road of one page image: load its outlines, take the lines out, mark the clumps, parse each region, sort them.
#pragma once

#include "Core/ocrclass/records/zone_part.h"
#include "Engine/pparse/records/parse_job.h"

namespace zenk {

// Fills the job's results. Returns at once when the job is cancelled, or with `speckled` and a tree without outlines.
void decomp_image(ParseJob& job);

// Loads an image's outlines into a tree and takes its rule lines out of them, for callers that want nothing else.
// `mode`: 1 and 2 choose how thin a line must be, 4 horizontal lines only, 8 vertical ones, 0x20 dark ones, 0x40 light
// ones. `line_width` 0: the mode's own. With given lines (or null) only lines along one of them count.
void remove_lines_in_tree(const PIXELS& image, POLY_LIST& tree, u32 mode, i32 line_width,
                          const DLIST<ZONE_PART>* given_lines);

}  // namespace zenk
