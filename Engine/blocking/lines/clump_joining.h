// Joins clumps of one line that belong to one letter: what stands above, below or within another one, such as dots,
// accents, and the pieces of a broken stroke.
#pragma once

#include "Engine/blocking/records/blocking_job.h"
#include "Engine/blocking/records/line_blocking.h"

namespace zenk {

// `size` is the height of the line's letters. What was joined loses its letter, gets a new one, and is read again when
// the job has a reader.
void join_line_clumps(BK_LINE& line, i32 size, const BlockingJob& job);

}  // namespace zenk
