/*
 * Does nothing to the context it is given.
 */
#include "Engine/pparse/signature_regions.h"

namespace zenk {

void signature_regions(StageContext&) {}

}  // namespace zenk
