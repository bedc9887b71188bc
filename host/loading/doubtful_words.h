// Which words of a page are worth another look: those that were hardly read right, and some beside them. Of all others
// another reading would only say the same.
#pragma once

#include <span>
#include <vector>

#include "host/loading/better_words.h"
#include "host/page/page.h"

namespace zenk {

// All in pixels of the page's ink.
struct DOUBTFUL_WORDS {
  // Of these words and of those beside them, with some room around; none when they are too few to be worth it.
  std::vector<tagRECT> places;
  std::vector<tagRECT> clear_letters;  // of all other words
};
// A word is clear, too, when one of the other readings says the same, or when its first letter is among `settled`, in
// rising order.
DOUBTFUL_WORDS find_doubtful_words(CPage& page, std::span<const SCAN_WORDS> others,
                                   std::span<const std::size_t> settled = {});

// Leaves a page, which shows the same scan in the same place, nothing but the ink of these words.
void leave_alone(std::span<const tagRECT> places, std::span<const tagRECT> clear_letters, CPage& page);
void leave_alone(std::span<const tagRECT> places, std::span<const tagRECT> clear_letters, CImage& ink);

}  // namespace zenk
