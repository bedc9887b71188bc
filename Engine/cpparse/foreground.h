// Colours of letters, zones and table cells, and of what lies behind them.
//
// To be written; until then text has no colours.
#pragma once

#include "host/page/page.h"

namespace zenk {

// `palette_image` is the page in few colours, or null; `retain` the host's wish for colours.
void foreground_step(CPage& page, const CImage* palette_image, i32 retain, bool mode_a);

}  // namespace zenk
