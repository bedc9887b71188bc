// Text zones from the letters that a page already has.
#pragma once

#include "host/page/page.h"

namespace zenk {

// Groups the letters into lines and blocks: one OCR zone a block, letters in reading order. Without letters: nothing.
RECERR segment_text(CPage& page);

}  // namespace zenk
