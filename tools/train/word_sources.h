// The English dictionary, from the word lists that Debian packages.
#pragma once

#include <string>
#include <vector>

namespace zenk {

// The words that a reader of English prints may meet, sorted, for the engine's dictionary: lines of a WORD_LIST.
std::vector<std::string> english_dictionary();

}  // namespace zenk
