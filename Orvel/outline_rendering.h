// Draws outlines back into images.
#pragma once

#include "host/page.h"

namespace zenk {

// Renews image 4 from the page's text blocks; with `reorder_only` the blocks only take the order of the zones.
RECERR render_ocr_image(CPage& page, bool reorder_only);

}  // namespace zenk
