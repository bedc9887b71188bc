#include "Engine/words/repair/amounts.h"

#include <algorithm>
#include <cstdlib>
#include <string>
#include <vector>

#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Engine/words/readings/chosen_text.h"
#include "host/text/characters.h"
#include "host/text/languages.h"
#include "host/text/letter_shapes.h"

namespace zenk {

namespace {

// The mark before the last two digits of a number.
struct DECIMAL_MARK {
  WORD_CHOICE* reading;
  std::size_t entry;
  u16 code;
  I2BOX box;
  I2BOX digit;      // before it
  i32 end;          // of the number
  bool is_english;  // there commas part thousands

  f32 height() const { return static_cast<f32>(box.height()) / static_cast<f32>(digit.height()); }
};

std::vector<DECIMAL_MARK> decimal_marks(std::span<POLY_REGN* const> regions) {
  std::vector<DECIMAL_MARK> marks;
  for_chosen_words(regions, [&marks](const CHOSEN_WORD& word) {
    const std::u16string codes = codes_of(word.reading);
    const std::size_t end = codes.find_last_of(u"0123456789") + 1, first = codes.find_first_of(u"0123456789");
    if (end < 4 || std::any_of(codes.begin() + static_cast<std::ptrdiff_t>(first), codes.end(), ChrUIsAlpha)) return;
    const std::size_t at = end - 3;
    const bool is_decimal = is_one_of(codes[at], u".,") && ChrUIsDigit(codes[at - 1]) && ChrUIsDigit(codes[at + 1]);
    if (!is_decimal) return;
    const std::vector<WORD_ENTRY>& entries = word.reading.entries;
    const I2BOX& digit = entries[at - 1].letter->box;
    const bool is_english = language_row(word.region.language).has(LANGUAGE::DECIMAL_POINT);
    if (digit.height() > 0)
      marks.push_back(
          {&word.reading, at, codes[at], entries[at].letter->box, digit, entries[end - 1].letter->box.x1, is_english});
  });
  return marks;
}

// "541758" and "415": a point or a comma that dirt or blur has made larger passes for a figure, though it lies at the
// foot of those beside it.
void read_marks_at_foot(WORD_CHOICE& reading) {
  constexpr i32 HANGS = 8;  // a comma, by one part of so many of the figure before it
  const std::vector<WORD_ENTRY>& entries = reading.entries;
  const auto is_above = [](const WORD_ENTRY& figure, const I2BOX& mark) {
    return ChrUIsDigit(code_of(figure)) && 5 * mark.y0 > 2 * figure.letter->box.y0 + 3 * figure.letter->box.y1;
  };
  for (std::size_t i = 1; i < entries.size(); ++i) {
    const I2BOX &mark = entries[i].letter->box, &before = entries[i - 1].letter->box;
    if (!ChrUIsDigit(code_of(entries[i])) || !is_above(entries[i - 1], mark)) continue;
    if (i + 1 == entries.size())
      read_letter_as(reading, i, HANGS * (mark.y1 - before.y1) > before.height() ? ',' : '.');
    else if (is_above(entries[i + 1], mark))
      read_letter_as(reading, i, '.');
  }
}

// "RM/.50" and "1/.40": the seven of tills has a short bar. Prices for several begin with a figure behind the slash.
void read_seven_of_tills(WORD_CHOICE& reading) {
  const std::u16string codes = codes_of(reading);
  const std::size_t at = codes.find(u"/.");
  if (at == codes.npos || at + 4 != codes.size() || !ChrUIsDigit(codes[at + 2]) || !ChrUIsDigit(codes[at + 3])) return;
  const auto begin = codes.begin() + static_cast<std::ptrdiff_t>(end_of_currency(codes));
  if (std::all_of(begin, codes.begin() + static_cast<std::ptrdiff_t>(at), ChrUIsDigit))
    read_letter_as(reading, at, '7');
}

// Whether all from there on is a sum with two decimals, as "-1,200.50".
bool is_sum(std::u16string_view text) {
  const std::size_t end = text.find_last_not_of(u"0123456789.,-");
  return end == text.npos && text.size() >= 4 && is_one_of(text[text.size() - 3], u".,") &&
         ChrUIsDigit(text[text.size() - 1]) && ChrUIsDigit(text[text.size() - 2]) && ChrUIsDigit(text[text.size() - 4]);
}

// "RH12.50", "RH 12.50" and "Tax(RH)" where others have "RM": printers of few dots give an M the middle of an H.
void read_ringgit(std::span<POLY_REGN* const> regions) {
  std::vector<WORD_CHOICE*> like_ringgit;
  bool has_ringgit = false;
  for_chosen_words(regions, [&](const CHOSEN_WORD& word) {
    const std::u16string codes = codes_of(word.reading);
    const std::size_t at = codes.ends_with(u')') && codes.size() >= 4 ? codes.size() - 3 : 0;
    if (codes.size() < 2 || codes[at] != 'R' || !is_one_of(codes[at + 1], u"HM") || (at > 0 && codes[at - 1] != '('))
      return;
    const std::vector<REGION_WORD>& words = word.region.chosen_words;
    const WORD_CHOICE* const next = word.at + 1 < words.size() ? words[word.at + 1].reading : nullptr;
    const bool is_price = at > 0 || is_sum(std::u16string_view(codes).substr(2)) ||
                          (codes.size() == 2 && next && is_sum(codes_of(*next)));
    if (is_price && codes[at + 1] == 'H') like_ringgit.push_back(&word.reading);
    has_ringgit |= is_price && codes[at + 1] == 'M';
  });
  if (!has_ringgit) return;
  for (WORD_CHOICE* reading : like_ringgit) read_letter_as(*reading, codes_of(*reading).rfind(u'H'), 'M');
}

// One page parts all decimals alike. A mark that is read otherwise, but looks like the others, is one of them.
void settle_marks(std::span<const DECIMAL_MARK> marks) {
  constexpr f32 ALIKE = 1.4f;
  constexpr std::ptrdiff_t MANY = 3;  // times as many
  const std::ptrdiff_t stops = std::ranges::count(marks, u16{'.'}, &DECIMAL_MARK::code),
                       commas = std::ssize(marks) - stops;
  if (stops >= commas)
    for (const DECIMAL_MARK& mark : marks)
      if (mark.is_english && mark.code == ',') read_letter_as(*mark.reading, mark.entry, '.');
  if (std::min(stops, commas) == 0 || std::max(stops, commas) < MANY * std::min(stops, commas)) return;
  const u16 usual = stops > commas ? '.' : ',';
  std::vector<f32> heights;
  for (const DECIMAL_MARK& mark : marks)
    if (mark.code == usual) heights.push_back(mark.height());
  const auto middle = heights.begin() + std::ssize(heights) / 2;
  std::ranges::nth_element(heights, middle);
  for (const DECIMAL_MARK& mark : marks)
    if (mark.code != usual && mark.height() <= ALIKE * *middle && *middle <= ALIKE * mark.height())
      read_letter_as(*mark.reading, mark.entry, usual);
}

// "21 09": a point that has faded, or was left out as a speck, leaves a gap where the other amounts of the column have
// theirs. Numbers that merely stand side by side, as those of an index, have none above them.
class TORN_AMOUNTS {
 public:
  explicit TORN_AMOUNTS(std::span<const DECIMAL_MARK> marks) : marks_(marks) {}

