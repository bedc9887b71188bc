// Commas whose tails came off: thin ones fall into specks when a scan is made black and white.
#pragma once

#include "host/image/image.h"

namespace zenk {

// Draws specks of a 1-bit scan that hang below a dot into `clean`, the same without dust, and joins them to it. Without
// them a comma is a full stop.
void join_comma_tails(const CImage& scan, CImage& clean, i32 resolution);

}  // namespace zenk
