// Zones by what was read in them: those without letters go, and noise becomes a picture.
//
// To be written; until then all zones stay.
#pragma once

#include "host/page/page.h"

namespace zenk {

RECERR ConsolidatePage(CPage& page, u32 descriptor);

}  // namespace zenk
