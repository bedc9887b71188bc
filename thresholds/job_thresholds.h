// Tunable values of the job driver, the analysis files and the core records.
#pragma once

#include "host/threshold.h"

namespace zenk {

inline INT_THRESHOLD orv_vie_disables_eng{"orv_vie_disables_eng", 0};  // Vietnamese switches English off

}  // namespace zenk
