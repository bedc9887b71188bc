// Written by `train whole-weights`: what each feature of a text counts, where words are looked at as a whole.
#pragma once

#include "host/base/types.h"

namespace zenk {

// clang-format off
inline constexpr f32 WHOLE_WORD_WEIGHTS[] = {
    0.214f, -2.659f, -0.129f, -1.297f, -0.588f, 0.585f, -0.721f,
    -0.458f, 2.883f, 1.655f, -1.447f, -1.317f, 1.428f, 3.939f,
    0.355f, -0.292f, -0.090f, 1.866f, -0.554f, -1.264f,
};
// clang-format on

}  // namespace zenk
