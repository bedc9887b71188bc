#include "Engine/words/repair/list_numbers.h"

#include <algorithm>
#include <cstdlib>
#include <string>
#include <vector>

#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/text_line.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Engine/words/readings/letter_codes.h"
#include "host/text/characters.h"

namespace zenk {

namespace {

// At the start of a line.
struct NUMBER {
  WORD_CHOICE* reading = nullptr;
  std::u16string digits;  // as they were read; some may be letters
  char16_t mark = 0;      // behind them; 0 none
  i32 value = 0;          // 0 where not all are digits
};

bool like_digit(u16 code) { return ChrUIsDigit(code) || code == 'l' || code == 'I' || code == 'O'; }

bool begins_line(const WORD_ALT& word) {
  return word.first_word && word.first_word->line && word.first_word->line->first_word == word.first_word;
}

// Without digits when the word is no number.
NUMBER number_of(WORD_CHOICE& reading) {
  constexpr std::size_t MOST_DIGITS = 4;
  NUMBER number{&reading};
  for (const WORD_ENTRY& entry : reading.entries) {
    if (!entry.letter || !entry.choice || entry.choice->count != 1 || number.mark) return {};
    const u16 code = choice_code(*entry.choice, 0);
    if (like_digit(code))
      number.digits += static_cast<char16_t>(code);
    else
      number.mark = static_cast<char16_t>(code);
  }
  if (number.digits.size() > MOST_DIGITS || (number.mark && ChrUIsAlpha(number.mark))) return {};
  if (std::ranges::all_of(number.digits, ChrUIsDigit))
    for (const char16_t digit : number.digits) number.value = 10 * number.value + (digit - u'0');
  return number;
}

std::vector<NUMBER> numbers_of_lines(std::span<POLY_REGN* const> regions) {
  std::vector<NUMBER> numbers;
  for (const POLY_REGN* region : regions)
    for (const REGION_WORD& word : region->chosen_words) {
      if (!word.reading || word_alt_test_flag(*word.alternative, WORD_ALT::EXCLUDED) || !begins_line(*word.alternative))
        continue;
      if (NUMBER number = number_of(*word.reading); !number.digits.empty()) numbers.push_back(std::move(number));
    }
  return numbers;
}

// What the number must be by two on one side and one on the other; 0 when these are no list.
i32 value_by_neighbours(std::span<const NUMBER> numbers, std::size_t i) {
  const auto value = [&](std::size_t at) { return at < numbers.size() ? numbers[at].value : 0; };
  const i32 before = value(i - 1), behind = value(i + 1);
  if (before == 0 || behind != before + 2) return 0;
  return value(i - 2) == before - 1 || value(i + 2) == behind + 1 ? before + 1 : 0;
}

void settle(std::span<const NUMBER> numbers, std::size_t i) {
  const NUMBER& number = numbers[i];
  const i32 value = value_by_neighbours(numbers, i);
  std::u16string digits;
  for (i32 rest = value; rest > 0; rest /= 10) digits.insert(digits.begin(), static_cast<char16_t>(u'0' + rest % 10));
  // Small numbers without a mark are no list, but say how many there are of something.
  if (value == 0 || digits.size() != number.digits.size() || (digits.size() == 1 && !number.mark)) return;
  i32 wrong = 0;
  for (std::size_t at = 0; at < digits.size(); ++at)
    wrong += digits[at] != number.digits[at] && ChrUIsDigit(number.digits[at]);
  if (wrong > 1) return;
  for (std::size_t at = 0; at < digits.size(); ++at) read_letter_as(*number.reading, at, digits[at]);
  const char16_t mark = numbers[i - 1].mark;
  if (mark && number.mark && mark == numbers[i + 1].mark) read_letter_as(*number.reading, digits.size(), mark);
}

}  // namespace

void settle_list_numbers(std::span<POLY_REGN* const> regions) {
  const std::vector<NUMBER> numbers = numbers_of_lines(regions);
  for (std::size_t i = 1; i + 1 < numbers.size(); ++i) settle(numbers, i);
}

}  // namespace zenk