  void join(POLY_REGN& region) const {
    const std::vector<REGION_WORD>& words = region.chosen_words;
    for (std::size_t i = 1; i < words.size(); ++i) {
      if (!may_belong_to_number(words[i])) continue;
      const bool has_point = i > 1 && is_point(words[i - 1], *words[i].reading);
      const REGION_WORD& left = words[i - (has_point ? 2 : 1)];
      CLUMP *const space = space_behind(left), *const behind_point = has_point ? space_behind(words[i - 1]) : space;
      const u16 mark = space && behind_point ? mark_between(*left.reading, *words[i].reading) : u16{0};
      if (!mark) continue;
      const std::size_t last = left.reading->entries.size() - 1;
      if (has_point) {
        read_letter_as(*words[i - 1].reading, 0, mark);
        word_alt_set_flag(*words[i - 1].alternative, WORD_ALT::EXCLUDED);
      } else if (const auto code = static_cast<char16_t>(code_of(left.reading->entries[last])); ChrUIsDigit(code)) {
        read_letter_as(*left.reading, last, std::u16string{code, static_cast<char16_t>(mark)});
      }
      hide(*space), hide(*behind_point);
    }
  }

 private:
  static bool may_belong_to_number(const REGION_WORD& word) {
    return word.reading && !word.reading->entries.empty() && !word_alt_test_flag(*word.alternative, WORD_ALT::EXCLUDED);
  }

  // Whether it is the point alone, whatever it was read as: between wide figures it stands by itself.
  static bool is_point(const REGION_WORD& word, const WORD_CHOICE& cents) {
    if (!may_belong_to_number(word) || word.reading->entries.size() != 1) return false;
    const LETTER_REC *const point = word.reading->entries[0].letter, *const figure = cents.entries[0].letter;
    if (!point || !figure) return false;
    const i32 height = figure->box.height();
    return 3 * point->box.height() < height && 5 * std::abs(point->box.y1 - figure->box.y1) < height;
  }

