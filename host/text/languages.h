// The languages that text can be in: one row for each, with all that has to be known of a language.
//
// Who needs to tell languages apart asks for a trait, so that a new language is a row in the source and nothing else.
#pragma once

#include <span>
#include <string_view>

#include "host/base/types.h"
#include "host/text/characters.h"

namespace zenk {

struct LANGUAGE {
  // Languages whose letters stand in one code page.
  enum GROUP : u8 { WESTERN, CENTRAL, TURKISH, GREEK, BALTIC, CYRILLIC };
  enum TRAIT : u32 {
    COMPOUNDS = 0x1,            // words grow together to new ones
    CAPITAL_NOUNS = 0x2,        // inside a sentence, too
    UMLAUTS_AS_TWO = 0x4,       // "muessen", where a machine lacks the letters
    SMALL_DOTS = 0x8,           // above vowels: specks may be such
    LOOSE_ACCENTS = 0x10,       // long ones, which break off
    SAYS_I = 0x20,              // "I" is a word, "i" and "l" are none
    POSSESSIVE_S = 0x40,        // "house's"
    ORDINAL_ST = 0x80,          // "1st"
    WORD_ILL = 0x100,           // which looks like "III"
    ARTICLE_IL = 0x200,         // which looks like "II"
    FEW_ENDINGS = 0x400,        // forms of a word seldom look like each other
    ENDS_IN_A_OR_O = 0x800,     // alike: "bella" and "bello"
    ACCENTED_I = 0x1000,        // ends words
    SPACED_MARKS = 0x2000,      // a space stands before a colon, and inside quotes
    LOW_FIRST_QUOTES = 0x4000,  // whose heavy ends lie the other way round
    INVERTED_MARKS = 0x8000,    // before questions
    CLEAR_TO_CSEL = 0x10000,    // csel tells its letters best
    OWN_ACCENTS = 0x20000,      // and those in `more_letters`; print of others has all that foreign names bring
    PLAIN_LISTS = 0x40000,      // its word lists have foreign words without their accents
    DECIMAL_POINT = 0x80000,    // commas part thousands
    RAISED_ENDINGS = 0x100000,  // of short words, as in "Mme" and "Anme"
  };

  i32 number = LANG_NONE;        // of the host
  const char* name = nullptr;    // null: the language is a number that hosts may set, and no more
  const char* locale = nullptr;  // as "en"; null: it has no letters of its own
  // Small letters of its print that ICU leaves out: of short words, of foreign ones, of frequent names.
  const char16_t* more_letters = u"";
  GROUP group = WESTERN;
  u32 traits = 0;

  // The word list of the system, by its name in /usr/share/dict; null: none is known. Most lists name the whole
  // alphabet: these letters are words.
  const char* word_list = nullptr;
  const char16_t* word_letters = u"";
  const char* other_list = nullptr;  // in its place
  // How often words are written, as onboard-data names it. Some word lists name few forms, and no names: the frequent
  // words fill them up.
  const char* counts = nullptr;
  bool counts_fill_list = false;    // or are all that is known
  const char* spelling = nullptr;   // its spelling dictionary, whose forms tools/pack_words adds
  const char* automaton = nullptr;  // of its forms, below /usr/share/apertium: lttoolbox knows how to read it
  // The short words that make up most of its texts, most frequent first, and words that only worn print makes of them,
  // though a dictionary may name them.
  const char16_t *common_words = u"", *misread_words = u"";
  std::string_view elisions;  // a word a line that another must follow: articles without their vowel, and prefixes

  // What classifiers call the language.
  u8 csel_set = 12;                // of letters; 12 has those of most languages
  i16 zlv = 0;                     // 0: it does not know it
  const char* zlv_file = nullptr;  // null: the language has none of its own

  bool has(TRAIT trait) const { return traits & trait; }
};

std::span<const LANGUAGE> all_languages();
// The Latin letter that is printed the same as this Greek or Cyrillic one; any other character itself.
char16_t latin_twin(char16_t character);
// That of a number; a row without a name, and without traits, for LANG_ALL, LANG_NONE and what is no language.
const LANGUAGE& language_row(i32 number);

}  // namespace zenk
