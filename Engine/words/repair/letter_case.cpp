#include "Engine/words/repair/letter_case.h"

#include <algorithm>
#include <cstdlib>
#include <limits>
#include <optional>
#include <string_view>
#include <vector>

#include "Core/ocrclass/letters/clump_measures.h"
#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/text_line.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Engine/analysis/confidence.h"
#include "Engine/classifiers/pack/word_confusions.h"
#include "Engine/words/readings/chosen_text.h"
#include "Engine/words/repair/typed_case.h"
#include "host/text/characters.h"
#include "host/text/languages.h"
#include "host/text/letter_shapes.h"

namespace zenk {

namespace {

// Small letters show how high the others may be: those on the letter's own line (a word may go on in the next) that no
// dirt or accent makes taller than they are.
bool shows_height(const WORD_ENTRY& entry, const LETTER_REC& letter, i32 x_height) {
  if (!shows_x_line(code_of(entry))) return false;
  const LETTER_REC& small = *entry.letter;
  return std::abs(small.first_clump->baseline - letter.first_clump->baseline) < x_height / 2 &&
         small.first_clump->baseline - small.box.y1 <= x_height / 3 && small.box.height() <= x_height * 5 / 4;
}

std::optional<i32> top_of_small_letters(const std::vector<WORD_ENTRY>& entries, const LETTER_REC& letter,
                                        i32 x_height) {
  std::optional<i32> top;
  for (const WORD_ENTRY& entry : entries)
    if (shows_height(entry, letter, x_height))
      top = std::max<i32>(top.value_or(entry.letter->box.y0), entry.letter->box.y0);
  return top;
}

bool is_capital_of_own_shape(u16 code) { return ChrUIsUpper(code) && is_tall_of_own_shape(code); }
bool is_small_in_another_size(u16 code) {
  return ChrUIsUpper(code) && letter_shape(code) & (ALIKE | ALMOST_ALIKE | ALIKE_BELOW);
}

// A capital of no other shape, as the "R" of "Amount(RM)", rises as far as its like does.
bool is_level_with_capital(const std::vector<WORD_ENTRY>& entries, const LETTER_REC& letter, i32 small_top) {
  return std::ranges::any_of(entries, [&](const WORD_ENTRY& entry) {
    return is_capital_of_own_shape(code_of(entry)) && entry.letter->box.y0 < small_top &&
           std::abs(entry.letter->box.y0 - letter.box.y0) < small_top - letter.box.y0;
  });
}

// Alone in its row a word like "no" passes for capitals: its letters say nothing of their size but that they are as
// high as each other. The first one may be a capital all the same.
bool is_high_as_small_one(const std::vector<WORD_ENTRY>& entries, const LETTER_REC& letter) {
  constexpr i32 PART = 12;  // of the height
  const I2BOX& box = letter.box;
  const i32 tolerance = std::max(1, box.height() / PART);
  if (&letter == entries.front().letter) return false;
  return std::ranges::any_of(entries, [&](const WORD_ENTRY& entry) {
    return shows_x_line(code_of(entry)) && std::abs(entry.letter->box.y0 - box.y0) <= tolerance &&
           std::abs(entry.letter->box.y1 - box.y1) <= tolerance;
  });
}

// Whether the letter, whose accents do not count, rises no further than the small ones.
bool is_small(const std::vector<WORD_ENTRY>& entries, const LETTER_REC& letter, i32 letter_top) {
  constexpr i32 PART = 12;  // of the x-height; in narrow faces capitals rise by no more than twice that
  const i32 x_height = letter.first_clump->baseline - letter.first_clump->x_line;
  const std::optional<i32> top = top_of_small_letters(entries, letter, x_height);
  if (!top) return is_high_as_small_one(entries, letter);
  return *top - letter_top <= std::max(1, x_height / PART) && !is_level_with_capital(entries, letter, *top);
}

// Whether the letter rises above the small ones as capitals do: the "S" of "PostScript". Dirt and marks would, too.
bool is_capital(const std::vector<WORD_ENTRY>& entries, const LETTER_REC& letter) {
  constexpr f64 LEAST_RISE = 0.4, OFF_LINE = 0.25;  // x-heights
  const i32 x_height = letter.first_clump->baseline - letter.first_clump->x_line;
  if (letter.clump_count != 1 || letter.first_clump->outlines.size() > 1 ||
      std::abs(letter.first_clump->baseline - letter.box.y1) > OFF_LINE * x_height)
    return false;
  const std::optional<i32> top = top_of_small_letters(entries, letter, x_height);
  return top && *top - letter.box.y0 > LEAST_RISE * x_height;
}

// The letters from `begin` on that nothing parts: in "IBM's" the first three.
std::size_t end_of_letters(const std::vector<WORD_ENTRY>& entries, std::size_t begin) {
  while (begin < entries.size() && ChrUIsAlpha(code_of(entries[begin]))) ++begin;
  return begin;
}

// Small capitals are no taller than small letters, and those of the same shape were taken for such: "IBm's". A capital
// of its own shape that is no taller gives them away.
void read_small_capitals(WORD_CHOICE& reading) {
  const std::vector<WORD_ENTRY>& entries = reading.entries;
  for (std::size_t begin = 0, end; begin < entries.size(); begin = std::max(end, begin + 1)) {
    end = end_of_letters(entries, begin);
    constexpr i32 NONE = std::numeric_limits<i32>::max();
    i32 capital_top = NONE, small_top = NONE;
    bool others = false;
    for (std::size_t i = begin; i < end; ++i) {
      const u16 code = code_of(entries[i]);
      const i32 top = entries[i].letter->box.y0;
      if (is_capital_of_own_shape(code))
        capital_top = std::min(capital_top, top);
      else if (ChrUIsLower(code) && !is_alike_in_both_cases(code))
        others = true;
      else if (ChrUIsLower(code) && is_small_on_line(code))
        small_top = std::min(small_top, top);
    }
    if (others || capital_top == NONE || small_top == NONE || small_top - capital_top > 1) continue;
    for (std::size_t i = begin; i < end; ++i)
      if (const u16 code = code_of(entries[i]); ChrUIsLower(code)) read_letter_as(reading, i, ChrUConv2Upper(code));
  }
}

// The same for letters that were read as one: "СТ" of "страна".
void read_small_letters_that_touch(WORD_CHOICE& reading, std::size_t at) {
  std::u16string codes(reading.entries[at].choice->codes.begin(),
                       reading.entries[at].choice->codes.begin() + reading.entries[at].choice->count);
  if (!std::ranges::all_of(codes, is_small_in_another_size)) return;
  for (char16_t& code : codes) code = static_cast<char16_t>(ChrUConv2Lower(code));
  read_letter_as(reading, at, codes);
}

// "lxxii", the number of a volume.
bool is_small_roman_number(const std::u16string& word) {
  constexpr std::size_t SHORTEST = 3;
  return word.size() >= SHORTEST && word[0] == u'l' &&
         std::all_of(word.begin() + 1, word.end(), [](char16_t code) { return is_one_of(code, u"xvi"); });
}

// "lf" and "lndem" are no words: behind an "l" that begins one stands a vowel, or one other "l". English counts "1st".
u16 first_stroke(const std::u16string& word, bool counts_1st) {
  constexpr std::u16string_view CANNOT_FOLLOW = u"bcdfgkmnprstvwxz";
  const bool begins_with_three = word.size() > 3 && word.starts_with(u"lll");
  if (word.size() < 2 || word[0] != u'l' ||
      (!is_one_of(letter_without_marks(word[1]), CANNOT_FOLLOW) && !begins_with_three) || word == u"lb" ||
      word == u"lbs" || is_small_roman_number(word))
    return 'l';
  return counts_1st && word == u"lst" ? '1' : 'I';
}

// A stroke as tall as capitals and without a dot. A dot that touches it still leaves a notch, which classifiers know.
bool is_tall_stroke(const WORD_ENTRY& entry) {
  constexpr i32 SURE = right_in(0.95);
  const CLUMP& clump = *entry.letter->first_clump;
  return entry.letter->clump_count == 1 && 10 * entry.choice->confidence < SURE && clump.outlines.size() < 2 &&
         5 * clump.box.height() > 6 * (clump.baseline - clump.x_line);
}

// "if" begins no sentence, and where "I" is a word, "i" and "l" are none.
void read_first_stroke(WORD_CHOICE& reading, FIRST_LETTER expected, bool says_I) {
  const std::vector<WORD_ENTRY>& entries = reading.entries;
  std::size_t first = 0;
  while (first < entries.size() && is_one_of(code_of(entries[first]), u"\"'(“‘„«")) ++first;
  const u16 code = first < entries.size() ? code_of(entries[first]) : u16{0};
  const bool is_alone = says_I && entries.size() == 1;
  const bool may_be_capital = is_alone || expected == FIRST_LETTER::CAPITAL;
  if ((code == 'i' && (lacks_dot(*entries[first].letter) || (may_be_capital && is_tall_stroke(entries[first])))) ||
      (code == 'l' && is_alone))
    read_letter_as(reading, first, 'I');
}

// A plain stroke in italics looks like a slash. That parts words, and this one begins or ends one: "/bid.", "So/."
void read_slanted_strokes(const CHOSEN_WORD& word) {
  if (!word_alt_test_flag(word.alternative, WORD_ALT::ITALIC)) return;
  const std::vector<WORD_ENTRY>& entries = word.reading.entries;
  for (std::size_t i = 0; i < entries.size(); ++i) {
    if (code_of(entries[i]) != '/') continue;
    const u16 before = i > 0 ? code_of(entries[i - 1]) : u16{0};
    const u16 after = i + 1 < entries.size() ? code_of(entries[i + 1]) : u16{0};
    if (ChrUIsLower(before) && !ChrUIsAlNum(after))
      read_letter_as(word.reading, i, 'l');
    else if (ChrUIsLower(after) && !ChrUIsAlNum(before))
      read_letter_as(word.reading, i, 'I');
  }
}

// An "I" in italics that has lost its feet looks like a slash. The word behind it tells: "shall", "am".
void read_slanted_I(const CHOSEN_WORD& word) {
  const std::vector<REGION_WORD>& words = word.region.chosen_words;
  if (word.reading.entries.size() != 1 || code_of(word.reading.entries.front()) != '/' || word.at + 1 >= words.size())
    return;
  const WORD_CHOICE* const next = words[word.at + 1].reading;
  if (next && next->origin == WORD_CHOICE::SYS_DICT && next->dictionary_class == WORD_CHOICE::CLASS_POST_I)
    read_letter_as(word.reading, 0, 'I');
}

void read_strokes(WORD_CHOICE& reading, bool counts_1st) {
  std::u16string word;
  std::vector<std::size_t> places;
  for (std::size_t i = 0; i < reading.entries.size(); ++i) {
    const u16 code = code_of(reading.entries[i]);
    // Typewriter faces give these letters shapes of their own, and commands are no words: "ls".
    if (!code || clump_test_flags(*reading.entries[i].letter->first_clump, CLUMP::IN_CELL)) return;
    if (!ChrUIsAlNum(code)) continue;
    word += static_cast<char16_t>(code);
    places.push_back(i);
  }
  // Other languages have such words: "lžíce", "lwy".
  const bool may_be_word = reading.origin <= WORD_CHOICE::SYS_DICT && !counts_1st;
  if (const u16 code = first_stroke(word, counts_1st); code != 'l' && !may_be_word)
    return read_letter_as(reading, places[0], code);
  // "I.T" and "LAGI" have nothing small; "El" and "All" are known.
  if (reading.origin <= WORD_CHOICE::SYS_DICT) return;
  const auto strokes = std::ranges::count(word, u'l'), capitals = std::ranges::count_if(word, ChrUIsUpper);
  if (strokes == 0 || capitals == 0 || strokes + capitals != std::ssize(word)) return;
  for (std::size_t i = 0; i < word.size(); ++i)
    if (word[i] == u'l') read_letter_as(reading, places[i], 'I');
}

// Initials are looked up in no dictionary, and narrow type of small size leaves little of the gap of a "C": but a ring
// holds a hole.
void read_open_rings(WORD_CHOICE& reading) {
  constexpr std::size_t MOST_LETTERS = 3;
  if (reading.entries.size() > MOST_LETTERS) return;
  for (const WORD_ENTRY& entry : reading.entries)
    if (ChrUIsLower(code_of(entry)) || !entry.letter) return;
  const auto may_be_C = [](const LETTER_REC& letter) {
    for (const CHOICE* choice : letter.candidates)
      if (!choice->is_combined() && choice->rank == 0 && choice->count == 1 && choice_code(*choice, 0) == 'C')
        return true;
    return false;
  };
  for (std::size_t i = 0; i < reading.entries.size(); ++i) {
    const LETTER_REC& letter = *reading.entries[i].letter;
    if (is_one_of(code_of(reading.entries[i]), u"O0") && letter.clump_count == 1 &&
        letter.first_clump->outlines.size() == 1 && clump_hole_count(*letter.first_clump) == 0 && may_be_C(letter))
      read_letter_as(reading, i, 'C');
  }
}

// Sentences begin with a capital; other words seldom do, but for German.
FIRST_LETTER expected_first_letter(const POLY_REGN& region, std::size_t word) {
  const auto text_of = [&region](std::size_t i) -> std::u16string_view {
    const WORD_CHOICE* reading = region.chosen_words[i].reading;
    return reading ? std::u16string_view(reading->text) : std::u16string_view{};
  };
  if (word == 0) return FIRST_LETTER::CAPITAL;
  const std::u16string_view before = text_of(word - 1), own = text_of(word);
  if (before.empty() || own.empty() || !ChrUIsAlpha(own[0])) return FIRST_LETTER::EITHER;
  if (is_one_of(before.back(), u".!?")) return FIRST_LETTER::CAPITAL;
  const bool goes_on = ChrUIsLower(before.back()) && !language_row(region.language).has(LANGUAGE::CAPITAL_NOUNS);
  return goes_on ? FIRST_LETTER::SMALL : FIRST_LETTER::EITHER;
}

i32 top_of(const CHOSEN_WORD& word, std::size_t i) {
  const WORD_ENTRY& entry = word.reading.entries[i];
  const bool is_marked = letter_shape(code_of(entry)) & MARK_ABOVE;
  return is_marked ? letter_parts_above(*entry.letter, word.region.clumps).body_top : entry.letter->box.y0;
}

}  // namespace

void settle_case(std::span<POLY_REGN* const> regions) {
  const TYPED_CASE typed(regions);
  for_chosen_words(regions, [&typed](const CHOSEN_WORD& word) {
    WORD_CHOICE& reading = word.reading;
    const FIRST_LETTER expected = expected_first_letter(word.region, word.at);
    const LANGUAGE& language = language_row(word.region.language);
    const LINE_REC* const line = word.alternative.first_word ? word.alternative.first_word->line : nullptr;
    const bool is_typed = line && line_test_flags(*line, LINE_REC::FIXED_PITCH);
    read_first_stroke(reading, expected, language.has(LANGUAGE::SAYS_I));
    read_slanted_strokes(word);
    if (language.has(LANGUAGE::SAYS_I)) read_slanted_I(word);
    read_strokes(reading, language.has(LANGUAGE::ORDINAL_ST));
    for (std::size_t i = 0; i < reading.entries.size(); ++i) {
      const std::vector<WORD_ENTRY>& entries = reading.entries;
      const u16 code = code_of(entries[i]);
      if (is_small_in_another_size(code) && is_small(entries, *entries[i].letter, top_of(word, i)))
        read_letter_as(reading, i, ChrUConv2Lower(code));
      // An "o" rises with the dirt around it.
      if (ChrUIsLower(code) && code != 'o' && (letter_shape(code) & (ALIKE | MARK_ABOVE)) == ALIKE && !is_typed &&
          is_capital(entries, *entries[i].letter))
        read_letter_as(reading, i, ChrUConv2Upper(code));
      if (code) read_letter_as(reading, i, typed.settle(word, i, expected));
      if (!code && entries[i].letter && entries[i].choice &&
          is_small(entries, *entries[i].letter, entries[i].letter->box.y0))
        read_small_letters_that_touch(reading, i);
    }
    read_small_capitals(reading);
    read_open_rings(reading);
  });
}

}  // namespace zenk
