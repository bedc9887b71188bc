// The steps after recognition: rules, tables, frames, leaders, colours, and simpler zones.
#pragma once

#include "host/page/recognition.h"

namespace zenk {

// The modes switch steps off for callers that bring tables or forms of their own.
RECERR __OrvelPostProcess(u32 session, CPage& page, bool mode_a, bool mode_b, bool mode_c, u32 flags);

}  // namespace zenk
