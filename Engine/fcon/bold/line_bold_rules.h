// Bold and italic words against the others of their zone and line, by how dark they are.
//
// These rules need the letter tests of letter_weight_tests.h, and run with them.
#pragma once

#include "Engine/fcon/bold/bold_context.h"

namespace zenk {

// A page of one font with many bold letters: zones that have their share of them are bold.
void zone_bold_by_letters(FCON_BOLD_CTX& context);
// Takes back bold where it is no darker than the rest of its zone.
void zone_bold_balance(FCON_BOLD_CTX& context, i32 page_density);
void zone_italic_rule(FCON_BOLD_CTX& context);
void line_bold_contrast(FCON_BOLD_CTX& context, f32 factor);

}  // namespace zenk
