// The page's rule lines, before its tables are sought.
#pragma once

#include "host/page/page.h"

namespace zenk {

// Appends what it finds to the page's lines. `page_image` is image 3; only inside the mask's ink, or everywhere when
// that is empty. What turns out to be a stub on a line is erased from `view`, the image that page parse will read.
RECERR LineDetection(CPage& page, const CImage& page_image, const CImage& mask, CImage& view, u32 flags);

}  // namespace zenk
