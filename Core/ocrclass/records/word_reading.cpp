/*
 * Builds the texts of readings from their letters and candidates, and files readings into lists by
 * score. The entries are the source: word_choice_rebuild_texts derives `text`, `display` and
 * `rebuilt_length` from them, then drops the inserted entries, so a second rebuild yields no
 * display text. word_choice_list_add compares `text`, which therefore has to be built before a
 * reading is filed.
 */
#include "Core/ocrclass/records/word_reading.h"

#include <algorithm>
#include <cstdio>
#include <iterator>

#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "host/base/log.h"
#include "host/base/strings.h"
#include "host/text/characters.h"

namespace zenk {
namespace {

constexpr u16 FIRST_GREEK = 0x370;  // Latin letters lie before it

// Both tables are indexed by the enum values of WORD_CHOICE, so their order must follow ORIGIN and
// DICTIONARY_CLASS.
constexpr const char* ORIGIN_NAMES[] = {"USER_DICT", "SYS_DICT", "LEXER",    "VITERBI",  "ALLCAPS",
                                        "COMPOUND",  "LEX-JUNK", "TOPALPHA", "TOPCHOICE"};
constexpr const char* CLASS_NAMES[] = {"USER_DICT", "DOC_DICT", "POST-I",  "SYS_DICT", "INT_DICT",
                                       "COMPOUND",  "UNITNUM",  "PURENUM", "MIXED"};

template <std::size_t N>
const char* name_of(const char* const (&names)[N], i32 value) {
  return value >= 0 && value < static_cast<i32>(N) ? names[value] : "?";
}

// The codes that an entry adds to the word; none when it tells what to do with the letter instead of what it reads.
std::span<const u16> spelled_codes(const WORD_ENTRY& entry) {
  // The first code alone decides: if it is one of the control codes, nothing of the candidate is
  // spelled.
  if (!entry.choice) return {};
  switch (choice_code(*entry.choice, 0)) {
    case CODE_NULL:
    case CODE_SPLIT:
    case CODE_JOIN:
    case CODE_REJECT:
    case CODE_BREAK:
      return {};
    default:
      return choice_codes(*entry.choice);
  }
}

}  // namespace

bool word_choice_resize(WORD_CHOICE& reading, std::span<const WORD_ENTRY> entries) {
  reading.entries = std::vector<WORD_ENTRY>(entries.begin(), entries.end());  // they may be the reading's own
  return word_choice_rebuild_texts(reading);
}

bool word_choice_rebuild_texts(WORD_CHOICE& reading) {
  reading.text.clear();
  reading.display.clear();
  reading.text.reserve(reading.entries.size());
  bool acceptable = true, inserted = false;
  for (const WORD_ENTRY& entry : reading.entries) {
    // The copy is made once, at the first insertion, and from then on codes go to both strings.
    // Letters "ab", an inserted '-' and the letter "c" give the text "abc" and the display "ab-c".
    if (!entry.letter && !inserted) reading.display = reading.text;  // so far they are the same
    inserted |= !entry.letter;
    for (const u16 code : spelled_codes(entry)) {
      if (inserted) reading.display.push_back(code);
      if (entry.letter) reading.text.push_back(code);
    }
    if (!entry.letter) continue;
    const CLUMP* clump = entry.letter->first_clump;
    const bool ends_line = clump && clump_test_flags(*clump, CLUMP::LINE_END);
    // Tested after the letter's own codes were added, so a hyphen read from this very letter
    // counts. The loop goes on after a failure, so that the texts are complete either way.
    if (ends_line && !reading.text.ends_with(u'-')) acceptable = false;
  }
  // The display holds all codes of the text plus the inserted ones, so equal sizes mean that the
  // insertions spelled nothing.
  if (reading.display.size() == reading.text.size()) reading.display.clear();
  reading.rebuilt_length = word_choice_text_length(reading);

  // Comes after the loop that needs the inserted entries, and before the marking, so that only
  // candidates of real letters are marked as used.
  if (inserted) std::erase_if(reading.entries, [](const WORD_ENTRY& entry) { return !entry.letter; });
  if (acceptable)
    for (const WORD_ENTRY& entry : reading.entries)
      if (entry.choice) entry.choice->set(CHOICE::WUsed);
  return acceptable;
}

// `rebuilt_length` is left standing; word_choice_print tells from it that a text was freed rather
// than empty from the start.
void word_choice_free_texts(WORD_CHOICE& reading) {
  reading.text = {};
  reading.display = {};
}

const WORD_ENTRY& word_choice_entry(const WORD_CHOICE& reading, i32 i) {
  static constexpr WORD_ENTRY NONE;
  if (i >= 0 && i < word_choice_count(reading)) return reading.entries[i];
  global_log.logger("entry %d of a reading with %d", i, word_choice_count(reading));
  global_log.log_action(0, 2, __FILE__, __LINE__);
  return NONE;
}

bool word_choice_same_text(const WORD_CHOICE& a, const WORD_CHOICE& b) { return a.text == b.text; }

// Two letters from Greek on and one Latin letter give 1. Zero means a tie or no letters at all.
i32 word_choice_script_balance(const WORD_CHOICE& reading) {
  i32 balance = 0;
  for (const WORD_ENTRY& entry : reading.entries) {
    if (!entry.choice) continue;
    for (const u16 code : choice_codes(*entry.choice))
      if (ChrUIsAlpha(code)) balance += code >= FIRST_GREEK ? 1 : -1;
  }
  return balance;
}

bool word_choice_ends_in_one(const WORD_CHOICE& reading) {
  const std::u16string& text = reading.text;
  // The ends_with tests come first, so `text.end() - 1` is not reached with an empty text. A lone
  // 'I' passes, as there is nothing before it to check.
  return (text.ends_with(u'I') || text.ends_with(u'1')) && std::all_of(text.begin(), text.end() - 1, ChrUIsPunct);
}

// The list has two parts, HEAD readings and then the others, each by falling `letters_score`; a
// new reading goes behind those of equal score. Duplicates are judged within one part only. If a
// text stands there at 80 and comes again at 90, the new one enters unmarked and the old one
// behind it is marked.
WORD_CHOICE& word_choice_list_add(READING_LIST& list, std::unique_ptr<WORD_CHOICE> reading) {
  const bool head = word_choice_test_flags(*reading, WORD_CHOICE::HEAD);
  const auto in_head = [](const WORD_CHOICE* other) {
    return other && word_choice_test_flags(*other, WORD_CHOICE::HEAD);
  };

  SLIST_ITERATOR<WORD_CHOICE> at(list);
  while (!head && in_head(*at)) ++at;
  bool repeated = false;
  for (; *at && (!head || in_head(*at)) && at->letters_score >= reading->letters_score; ++at) {
    if (!word_choice_same_text(**at, *reading)) continue;
    word_choice_set_flags(**at, WORD_CHOICE::DUPLICATE, repeated);
    repeated = true;
  }
  word_choice_set_flags(*reading, WORD_CHOICE::DUPLICATE, repeated);

  // Taken before release(), which leaves `reading` null; from the insertion on the list owns the
  // object.
  WORD_CHOICE& entered = *reading;
  at.insert(reading.release());
  for (++at; *at && (!head || in_head(*at)); ++at)
    if (word_choice_same_text(**at, entered)) word_choice_set_flags(**at, WORD_CHOICE::DUPLICATE);
  return entered;
}

std::string word_choice_print(const WORD_CHOICE& reading) {
  char scores[160];
  std::snprintf(scores, sizeof scores, "%s[%s] rank %d cls=%d, pri=%d, w=%d, =%d, n=%d",
                name_of(ORIGIN_NAMES, reading.origin), name_of(CLASS_NAMES, reading.dictionary_class), reading.rank,
                reading.letters_score, reading.search_cost, reading.word_score, reading.total, reading.text_score);
  std::string text = scores;
  for (const WORD_ENTRY& entry : reading.entries) {
    if (!entry.choice || choice_code(*entry.choice, 0) == CODE_BREAK) continue;
    text += '[';
    for (const u16 code : choice_codes(*entry.choice)) {
      char number[8];
      // Codes are hexadecimal and run together within one candidate: "fi" prints as [6669].
      std::snprintf(number, sizeof number, "%x", code);
      text += number;
    }
    text += ']';
  }
  const bool deleted = reading.text.empty() && reading.rebuilt_length > 0;
  deleted ? text.append("   Info Deleted!!!") : text.append(":").append(utf8(reading.text));
  if (!reading.display.empty()) text += '[' + utf8(reading.display) + ']';
  return text + '\n';
}

}  // namespace zenk
