// First readings of clumps: a letter for each, with candidates from a classifier or from its size alone.
#pragma once

#include "Engine/pparse/records/parse_job.h"

namespace zenk {

// Gives every clump without letters one. A reader marks those that hang below the line (CLUMP::LETTER_LIKE) and those
// that are surely letters (class 1). Without one, clumps get their dummy code unless `flags` is 0.
void classify_clumps(DLIST<CLUMP>& clumps, const CLUMP_READER& reader, u32 flags);

u16 clump_dummy_code(const CLUMP& clump);  // '.' for a dot, else 'X'
u16 clump_first_code(const CLUMP& clump);  // of the first candidate of its first letter; 0 without any

}  // namespace zenk
