// Picture zones of the page that overlap become one, and lose rectangles as thin as a hair.
#pragma once

#include "host/page/page.h"

namespace zenk {

// A zone for each connected part of their union, behind all others. Letters that a picture holds stay with the part
// that has their centre.
void merge_overlapping_graphic_zones(CPage& page);
void trim_hairline_zone_rects(CPage& page);

}  // namespace zenk
