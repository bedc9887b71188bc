// Letters taken apart into what they are made of.
#pragma once

#include "host/base/types.h"

namespace zenk {

// The canonical decomposition into a base and the marks on it; the code alone when it has none.
struct Decomposed {
  char16_t text[8] = {};
  int length = 1;
  char16_t base() const { return text[0]; }
};
Decomposed decompose(u16 code);
bool is_mark_above(char16_t mark);

}  // namespace zenk
