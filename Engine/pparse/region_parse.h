// Walks down the outline tree and makes a region for every outline that holds clumps.
#pragma once

#include "Engine/pparse/records/parse_job.h"

namespace zenk {

// Parses a node with all that lies below it: gathers the clumps, runs the stages on them, types boxes and tidies
// tables. Returns the node, or the region made for it. That one has taken over the node's children and is to take its
// place in its list; the node is then the caller's, to delete or to keep.
POLY_BASE* parse_region(ParseJob& job, POLY_BASE& node);

}  // namespace zenk
