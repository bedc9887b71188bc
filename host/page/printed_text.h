// What a page says when several readings of it have voted on each word. A letter keeps the number of the one that it
// comes from, in a field that means nothing to hosts.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "host/page/letters.h"

namespace zenk {

// 0: the reading that the page shows.
inline i32 reading_of(const LETTER& letter) { return letter.reserved1; }
inline void set_reading(LETTER& letter, i32 reading) { letter.reserved1 = static_cast<u8>(reading); }

// A word on which readings differ.
struct WORD_VOTE {
  struct VOICE {
    i32 reading;
    std::u16string text;
    f32 chance;  // to be right, from 0 to 1; readings that agree add theirs up
  };
  std::size_t letter = 0;  // the first one of the word on the page
  std::vector<VOICE> voices;
};

// For who reads the page once more to look into it: the text that it is about. Its letters have the places of that
// page.
struct PRINTED_TEXT {
  std::span<const LETTER> letters;
  std::span<const std::string> readings;  // their names
};

}  // namespace zenk
