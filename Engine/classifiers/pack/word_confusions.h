// Settles what a word begins with where letters cannot: "Il" or "II" or "il", "In" or "in".
#pragma once

#include "Engine/classifiers/pack/word_alternatives.h"

namespace zenk {

struct LETTER_REC;

// A stroke that leaves room for a dot above the small letters, which print of its size would show: no "i".
bool lacks_dot(const LETTER_REC& letter);

// The readings have been scored. What the word before it speaks against loses all chances.
void settle_word_beginnings(const LangPack& pack, const READING_SLOTS& slots, const WORD_ALT& word);

}  // namespace zenk
