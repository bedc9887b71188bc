// Commas and dashes too thin for a scan of two values: their strokes fall into specks, and go with the dust.
#pragma once

#include "host/image/image.h"

namespace zenk {

// Draws such marks into `clean`, which is `scan` without its dust: specks that hang below a dot, which is a full stop
// without them, and those that stand in a row between two letters.
void join_thin_marks(const CImage& scan, CImage& clean, i32 resolution);

}  // namespace zenk
