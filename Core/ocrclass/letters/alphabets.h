// On Greek and Cyrillic pages classifiers cannot tell which alphabet an "o" is of. It gets that of its word.
#pragma once

#include "host/base/types.h"

namespace zenk {

struct CHOICE;

enum class ALPHABET : u8 {
  LATIN,
  OF_PAGE,  // of the page's Greek or Cyrillic languages
};

// The same letter in that alphabet; the code itself when it has no look-alike there.
u16 code_in_alphabet(u16 code, ALPHABET alphabet);
// The letter that is printed the same in italics: "и" and "u".
u16 code_of_italic_twin(u16 code, ALPHABET alphabet);
void choice_set_alphabet(CHOICE& choice, ALPHABET alphabet);

// Above 0 for letters of Greek and Cyrillic, below for Latin ones, 0 for what both have, for strokes and for signs.
i32 alphabet_sign(u16 code);
i32 alphabet_sign_of_any(u16 code);  // the same, also for strokes

}  // namespace zenk
