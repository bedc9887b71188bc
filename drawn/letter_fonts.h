// The fonts that letters are drawn with, as letter_fonts.txt lists them: one list for all classifiers.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "drawn/scripts.h"
#include "host/base/types.h"

namespace zenk::drawn {

enum class FontUse {
  train,
  many,   // the same and those marked `more`
  judge,  // families that no classifier was trained on
};

struct LetterFont {
  std::string file;    // full path
  std::string family;  // as the list names it
  f64 share = 0;       // of what is drawn; together 1
};

// All families of one use, or the one that is named, as far as they have the script. Throws when one is not installed,
// and names its package.
std::vector<LetterFont> letter_fonts(FontUse use, std::string_view family = {}, Script script = Script::LATIN);

}  // namespace zenk::drawn
