// Checks the links of a page's records between two stages: parents and children, clumps and their letters.
//
// Dozens of stages change the same records. A link that one of them breaks shows much later, in another one; these
// checks name the stage behind which it broke. They cost a pass over the tree and exist where assertions do; in a
// release build they are nothing.
#pragma once

#include "Core/ocrclass/records/region.h"

namespace zenk {

#ifdef NDEBUG
inline void check_outline_tree(const DLIST<POLY_BASE>&, const char*) {}
inline void check_region(const POLY_REGN&, const char*) {}
#else
// The whole tree, whose top nodes have no parent. `stage` is named when something is wrong; then the program ends.
void check_outline_tree(const DLIST<POLY_BASE>& tree, const char* stage);
// The clumps of one region, their outlines and letters.
void check_region(const POLY_REGN& region, const char* stage);
#endif

}  // namespace zenk
