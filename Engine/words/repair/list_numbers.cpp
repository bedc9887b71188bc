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
#include "Engine/words/readings/chosen_text.h"
#include "host/text/characters.h"

namespace zenk {

namespace {

// At the start of a line.
struct NUMBER {
  WORD_CHOICE* reading = nullptr;
  std::u16string digits;   // as they were read; some may be letters
  char16_t mark = 0;       // behind them; 0 none
  i32 value = 0;           // 0 where not all are digits
  bool is_letter = false;  // one of any shape, as the "g" of "2. g. 4."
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
    number.is_letter |= number.digits.empty() && ChrUIsAlpha(code) && !like_digit(code);
    if (like_digit(code) || (number.is_letter && number.digits.empty()))
      number.digits += static_cast<char16_t>(code);
    else
      number.mark = static_cast<char16_t>(code);
  }
  if (number.digits.size() > (number.is_letter ? 1 : MOST_DIGITS) || (number.mark && ChrUIsAlpha(number.mark)) ||
      (number.is_letter && !number.mark))
    return {};
  if (std::ranges::all_of(number.digits, ChrUIsDigit))
    for (const char16_t digit : number.digits) number.value = 10 * number.value + (digit - u'0');
  return number;
}

std::vector<NUMBER> numbers_of_lines(std::span<POLY_REGN* const> regions) {
  std::vector<NUMBER> numbers;
  for_chosen_words(regions, [&numbers](const CHOSEN_WORD& word) {
    if (!begins_line(word.alternative)) return;
    if (NUMBER number = number_of(word.reading); !number.digits.empty()) numbers.push_back(std::move(number));
  });
  return numbers;
}

// The numbers around one of them. Letters between them may be initials, and do not count.
class NEIGHBOURS {
 public:
  NEIGHBOURS(std::span<const NUMBER> numbers, std::size_t i) {
    for (std::size_t k = i; k-- > 0 && before_.size() < SEEN;)
      if (!numbers[k].is_letter) before_.push_back(&numbers[k]);
    for (std::size_t k = i + 1; k < numbers.size() && behind_.size() < SEEN; ++k)
      if (!numbers[k].is_letter) behind_.push_back(&numbers[k]);
  }

  // What the number must be by two on one side and one on the other; 0 when these are no list.
  i32 value_between() const {
    const i32 before = value(before_, 0), behind = value(behind_, 0);
    if (before == 0 || behind != before + 2) return 0;
    return value(before_, 1) == before - 1 || value(behind_, 1) == behind + 1 ? before + 1 : 0;
  }
  bool is_third(char16_t mark) const { return value(before_, 0) == 2 && before_[0]->mark == mark; }
  bool is_first() const { return value(behind_, 0) == 2 && value(behind_, 1) == 3 && value(before_, 0) != 1; }
  // That of both of them; 0 when they differ.
  char16_t mark() const {
    return !before_.empty() && !behind_.empty() && before_[0]->mark == behind_[0]->mark ? before_[0]->mark : u'\0';
  }
  // Whether a number goes on from the one before, and up to the next, as the pages of a table of contents do.
  bool are_around(i32 number) const { return value(before_, 0) <= number && number <= value(behind_, 0); }
  char16_t mark_behind() const { return behind_.empty() ? u'\0' : behind_[0]->mark; }

 private:
  static constexpr std::size_t SEEN = 2;
  static i32 value(const std::vector<const NUMBER*>& side, std::size_t at) {
    return at < side.size() ? side[at]->value : 0;
  }
  std::vector<const NUMBER*> before_, behind_;  // the nearest first
};

// "l. 2. 3.": the first number of a list has none before it, but is always the same.
bool settle_first(NUMBER& number, const NEIGHBOURS& others) {
  constexpr std::u16string_view LIKE_ONE = u"lIitrnrLJT";
  if (number.digits.size() != 1 || !number.mark || number.mark != others.mark_behind() || !others.is_first() ||
      LIKE_ONE.find(number.digits[0]) == LIKE_ONE.npos)
    return false;
  read_letter_as(*number.reading, 0, '1');
  return true;
}

// "1. 2. З.": a Cyrillic letter looks like a three, and behind the last number of a list follows none.
void settle_third(NUMBER& number, const NEIGHBOURS& others) {
  if (number.digits == u"З" && number.mark && others.is_third(number.mark)) read_letter_as(*number.reading, 0, '3');
}

// Whether the number has been understood.
bool settle(NUMBER& number, const NEIGHBOURS& others) {
  const i32 value = others.value_between();
  std::u16string digits;
  for (i32 rest = value; rest > 0; rest /= 10) digits.insert(digits.begin(), static_cast<char16_t>(u'0' + rest % 10));
  // Small numbers without a mark are no list, but say how many there are of something.
  if (value == 0 || digits.size() != number.digits.size() || (digits.size() == 1 && !number.mark)) return false;
  if (!number.mark && others.are_around(number.value)) return false;
  i32 wrong = 0;
  for (std::size_t at = 0; at < digits.size(); ++at)
    wrong += digits[at] != number.digits[at] && ChrUIsDigit(number.digits[at]);
  if (wrong > 1) return false;
  for (std::size_t at = 0; at < digits.size(); ++at) read_letter_as(*number.reading, at, digits[at]);
  if (const char16_t mark = others.mark(); mark && number.mark)
    read_letter_as(*number.reading, digits.size(), number.mark = mark);
  number.value = value;
  number.is_letter = false;
  return true;
}

}  // namespace

void settle_list_numbers(std::span<POLY_REGN* const> regions) {
  std::vector<NUMBER> numbers = numbers_of_lines(regions);
  // Letters first: what they turn out to be stands beside other numbers.
  for (const bool letters : {true, false})
    for (std::size_t i = 0; i < numbers.size(); ++i) {
      if (numbers[i].is_letter != letters) continue;
      const NEIGHBOURS others(numbers, i);
      if (!settle(numbers[i], others) && !settle_first(numbers[i], others)) settle_third(numbers[i], others);
    }
}

}  // namespace zenk
