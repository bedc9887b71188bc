#include "Orvel/finish/underline.h"

namespace zenk {

i32 horizontal_rule_rects(CPage&, tagRECT*&) { return 0; }

void FindLeaders(CPage&, const PIXELS&, const POLY_LIST*, const LEADER_SEARCH&) {}

void remove_fake_rules(const PIXELS&, std::vector<POLY_REGN*>&, std::vector<POLY_REGN*>&) {}

}  // namespace zenk
