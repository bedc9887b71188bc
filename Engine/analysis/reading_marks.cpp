/*
 * Walks the text blocks and sets or clears flags on letters, candidates and alternatives. The
 * passes over readings share one visitor, which hands over a word's alternative with its reading
 * and leaves out words that lack either; clearing goes over the clumps instead. What the passes
 * share is kept in the flags of the records themselves. mark_reading only adds marks, so
 * clear_reading_marks has to run ahead of it once the choice has changed.
 */
#include "Engine/analysis/reading_marks.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/word_lattice.h"

namespace zenk {

namespace {

template <class VISIT>
void for_each_chosen_word(TEXT_BLOCKS blocks, VISIT&& visit) {
  for (const POLY_REGN* region : blocks)
    for (const REGION_WORD& word : region->chosen_words)
      if (word.alternative && word.reading) visit(*word.alternative, *word.reading);
}

// The space hangs on the clump at the letter's end, as the first letter there. It is flagged even
// if none of its candidates is a space; of those that are, the first alone gets the mark.
void mark_space_behind(const LETTER_REC& letter) {
  CLUMP* const space = letter.end_clump;
  if (!space || clump_space_kind(*space) == 0 || space->letters.empty()) return;
  LETTER_REC& inserted = *space->letters.front();
  letter_set_flags(inserted, LETTER_REC::CHOSEN);
  for (CHOICE* choice : inserted.candidates)
    if (choice_code(*choice, 0) == CODE_SPACE) {
      choice->set(CHOICE::Opt);
      return;
    }
}

}  // namespace

i32 count_region_words(TEXT_BLOCKS blocks) {
  i32 count = 0;
  for (const POLY_REGN* region : blocks) count += region->words.size();
  return count;
}

void flag_reading_letters(TEXT_BLOCKS blocks) {
  for_each_chosen_word(blocks, [](WORD_ALT&, WORD_CHOICE& reading) {
    for (const WORD_ENTRY& entry : reading.entries)
      if (entry.letter) letter_set_flags(*entry.letter, LETTER_REC::FIRST);
  });
}

// Goes over the letters of the clumps, not of the readings: a letter that a new choice has dropped
// is in no reading any more, and its mark would stay.
void clear_reading_marks(TEXT_BLOCKS blocks) {
  for (const POLY_REGN* region : blocks)
    for (const CLUMP* clump : region->clumps)
      for (LETTER_REC* letter : clump->letters) {
        letter_set_flags(*letter, LETTER_REC::CHOSEN, false);
        for (CHOICE* choice : letter->candidates) choice->set(CHOICE::Opt, false);
      }
}

void mark_reading(TEXT_BLOCKS blocks) {
  for_each_chosen_word(blocks, [](WORD_ALT&, WORD_CHOICE& reading) {
    const LETTER_REC* last = nullptr;
    for (const auto& [letter, choice] : reading.entries) {
      if (!letter) continue;
      letter_set_flags(*letter, LETTER_REC::CHOSEN);
      if (choice) choice->set(CHOICE::Opt);
      last = letter;
    }
    if (last) mark_space_behind(*last);
  });
}

void CheckLegalParentheses(TEXT_BLOCKS blocks) {
  constexpr std::size_t LEAST = 5;
  std::vector<std::pair<WORD_ALT*, const I2BOX*>> found;
  for_each_chosen_word(blocks, [&found](WORD_ALT& word, WORD_CHOICE& reading) {
    if (reading.entries.size() != 1 || !word_alt_test_flag(word, WORD_ALT::JUNK)) return;
    const auto [letter, choice] = reading.entries[0];
    if (letter && choice && choice_code(*choice, 0) == ')') found.emplace_back(&word, &letter->box);
  });
  if (found.size() < LEAST) return;

  const auto area = [](const I2BOX& box) { return i64{box.width()} * box.height(); };
  const i64 count = std::ssize(found);
  // Half the count goes in first so that the divisions round to nearest: five areas with a sum of
  // 2003 give (2 + 2003) / 5 = 401, not 400.
  i64 areas = count / 2, lefts = count / 2;
  for (const auto& [word, box] : found) areas += area(*box), lefts += box->x0;
  const i64 mean_area = areas / count, mean_left = lefts / count;
  // Both bounds are exclusive. A mean area of 400 lets 301 to 499 pass, a mean left edge of 80
  // lets 71 to 89 pass.
  const auto is_near = [](i64 value, i64 mean, i64 most) { return value > mean - most && value < mean + most; };
  for (const auto& [word, box] : found)
    if (is_near(area(*box), mean_area, mean_area / 4) && is_near(box->x0, mean_left, mean_left / 8))
      word_alt_set_flag(*word, WORD_ALT::JUNK, false);
}

void set_reading_reject_marks(TEXT_BLOCKS blocks, REJECTED which) {
  const auto is_confirmed = [which](const LETTER_REC& letter, const CHOICE& choice) {
    for (const CHOICE* other : letter.candidates) {
      // A template candidate that was chosen confirms itself, as the choice is not left out here;
      // in the other mode it takes a different candidate with the same codes.
      const bool is_template = other->source == CHOICE::STPM || other->source == CHOICE::AMM;
      const bool counts = which == REJECTED::WITHOUT_TEMPLATE ? is_template : other != &choice;
      if (counts && choice_same_codes(*other, choice)) return true;
    }
    return false;
  };
  for_each_chosen_word(blocks, [&](const WORD_ALT& word, WORD_CHOICE& reading) {
    for (const auto& [letter, choice] : reading.entries) {
      if (!choice) continue;
      const bool is_rejected = which == REJECTED::NONE            ? false
                               : which == REJECTED::WORD_NOT_DONE ? !word_alt_test_flag(word, WORD_ALT::DONE)
                                                                  : !letter || !is_confirmed(*letter, *choice);
      choice->set(CHOICE::Rej, is_rejected);
    }
  });
}

}  // namespace zenk
