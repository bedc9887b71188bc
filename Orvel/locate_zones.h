// Zone location: from a page's images to its OCR zones in reading order.
#pragma once

#include "host/page/recognition.h"

namespace zenk {

// `descriptor` and `flags` are the host's; the callback may be null. Clears an earlier wish to stop.
RECERR locate_zones(CPage& page, u32 descriptor, u32 flags, PROGRESS_CALLBACK callback, void* context);
// Makes an OCR zone of user zone 0 and finds the table in it. Without user zones: nothing.
RECERR parse_table(CPage& page);

}  // namespace zenk
