#include "Engine/classifiers/amm/learned_shapes.h"

namespace zenk {

i32 amm_prune_confusions() { return 0; }

}  // namespace zenk
