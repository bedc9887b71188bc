#include "Core/ocrclass/characters/character_classes.h"

#include <string_view>

#include "host/text/characters.h"

namespace zenk {
namespace {

// Dotted letters that classifiers number above the class codes.
constexpr int CYRILLIC_I = 497, CYRILLIC_JE = 503;

constexpr int LANGUAGE_SETS = 32;
// Sets of languages in another alphabet: they hold no Latin letters.
constexpr bool has_latin_letters(int set) { return set != 11 && set != 16 && set != 17; }

constexpr std::u16string_view LATIN_LETTERS = u"abcdefghijklmnopqrstuvwxyz";
constexpr std::u16string_view DIGITS = u"0123456789";
// The signs of all sets: ASCII, and what the rings of look-alikes add to them. Signs without a look-alike would change
// nothing, since the sets only choose among look-alikes.
constexpr std::u16string_view SIGNS = u"!\"#$%&'()*+,-./:;<=>?@[\\]^_`{|}~”„–—…‹›";

// What a set adds to the Latin letters; capitals follow from the small letters.
struct LanguageSet {
  int set;
  std::u16string_view letters;
  std::u16string_view signs = u"";
  std::u16string_view letters_in_numbers = u"";
};
constexpr std::u16string_view ORDINALS = u"aAªº";
constexpr LanguageSet LANGUAGE_SETS_IN_USE[] = {
    {0, u""},                                                      // English
    {1, u"àâæçèéêëîïôœùûüÿ"},                                      // French
    {2, u"äöüß"},                                                  // German
    {4, u"áéíñóúüªº", u"¡¿", ORDINALS},                            // Spanish
    {5, u"àèéìíîòóùú"},                                            // Italian
    {6, u"áäèéêëïíóöúüĳ"},                                         // Dutch
    {7, u"àáâãäåæçèéêëìíîïñòóôõöøœùúûüÿšžßĳªº", u"¡¿", ORDINALS},  // all of Western Europe
    {8, u"åäöé"},                                                  // Swedish
    {9, u"æøåéêòóô"},                                              // Norwegian
    {10, u"æøåáéíóúýðþö"},                                         // Danish and Icelandic
    {12, u"àáâãçèéêíïòóôõúü"},                                     // Portuguese, Catalan, Galician
    {13, u"åäöšž"},                                                // Finnish
    {15, u"àáâãçéêíóôõúü"},                                        // Brazilian
};
constexpr u16 FIRST_JOINED = 226, LAST_JOINED = 231;  // ff, fi, fl, ft, ffi, ffl

// For each table and class code one bit a set.
struct LanguageSets {
  std::array<std::array<u32, CLASS_CODES>, 3> members{};

  LanguageSets() {
    for (int set = 0; set < LANGUAGE_SETS; ++set) {
      add(set, DIGITS, {LANGSET_FULL, LANGSET_NUMERIC});
      add(set, SIGNS, {LANGSET_FULL, LANGSET_NUMERIC});
      // With the low line a hyphen in a number would have more look-alikes than the three that fit an answer.
      members[LANGSET_NUMERIC]['_'] = 0;
      add(set, u".", {LANGSET_LETTERS});  // ends abbreviations
      if (has_latin_letters(set)) add_letters(set, LATIN_LETTERS);
    }
    for (const LanguageSet& language : LANGUAGE_SETS_IN_USE) {
      add_letters(language.set, language.letters);
      add(language.set, language.signs, {LANGSET_FULL});
      add(language.set, language.letters_in_numbers, {LANGSET_NUMERIC});
      for (u16 code = FIRST_JOINED; code <= LAST_JOINED; ++code)
        for (const int table : {LANGSET_FULL, LANGSET_LETTERS}) members[table][code] |= 1u << language.set;
    }
  }

