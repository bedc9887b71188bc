// How rough the edges of two-valued letters are. Private to host/.
#pragma once

#include "host/image/image.h"

namespace zenk {

// Which share of the edges of ink belongs to bumps and notches of a single pixel. Clean scans have less than 0.04; a
// scanner that cuts the grain of its greys leaves 0.1 and more.
f64 edge_roughness(const CImage& bits);

}  // namespace zenk
