/*
 * Turns the entries of a chosen reading into plain text and lets single entries say something
 * else. codes_of gives the text with one character for each entry, so that a place in it can be
 * passed to read_letter_as as the entry's number. read_letter_as points the entry at another
 * combined candidate of the same letter, adding one if needed, and rebuilds the reading from the
 * changed entries.
 */
#include "Engine/words/readings/chosen_text.h"

#include <algorithm>
#include <vector>

#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/text_line.h"
#include "Engine/analysis/confidence.h"
#include "host/text/word_chances.h"

namespace zenk {

std::u16string codes_of(const WORD_CHOICE& reading) {
  std::u16string codes;
  for (const WORD_ENTRY& entry : reading.entries) {
    // One entry without exactly one character empties the whole text; leaving it out would shift
    // the places of those behind it.
    if (!entry.letter || !entry.choice || entry.choice->count != 1) return {};
    codes += static_cast<char16_t>(code_of(entry));
  }
  return codes;
}

bool is_typed(const WORD_ALT& word) {
  const LINE_REC* line = word.first_word ? word.first_word->line : nullptr;
  return line && line_test_flags(*line, LINE_REC::FIXED_PITCH);
}

void read_letter_as(WORD_CHOICE& reading, std::size_t at, u16 code) {
  const auto character = static_cast<char16_t>(code);
  read_letter_as(reading, at, {&character, 1});
}

void read_letter_as(WORD_CHOICE& reading, std::size_t at, std::u16string_view text) {
  const std::vector<u16> codes(text.begin(), text.end());
  const auto says_so = [&codes](const CHOICE& choice) { return std::ranges::equal(choice_codes(choice), codes); };
  std::vector<WORD_ENTRY> entries = reading.entries;
  WORD_ENTRY& entry = entries[at];
  if (says_so(*entry.choice)) return;
  CHOICE_LIST& candidates = entry.letter->candidates;
  CHOICE* other = nullptr;
  for (CHOICE* choice : candidates)
    if (!other && choice->is_combined() && says_so(*choice)) other = choice;
  if (!other) {
    CHOICE choice = choice_init_combined(CODE_NULL, CHOICE::AMBI, NO_CONFIDENCE);
    choice_set_codes(choice, codes);
    other = &choice_list_add(candidates, choice);
  }
  // REPAIR_CHANCE is a percentage, hence the division to a share. A candidate that was there
  // already gets this confidence too, so the list must be sorted again afterwards.
  other->confidence = static_cast<i16>(confidence_of_share(REPAIR_CHANCE / 100.) / 10);
  choice_list_resort_combined(candidates);
  other->repair = CHOICE::THIS_STEP;
  entry.choice = other;
  word_choice_resize(reading, entries);
}

}  // namespace zenk
