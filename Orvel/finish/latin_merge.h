// Latin words on pages of Asian text, read again by this engine.
#pragma once

#include "host/page/page.h"

namespace zenk {

// Merges the second reading that the page carries into `letters`; without one: nothing.
RECERR merge_latin_areas(CPage& page, CLetterCont& letters);

}  // namespace zenk
