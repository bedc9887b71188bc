/*
 * Turns what is known of single letters into the reading of a word. The truth of a letter lives
 * among its own candidates, under the source CHOICE::GTRUTH, and counts for words only while the
 * letter is also flagged as matched; set_reference_candidate sees to both. has_known_truth and
 * read_marked_letters then walk the clumps of a word, up to but not including its end clump, and
 * look for such letters.
 */
#include "Engine/truth/texts/marked_letters.h"

#include <algorithm>
#include <memory>
#include <vector>

#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/records/clump.h"

namespace zenk {

namespace {

constexpr i32 NO_SCORE = 127;  // the truth takes no part in any vote

CHOICE* truth_of(const LETTER_REC& letter) {
  for (CHOICE* choice : letter.candidates)
    if (choice->source == CHOICE::GTRUTH && !choice->is_combined()) return choice;
  return nullptr;
}

bool is_marked(const LETTER_REC* letter) { return letter_test_flags(*letter, LETTER_REC::MATCHED); }

// Where a letter says two characters, as touching ones may, the next one says nothing: that is its truth.
LETTER_REC* letter_with_truth(const CLUMP& clump) {
  // Only CODE_REJECT and CODE_SPLIT are passed over, so a truth of CODE_NULL still counts here,
  // though reference_candidate gives null for it. Of several such letters in one clump the last is
  // taken.
  LETTER_REC* found = nullptr;
  for (LETTER_REC* letter : clump.letters) {
    const CHOICE* truth = is_marked(letter) ? truth_of(*letter) : nullptr;
    const u16 code = truth ? choice_code(*truth, 0) : u16{CODE_REJECT};
    if (code != CODE_REJECT && code != CODE_SPLIT) found = letter;
  }
  return found;
}

// A letter without truth that begins here; null where the truth is that none does.
LETTER_REC* letter_as_read(const CLUMP& clump) {
  // Runs once letter_with_truth has found nothing, so a truth met here is CODE_REJECT or
  // CODE_SPLIT.
  for (const LETTER_REC* letter : clump.letters)
    if (is_marked(letter) && truth_of(*letter)) return nullptr;
  return letter_first_main(clump.letters);
}

}  // namespace

CHOICE* reference_candidate(const LETTER_REC& letter) {
  CHOICE* truth = truth_of(letter);
  const u16 code = truth ? choice_code(*truth, 0) : u16{CODE_REJECT};
  return code == CODE_REJECT || code == CODE_SPLIT || code == CODE_NULL ? nullptr : truth;
}

void set_reference_candidate(LETTER_REC& letter, std::span<const u16> codes) {
  letter_set_flags(letter, LETTER_REC::MATCHED);
  // A truth that is there already is rewritten in place, not joined by a second one.
  if (CHOICE* known = truth_of(letter))
    choice_set_codes(*known, codes);
  else
    choice_list_add(letter.candidates, choice_init_codes(CHOICE::GTRUTH, NO_SCORE, codes));
}

bool has_known_truth(const WORD_ALT& word, const POLY_REGN& region) {
  if (!word.first_word || !word.last_word) return false;
  const CLUMP* const end = word.last_word->end_clump;
  for (const CLUMP* clump = word.first_word->first_clump; clump && clump != end; clump = region.clumps.get_next(clump))
    if (letter_with_truth(*clump)) return true;
  return false;
}

// Needs a word with its first and last word set, which has_known_truth tests and this does not.
void read_marked_letters(WORD_ALT& word, const POLY_REGN& region) {
  std::vector<WORD_ENTRY> entries;
  const CLUMP* const end = word.last_word->end_clump;
  for (const CLUMP* clump = word.first_word->first_clump; clump && clump != end;) {
    LETTER_REC* const marked = letter_with_truth(*clump);
    LETTER_REC* const letter = marked ? marked : letter_as_read(*clump);
    if (letter) entries.push_back({letter, marked ? truth_of(*marked) : letter_top_choice(*letter)});
    // A letter of three clumps moves on by three, or its later clumps would be read again. A clump
    // that gives no letter counts as one.
    for (i32 left = letter ? letter->clump_count : 1; clump && left > 0; --left) clump = region.clumps.get_next(clump);
  }
  // With no entries, or when the resize fails, the word is left without a reading.
  word.readings.delete_all();
  auto reading = std::make_unique<WORD_CHOICE>();
  if (!entries.empty() && word_choice_resize(*reading, entries))
    word_choice_list_add(word.readings, std::move(reading));
}

}  // namespace zenk
