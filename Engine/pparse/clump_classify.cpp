/*
 * Nothing here looks at a clump: classifying has no effect and both codes are constants.
 */
#include "Engine/pparse/clump_classify.h"

namespace zenk {

void classify_clumps(DLIST<CLUMP>&, const CLUMP_READER&, u32) {}

u16 clump_dummy_code(const CLUMP&) { return 'X'; }
u16 clump_first_code(const CLUMP&) { return 0; }

}  // namespace zenk
