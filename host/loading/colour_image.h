// The colour image of a page whose black and white was made from its greys.
#pragma once

#include "host/image/leptonica_bridge.h"
#include "host/page/page.h"

namespace zenk {

// The scan's colours, 32 bits deep, in the place of the page's images: scaled, turned and set straight as these were.
// What lies beyond the scan takes the colour of its edge. The colours are the sheet's own, also of a page that came
// light on dark. False without memory.
bool make_colour_image(PixPtr scan, const CPage& page, CImage& out);

}  // namespace zenk
