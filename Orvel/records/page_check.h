// Checks a page's zones and letters between two steps of post-processing, and the engine's records with them. Nothing
// in a release build.
#pragma once

#include "host/page/page.h"

namespace zenk {

#ifdef NDEBUG
inline void check_page(CPage&, const char*) {}
#else
// When something is wrong, `step` is named and the program ends.
void check_page(CPage& page, const char* step);
#endif

}  // namespace zenk
