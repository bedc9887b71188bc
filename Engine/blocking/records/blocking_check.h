// Checks the records of blocking between two steps, as tree_check does with those of the page. Nothing in a release
// build.
#pragma once

#include <span>

#include "Core/ocrclass/records/region.h"

namespace zenk {

#ifdef NDEBUG
inline void check_blocking(const DLIST<POLY_BASE>&, std::span<POLY_REGN* const>, const char*) {}
#else
// The outline tree, and the lines of these regions with their clumps. When something is wrong, `step` is named and the
// program ends.
void check_blocking(const DLIST<POLY_BASE>& tree, std::span<POLY_REGN* const> regions, const char* step);
#endif

}  // namespace zenk
