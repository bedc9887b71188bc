// Images as PNG files in memory.
#pragma once

#include <string>

#include "host/image/image.h"

namespace zenk {

// Packed for speed. Empty without pixels or memory.
std::string png_of(const CImage& image);

}  // namespace zenk
