// Areas of a picture that may be text.
//
// The dots and strokes of halftones stand in rows here and there, so that parts of a picture stay doubtful. Text may
// lie close to them, as a caption does, and its region would take them in, and end as a part of the picture itself.
#pragma once

#include "Engine/pparse/records/parse_job.h"

namespace zenk {

// Doubtful cells that touch become graphic when they hold many clumps that, taken together, stand in no line.
void settle_doubtful_areas(StageContext& stage);

}  // namespace zenk
