// Letters that the caller of a recognition knows in advance.
#pragma once

#include "host/page/letters.h"

namespace zenk {

// The array stays the caller's, who keeps it while the page is read.
struct KNOWN_LETTERS {
  const LETTER* letters = nullptr;  // their boxes and codes count
  i32 count = 0;
};

}  // namespace zenk
