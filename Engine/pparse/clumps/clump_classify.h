// First readings of clumps: a letter for each, with candidates when there is a classifier.
//
// Without one the letters stay empty: later stages believe what they find there, and go by shapes where they find
// nothing. Zone location gives neither page parse nor blocking a reader (ParseJob::reader, BlockingJob::reader): their
// rules grew up with shapes, and with csel's first readings .975 of the words of 34 scanned pages come out right,
// without them .976. What only readings start waits for a caller who has them: cuts of lines at steps of the baseline
// (find_baseline_step), and what goes by figures (join_number_column, gap_to_numeric_column).
#pragma once

#include "Engine/pparse/records/parse_job.h"

namespace zenk {

// Gives every clump without letters one. A reader marks those that hang below the line (CLUMP::LETTER_LIKE) and those
// that are surely letters (class 1).
void classify_clumps(DLIST<CLUMP>& clumps, const CLUMP_READER& reader);

u16 clump_first_code(const CLUMP& clump);  // of the first candidate of its first letter; 0 without any
bool looks_like_dot(const CLUMP& clump);   // by its reading; without one by its size and shape

}  // namespace zenk
