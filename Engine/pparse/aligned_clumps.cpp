/*
 * Adds no clumps: the list stays as it was.
 */
#include "Engine/pparse/aligned_clumps.h"

namespace zenk {

void find_aligned_clumps(DLIST<POLY_BASE>&, i32, std::span<POLY_BASE* const>, u32) {}

}  // namespace zenk
