/*
 * Sorts single characters: one function gives the region bits a character falls under, the other
 * tells whether it may come up in the languages of the page. Neither changes anything; the second
 * reads the language list from the engine state.
 */
#include "Engine/classifiers/slot/page_characters.h"

#include <algorithm>

#include "Core/ocrclass/records/engine_state.h"
#include "host/text/characters.h"
#include "host/text/languages.h"

namespace zenk {

u32 character_sets_of(u16 code) {
  if (ChrUIsDigit(code)) return SET_DIGITS;
  if (ChrUIsUpper(code)) return SET_CAPITALS;
  if (ChrUIsLower(code)) return SET_SMALL_LETTERS;
  if (ChrUIsAlpha(code)) return SET_CAPITALS | SET_SMALL_LETTERS;
  return ChrUIsPunct(code) ? SET_PUNCTUATION : SET_SIGNS;
}

bool is_character_of_page(u16 code) {
  constexpr u16 LAST_ASCII = 127, INVERTED_EXCLAMATION = 0xA1, MICRO = 0xB5, INVERTED_QUESTION = 0xBF;
  const bool is_inverted = code == INVERTED_EXCLAMATION || code == INVERTED_QUESTION;
  // Only inverted marks and alphabetic codes past ASCII, other than the micro sign, are put to the
  // languages; with an empty language list these fail.
  if (code <= LAST_ASCII || code == MICRO || !(is_inverted || ChrUIsAlpha(code))) return true;
  return std::ranges::any_of(engine_state().lang_list, [&](u32 language) {
    const i32 number = static_cast<i32>(language);
    return is_inverted ? language_row(number).has(LANGUAGE::INVERTED_MARKS) : ChrIsLetterOfLanguage(number, code);
  });
}

}  // namespace zenk
