// Colours of letters, zones and table cells, and of what lies behind them.
#pragma once

#include "host/page/page.h"

namespace zenk {

// `palette_image` is the page in few colours, or null for its own colour image; `retain` the host's wish for colours: 0
// none, 1 colours, 2 black and white.
void foreground_step(CPage& page, const CImage* palette_image, i32 retain, bool letters_alone);

}  // namespace zenk
