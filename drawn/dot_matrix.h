// Pages as a matrix printer prints them: 72 needles to the inch.
#pragma once

#include "drawn/drawn_page.h"

namespace zenk::drawn {

// `dot` is the width of a dot in distances of two needles: from 1 on neighbours touch.
CImage dot_matrix(const Page& page, f64 dot, i32 dpi = 300);

}  // namespace zenk::drawn
