// What belongs to a picture, and what stands beside it.
//
// Block boxes of pictures are cut where texts begin. Texts that are part of a drawing go into it, as do small graphics;
// they become CONT_GR_REGN below it and leave their list. Where regions stand beside each other, each gets a limit up
// to which its outline may be widened.
#pragma once

#include "Engine/blocking/polygons/polygon_job.h"

namespace zenk {

// Regions that keep their box cut those around them by it, or take them in. One that may not do that loses its box.
void trim_boxes(POLYGON_JOB& job);
// Whether a text went into a picture, which is then to be boxed up anew: rebox_changed_regions.
bool trim_text(POLYGON_JOB& job);
void rebox_changed_regions(POLYGON_JOB& job);
// Whether one graphic went into another one.
bool trim_graphics(POLYGON_JOB& job);

// The region that may hold this one: the picture around it, or one that stands close by. Cuts that one's block boxes by
// the lines of the region.
POLY_REGN* find_text_container(POLYGON_JOB& job, POLY_REGN& region);
bool text_absorbable_by_graphic(const POLYGON_JOB& job, const POLY_REGN& graphic, const POLY_REGN& text);
bool region_absorbable(const POLYGON_JOB& job, const POLY_REGN& graphic, const POLY_REGN& region);
// The graphic has content on both sides of the text, and above or below it.
bool enclosed_by_children(const POLY_REGN& graphic, const POLY_REGN& text);
bool lines_look_graphic(const POLY_REGN& text);

i32 compare_region_area(const POLY_REGN& a, const POLY_REGN& b);  // the larger one first

}  // namespace zenk
