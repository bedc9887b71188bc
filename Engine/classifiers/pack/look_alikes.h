// Settles 'O' and '0', 'I', 'l' and '1' by what stands beside them, where the letters themselves cannot tell.
//
// Numbers and words of no dictionary meet this: codes, sums, names in capitals. Between letters stands a letter,
// between digits a digit; where one kind follows the other, a doubtful character goes with the digits, since numbers
// are full of zeros and few codes end in an 'O'.
#pragma once

#include "Core/ocrclass/records/word_reading.h"
#include "Engine/classifiers/pack/language_pack.h"

namespace zenk {

// `readings` stand best first. Where the best one must read otherwise, that reading comes to stand before it.
void settle_look_alikes(const LangPack& pack, READING_LIST& readings);

// "A5" and "S": searches prefer numbers, whatever their letters say. A digit that looks much more like a capital is
// one. The more digits there are, the surer it must be, and behind one the most: "34" is likelier than "3A".
void settle_letters_of_codes(const LangPack& pack, READING_LIST& readings);

}  // namespace zenk
