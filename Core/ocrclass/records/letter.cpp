/*
 * Creates letters and keeps them in step with the clumps they span, then picks a candidate out of
 * each. letter_init links a letter to its end clump at once, while letter_enter later hands
 * ownership to the first clump's list. Two queries read the chosen candidate and the list without
 * changing them.
 */
#include "Core/ocrclass/records/letter.h"

#include <algorithm>
#include <cassert>
#include <utility>

#include "Core/ocrclass/records/clump.h"

namespace zenk {

LETTER_REC::LETTER_REC() = default;

// The end clump holds a plain pointer to the letter, so a listed letter must end before its end
// clump does.
LETTER_REC::~LETTER_REC() { letter_set_end_clump(*this, nullptr); }

std::unique_ptr<LETTER_REC> letter_init(CLUMP* first, CLUMP* end, const I2BOX& box, i32 clump_count,
                                        i32 outline_length) {
  auto letter = std::make_unique<LETTER_REC>();
  letter->first_clump = first;
  letter->box = box;
  letter->clump_count = static_cast<u16>(clump_count);
  letter->outline_length = clamp_i16(outline_length);
  letter_set_end_clump(*letter, end);
  return letter;
}

void letter_set_end_clump(LETTER_REC& letter, CLUMP* end) {
  // A letter can name an end clump without standing in its list, so the flag decides and not the
  // pointer.
  if (letter.ends_listed) std::erase(letter.end_clump->ending_letters, &letter);
  letter.end_clump = end;
  letter.ends_listed = end != nullptr;
  if (end) end->ending_letters.push_back(&letter);
}

void letter_enter(std::unique_ptr<LETTER_REC> letter) {
  assert(letter->first_clump);
  // Among counts 1, 2, 2, 3 a new letter of 2 goes just before the 3.
  SLIST_ITERATOR<LETTER_REC> at(letter->first_clump->letters);
  while (*at && at->clump_count <= letter->clump_count) ++at;
  at.insert(letter.release());
}

CHOICE* letter_top_choice(const LETTER_REC& letter) {
  const auto accepted = [](const CHOICE& choice) { return choice_code(choice, 0) != CODE_REJECT; };
  if (letter.chosen && accepted(*letter.chosen)) return letter.chosen;
  for (CHOICE* choice : letter.candidates)
    if (accepted(*choice)) return choice;
  return letter.chosen;
}

const CHOICE& letter_pcc_or_zlv_choice(const LETTER_REC& letter) {
  static const CHOICE reject = [] {
    CHOICE choice;
    choice.codes[0] = CODE_REJECT;
    choice.count = 1;
    return choice;
  }();
  const auto first_of = [&](int source) -> const CHOICE* {
    for (const CHOICE* choice : letter.candidates)
      if (choice->source == source) return choice;
    return nullptr;
  };
  // A chosen reject outranks even a pcc candidate.
  if (letter.chosen && choice_code(*letter.chosen, 0) == CODE_REJECT) return *letter.chosen;
  if (const CHOICE* choice = first_of(CHOICE::PCC)) return *choice;
  if (letter.first_clump && clump_space_kind(*letter.first_clump) && letter.candidates.front())
    return *letter.candidates.front();
  if (const CHOICE* choice = first_of(CHOICE::ZLV)) return *choice;
  return reject;
}

}  // namespace zenk
