#include "Orvel/zones/titles.h"

namespace zenk {

RECERR find_title_zones(CPage&, std::vector<tagRECT>&) { return ERR_OK; }
RECERR add_title_zones(CPage&, u8, const std::vector<tagRECT>&) { return ERR_OK; }

}  // namespace zenk