  void add_letters(int set, std::u16string_view letters) {
    for (const char16_t letter : letters)
      for (const char16_t form : {letter, static_cast<char16_t>(ChrUConv2Upper(letter))})
        add(set, {&form, 1}, {LANGSET_FULL, LANGSET_LETTERS});
  }
  void add(int set, std::u16string_view characters, std::initializer_list<int> tables) {
    for (const char16_t character : characters) {
      u16 code = 0;
      if (!ChrConvUnicode2CPBuffer(character, ENGINE_CODE_PAGE, code)) continue;
      for (const int table : tables) members[table][code] |= 1u << set;
    }
  }
};

}  // namespace

bool char_in_language_set(int code, int set, int table) {
  static const LanguageSets sets;
  const bool known = code >= 0 && code < CLASS_CODES && set >= 0 && set < LANGUAGE_SETS && table >= 0 && table < 3;
  return known && (sets.members[table][code] >> set & 1);
}

CLASS_LIST char_alternatives_all(int code) {
  CLASS_LIST list;
  if (code < 0 || code >= CLASSES_WITH_ATTRIBUTES) return list;
  list.push_back(static_cast<u16>(code));
  const u16 first = class_alt_table[code];
  // A code may lead into a ring without being part of it: there the ring is complete when it comes back to `first`.
  for (u16 next = first; next != code; next = class_alt_table[next]) {
    list.push_back(next);
    if (class_alt_table[next] == first) break;
  }
  return list;
}

CLASS_LIST char_alternatives(int code, int set, int table) {
  CLASS_LIST list;
  for (const u16 member : char_alternatives_all(code))
    if (char_in_language_set(member, set, table)) list.push_back(member);
  return list;
}

u16 char_attributes_with_alts(int code, int set, int table) {
  constexpr u16 WHOLE_LINES = 0xFF;
  u16 attributes = 0;
  for (const u16 member : char_alternatives(code, set, table)) attributes |= class_attr_table[member];
  return attributes & WHOLE_LINES;
}

u16 accent_code_index(int base, int mark) {
  const bool has_dot = base == 'i' || base == 'j' || base == CYRILLIC_I || base == CYRILLIC_JE;
  if (mark == 0 || (mark == mark::DOT && has_dot)) return static_cast<u16>(base);
  for (u16 code = 0; code < CLASS_CODES; ++code)
    if (class_compose_table[code].base == base && class_compose_table[code].mark == mark) return code;
  return 0;
}

std::span<const u16> accent_marks_for_group(int set) {
  using namespace mark;
  static constexpr u16 FRENCH[] = {ACUTE, GRAVE, DIAERESIS, CIRCUMFLEX, CEDILLA};
  static constexpr u16 GERMAN[] = {DIAERESIS};
  static constexpr u16 SPANISH[] = {ACUTE, DIAERESIS, TILDE};
  static constexpr u16 ITALIAN[] = {ACUTE, GRAVE};
  static constexpr u16 DUTCH[] = {ACUTE, DIAERESIS, GRAVE};
  static constexpr u16 WESTERN[] = {ACUTE, GRAVE, DIAERESIS, CIRCUMFLEX, CEDILLA, TILDE, RING};
  static constexpr u16 SWEDISH[] = {ACUTE, DIAERESIS, RING};
  static constexpr u16 NORWEGIAN_DANISH[] = {ACUTE, RING};
  static constexpr u16 CYRILLIC[] = {DIAERESIS, BREVE};
  static constexpr u16 PORTUGUESE[] = {ACUTE, GRAVE, CIRCUMFLEX, TILDE, CEDILLA, DIAERESIS};
  static constexpr u16 FINNISH[] = {RING, DIAERESIS};
  switch (set) {
    case 1:
      return FRENCH;
    case 2:
      return GERMAN;
    case 4:
      return SPANISH;
    case 5:
      return ITALIAN;
    case 6:
      return DUTCH;
    case 7:
      return WESTERN;
    case 8:
      return SWEDISH;
    case 9:
    case 10:
      return NORWEGIAN_DANISH;
    case 11:
    case 16:
    case 17:
      return CYRILLIC;
    case 12:
    case 15:
      return PORTUGUESE;
    case 13:
      return FINNISH;
    default:
      return {};
  }
}

bool punct_class_test(int code, int set) {
  using namespace mark;
  if (code == '-') return !has_latin_letters(set);
  return code == DOUBLE_ACUTE || code == DOT || code == CIRCUMFLEX || code == TILDE || code == DIAERESIS ||
         code == RING || (code >= ACUTE && code <= MACRON);
}

}  // namespace zenk
