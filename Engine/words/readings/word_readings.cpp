/*
 * Collects the readings of a word from several searches and remembers them, so that an unchanged
 * word need not be searched again. lp_word_alternatives empties readings and slots and takes a
 * print of the word's clumps, letters and settings; if it matches the stored one, recall copies
 * the old readings back. Otherwise GATHERING runs the searches one after another, puts what they
 * find into word.readings and points the slots at it, and remember stores the outcome under the
 * print. The slots only borrow: the word's list owns the readings.
 */
#include "Engine/words/readings/word_readings.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>
#include <memory>
#include <string_view>
#include <utility>

#include "Core/ocrclass/letters/word_clumps.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/region.h"
#include "Engine/words/records/word_steps.h"
#include "Engine/words/search/letter_readings.h"
#include "Engine/words/search/trigram_beam.h"
#include "Engine/words/search/word_search.h"

namespace zenk {

namespace {

constexpr int WANTED = 2, BEAM_WIDTH = 20;

class GATHERING {
 public:
  // Looks into the first and last word and their clumps at once, so all four must exist;
  // lp_word_alternatives checks this before.
  GATHERING(const LangPack& pack, WORD_ALT& word, POLY_REGN& region, READING_SLOTS& slots)
      : pack_(pack),
        word_(word),
        region_(region),
        slots_(slots),
        start_(*word.first_word->first_clump),
        end_(*word.last_word->end_clump),
        steps_(start_, end_, region.clumps) {}

  // The best reading that is spelled like a word. Strokes alone are spelled so, too, and say nothing: then all
  // candidates of each letter are tried.
  void add_alphabetic(PFSM_FACTORY& dictionary) {
    READING_LIST found = search({.alphabetic = true, .restricted = true}, dictionary);
    constexpr std::array<std::u16string_view, 6> STROKES = {u"I", u"1", u"II", u"11", u"III", u"111"};
    // The strokes count only as the front reading, but then the whole list is dropped, which sends
    // the word into the wider search below.
    if (found.front() && std::ranges::find(STROKES, std::u16string_view(found.front()->text)) != STROKES.end())
      found = READING_LIST();
    if (found.empty()) found = search({.alphabetic = true}, dictionary);
    add(READING_SLOTS::ALPHABETIC, take_first(found), WORD_CHOICE::TOPALPHA);
  }

  int add_known(PFSM_FACTORY& dictionary) {
    READING_LIST found = search({}, dictionary);
    int known = 0;
    // Relies on pop_front giving null for an empty list, which ends the loop. Readings that are
    // passed over are deleted with their unique_ptr.
    while (std::unique_ptr<WORD_CHOICE> reading = take_first(found)) {
      if (reading->origin != WORD_CHOICE::USER_DICT && reading->origin != WORD_CHOICE::SYS_DICT) continue;
      // A third known reading ends the search, so the result is 0 to 2 however many a dictionary
      // knows.
      if (known == WANTED) break;
      word_choice_set_flags(*reading, WORD_CHOICE::HEAD);
      // Copied out first, because the call below moves the reading away and arguments have no
      // fixed order of evaluation. The first known reading gets rank 1 and slot DICTIONARY_1, the
      // second rank 2 and the slot after it.
      const i32 origin = reading->origin;
      reading->rank = ++known;
      add(READING_SLOTS::DICTIONARY_1 + known - 1, std::move(reading), origin);
    }
    return known;
  }

  // What the letters say, helped by which kinds of characters follow each other.
  void add_top() {
    READING_LIST found = beam({.kinds = 0.2f});
    // Without a beam result the best path alone fills TOP_1, and TOP_2 stays empty.
    if (found.empty()) {
      add(READING_SLOTS::TOP_1, word_best_path_reading(pack_, start_, end_, region_), WORD_CHOICE::TOPCHOICE);
      return;
    }
    std::unique_ptr<WORD_CHOICE> first = take_first(found);
    lp_word_alternative_score(pack_, *first);
    add(READING_SLOTS::TOP_1, std::move(first), WORD_CHOICE::TOPCHOICE);
    // There may be no second reading; add then does nothing and the slot stays null.
    add(READING_SLOTS::TOP_2, take_first(found), WORD_CHOICE::TOPCHOICE);
  }

