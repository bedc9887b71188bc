// Bold letters by how much of their box is black.
//
// Letters of one character and font are compared with each other. Where their densities fall into two populations, the
// denser one is bold; where they do not, all are bold or all regular, by a limit for the character and by samples.
#pragma once

#include "Engine/fcon/bold/bold_context.h"

namespace zenk {

void letter_density_bold(FCON_BOLD_CTX& context);
// Fonts that are dark as a whole. Needs words that are up to date.
void font_stroke_bold(FCON_BOLD_CTX& context);

}  // namespace zenk
