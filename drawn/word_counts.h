// Words of the languages in Latin script, as often as they are written.
#pragma once

#include <string>
#include <vector>

#include "drawn/dice.h"

namespace zenk::drawn {

class WordCounts {
 public:
  struct Word {
    std::u16string text;
    f64 share = 0;  // of all words; together 1
  };

  // Half English, the other languages in equal parts. Throws when the package with the counts is missing.
  WordCounts();

  const std::vector<Word>& words() const { return words_; }
  const std::u16string& any(Dice& dice) const;

 private:
  std::vector<Word> words_;
  std::vector<f64> sums_;  // of the shares up to each word
};

}  // namespace zenk::drawn