  // The same, helped by the letters themselves.
  void add_likely() {
    READING_LIST found = beam({.letters = 0.5f});
    add(READING_SLOTS::TRIGRAM_1, take_first(found), WORD_CHOICE::VITERBI);
    add(READING_SLOTS::TRIGRAM_2, take_first(found), WORD_CHOICE::VITERBI);
  }

  void add_letters_alone() {
    add(READING_SLOTS::ALPHABETIC, word_alternatives_try3(pack_, start_, end_, region_), WORD_CHOICE::TOPALPHA);
  }
  void add_capitals() {
    add(READING_SLOTS::CAPITALS, word_alternatives_try3b(pack_, start_, end_, region_), WORD_CHOICE::ALLCAPS);
  }

 private:
  READING_LIST search(const WORD_SEARCH_MODE& mode, PFSM_FACTORY& dictionary) {
    READING_LIST found;
    word_search_run(pack_, steps_, mode, region_, dictionary, found);
    return found;
  }
  READING_LIST beam(const BEAM_WEIGHTS& weights) {
    READING_LIST found;
    trigram_beam(pack_, static_cast<i32>(pack_.language_code), weights, steps_, WANTED, BEAM_WIDTH, found);
    return found;
  }
  static std::unique_ptr<WORD_CHOICE> take_first(READING_LIST& found) {
    return std::unique_ptr<WORD_CHOICE>(found.pop_front());
  }
  void add(int slot, std::unique_ptr<WORD_CHOICE> reading, i32 origin) {
    if (!reading) return;
    reading->origin = origin;
    // The slot gets the address of the reading in the list, as the unique_ptr has given it up.
    slots_[slot] = &word_choice_list_add(word_.readings, std::move(reading));
  }

  const LangPack& pack_;
  WORD_ALT& word_;
  POLY_REGN& region_;
  READING_SLOTS& slots_;
  CLUMP &start_, &end_;
  // Must stay declared behind start_ and end_: members are initialised in the order of their
  // declaration, and this one is built from both. All searches share these steps.
  const WORD_STEPS steps_;
};

// --- Words that have not changed ---

// One number for all that the searches look at. Addresses count: readings name letters and candidates.
class PRINT {
 public:
  u64 value = 1;

  void add(u64 part) {
    constexpr u64 SPREAD = 0x9e3779b97f4a7c15;
    value = (value ^ part) * SPREAD;
    // A product carries only from low bits to high ones, so the upper half is folded back down;
    // otherwise the low bits would never feel the high bits of a part.
    value ^= value >> 32;
  }
  void add(const void* address) { add(reinterpret_cast<std::uintptr_t>(address)); }
  // Goes through u32 so that a negative b does not fill the upper half with sign bits: 1 and -1
  // become 0x1ffffffff.
  void add(i32 a, i32 b) { add(u64{static_cast<u32>(a)} << 32 | static_cast<u32>(b)); }

