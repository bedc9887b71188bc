// Text regions that hold no text: dirt, the ticks of a chart, dots of a halftone, and letters of the next page that the
// edge of the scan cuts off.
#pragma once

#include "Engine/blocking/tidy/regions/boxup.h"
#include "Engine/blocking/tidy/text_blocks.h"

namespace zenk {

struct BlockingJob;

// They become noise and leave the list. To be called when what is read across is joined: a dash or a bullet alone looks
// like dirt.
void remove_stray_marks(const BlockingJob& job, REGION_LIST& texts, const ROWS_OF_TEXTS& rows);

}  // namespace zenk
