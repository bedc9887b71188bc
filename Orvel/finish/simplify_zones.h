// The page's pictures as few plain zones that keep clear of text and frames.
#pragma once

#include "host/page/page.h"

namespace zenk {

class PIXELS;

void SimplifyZones(CPage& page, const PIXELS& image);

// A frame with nothing but pictures in it is a picture itself; so is a page without zones of the user's.
void frames_to_graphic_zones(CPage& page);
// Takes the parts of rule lines away that run through pictures.
void cut_lines_at_graphics(CPage& page);
// Whether only pictures lie in the rectangle; `area` is what they cover of it.
bool graphic_cover(const CPage& page, const tagRECT& rect, i64& area);

}  // namespace zenk