  void add(const CHOICE& choice) {
    const auto part = [](auto number, int place) { return u64{static_cast<u16>(number)} << place; };
    add(&choice);
    add(part(choice.confidence, 0) | part(choice.place_confidence, 16) | part(choice.class_code, 32) |
        part(choice.score, 48));
    // WUsed has to be left out: a search that sets it would change the print of its own word, and
    // the stored one would not match the next time.
    const int kind = choice.source << 8 | (choice.flags & ~CHOICE::WUsed);  // which the searches set
    add(part(choice_code(choice, 0), 0) | part(kind, 16) | part(choice.count, 32));
    for (std::size_t i = 1; i < choice.count; ++i) add(u64{choice.codes[i]});
  }
  void add(const LETTER_REC& letter) {
    add(&letter);
    add(letter.end_clump);
    add(letter.confidence, letter.outline_length);
    add(letter.own_confidence, letter.next_confidence);
    add(letter.box.x0, letter.box.x1);
    // Candidates go in by content as well as by address, so a code that was changed in place, as
    // for quotation marks, gives another print.
    for (const CHOICE* choice : letter.candidates) add(*choice);
  }
};

u64 print_of(const LangPack& pack, const WORD_ALT& word, const POLY_REGN& region, bool has_dictionary) {
  PRINT print;
  print.add(static_cast<i32>(pack.language_code), pack.current_language);
  // Three switches in one number: a dictionary and dictionary_search without second_trigrams make
  // 1 + 2 = 3.
  print.add(region.language, has_dictionary + 2 * pack.dictionary_search + 4 * pack.second_trigrams);
  print.add(std::bit_cast<i32>(region.splittiness), std::bit_cast<i32>(region.joininess));
  for (const CLUMP* clump : WORD_CLUMPS(word, region.clumps)) {
    print.add(clump);
    print.add(static_cast<i32>(clump->flags), clump_space_kind(*clump));
    print.add(clump->box.y0, clump->box.y1);
    for (const LETTER_REC* letter : clump->letters) print.add(*letter);
  }
  // A print is never 0, which keeps 0 apart from the print of any word.
  return std::max<u64>(print.value, 1);
}

void remember(const READING_SLOTS& slots, int known, u64 print, WORD_ALT& word) {
  word.searched = {.print = print, .known = known};
  const std::size_t count = static_cast<std::size_t>(word.readings.size());
  word.searched.readings.reserve(count);
  word.searched.slots.reserve(count);
  for (const WORD_CHOICE* reading : word.readings) {
    // Stored as a copy, since the word's own list is emptied at the next look-up.
    word.searched.readings.push_back(*reading);
    const auto slot = std::ranges::find(slots.readings, reading);
    // A reading that no slot points at gets the number one past the last slot, and recall then
    // restores it without a slot.
    word.searched.slots.push_back(static_cast<i32>(slot - slots.readings.begin()));
  }
}

int recall(WORD_ALT& word, READING_SLOTS& slots) {
  for (std::size_t i = 0; i < word.searched.readings.size(); ++i) {
    // Copied again, so that the stored reading serves further calls. The slot may take the address
    // before release, which gives up ownership but does not move the object.
    auto reading = std::make_unique<WORD_CHOICE>(word.searched.readings[i]);
    if (const i32 slot = word.searched.slots[i]; slot < READING_SLOTS::COUNT) slots[slot] = reading.get();
    word.readings.append_at_end(reading.release());
  }
  return word.searched.known;
}

}  // namespace

bool lp_word_is_unchanged(const LangPack& pack, const WORD_ALT& word, const POLY_REGN& region) {
  // The dictionary is part of the print, so a word last searched without one counts as changed
  // here.
  constexpr bool HAS_DICTIONARY = true;
  return word.first_word && word.first_word->first_clump &&
         print_of(pack, word, region, HAS_DICTIONARY) == word.searched.print;
}

int lp_word_alternatives(const LangPack& pack, WORD_ALT& word, POLY_REGN& region, PFSM_FACTORY* dictionary,
                         READING_SLOTS& slots) {
  word.readings = READING_LIST();
  slots = {};
  const bool has_clumps =
      word.first_word && word.first_word->first_clump && word.last_word && word.last_word->end_clump;
  // The stored search is left alone here; only the readings and slots are empty.
  if (!has_clumps) return 0;

  // Taken before the searches and stored after them, so it stands for the state they started from.
  // Anything else they changed in the word would lead to a new search, not to stale readings.
  const u64 print = print_of(pack, word, region, dictionary != nullptr);
  if (print == word.searched.print) return recall(word, slots);
  GATHERING readings(pack, word, region, slots);
  int known = 0;
  if (dictionary) {
    readings.add_alphabetic(*dictionary);
    if (pack.dictionary_search) known = readings.add_known(*dictionary);
  } else {
    // Without a dictionary this fills the ALPHABETIC slot in place of add_alphabetic, and known
    // stays 0.
    readings.add_letters_alone();
  }
  readings.add_top();
  if (pack.second_trigrams) readings.add_likely();
  readings.add_capitals();
  remember(slots, known, print, word);
  return known;
}

}  // namespace zenk
