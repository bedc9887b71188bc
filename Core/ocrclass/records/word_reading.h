// Readings of a word: the letters and candidates that spell it, its text, where it came from and what it scored.
#pragma once

#include <memory>
#include <span>
#include <string>
#include <vector>

#include "Core/ocrclass/base/owned_list.h"
#include "host/base/lists.h"
#include "host/base/types.h"

namespace zenk {

struct CHOICE;
struct LETTER_REC;

// Neither is owned. A position without a letter is something inserted, as a space or hyphen.
struct WORD_ENTRY {
  LETTER_REC* letter = nullptr;
  CHOICE* choice = nullptr;
};

struct WORD_CHOICE : SLIST_PTR {
  enum ORIGIN : i32 { USER_DICT, SYS_DICT, LEXER, VITERBI, ALLCAPS, COMPOUND, LEX_JUNK, TOPALPHA, TOPCHOICE };
  enum DICTIONARY_CLASS : i32 {
    CLASS_USER_DICT,
    CLASS_DOC_DICT,
    CLASS_POST_I,
    CLASS_SYS_DICT,
    CLASS_INT_DICT,
    CLASS_COMPOUND,
    CLASS_UNITNUM,
    CLASS_PURENUM,
    CLASS_MIXED,
  };
  enum FLAG : u32 {
    DUPLICATE = 0x1,      // an earlier reading of the same part of the list has this text
    HEAD = 0x2,           // belongs to the leading group: found in a dictionary
    NO_SECOND_TOP = 0x4,  // scored without a second top choice
  };

  i32 origin = TOPCHOICE;
  i32 dictionary_class = CLASS_MIXED;
  i32 language = -2;       // -2 none
  i32 rebuilt_length = 0;  // text length at the last rebuild
  i32 rank = 1;
  // Scores, higher is better; lists stand by falling `letters_score`.
  i32 letters_score = 0;   // how well the letters fit their candidates (cls)
  i32 search_cost = 0;     // what the dictionary search paid for it, lower is better (pri)
  i32 word_score = 0;      // confidence in the word among the other readings (w)
  i32 text_score = 0;      // confidence that it is text at all, not junk (n)
  i32 total = 0;           // letters_score + word_score
  u32 flags = 0;           // FLAG
  std::u16string text;     // of the entries that have a letter
  std::u16string display;  // with what was inserted; empty when it would be the same
  std::vector<WORD_ENTRY> entries;
};
using READING_LIST = OWNED_SLIST<WORD_CHOICE>;

// Both return false for a reading to be thrown away: a letter before a line break that is no hyphen.
bool word_choice_resize(WORD_CHOICE& reading, std::span<const WORD_ENTRY> entries);  // sets the entries and rebuilds
bool word_choice_rebuild_texts(WORD_CHOICE& reading);  // also drops the entries without a letter
void word_choice_free_texts(WORD_CHOICE& reading);

inline const std::u16string& word_choice_text(const WORD_CHOICE& reading) { return reading.text; }
inline const std::u16string& word_choice_display_text(const WORD_CHOICE& reading) {
  return reading.display.empty() ? reading.text : reading.display;
}
inline i32 word_choice_text_length(const WORD_CHOICE& reading) { return static_cast<i32>(reading.text.size()); }
inline i32 word_choice_count(const WORD_CHOICE& reading) { return static_cast<i32>(reading.entries.size()); }
// An entry of two nulls, and a log entry, for an index outside.
const WORD_ENTRY& word_choice_entry(const WORD_CHOICE& reading, i32 i);

inline bool word_choice_test_flags(const WORD_CHOICE& reading, u32 mask) { return (reading.flags & mask) != 0; }
inline void word_choice_set_flags(WORD_CHOICE& reading, u32 mask, bool on = true) {
  reading.flags = on ? reading.flags | mask : reading.flags & ~mask;
}
bool word_choice_same_text(const WORD_CHOICE& a, const WORD_CHOICE& b);
i32 word_choice_script_balance(const WORD_CHOICE& reading);  // letters from Greek on minus Latin ones
bool word_choice_ends_in_one(const WORD_CHOICE& reading);    // nothing but punctuation before an 'I' or '1'

// Puts the reading into its place and marks equal texts.
WORD_CHOICE& word_choice_list_add(READING_LIST& list, std::unique_ptr<WORD_CHOICE> reading);
std::string word_choice_print(const WORD_CHOICE& reading);  // debug text, UTF-8

}  // namespace zenk
