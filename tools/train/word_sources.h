// Words of many languages and how often they occur, from the lists that Debian packages.
#pragma once

#include <string>
#include <vector>

#include "host/base/types.h"

namespace zenk {

struct COUNTED_WORD {
  std::u16string text;
  u64 count = 0;
};

// Languages that have a frequency list, English first.
std::vector<i32> languages_with_counts();
std::vector<COUNTED_WORD> counted_words(i32 language);  // in the order of the list

// The words that a reader of English prints may meet, sorted, for the engine's dictionary.
std::vector<std::string> english_dictionary();

}  // namespace zenk
