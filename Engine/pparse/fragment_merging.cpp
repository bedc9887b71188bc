#include "Engine/pparse/fragment_merging.h"

namespace zenk {

void merge_fragments(const I2BOX&, DLIST<CLUMP>&, i32, u32) {}

}  // namespace zenk
