// Settles what a word begins with where letters cannot: "Il" or "II" or "il", "In" or "in".
#pragma once

#include "Engine/classifiers/pack/word_alternatives.h"

namespace zenk {

// The readings have been scored. What the word before it speaks against loses all chances.
void settle_word_beginnings(const LangPack& pack, const READING_SLOTS& slots, const WORD_ALT& word);

}  // namespace zenk
