// Fonts of one size and style, which regular and bold words of one family may have become.
#pragma once

#include <vector>

#include "Engine/fcon/bold/bold_context.h"

namespace zenk {

// For each font the number of one that stands for all that are alike.
std::vector<i32> fonts_alike(const FCON_BOLD_CTX& context);

}  // namespace zenk
