#include "Engine/pcon/zone_consolidation.h"

namespace zenk {

RECERR ConsolidatePage(CPage&, u32) { return ERR_OK; }

}  // namespace zenk
