// Words of the languages in Latin script and how often they are written, from the frequency lists that Debian packages.
#pragma once

#include <string>
#include <vector>

#include "drawn/dice.h"

namespace zenk::drawn {

struct CountedWord {
  std::u16string text;
  u64 count = 0;
};

// Languages that have a list, English first.
std::vector<i32> languages_with_counts();
std::vector<CountedWord> counted_words(i32 language);  // in the order of the list; throws when it is not installed

// Words of all these languages in one bag: half of it English.
class WordBag {
 public:
  struct Word {
    std::u16string text;
    f64 share = 0;  // of all words; together 1
  };

  WordBag();

  const std::vector<Word>& words() const { return words_; }
  const std::u16string& any(Dice& dice) const;

 private:
  std::vector<Word> words_;
  std::vector<f64> sums_;  // of the shares up to each word
};

}  // namespace zenk::drawn
