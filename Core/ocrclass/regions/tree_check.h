// Checks a page's records between two steps: parents and children, clumps and letters, lines, words and readings.
//
// Dozens of steps change the same records. What one of them breaks shows much later, in another one; these checks name
// the step behind which it broke. They cost a pass over the records and exist where assertions do; in a release build
// they are nothing.
#pragma once

#include <span>

#include "Core/ocrclass/records/region.h"

namespace zenk {

#ifdef NDEBUG
inline void check_outline_tree(const DLIST<POLY_BASE>&, const char*) {}
inline void check_region(const POLY_REGN&, const char*) {}
inline void check_clumps(const DLIST<CLUMP>&, const char*) {}
inline void check_text(std::span<POLY_REGN* const>, const char*) {}
#else
// Unless it holds, names the step, the fault and its place, and ends the program. So do all others here.
void check_record(bool holds, const char* step, const char* fault, const I2BOX& place);

// The whole tree, whose top nodes have no parent.
void check_outline_tree(const DLIST<POLY_BASE>& tree, const char* step);
// The clumps of one region, their outlines and letters.
void check_region(const POLY_REGN& region, const char* step);
void check_clumps(const DLIST<CLUMP>& clumps, const char* step);
// The same for regions that are being read, with their lines, words, spans and readings.
void check_text(std::span<POLY_REGN* const> regions, const char* step);
#endif

}  // namespace zenk
