// The parse of one page, from its image to OCR zones.
#pragma once

#include "Orvel/records/page_context.h"

namespace zenk {

// Runs on a context that hangs on its page, with the view loaded. What is found on the way stays in the context.
RECERR RunPageDecomposition(LocateOrvelCtx& context);

}  // namespace zenk
