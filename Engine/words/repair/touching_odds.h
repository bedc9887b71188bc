// Written by `train touching-odds`: what each sign adds to the logarithm of the odds that another word stands there.
#pragma once

#include "Engine/words/repair/touching_words.h"

namespace zenk {

inline constexpr TOUCHING_EVIDENCE TOUCHING_ODDS{1.61f, 0.25f, 0.20f, 0.47f, -0.96f, -3.20f, 0.55f};

}  // namespace zenk
