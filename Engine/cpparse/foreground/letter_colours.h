// The colours of a page's letters.
#pragma once

#include "host/page/page.h"

namespace zenk {

enum RETAIN_COLOUR : i32 { RETAIN_NONE = 0, RETAIN_COLOURS = 1, RETAIN_BLACK_WHITE = 2 };

// Writes text and background colour of each letter into the page's letters, and fills into the cells of its tables. The
// zones must know whether they have a colour of their own (ZONE_BACKGROUND). `colours` is the page in colour, or null
// for its colour image; without one, letters are black or white. `letters_alone`: neighbours tell nothing of each
// other.
RECERR Foreground_text_color(CPage& page, const CImage* colours, i32 retain, bool letters_alone);

}  // namespace zenk
