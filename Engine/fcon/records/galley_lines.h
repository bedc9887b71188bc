// The lines of a galley, which end with breaks, and those that are no text: rules typed with hyphens or underscores.
#pragma once

#include "Engine/fcon/records/galley.h"

namespace zenk {

// The end of the line that begins at letter `from`, breaks behind it included.
i32 line_scan(const GALLEY& galley, i32 from);

// How many letters a typed rule has that begins with letter `from`; 0: its line holds something else, too.
i32 leader_run_length(const GALLEY& galley, i32 from);
// Leaves all typed rules out of what is measured: they are as wide as no letter, and have no height.
void line_leader_scan(GALLEY& galley);

}  // namespace zenk
