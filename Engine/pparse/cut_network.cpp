/*
 * Leaves a network as it is and reports no crossing cuts.
 */
#include "Engine/pparse/cut_network.h"

namespace zenk {

void settle_cut_network(CUT_NETWORK&, CUT_AREA&, bool) {}
bool split_crossing_cuts(CUT_NETWORK&, const CUT_AREA&) { return false; }

}  // namespace zenk
