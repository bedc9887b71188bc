#include "Engine/classifiers/slot/page_characters.h"

#include <algorithm>

#include "Core/ocrclass/records/engine_state.h"
#include "host/text/characters.h"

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
  const bool is_spanish = code == INVERTED_EXCLAMATION || code == INVERTED_QUESTION;
  if (code <= LAST_ASCII || code == MICRO || !(is_spanish || ChrUIsAlpha(code))) return true;
  return std::ranges::any_of(engine_state().lang_list, [&](u32 language) {
    return is_spanish ? language == LANG_SPANISH || language == LANG_GALICIAN
                      : ChrIsLetterOfLanguage(static_cast<int>(language), code);
  });
}

}  // namespace zenk
