// Handwriting above long horizontal lines.
#pragma once

#include "Engine/pparse/records/parse_job.h"

namespace zenk {

// Adds a SIGN_REGN to the job's signatures for each that it finds; the clumps it used become graphic.
void signature_regions(StageContext& stage);

}  // namespace zenk
