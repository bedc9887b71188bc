// A word has one alphabet: that of its letters that only one has, else that of the words around it.
#pragma once

namespace zenk {

struct POLY_REGN;
struct WORD_ALT;

// On Greek and Cyrillic pages: writes all candidates of the word's letters in its alphabet.
void settle_word_alphabet(const WORD_ALT& word, const POLY_REGN& region);

}  // namespace zenk
