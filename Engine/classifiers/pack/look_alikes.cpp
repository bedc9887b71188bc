/*
 * Corrects the best reading of a word where digits and letters look alike. One function turns
 * doubtful digits into the capitals that the letter's first candidate names; the other settles
 * round shapes and strokes by a dictionary word of the same look, or else by their neighbours.
 * Both work on a copy of the best reading's entries and leave the list alone if nothing changed. A
 * changed reading goes through put_first, which scores it and sets it before the former best.
 */
#include "Engine/classifiers/pack/look_alikes.h"

#include <algorithm>
#include <memory>
#include <string_view>
#include <utility>
#include <vector>

#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/letter.h"
#include "Engine/analysis/confidence.h"
#include "Engine/classifiers/pack/word_alternatives.h"
#include "host/text/characters.h"

namespace zenk {

namespace {

constexpr i32 DOUBTFUL = right_in(0.5);  // the letter may be either
constexpr i32 BETTER_THAN_l = -200000;   // a capital stroke, between capitals
constexpr i32 CLEARLY = 5000;            // more like the one than like the other

constexpr std::u16string_view ROUND = u"0OoОоΟο", STROKES = u"1IlІΙ";  // each begins with its digit

bool is_one_of(std::u16string_view codes, u16 code) { return codes.find(static_cast<char16_t>(code)) != codes.npos; }

// Finds a single-character candidate among the codes, or null. The search ends at the first
// candidate that is not combined or falls below the limit, so one behind it is not found. Limits
// are in tenths of a confidence step: -200000 admits confidences down to -20000.
CHOICE* candidate(const WORD_ENTRY& entry, std::u16string_view codes, i32 at_least) {
  for (CHOICE* choice : entry.letter->candidates) {
    if (!choice->is_combined() || choice->confidence * 10 < at_least) return nullptr;
    if (choice->count == 1 && is_one_of(codes, choice->codes[0]) && !choice->test(CHOICE::Dup)) return choice;
  }
  return nullptr;
}

// A character of the reading, and what else it may be.
struct PLACE {
  u16 code = 0;  // 0 for what is no letter or digit
  CHOICE *as_letter = nullptr, *as_digit = nullptr;

