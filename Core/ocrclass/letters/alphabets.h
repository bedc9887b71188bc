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
void choice_set_alphabet(CHOICE& choice, ALPHABET alphabet);

// Above 0 for letters of Greek and Cyrillic, below for Latin ones, 0 for what both have, for strokes and for signs.
i32 alphabet_sign(u16 code);

}  // namespace zenk
