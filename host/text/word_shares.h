// How often each word of a language comes in its texts.
#pragma once

#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "host/base/types.h"

namespace zenk {

struct LANGUAGE;

// Calls `visit` with each word that was counted in texts of the language, in UTF-8. There are none where the machine
// has no such list.
void for_each_counted_word(const LANGUAGE& language,
                           const std::function<void(std::string_view word, f64 count)>& visit);

class WORD_SHARES {
 public:
  struct WORD {
    std::u16string text;
    f64 share;  // of all words of a text
  };

  // From `words/<locale>.shares` in the data folder, where each line tells how often a word comes in a billion, or from
  // what the system has counted; empty where nobody has.
  explicit WORD_SHARES(i32 language);

  // The words with so many characters, by their codes.
  std::span<const WORD> of_length(std::size_t length) const {
    return length < by_length_.size() ? std::span<const WORD>(by_length_[length]) : std::span<const WORD>();
  }
  f64 share_of(std::u16string_view word) const;  // 0 of those that nobody met

 private:
  void add(std::string_view word, f64 share);

  std::vector<std::vector<WORD>> by_length_;
};

}  // namespace zenk
