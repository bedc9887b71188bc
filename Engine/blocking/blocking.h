// Blocking: from the text regions of page parse to text lines with baselines, and from those to the regions' polygons.
//
// Here regions are sorted out that hold no text. text_lines.h makes the lines of the others, joins and parts them by
// these, and draws their outlines. Vertical text stays as page parse made it.
#pragma once

#include "Engine/blocking/records/blocking_job.h"

namespace zenk {

// Not all of blocking, whose order stands in RunBlocking: this one parts solid blocks from texts. 1: the page lies on
// its side, and is to be turned first; else 0.
i32 BlockingPipeline(BlockingJob& job);
void PolygonPipeline(BlockingJob& job);  // settles small regions that are no text

}  // namespace zenk
