// Bold letters of a font by how thick their strokes are: for scans so coarse that densities say little.
#pragma once

#include "Engine/fcon/bold/bold_context.h"

namespace zenk {

void font_float_split_bold(FCON_BOLD_CTX& context);

}  // namespace zenk
