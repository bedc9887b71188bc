// Zone location of pages that bring an input image of their own: pages of PDF files, parsed by their colours.
#pragma once

#include <vector>

#include "host/page/recognition.h"

namespace zenk {

// ERR_MACHINE_PAGE: the page's tags say more than its image; it is to be parsed as a machine page.
// `text_zones`: those of the page's text, as the parse of image 3 alone finds them.
RECERR decomposition_path(CPage& page, std::vector<CZone> text_zones, PROGRESS_CALLBACK callback,
                          void* callback_context);

}  // namespace zenk
