// Font attributes of a page's letters.
//
// To be written; until then letters have none.
#pragma once

#include "host/page/page.h"

namespace zenk {

RECERR pcon1(CPage& page);

}  // namespace zenk
