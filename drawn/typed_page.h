// Typewritten pages as archives keep them: worn type and ribbon, carbon copies, dirt, and what typists do.
#pragma once

#include <string>

#include "drawn/dice.h"
#include "drawn/scan_damage.h"

namespace zenk::drawn {

struct TypedPage {
  GreyStrip ink;     // at 300 dpi
  std::string text;  // UTF-8, line by line
};

// Types the plain words of a UTF-8 text, as many as the page holds. Each seed makes another machine, paper and layout.
TypedPage typed_page(const std::string& text, u64 seed);

}  // namespace zenk::drawn