  // Null at the end of a line.
  static CLUMP* space_behind(const REGION_WORD& word) {
    const LETTER_REC* const last = may_belong_to_number(word) ? word.reading->entries.back().letter : nullptr;
    CLUMP* const space = last ? last->end_clump : nullptr;
    return space && clump_space_kind(*space) && !clump_test_flags(*space, CLUMP::LINE_END) ? space : nullptr;
  }

  static void hide(CLUMP& space) {
    for (LETTER_REC* letter : space.letters)
      for (CHOICE* choice : letter->candidates)
        if (choice_code(*choice, 0) == CODE_SPACE) choice_set_code(*choice, CODE_BREAK);
  }

  // 0 when these are two numbers.
  u16 mark_between(const WORD_CHOICE& left, const WORD_CHOICE& right) const {
    const std::u16string whole = codes_of(left), cents = codes_of(right);
    if (cents.size() != 2 || !std::ranges::all_of(cents, ChrUIsDigit) || whole.empty()) return 0;
    const bool has_mark = is_one_of(whole.back(), u".,");
    if (whole.size() < (has_mark ? 2 : 1) || !ChrUIsDigit(whole[whole.size() - (has_mark ? 2 : 1)])) return 0;
    if (!are_close(left, right)) return 0;
    if (const u16 of_column = mark_above(left.entries[whole.size() - (has_mark ? 2 : 1)].letter->box, right))
      return of_column;
    const bool is_money = end_of_currency(whole) > 0;
    return (is_money || has_mark) && ends_row(right) ? usual_mark(has_mark ? whole.back() : 0) : 0;
  }

  static bool are_close(const WORD_CHOICE& left, const WORD_CHOICE& right) {
    const I2BOX &before = left.entries.back().letter->box, &after = right.entries.front().letter->box;
    return 3 * (after.x0 - before.x1) < 4 * after.height();
  }

  // The total is often set in larger type than the amounts above it.
  static bool ends_row(const WORD_CHOICE& right) {
    const CLUMP* const end = right.entries.back().letter->end_clump;
    return end && clump_test_flags(*end, CLUMP::LINE_END);
  }

  // That of the amounts above and below; 0 when there are none.
  u16 mark_above(const I2BOX& digit, const WORD_CHOICE& right) const {
    constexpr i32 ENOUGH = 3;
    const I2BOX &after = right.entries.front().letter->box, &end = right.entries.back().letter->box;
    i32 stops = 0, commas = 0;
    for (const DECIMAL_MARK& mark : marks_) {
      const i32 middle = (mark.box.x0 + mark.box.x1) / 2;
      const bool is_above = middle > digit.x1 && middle < after.x0 && 3 * std::abs(mark.end - end.x1) <= end.height();
      if (is_above) ++(mark.code == '.' ? stops : commas);
    }
    return stops + commas < ENOUGH ? 0 : stops >= commas ? '.' : ',';
  }

  // 0 where the page has too few amounts, or other ones.
  u16 usual_mark(u16 read) const {
    constexpr std::ptrdiff_t ENOUGH = 3;
    const std::ptrdiff_t stops = std::ranges::count(marks_, u16{'.'}, &DECIMAL_MARK::code),
                         commas = std::ssize(marks_) - stops;
    const u16 usual = stops > commas ? '.' : ',';
    return std::max(stops, commas) < ENOUGH || (read && read != usual) ? 0 : usual;
  }

  std::span<const DECIMAL_MARK> marks_;
};

}  // namespace

std::size_t end_of_currency(std::u16string_view text) {
  constexpr std::u16string_view CURRENCIES[] = {u"$",  u"£",   u"€",   u"RM",  u"Rs", u"Rs.",
                                                u"DM", u"EUR", u"USD", u"GBP", u"CHF"};
  std::size_t end = 0;
  for (const std::u16string_view currency : CURRENCIES)
    if (text.starts_with(currency)) end = std::max(end, currency.size());
  return end;
}

void settle_amounts(std::span<POLY_REGN* const> regions) {
  for_chosen_words(regions, [](const CHOSEN_WORD& word) {
    read_marks_at_foot(word.reading);
    read_seven_of_tills(word.reading);
  });
  read_ringgit(regions);
  const std::vector<DECIMAL_MARK> marks = decimal_marks(regions);
  settle_marks(marks);
  const TORN_AMOUNTS torn(marks);
  for (POLY_REGN* region : regions) torn.join(*region);
}

}  // namespace zenk
