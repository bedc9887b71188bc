#include "Engine/words/repair/figures.h"

#include <algorithm>
#include <cstdlib>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/outline_node.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Engine/words/readings/chosen_text.h"
#include "Engine/words/repair/amounts.h"
#include "host/text/characters.h"
#include "host/text/languages.h"
#include "host/text/letter_shapes.h"

namespace zenk {

namespace {

// The "h" of "17h30", between one or two figures and two.
bool is_hour_mark(std::u16string_view codes, std::size_t i) {
  const auto is_digit = [codes](std::size_t k) { return ChrUIsDigit(codes[k]) || is_one_of(codes[k], u"lIO"); };
  const bool ends = i + 3 == codes.size() || (i + 3 < codes.size() && !ChrUIsAlNum(codes[i + 3]));
  return codes[i] == 'h' && (i == 1 || i == 2) && is_digit(i - 1) && ends && is_digit(i + 1) && is_digit(i + 2);
}

// The "b" of "(1935b)", which tells the works of a year apart.
bool is_letter_of_year(std::u16string_view codes, std::size_t i) {
  constexpr std::size_t YEAR = 4;
  const auto is_digit = [](u16 code) { return ChrUIsDigit(code) || is_one_of(code, u"lIO"); };
  return i >= YEAR && codes[i] >= u'a' && codes[i] <= u'h' &&
         std::ranges::all_of(codes.substr(i - YEAR, YEAR), is_digit) &&
         (i == YEAR || !ChrUIsAlNum(codes[i - YEAR - 1])) && (i + 1 == codes.size() || !ChrUIsAlNum(codes[i + 1]));
}

// What letters say that stand for figures: in old-style figures two ones look like an "n", and a zero like an "o".
std::u16string_view digits_like(u16 code) {
  switch (code) {
    case 'l':
    case 'I':
    case u'І':
      return u"1";
    case 'o':
    case 'O':
    case u'о':
    case u'О':
    case u'ο':
    case u'Ο':
      return u"0";
    case 'n':
      return u"11";
    default:
      return {};
  }
}
void read_all_as_digits(WORD_CHOICE& reading, std::u16string_view codes) {
  for (std::size_t i = 0; i < codes.size(); ++i)
    if (const std::u16string_view digits = digits_like(codes[i]); !digits.empty()) read_letter_as(reading, i, digits);
}

// "l9O5" has digits enough to be a number, and so has the old-style "3oo". The "o" of "2o" may be a raised one.
void read_digits(WORD_CHOICE& reading) {
  constexpr std::u16string_view LIKE_DIGITS = u"lIOnІоОοΟ";
  const std::u16string codes = codes_of(reading);
  const auto is_like_digit = [&](u16 code) { return is_one_of(code, LIKE_DIGITS); };
  const auto digits = std::ranges::count_if(codes, ChrUIsDigit), zeros = std::ranges::count(codes, u'o');
  const auto like_digits = std::ranges::count_if(codes, is_like_digit) + zeros;
  if (digits == 0 || like_digits == 0 || (zeros == 1 && digits + like_digits == 2)) return;
  for (std::size_t i = end_of_currency(codes); i < codes.size(); ++i)
    if (ChrUIsAlpha(codes[i]) && codes[i] != 'o' && !is_like_digit(codes[i]) && !is_hour_mark(codes, i) &&
        !is_letter_of_year(codes, i))
      return;
  read_all_as_digits(reading, codes);
}

// "RM2.ø0" and "$20.0c": tills print zeros with a stroke through them, and thin ones open.
void read_zeros_of_tills(WORD_CHOICE& reading) {
  constexpr std::u16string_view STRUCK = u"øØ", OPEN = u"cC";
  const std::u16string codes = codes_of(reading);
  const std::size_t begin = end_of_currency(codes);
  if (codes.find_first_of(u"øØcC", begin) == codes.npos || codes.find_first_of(u"0123456789", begin) == codes.npos)
    return;
  const bool is_sum = begin > 0 && codes.find(u'.', begin) != codes.npos;
  const auto is_zero = [&](std::size_t i) {
    const bool is_inside = i > begin && i + 1 < codes.size() && ChrUIsDigit(codes[i + 1]);
    return is_one_of(codes[i], STRUCK) || (is_one_of(codes[i], OPEN) && (is_sum || is_inside));
  };
  for (std::size_t i = begin; i < codes.size(); ++i)
    if (ChrUIsAlpha(codes[i]) && !is_zero(i)) return;
  for (std::size_t i = begin; i < codes.size(); ++i)
    if (ChrUIsAlpha(codes[i])) read_letter_as(reading, i, '0');
}

// Whether the word ends with figures and nothing but marks.
bool is_number(const WORD_CHOICE* reading) {
  const std::u16string codes = reading ? codes_of(*reading) : std::u16string{};
  return std::ranges::any_of(codes, ChrUIsDigit) && std::ranges::none_of(codes, ChrUIsAlpha);
}

// "98, no, 124": a word between two numbers of an index.
void read_between_numbers(const POLY_REGN& region, std::size_t word) {
  if (word == 0 || word + 1 >= region.chosen_words.size()) return;
  WORD_CHOICE& reading = *region.chosen_words[word].reading;
  const std::u16string codes = codes_of(reading);
  const auto is_like_digit = [](u16 code) { return !ChrUIsAlpha(code) || !digits_like(code).empty(); };
  if (codes.size() < 3 || codes.back() != u',' || !std::ranges::all_of(codes, is_like_digit) || is_number(&reading) ||
      !is_number(region.chosen_words[word - 1].reading) || !is_number(region.chosen_words[word + 1].reading))
    return;
  read_all_as_digits(reading, codes);
}

// "(lo)" and "(ll)" are numbers of sections. "(II)" may be Roman, and one letter alone a letter.
void read_numbers_in_brackets(WORD_CHOICE& reading) {
  constexpr std::size_t TWO_DIGITS = 4;
  const std::u16string codes = codes_of(reading);
  if (codes.size() < TWO_DIGITS || codes[0] != u'(' || codes[1] != u'l' || codes[3] != u')' ||
      !is_one_of(codes[2], u"loO"))
    return;
  read_letter_as(reading, 1, '1');
  read_letter_as(reading, 2, codes[2] == u'l' ? '1' : '0');
}

// "[l8]" and "muscle(l3,": what stands between marks has a figure. No word is "ll".
void read_digits_in_brackets(WORD_CHOICE& reading) {
  const std::u16string codes = codes_of(reading);
  for (std::size_t begin = codes.find_first_of(u"(["); begin != codes.npos; begin = codes.find_first_of(u"([", begin)) {
    const auto first = codes.begin() + static_cast<std::ptrdiff_t>(++begin);
    const std::u16string number(first, std::find_if_not(first, codes.end(), ChrUIsAlNum));
    const auto is_like_digit = [](u16 code) { return ChrUIsDigit(code) || is_one_of(code, u"lIO"); };
    const bool has_digit = std::ranges::any_of(number, ChrUIsDigit) || number == u"ll";
    if (has_digit && std::ranges::all_of(number, is_like_digit))
      for (std::size_t i = 0; i < number.size(); ++i)
        if (!ChrUIsDigit(number[i])) read_letter_as(reading, begin + i, number[i] == 'O' ? '0' : '1');
  }
}

// "N0.12", "N0. 12" and "N0:" stand before numbers. A stage of cancer is "N0", too.
void read_number_word(const POLY_REGN& region, std::size_t word) {
  WORD_CHOICE& reading = *region.chosen_words[word].reading;
  const std::u16string codes = codes_of(reading);
  if (!codes.starts_with(u"N0") || codes.size() < 3 || !is_one_of(codes[2], u".:")) return;
  const WORD_CHOICE* const next =
      word + 1 < region.chosen_words.size() ? region.chosen_words[word + 1].reading : nullptr;
  const bool has_number = codes.size() > 3 || (next && !next->text.empty() && ChrUIsDigit(next->text[0]));
  if (!has_number && codes[2] != ':') return;
  const i32 height = reading.entries[0].letter->box.height();
  read_letter_as(reading, 1, 10 * reading.entries[1].letter->box.height() < 9 * height ? 'o' : 'O');
}

// "sshd(l)" names a page of a manual.
void read_manual_section(WORD_CHOICE& reading) {
  constexpr std::size_t LEAST_NAME = 3;
  const std::u16string codes = codes_of(reading);
  const std::size_t with_l = codes.find(u"(l)"), begin = with_l != codes.npos ? with_l : codes.find(u"(I)");
  if (begin == codes.npos || begin < LEAST_NAME) return;
  const std::u16string_view name = std::u16string_view(codes).substr(begin - LEAST_NAME, LEAST_NAME);
  if (std::ranges::all_of(name, ChrUIsAlNum)) read_letter_as(reading, begin + 1, '1');
}

f64 roundness(const I2BOX& letter) { return static_cast<f64>(letter.width()) / letter.height(); }

// Of the widest zero in the page's numbers. A worn one can be wider than others, but not as a letter is.
f64 roundness_of_zeros(std::span<POLY_REGN* const> regions) {
  f64 widest = 0;
  for_chosen_words(regions, [&widest](const CHOSEN_WORD& word) {
    if (word.reading.entries.size() < 2 || !is_number(&word.reading)) return;
    for (const WORD_ENTRY& entry : word.reading.entries)
      if (code_of(entry) == '0') widest = std::max(widest, roundness(entry.letter->box));
  });
  return widest;
}

// "O Lord", when a letter stands on either side and no figure. Languages that have no such word but in verses ask for a
// round one: there may be "0 errors", too.
void read_lone_zero(const POLY_REGN& region, std::size_t word, f64 of_zeros) {
  constexpr f64 LEAST_OF_LETTERS = 0.72;
  WORD_CHOICE& reading = *region.chosen_words[word].reading;
  if (codes_of(reading) != u"0") return;
  const LANGUAGE& language = language_row(region.language);
  const char16_t letter = language.group == LANGUAGE::CYRILLIC ? u'О' : language.group == LANGUAGE::GREEK ? u'Ο' : u'O';
  const f64 own = roundness(reading.entries[0].letter->box);
  const bool is_round = own > LEAST_OF_LETTERS && own > 1.1 * of_zeros;
  if (!is_round && !is_one_of(ChrUConv2Lower(letter), language.word_letters)) return;
  const auto has_letters = [&region](std::size_t at) {
    const WORD_CHOICE* beside = at < region.chosen_words.size() ? region.chosen_words[at].reading : nullptr;
    return beside && std::ranges::count_if(beside->text, ChrUIsAlpha) > 1 &&
           std::ranges::none_of(beside->text, ChrUIsDigit);
  };
  if (has_letters(word + 1) && (word == 0 || has_letters(word - 1))) read_letter_as(reading, 0, letter);
}

// "HG4 IPA" and "NI 9GU" are British postcodes: where figures stand in them is fixed. One of both parts must have one
// that is beyond doubt.
void read_postcode(const POLY_REGN& region, std::size_t word) {
  constexpr std::string_view AREAS[] = {"A9", "A99", "AA9", "AA99", "A9A", "AA9A"}, PLACE = "9AA";
  constexpr std::u16string_view NEVER_AT_THE_END = u"CIKMOV";
  WORD_CHOICE* const before = word > 0 ? region.chosen_words[word - 1].reading : nullptr;
  WORD_CHOICE& reading = *region.chosen_words[word].reading;
  const std::u16string place = codes_of(reading).substr(0, PLACE.size());
  std::u16string area = before ? codes_of(*before) : place;
  const bool has_round_letter = area.size() > 2 && is_one_of(area[1], u"0O") && is_one_of(area[0], u"CPSY");  // "YO3"
  if (has_round_letter) area[1] = 'O';
  const auto fits = [](const std::u16string& codes, std::string_view kinds) {
    return std::ranges::equal(codes, kinds, [](u16 code, char kind) {
      return kind == 'A' ? ChrUIsUpper(code) : ChrUIsDigit(code) || is_one_of(code, u"IlO");
    });
  };
  const auto kinds = std::ranges::find_if(AREAS, [&](std::string_view some) { return fits(area, some); });
  if (kinds == std::end(AREAS) || !fits(place, PLACE) || place.find_first_of(NEVER_AT_THE_END, 1) != place.npos ||
      (reading.entries.size() > place.size() && ChrUIsAlNum(code_of(reading.entries[place.size()]))))
    return;
  const std::u16string end = place.substr(1);
  const bool is_ordinal = end == u"ST" || end == u"ND" || end == u"RD" || end == u"TH";
  if (std::ranges::none_of(area, ChrUIsDigit) && (!ChrUIsDigit(place[0]) || is_ordinal || area.back() == 'O')) return;
  const auto read = [](WORD_CHOICE& part, std::u16string_view codes, std::string_view as) {
    for (std::size_t i = 0; i < codes.size(); ++i)
      if (as[i] == '9' && !ChrUIsDigit(codes[i])) read_letter_as(part, i, codes[i] == 'O' ? '0' : '1');
  };
  read(*before, area, *kinds), read(reading, place, PLACE);
  if (has_round_letter) read_letter_as(*before, 1, 'O');
}

// "23104/2017": a slash between the figures of a date passes for a one.
void read_date(WORD_CHOICE& reading) {
  constexpr std::string_view KINDS[] = {"99|99/9999", "99/99|9999", "99|99/99", "99/99|99"};
  const std::u16string codes = codes_of(reading);
  const auto fits = [&codes](std::string_view kind) {
    return std::ranges::equal(codes, kind, [](u16 code, char as) {
      return as == '9' ? ChrUIsDigit(code) : as == '|' ? is_one_of(code, u"1lI") : code == '/';
    });
  };
  const auto number = [&codes](std::size_t i) { return 10 * (codes[i] - u'0') + codes[i + 1] - u'0'; };
  if (std::ranges::none_of(KINDS, fits)) return;
  const int first = number(0), second = number(3);
  if (first == 0 || second == 0 || std::min(first, second) > 12 || std::max(first, second) > 31) return;
  for (const std::size_t i : {2, 5})
    if (codes[i] != '/') read_letter_as(reading, i, '/');
}

// "<6%)" and "Amount<RM)" open with the bracket that they close with.
void read_open_bracket(WORD_CHOICE& reading) {
  constexpr std::size_t SHORTEST = 3;  // of words; programs compare with shorter names
  const std::u16string codes = codes_of(reading);
  const std::size_t open = codes.find(u'<'), end = codes.find(u')');
  if (open == codes.npos || end == codes.npos || end < open + 2 || codes.find_first_of(u"(>") != codes.npos) return;
  const auto begin = codes.begin(), at = begin + static_cast<std::ptrdiff_t>(open);
  if (open == 0 || (open >= SHORTEST && std::all_of(begin, at, ChrUIsAlpha) &&
                    std::all_of(at + 1, begin + static_cast<std::ptrdiff_t>(end), ChrUIsUpper)))
    read_letter_as(reading, open, '(');
}

// "= O;" assigns a number. With no figure beside it, it passes for the letter.
void read_zero_behind_sign(const POLY_REGN& region, std::size_t word) {
  WORD_CHOICE& reading = *region.chosen_words[word].reading;
  const WORD_CHOICE* const before = word > 0 ? region.chosen_words[word - 1].reading : nullptr;
  const std::u16string codes = codes_of(reading);
  if (!codes.empty() && is_one_of(codes[0], u"OО") && std::ranges::count_if(codes, ChrUIsAlNum) == 1 && before &&
      !before->text.empty() && is_one_of(before->text.back(), u"=<>"))
    read_letter_as(reading, 0, '0');
}

// Whether it is smaller than the figure before it, and stands higher.
bool is_raised_behind(const WORD_ENTRY& entry, const WORD_ENTRY& figure) {
  const I2BOX &small = entry.letter->box, &large = figure.letter->box;
  return 4 * small.height() < 3 * large.height() && 5 * (large.y1 - small.y1) > large.height();
}

// Behind numbers, and behind "n.", some languages have a raised "o" that looks like a degree, or an "a" like an "8".
void read_ordinals(WORD_CHOICE& reading, i32 language) {
  constexpr u16 DEGREE = 0xb0, ORDINAL = 0xba, FEMININE = 0xaa;
  constexpr std::size_t MOST_DIGITS = 2;  // behind a year stands the number of a note
  const std::u16string codes = codes_of(reading);
  const std::size_t last = codes.find_last_not_of(u".,;:)");
  if (last != codes.npos && last > 0 && last <= MOST_DIGITS && ChrUIsAlNum(codes[last]) &&
      ChrUIsDigit(codes[last - 1]) && ChrIsLetterOfLanguage(language, FEMININE) &&
      is_raised_behind(reading.entries[last], reading.entries[last - 1]))
    return read_letter_as(reading, last, is_one_of(codes[last], u"oO0") ? ORDINAL : FEMININE);
  const std::size_t at = codes.find(DEGREE);
  if (at == codes.npos || at == 0 || !ChrIsLetterOfLanguage(language, ORDINAL)) return;
  const bool ends_word = at + 1 == codes.size() || !ChrUIsAlNum(codes[at + 1]);
  if (ends_word && codes[at - 1] == u'.') read_letter_as(reading, at, ORDINAL);
}

std::vector<I2BOX> outline_boxes(const LETTER_REC& letter) {
  std::vector<I2BOX> boxes;
  if (letter.first_clump)
    for (const POLY_STEP* outline : letter.first_clump->outlines) boxes.push_back(outline->box);
  return boxes;
}

// The accent of an "ó" stands apart from it. What is of one piece is a "6" with a straight neck, where the language has
// such letters in foreign words alone.
void read_straight_sixes(WORD_CHOICE& reading, i32 language) {
  constexpr u16 O_WITH_ACUTE = 0xf3;
  if (!language_row(language).has(LANGUAGE::PLAIN_LISTS)) return;
  for (std::size_t i = 0; i < reading.entries.size(); ++i)
    if (code_of(reading.entries[i]) == O_WITH_ACUTE && outline_boxes(*reading.entries[i].letter).size() == 1)
      read_letter_as(reading, i, '6');
}

// The flag of a small "1" reaches down as far as the arm of a "4". But its foot reaches as far to the left, with paper
// between them.
void read_ones_with_flags(WORD_CHOICE& reading, const DLIST<CLUMP>& clumps) {
  for (std::size_t i = 0; i < reading.entries.size(); ++i) {
    if (code_of(reading.entries[i]) != '4') continue;
    const LETTER_REC& letter = *reading.entries[i].letter;
    const i32 height = letter.box.height(), width = letter.box.width();
    const auto left_between = [&](i32 from, i32 to) {  // hundredths of the height
      I2BOX part;
      letter_box_in_yrange(letter, letter.box.y0 + from * height / 100, letter.box.y0 + to * height / 100, clumps,
                           part);
      return part.x0 < part.x1 ? part.x0 - letter.box.x0 : width;
    };
    if (7 * left_between(88, 100) <= width && 7 * left_between(64, 78) >= width) read_letter_as(reading, i, '1');
  }
}

// A bar with a dot above and one below looks like a plus to classifiers.
void read_division_signs(WORD_CHOICE& reading) {
  constexpr u16 DIVISION = 0xf7;
  for (std::size_t i = 0; i < reading.entries.size(); ++i) {
    if (code_of(reading.entries[i]) != '+') continue;
    std::vector<I2BOX> parts = outline_boxes(*reading.entries[i].letter);
    if (parts.size() != 3) continue;
    std::ranges::sort(parts, {}, [](const I2BOX& box) { return box.y0 + box.y1; });
    const I2BOX &above = parts[0], &bar = parts[1], &below = parts[2];
    const auto is_dot = [&bar](const I2BOX& dot) { return 2 * dot.width() < bar.width(); };
    if (is_dot(above) && is_dot(below) && above.y1 <= bar.y0 && bar.y1 <= below.y0)
      read_letter_as(reading, i, DIVISION);
  }
}

// The dot of "col·laborar" is no bullet.
void read_inner_dots(WORD_CHOICE& reading) {
  constexpr u16 BULLET = 0x2022, MIDDLE_DOT = 0xb7;
  const std::u16string codes = codes_of(reading);
  for (std::size_t i = 1; i + 1 < codes.size(); ++i)
    if (codes[i] == BULLET && ChrUIsLower(codes[i - 1]) && ChrUIsLower(codes[i + 1]))
      read_letter_as(reading, i, MIDDLE_DOT);
}

// "Стаття З.": a Cyrillic letter looks like a three. Where the same word has a number behind it elsewhere, it is one.
void read_threes_behind_words(std::span<POLY_REGN* const> regions) {
  std::set<std::u16string> numbered;
  const auto text_before = [](const CHOSEN_WORD& word) -> std::u16string {
    const WORD_CHOICE* before = word.at > 0 ? word.region.chosen_words[word.at - 1].reading : nullptr;
    return before && before->text.size() > 2 && ChrUIsAlpha(before->text.back()) ? before->text : std::u16string();
  };
  for_chosen_words(regions, [&](const CHOSEN_WORD& word) {
    if (is_number(&word.reading)) numbered.insert(text_before(word));
  });
  numbered.erase(u"");
  for_chosen_words(regions, [&](const CHOSEN_WORD& word) {
    const std::u16string codes = codes_of(word.reading);
    if (!codes.empty() && codes[0] == u'З' && std::ranges::count_if(codes, ChrUIsAlNum) == 1 &&
        numbered.contains(text_before(word)))
      read_letter_as(word.reading, 0, '3');
  });
}

// The "0" of a raised "60" looks like a degree. That one is smaller than the digit before it.
void read_raised_zeros(WORD_CHOICE& reading) {
  constexpr u16 DEGREE = 0xb0;
  const auto code = [&reading](std::size_t i) {
    return i < reading.entries.size() ? code_of(reading.entries[i]) : u16{0};
  };
  const auto are_alike = [&reading](std::size_t i, std::size_t j) {
    const I2BOX &a = reading.entries[i].letter->box, &b = reading.entries[j].letter->box;
    return 5 * std::min(a.height(), b.height()) >= 4 * std::max(a.height(), b.height()) &&
           4 * std::abs(a.y0 - b.y0) <= a.height();
  };
  for (std::size_t i = 0; i < reading.entries.size(); ++i)
    if (code(i) == DEGREE && ((ChrUIsDigit(code(i + 1)) && are_alike(i, i + 1)) ||
                              (i > 0 && ChrUIsDigit(code(i - 1)) && are_alike(i, i - 1))))
      read_letter_as(reading, i, '0');
}

// Whether nothing stands beside the word in its cell of a table.
bool stands_alone(const POLY_REGN& region, std::size_t word) {
  const auto ends_cell = [&region](std::size_t at) {
    const WORD_REC* const last = region.chosen_words[at].alternative->last_word;
    return last && last->end_clump && clump_test_flags(*last->end_clump, CLUMP::TAB | CLUMP::LINE_END);
  };
  return (word == 0 || ends_cell(word - 1)) && (word + 1 == region.chosen_words.size() || ends_cell(word));
}

// "Ill" is a word, but among other Roman numbers a cell of a table holds one, too.
void read_roman_threes(std::span<POLY_REGN* const> regions) {
  constexpr std::ptrdiff_t FEWEST_OTHERS = 2;
  std::vector<WORD_CHOICE*> threes;
  std::ptrdiff_t others = 0;
  for_chosen_words(regions, [&](const CHOSEN_WORD& word) {
    const std::u16string codes = codes_of(word.reading);
    const bool is_three = codes.size() == 3 && codes[0] == u'I' && codes.find_first_not_of(u"Il") == codes.npos;
    const bool is_other =
        codes.size() > 1 && codes.find_first_not_of(u"IVX") == codes.npos && codes.find_first_of(u"VX") != codes.npos;
    if ((!is_three && !is_other) || !stands_alone(word.region, word.at)) return;
    if (is_three) threes.push_back(&word.reading);
    others += is_other;
  });
  if (others < FEWEST_OTHERS) return;
  for (WORD_CHOICE* reading : threes)
    for (std::size_t i = 0; i < reading->entries.size(); ++i) read_letter_as(*reading, i, 'I');
}

// The number of the first page has no figure beside it that would tell it from a letter. At the head of a page an "I"
// may be that of a chapter.
void read_page_number(std::span<POLY_REGN* const> regions) {
  const auto bottom = [](const POLY_REGN* region) { return region->box.y1; };
  POLY_REGN* const last = std::ranges::max(regions, {}, bottom);
  const auto is_above = [last](const POLY_REGN* other) { return other == last || other->box.y1 <= last->box.y0; };
  if (regions.size() < 2 || last->chosen_words.size() != 1 || !std::ranges::all_of(regions, is_above)) return;
  for_chosen_words({&last, 1}, [](const CHOSEN_WORD& word) {
    if (const std::u16string codes = codes_of(word.reading); codes == u"I" || codes == u"l")
      read_letter_as(word.reading, 0, u'1');
  });
}

}  // namespace

void settle_figures(std::span<POLY_REGN* const> regions) {
  const f64 of_zeros = roundness_of_zeros(regions);
  for_chosen_words(regions, [of_zeros](const CHOSEN_WORD& word) {
    read_digits(word.reading);
    read_zeros_of_tills(word.reading);
    read_between_numbers(word.region, word.at);
    read_numbers_in_brackets(word.reading);
    read_digits_in_brackets(word.reading);
    read_number_word(word.region, word.at);
    read_manual_section(word.reading);
    read_raised_zeros(word.reading);
    read_lone_zero(word.region, word.at, of_zeros);
    read_zero_behind_sign(word.region, word.at);
    read_postcode(word.region, word.at);
    read_date(word.reading);
    read_open_bracket(word.reading);
    read_ordinals(word.reading, word.region.language);
    read_inner_dots(word.reading);
    read_straight_sixes(word.reading, word.region.language);
    read_division_signs(word.reading);
    if (!is_typed(word.alternative)) read_ones_with_flags(word.reading, word.region.clumps);
  });
  if (language_group_mask() & LANG_GROUP_CYRILLIC) read_threes_behind_words(regions);
  settle_amounts(regions);
  read_roman_threes(regions);
  if (!regions.empty()) read_page_number(regions);
}

}  // namespace zenk
