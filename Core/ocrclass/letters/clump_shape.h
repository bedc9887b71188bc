// A rough class of a clump from its shape alone, for components that no classifier reads.
#pragma once

#include "host/base/types.h"

namespace zenk {

struct CLUMP;

// '.', '~', 'q' or 'X'; for all but the dot and 'X' it may set the clump's baseline and x-line.
u16 clump_shape_code(CLUMP& clump);

}  // namespace zenk
