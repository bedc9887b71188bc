/*
 * Moves look-alike letters between Latin and the page's Greek or Cyrillic, and tells from a letter
 * which alphabet its word is in. The sign functions rest on code_in_alphabet: a letter that it can
 * change is shared by both alphabets and tells nothing.
 */
#include "Core/ocrclass/letters/alphabets.h"

#include <algorithm>
#include <string_view>

#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/engine_state.h"
#include "host/text/characters.h"
#include "host/text/languages.h"

namespace zenk {

namespace {

constexpr u16 FIRST_GREEK = 0x370;  // Latin letters lie before it

}  // namespace

u16 code_in_alphabet(u16 code, ALPHABET alphabet) {
  // Signs, and letters that are on the wanted side of FIRST_GREEK already, come back unchanged.
  if (!ChrUIsAlpha(code) || (alphabet == ALPHABET::LATIN) != (code >= FIRST_GREEK)) return code;
  const u16 internal = U2I(code);
  if (alphabet == ALPHABET::LATIN) return qI2U(ChrPageModify2Language(nullptr, LANG_ENGLISH, 0, internal));
  // The order of the list decides: the first language that changes the code wins.
  for (const u32 language : engine_state().lang_list)
    if (const u16 changed = ChrPageModify2Language(nullptr, static_cast<i32>(language), 0, internal);
        changed != internal)
      return qI2U(changed);
  return code;
}

void choice_set_alphabet(CHOICE& choice, ALPHABET alphabet) {
  for (u16& code : std::span(choice.codes).first(choice.count)) code = code_in_alphabet(code, alphabet);
}

u16 code_of_italic_twin(u16 code, ALPHABET alphabet) {
  constexpr std::u16string_view CYRILLIC = u"ипт", LATIN = u"unm";
  const bool to_latin = alphabet == ALPHABET::LATIN;
  if (!to_latin && !(language_group_mask() & LANG_GROUP_CYRILLIC)) return code;
  // Both strings run in parallel: "п" at place 1 gives "n", and "n" gives "п".
  const std::size_t at = (to_latin ? CYRILLIC : LATIN).find(code);
  return at == CYRILLIC.npos ? code : (to_latin ? LATIN : CYRILLIC)[at];
}

i32 alphabet_sign_of_any(u16 code) {
  if (!ChrUIsAlpha(code)) return 0;
  // Gives 1 when no Latin letter looks the same, otherwise 0.
  if (code >= FIRST_GREEK) return code_in_alphabet(code, ALPHABET::LATIN) == code;
  return code_in_alphabet(code, ALPHABET::OF_PAGE) == code ? -1 : 0;
}

i32 alphabet_sign(u16 code) {
  // Strokes are what is left of any letter that was cut. Italic "и", "п" and "т" are printed as "u", "n" and "m".
  constexpr std::u16string_view TELL_LITTLE = u"Iijlrtfvипт";
  return TELL_LITTLE.find(code) == TELL_LITTLE.npos ? alphabet_sign_of_any(code) : 0;
}

}  // namespace zenk
