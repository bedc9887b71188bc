#include "Orvel/finish/underline.h"

namespace zenk {

void FindLeaders(CPage&, const PIXELS&, const POLY_LIST*, const LEADER_SEARCH&) {}

}  // namespace zenk
