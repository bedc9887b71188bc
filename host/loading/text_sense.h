// How much sense the text of a page makes: what tells a good reading of it from a worse one.
#pragma once

#include <functional>
#include <span>

#include "host/page/letters.h"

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

// Of all words, or of those whose first letter `counts` says yes to.
TEXT_SENSE sense_of(const CLetterCont& letters, const std::function<bool(const LETTER&)>& counts = nullptr);

}  // namespace zenk
