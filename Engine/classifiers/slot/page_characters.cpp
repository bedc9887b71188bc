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
  constexpr u16 LAST_ASCII = 127, MICRO = 0xB5;
  if (code <= LAST_ASCII || code == MICRO || !ChrUIsAlpha(code)) return true;
  const std::vector<u32>& languages = engine_state().lang_list;
  if (languages.empty()) return ChrIsLetterOfLanguage(LANG_ENGLISH, code);
  return std::ranges::any_of(languages,
                             [&](u32 language) { return ChrIsLetterOfLanguage(static_cast<int>(language), code); });
}

}  // namespace zenk
