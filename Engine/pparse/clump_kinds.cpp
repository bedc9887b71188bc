/*
 * Computing maps changes nothing in the stage, and any clump's text level is 0.
 */
#include "Engine/pparse/clump_kinds.h"

namespace zenk {

void compute_maps(StageContext&) {}

i32 clump_text_level(const CLUMP&) { return 0; }

}  // namespace zenk
