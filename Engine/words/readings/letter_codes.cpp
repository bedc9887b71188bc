/*
 * Makes one entry of a reading say another code: it takes a combined candidate of the letter that
 * says just this code, or adds one, and hands the changed copy of the entries to
 * word_choice_resize.
 */
#include "Engine/words/readings/letter_codes.h"

#include <vector>

#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/letter.h"

namespace zenk {

void read_letter_as(WORD_CHOICE& reading, std::size_t at, u16 code) {
  std::vector<WORD_ENTRY> entries = reading.entries;
  WORD_ENTRY& entry = entries[at];
  if (choice_code(*entry.choice, 0) == code) return;
  CHOICE_LIST& candidates = entry.letter->candidates;
  CHOICE* other = nullptr;
  for (CHOICE* choice : candidates)
    if (!other && choice->is_combined() && choice->count == 1 && choice_code(*choice, 0) == code) other = choice;
  // Used only for a new candidate: a combined one with a CLP of 80 passes on 800, any other passes
  // on 0.
  const i32 confidence = entry.choice->is_combined() ? entry.choice->CLP * 10 : 0;
  entry.choice = other ? other : &choice_list_add(candidates, choice_init_combined(code, CHOICE::AMBI, confidence));
  word_choice_resize(reading, entries);
}

}  // namespace zenk
