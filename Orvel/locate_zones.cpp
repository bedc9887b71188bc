#include "Orvel/locate_zones.h"

namespace zenk {

RECERR locate_zones(CPage&, u32, u32, PROGRESS_CALLBACK, void*) { return ERR_NOT_BUILT; }

RECERR parse_table(CPage& page) { return page.UserZoneCount() == 0 ? ERR_OK : ERR_NOT_BUILT; }

}  // namespace zenk
