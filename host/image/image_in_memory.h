// An image file that is in memory already, as it is: nothing is straightened or scaled.
#pragma once

#include <span>

#include "host/image/image.h"

namespace zenk {

// TIFF (the first page), PNG, JPEG and PNM; 1, 8 or 24 bit. ERR_FILE for what is none or damaged, ERR_IMAGE_SIZE for
// what claims to be too large.
RECERR read_image_in_memory(std::span<const u8> file, CImage& out);

}  // namespace zenk
