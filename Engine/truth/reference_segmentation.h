// Takes dirt out of letters whose truth is known, and gives pieces back that were taken for dirt, wherever the
// classifiers are surer of the true character then.
#pragma once

#include "Core/ocrclass/records/region.h"

namespace zenk {

// Goes over all marked letters of the region. The readings of its words must have been dropped (forget_readings).
void refbox_resegment_lines(POLY_REGN& region);

// Readings name letters, so they go before letters change.
void forget_readings(POLY_REGN& region);

}  // namespace zenk
