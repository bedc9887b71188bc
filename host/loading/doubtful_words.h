// Which words of a page are worth another look: those that were hardly read right, and some beside them. Of all others
// another reading would only say the same.
#pragma once

#include <span>
#include <vector>

#include "host/loading/better_words.h"
#include "host/page/page.h"

namespace zenk {

struct CLEAR_WORDS {
  std::vector<tagRECT> letters;  // in pixels of the page's ink
  bool are_all = true;           // the words that the page has
};
// A word is clear, too, when one of the other readings says the same.
CLEAR_WORDS find_clear_words(CPage& page, std::span<const SCAN_WORDS> others);

// Takes these letters out of the ink of a page that shows the same scan in the same place.
void leave_out(std::span<const tagRECT> letters, CPage& page);

}  // namespace zenk
