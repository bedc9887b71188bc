// Regular and bold letters one by one: by the paper between their strokes, and by the width of these.
//
// For clean print, unless `fcon_bold_new` says otherwise.
#pragma once

#include "Engine/fcon/bold/bold_context.h"

namespace zenk {

// The mean density of the page's words, -1 without any.
i32 page_mean_density(const GALLEY& galley);

// Marks letters with thin strokes. `adjustment`, from -20 to 20, is how much darker than usual the page is.
void letter_regular_test(FCON_BOLD_CTX& context, i32 adjustment);
// Marks letters with wide strokes as bold. Needs the regular ones.
void letter_bold_test(FCON_BOLD_CTX& context, i32 adjustment);

}  // namespace zenk
