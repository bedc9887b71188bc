#include "Engine/words/repair/alphabets.h"

#include <algorithm>
#include <cstdlib>
#include <numeric>
#include <utility>
#include <vector>

#include "Core/ocrclass/letters/alphabets.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/letter.h"
#include "Engine/words/readings/chosen_text.h"
#include "host/text/characters.h"

namespace zenk {

namespace {

i32 sign_of(const WORD_CHOICE& reading) {
  return std::accumulate(reading.text.begin(), reading.text.end(), 0,
                         [](i32 sum, u16 code) { return sum + alphabet_sign(code); });
}

// What the words around say, near ones first; 0 when all could be of either.
i32 sign_of_neighbours(const std::vector<i32>& signs, std::size_t at) {
  constexpr std::size_t REACH = 8;
  constexpr i32 ENOUGH = 3;
  i32 sign = 0;
  for (std::size_t i = 1; i <= REACH && std::abs(sign) < ENOUGH; ++i) {
    if (at >= i) sign += signs[at - i];
    if (at + i < signs.size()) sign += signs[at + i];
  }
  return sign;
}

void set_alphabet(WORD_CHOICE& reading, ALPHABET alphabet) {
  const auto is_other = [alphabet](u16 code) { return code_in_alphabet(code, alphabet) != code; };
  if (std::ranges::none_of(reading.text, is_other)) return;
  for (const WORD_ENTRY& entry : reading.entries)
    if (entry.choice) choice_set_alphabet(*entry.choice, alphabet);
  word_choice_resize(reading, std::vector<WORD_ENTRY>(reading.entries));
}

}  // namespace

void settle_alphabets(std::span<POLY_REGN* const> regions) {
  if (!special_script_flag()) return;
  std::vector<WORD_CHOICE*> readings;
  std::vector<i32> signs;
  for_chosen_words(regions, [&](const CHOSEN_WORD& word) {
    readings.push_back(&word.reading);
    signs.push_back(sign_of(word.reading));
  });
  for (std::size_t i = 0; i < readings.size(); ++i) {
    const i32 sign = signs[i] ? signs[i] : sign_of_neighbours(signs, i);
    set_alphabet(*readings[i], sign < 0 ? ALPHABET::LATIN : ALPHABET::OF_PAGE);
  }
}

void settle_number_signs(std::span<POLY_REGN* const> regions) {
  constexpr u16 NUMBER_SIGN = u'№';
  if (!(language_group_mask() & LANG_GROUP_CYRILLIC)) return;
  WORD_CHOICE* before = nullptr;
  for_chosen_words(regions, [&](const CHOSEN_WORD& word) {
    WORD_CHOICE* const last = std::exchange(before, &word.reading);
    if (!last || last->entries.size() != 2 || last->text.size() != 2 || last->text[0] != u'N') return;
    if (word.reading.text.empty() || !ChrUIsDigit(word.reading.text[0])) return;
    LETTER_REC &first = *last->entries[0].letter, &second = *last->entries[1].letter;
    if (second.box.height() > first.box.height() + 2 || second.box.width() > first.box.width()) return;
    read_letter_as(*last, 1, NUMBER_SIGN, CHOICE::FIGURES);
    word_choice_resize(*last, std::vector<WORD_ENTRY>(last->entries.begin() + 1, last->entries.end()));
  });
}

}  // namespace zenk
