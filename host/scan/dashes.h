// Tells dashes from other thin strokes, such as dirt and pieces of rules.
#pragma once

#include "host/image/image.h"

namespace zenk {

// Whether a thin level stroke stands between letters of a 1-bit image: on both sides of it, and close by, they reach
// above and below it. One that opens a line has them on its right alone.
bool is_dash_between_letters(const tagRECT& stroke, const CImage& bw, i32 resolution);

// The same for a thin stroke aslant, as tall as they are.
bool is_slash_between_letters(const tagRECT& stroke, const CImage& bw, i32 resolution);

}  // namespace zenk
