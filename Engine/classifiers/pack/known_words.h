// Lets a word of the dictionary stand in place of letters that only look a little surer.
//
// How sure a reading is has been counted on print of all kinds, and there the letters decide. In worn type they cannot:
// an "o" that lost its bar may be an "e". What they say for one reading against another is weighed here, and the longer
// a word, the less likely is it that the letters of another one, or of none, spell it.
#pragma once

#include "Core/ocrclass/records/word_reading.h"

namespace zenk {

// `readings` stand best first. Where a known word is the more likely one, it comes to stand before the best.
void prefer_known_word(READING_LIST& readings);

}  // namespace zenk
