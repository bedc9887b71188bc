// Classes of characters as the trigram scorer of word recognition counts them.
#pragma once

#include "host/base/types.h"

namespace zenk {

struct CHAR_METRIC {
  u8 coarse = 0;  // 1 space, 2 capital, 3 small letter, 4 digit; easily confused characters and signs have their own
  u8 letter = 0;  // the same for both cases and for accented forms that share it; 0: no letter
  u8 fine = 0;    // 1 space, 2 capital, 3 small letter, 4 digit, and a number for each sign
  u8 part = 0;    // of a word: 2 letter, 1 space, 3 apostrophe, 0 anything else

  bool operator==(const CHAR_METRIC&) const = default;
};

CHAR_METRIC char_metric_class(u16 unicode);

}  // namespace zenk
