// Page parse and blocking of a page whose zones and known pictures stand in its outline tree.
#pragma once

#include "Engine/pparse/records/cell_map.h"
#include "Orvel/records/page_context.h"

namespace zenk {

struct BlockingJob;

// Fills the context's lists of blocks. A page with too many specks is cleaned, up to three times and more strongly each
// time, and parsed again. `known_graphics` may be empty.
RECERR TextDecompAndBlocking(LocateOrvelCtx& context, const CellMap& known_graphics, bool keep_table_text);

// Blocking in one pass, or in two where text may run downwards. The code with which the job was stopped, or 0.
RECERR RunBlocking(BlockingJob& job);

}  // namespace zenk
