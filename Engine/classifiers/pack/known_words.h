// Lets a word of the dictionary stand in place of letters that only look a little surer.
//
// How sure a reading is has been counted on print of all kinds, and there the letters decide. In worn type they cannot:
// an "o" that lost its bar may be an "e". What they say for one reading against another is weighed here, and the longer
// a word, the less likely is it that the letters of another one, or of none, spell it.
#pragma once

#include <cstddef>

#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/word_reading.h"
#include "host/base/types.h"

namespace zenk {

// What speaks for a known word with so many letters, whatever these look like.
i64 known_word_advantage(std::ptrdiff_t letters);
// What a letter says for a candidate; null: it is none of its own. One that is out of the question may still be the
// damaged letter.
i32 damaged_letter_score(const CHOICE* choice, const LETTER_REC& letter);

// `readings` stand best first. Where a known word is the more likely one, it comes to stand before the best.
void prefer_known_word(READING_LIST& readings);

}  // namespace zenk
