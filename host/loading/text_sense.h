// How much sense the text of a page makes: what tells a good reading of it from a worse one.
#pragma once

#include <limits>
#include <span>

#include "host/page/page.h"

namespace zenk {

// Calls use(letters) for each word, with all its signs.
template <class USE>
void for_each_word(const CLetterCont& container, USE&& use) {
  const std::span letters(container.letters());
  std::size_t first = 0;
  for (std::size_t i = 0; i <= letters.size(); ++i) {
    const bool is_gap = i == letters.size() || letters[i].code == ' ';
    if (!is_gap && !(letters[i].marks & MARK_ENDS)) continue;
    const std::size_t end = is_gap ? i : i + 1;
    if (end > first) use(letters.subspan(first, end - first));
    first = i + 1;
  }
}

// Its place in WORD_CHANCES, by its length, a dictionary and its worst letter.
u8 kind_of_word(std::span<const LETTER> word);

// How likely it is that a word was read as it is printed, from 0 to 1. `word` has its letters and signs.
f32 chance_of(std::span<const LETTER> word);

// How many letters probably stand in words that were read right, and in others.
struct TEXT_SENSE {
  f32 right = 0, wrong = 0;

  // A reading with more letters is not better when they spell nothing.
  f32 value() const { return right - wrong / 2; }
  // From 0 to 1.
  f32 share() const { return right + wrong > 0 ? right / (right + wrong) : 1; }
};

// Some rows of a scan.
struct SCAN_ROWS {
  f64 top = 0, bottom = std::numeric_limits<f64>::max();

  bool have(f64 row) const { return row >= top && row <= bottom; }
};

// Of the page's words in these rows of the scan, which it shows from the row `first` on, and of what was not read there
// although it has the size of letters.
TEXT_SENSE sense_of(CPage& page, const SCAN_ROWS& rows = {}, i32 first = 0);

f64 row_in_scan(const CPage& page, const tagRECT& box);

}  // namespace zenk
