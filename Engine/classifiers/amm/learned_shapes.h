// Shapes of the page's own letters, learned while it is read.
//
// To be written; until then nothing is learned.
#pragma once

#include "host/base/types.h"

namespace zenk {

// Forgets those that look more like another letter than like their own; how many.
i32 amm_prune_confusions();

}  // namespace zenk