  bool is_open() const { return as_letter && as_digit; }
  bool is_digit() const { return ChrUIsDigit(code); }
};

// A "K" gets its code but no alternatives: it is not open, yet counts as a neighbour. A "0" gets
// the best round letter beside it, if that is likely enough.
PLACE place_of(const WORD_ENTRY& entry) {
  PLACE place;
  if (!entry.letter || !entry.choice || entry.choice->count != 1 || !ChrUIsAlNum(entry.choice->codes[0])) return place;
  place.code = entry.choice->codes[0];
  const std::u16string_view look = is_one_of(ROUND, place.code)     ? ROUND
                                   : is_one_of(STROKES, place.code) ? STROKES
                                                                    : u"";
  if (look.empty() || !entry.choice->is_combined()) return place;
  // The digit stands first in each set, so substr(1) is its letters and substr(0, 1) the digit.
  place.as_letter = place.is_digit() ? candidate(entry, look.substr(1), DOUBTFUL) : entry.choice;
  place.as_digit = place.is_digit() ? entry.choice : candidate(entry, look.substr(0, 1), DOUBTFUL);
  return place;
}

// What a character looks like, whichever of its look-alikes it is.
char16_t look_of(char16_t code) {
  return is_one_of(STROKES, code) ? STROKES.front() : is_one_of(ROUND, code) ? ROUND.front() : code;
}

// "lf" and "If" both become "1f" and are equal; texts of different length are not.
bool looks_like(const std::u16string& text, const std::u16string& other) {
  return std::ranges::equal(text, other, {}, look_of, look_of);
}

// Letters cannot tell "lf" from "If", however sure they are: the dictionary does.
bool take_known_word(READING_LIST& readings) {
  const WORD_CHOICE& best = *readings.front();
  for (SLIST_ITERATOR<WORD_CHOICE> at(readings); *at; ++at) {
    WORD_CHOICE& word = **at;
    // The caller has made sure that the best reading is not of such an origin, so the word found
    // is another one and can be moved before it.
    if (word.origin > WORD_CHOICE::SYS_DICT || word.dictionary_class > WORD_CHOICE::CLASS_COMPOUND) continue;
    if (!looks_like(word.text, best.text)) continue;
    word.word_score = best.word_score + 1;
    at.remove();
    lp_sum_scores(word);
    readings.push_front(&word);
    return true;
  }
  return false;
}

// Puts `reading`, made of the best one, before it.
void put_first(const LangPack& pack, READING_LIST& readings, std::unique_ptr<WORD_CHOICE> reading) {
  const i32 score = readings.front()->word_score + 1;
  // If the list already has a reading with this text, that one is taken out and replaces the new
  // one, so the text does not stand there twice.
  for (SLIST_ITERATOR<WORD_CHOICE> at(readings); *at; ++at)
    if (word_choice_same_text(**at, *reading)) {
      reading.reset(at.remove());
      break;
    }
  lp_word_alternative_score(pack, *reading);
  // Set after the scoring call, so that the reading ends one above the former best whatever that
  // call left here.
  reading->word_score = score;
  lp_sum_scores(*reading);
  readings.push_front(reading.release());
}

}  // namespace

void settle_letters_of_codes(const LangPack& pack, READING_LIST& readings) {
  constexpr i32 LEAST_LEAD = 25000, FOR_EACH_DIGIT = 10000, MOST_DIGITS = 4, BEHIND_DIGIT = 80000;
  constexpr std::u16string_view OTHERS = u"OIQD";  // look like digits in many faces
  const WORD_CHOICE* const best = readings.front();
  if (!best || std::ranges::none_of(best->text, ChrUIsDigit)) return;
  // Digits less letters, not counting the digit in question.
  const i32 more_digits = static_cast<i32>(std::ranges::count_if(best->text, ChrUIsDigit) -
                                           std::ranges::count_if(best->text, ChrUIsAlpha)) -
                          1;
  // The more digits around, the surer the capital must be. "2509" has 4 digits and no letter,
  // which gives 3 and a need of 55000; "A8" gives -1 and 15000. The clamp keeps it between 5000
  // and 65000.
  const i32 needed = LEAST_LEAD + FOR_EACH_DIGIT * std::clamp(more_digits, -2, MOST_DIGITS);
  std::vector<WORD_ENTRY> entries = best->entries;
  bool changed = false, follows_digit = false;
  for (WORD_ENTRY& entry : entries) {
    // Done before any entry is skipped, so the flag holds for the next one. It goes by the reading
    // as it was, not by a capital put in just now.
    const bool is_behind_digit =
        std::exchange(follows_digit, entry.choice && ChrUIsDigit(choice_code(*entry.choice, 0)));
    if (!entry.letter || !entry.choice || !entry.choice->is_combined() || entry.choice->count != 1) continue;
    // The "g" of "250g" hangs below its figures. Those of old type hang, too, but look like figures.
    const bool may_be_gram =
        &entry == &entries.back() && entry.choice->codes[0] == '9' && entry.choice->test(CHOICE::BadSL);
    const u16 code = entry.choice->codes[0];
    CHOICE* const first = entry.letter->candidates.front();
    // 0 and 1 are left to settle_look_alikes. The lead is compared tenfold: where 55000 is needed,
    // 5500 will do, but behind another digit it takes 13500, unless it may be the gram sign.
    if (!ChrUIsDigit(code) || code == '0' || code == '1' || !first || !first->is_combined() || first->count != 1 ||
        !(ChrUIsUpper(first->codes[0]) || (may_be_gram && first->codes[0] == 'g')) ||
        is_one_of(OTHERS, first->codes[0]) || first->test(CHOICE::BadSL) ||
        10 * (first->confidence - entry.choice->confidence) <
            needed + (is_behind_digit && !may_be_gram ? BEHIND_DIGIT : 0))
      continue;
    entry.choice = first;
    changed = true;
  }
  if (!changed) return;
  auto reading = std::make_unique<WORD_CHOICE>(*best);
  // If the copy cannot take the entries, it is dropped and the readings stay as they were.
  if (word_choice_resize(*reading, entries)) put_first(pack, readings, std::move(reading));
}

void settle_look_alikes(const LangPack& pack, READING_LIST& readings) {
  const WORD_CHOICE* best = readings.front();
  if (!best || best->origin <= WORD_CHOICE::SYS_DICT || take_known_word(readings)) return;
  std::vector<PLACE> places;
  for (const WORD_ENTRY& entry : best->entries) places.push_back(place_of(entry));

  std::vector<WORD_ENTRY> entries = best->entries;
  bool changed = false;
  // A null choice keeps what is there, and putting in the same one does not count as a change.
  const auto read_as = [&](std::size_t i, CHOICE* choice) {
    changed |= choice && choice != entries[i].choice;
    if (choice) entries[i].choice = choice;
  };
  // Takes each run of open characters as a whole, so that the same neighbours decide for all of
  // it. These are not open themselves; at the end of the word, or beside a sign, they have code 0.
  for (std::size_t i = 0; i < places.size(); ++i) {
    if (!places[i].is_open()) continue;
    std::size_t end = i;
    while (end < places.size() && places[end].is_open()) ++end;
    const PLACE before = i > 0 ? places[i - 1] : PLACE{}, after = end < places.size() ? places[end] : PLACE{};
    const bool has_digit = before.is_digit() || after.is_digit();
    // "C1" and "10KG": at either end of a word they may be digits beside letters, where they look like these.
    i32 for_digits = 0;
    for (std::size_t k = i; k < end; ++k)
      for_digits += 10 * (places[k].as_digit->confidence - places[k].as_letter->confidence);
    const bool stand_between = before.code && after.code;
    // One digit beside the run is enough. Between two letters it is read as letters. At an edge
    // the digits must lead by more than 5000: in "C1" a lead of 600 counts 6000 and gives "1", one
    // of 400 gives a letter.
    const bool are_digits = has_digit || (!stand_between && for_digits > CLEARLY);
    for (; i < end; ++i)
      if (before.code || after.code) read_as(i, are_digits ? places[i].as_digit : places[i].as_letter);
  }

  // An "l" is left out, as it is the very letter in doubt and would count as a small one.
  const auto count = [&](bool (*is)(u16)) {
    return std::ranges::count_if(places, [&](const PLACE& place) { return place.code != 'l' && is(place.code); });
  };
  // Among capitals with no other small letter an "l" is taken for "I", even if that candidate is
  // rather unlikely: "AlB" becomes "AIB".
  if (count(ChrUIsUpper) >= 2 && count(ChrUIsLower) == 0)
    for (std::size_t i = 0; i < entries.size(); ++i)
      if (places[i].code && choice_code(*entries[i].choice, 0) == 'l')
        read_as(i, candidate(entries[i], u"I", BETTER_THAN_l));
  if (!changed) return;

  auto reading = std::make_unique<WORD_CHOICE>(*best);
  if (!word_choice_resize(*reading, entries)) return;
  put_first(pack, readings, std::move(reading));
}

}  // namespace zenk
