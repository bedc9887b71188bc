// Dashed and dotted rules as one line each: long dashes come as rules of their own, and worn ones in pieces.
#pragma once

#include "host/base/types.h"

namespace zenk {

struct POLY_REGN;

// Works on the region's rule_parts once its clumps are back. Leaders stay apart: there is text between them.
void join_runs_of_rules(POLY_REGN& region, i32 dpi);

}  // namespace zenk
