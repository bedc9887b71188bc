// Blocking: from the text regions of page parse to text lines with baselines, and from those to the regions' polygons.
//
// Here regions are sorted out that hold no text. text_lines.h makes the lines of the others, joins and parts them by
// these, and draws their outlines. Vertical text stays as page parse made it.
#pragma once

#include "Engine/blocking/records/blocking_job.h"

namespace zenk {

struct LINE_REC;
struct POLY_REGN;

// Records that blocking hangs on lines and regions, for those that are made without it.
void add_blocking_record(LINE_REC& line);
void add_blocking_record(POLY_REGN& region);

i32 BlockingPipeline(BlockingJob& job);  // 1: the page lies on its side, and is to be turned first; else 0
void PolygonPipeline(BlockingJob& job);

}  // namespace zenk
