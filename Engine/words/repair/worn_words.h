// Reads a worn word as the one that its letters look like most.
//
// Classifiers name few candidates, and none where a letter has lost a stroke. Here each letter is asked how much it
// looks like any other, and the dictionary is followed along what they say.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "Core/ocrclass/records/word_reading.h"
#include "host/base/types.h"

namespace zenk {

class PFSM_FACTORY;
class WORD_SHARES;
struct POLY_REGN;

// What may stand in a word of small letters.
std::u16string word_characters(i32 language);

// By how much a letter looks less like each of the characters than like the one that it resembles most, as confidences
// count.
using LETTER_COSTS = std::vector<i32>;
// The known word that the letters look like; empty when there is none, or another one that is nearly as likely.
std::u16string find_likely_word(std::u16string_view characters, std::span<const LETTER_COSTS> letters,
                                PFSM_FACTORY& dictionary);

// False when the word has capitals or figures, or is too short; when no known word looks like it, or several do.
bool read_as_likely_word(WORD_CHOICE& reading, const POLY_REGN& region, std::u16string_view characters,
                         PFSM_FACTORY& dictionary);

// The word that most likely was printed where `word` was read, by what its letters look like and how often words come
// in texts. `word` itself where no other one is clearly likelier.
std::u16string_view find_usual_word(std::u16string_view word, std::u16string_view characters,
                                    std::span<const LETTER_COSTS> letters, const WORD_SHARES& shares);
// Reads a word of small letters so; false when it stays.
bool read_as_usual_word(WORD_CHOICE& reading, const POLY_REGN& region, std::u16string_view characters,
                        const WORD_SHARES& shares);

// Reads a letter or figure that stands alone as the mark that it looks like: the dots of "!" and "?" touch their
// strokes in worn print.
bool read_as_spaced_mark(WORD_CHOICE& reading, const POLY_REGN& region);

}  // namespace zenk
