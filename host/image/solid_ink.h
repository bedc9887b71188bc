// Solid areas among the ink of a page.
#pragma once

#include "host/image/image.h"

namespace zenk {

// Takes out the pieces of a 1-bit image that are somewhere thicker than so many pixels: solid areas, shadows, the black
// around a sheet. Letters, rules and drawings stay. Costs O(pixels / 64 * thickness).
RECERR remove_solid_pieces(CImage& ink, i32 thickness);

}  // namespace zenk
