// Words and how often they are written, from the lists that Debian packages.
#pragma once

#include <string>
#include <vector>

#include "drawn/dice.h"
#include "drawn/scripts.h"

namespace zenk::drawn {

struct CountedWord {
  std::u16string text;
  u64 count = 0;
};

// Languages in Latin script that have a list, English first.
std::vector<i32> languages_with_counts();
std::vector<CountedWord> counted_words(i32 language);  // in the order of the list; throws when it is not installed
std::vector<CountedWord> known_words(i32 language);    // the same, or some words of its word list, all alike

// Words of several languages in one bag. Of Latin script half are English; with another script go some Latin words,
// which its pages have, too.
class WordBag {
 public:
  struct Word {
    std::u16string text;
    f64 share = 0;  // of all words; together 1
  };

  explicit WordBag(Script script = Script::LATIN);

  Script script() const { return script_; }

  const std::vector<Word>& words() const { return words_; }
  const std::u16string& any(Dice& dice) const;

 private:
  void add(i32 language, f64 share);

  Script script_;
  std::vector<Word> words_;
  std::vector<f64> sums_;  // of the shares up to each word
};

}  // namespace zenk::drawn
