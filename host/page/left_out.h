// What was read and makes no sense is left out of the text. How much that was tells how well a page was read, so the
// letter behind it keeps the number, in a field that means nothing to hosts.
#pragma once

#include <algorithm>

#include "host/page/letters.h"

namespace zenk {

inline i32 left_out_before(const LETTER& letter) { return letter.reserved2; }
inline void add_left_out_before(LETTER& letter, i32 letters) {
  constexpr i32 MOST = 0xffff;
  letter.reserved2 = static_cast<u16>(std::min(letter.reserved2 + letters, MOST));
}

}  // namespace zenk
