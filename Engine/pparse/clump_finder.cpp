/*
 * The search leaves the tree unchanged, and the subtree test is true for any list.
 */
#include "Engine/pparse/clump_finder.h"

namespace zenk {

void find_clumps_in_outline_tree(POLY_LIST&, const PIXELS&, u32) {}

bool subtree_free_of_line_parts(const DLIST<POLY_BASE>&) { return true; }

}  // namespace zenk
