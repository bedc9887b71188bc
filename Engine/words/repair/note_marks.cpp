#include "Engine/words/repair/note_marks.h"

#include <algorithm>
#include <optional>
#include <span>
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

// Whether this stands above the baseline and is as tall as a small figure. Quotes and apostrophes are half as tall.
bool is_raised_figure(const I2BOX& box, const CLUMP& clump) {
  constexpr f32 LEAST_HEIGHT = 0.7f, MOST_HEIGHT = 1.2f, LEAST_RISE = 0.5f;  // x-heights
  const auto x_height = static_cast<f32>(clump.baseline - clump.x_line), height = static_cast<f32>(box.height());
  return x_height > 0 && height >= LEAST_HEIGHT * x_height && height <= MOST_HEIGHT * x_height &&
         static_cast<f32>(clump.baseline - box.y1) >= LEAST_RISE * x_height;
}

// The digit that the classifiers believe in more than in `code`; 0 when there is none. Some typewriters have quotes as
// tall as small figures.
u16 digit_before(u16 code, const LETTER_REC& letter) {
  for (const CHOICE* choice : letter.candidates) {
    if (!choice->is_combined() || choice->count != 1) continue;
    const u16 other = choice_code(*choice, 0);
    if (ChrUIsDigit(other)) return other;
    if (other == code) return 0;
  }
  return 0;
}

// A small "1" looks like an "l", and the page's own letters make anything of it.
bool looks_like_one(u16 code, const LETTER_REC& letter) {
  if (!is_one_of(code, u"lI")) return false;
  for (const CHOICE* choice : letter.candidates)
    if (!choice->is_combined() && choice->source == CHOICE::PCC) return is_one_of(choice_code(*choice, 0), u"1lI");
  return false;
}

// What small figures are taken for where the word search finds them behind a word. Raised letters are meant: "1er".
bool may_be_figure(u16 code) { return is_one_of(code, u"'\"‘’“”!?]}/|lI"); }

constexpr char16_t UNREAD = u'?';

// The raised figures at the end of a word.
struct NOTE_MARK {
  WORD_CHOICE* reading;
  std::size_t first;    // entry
  std::u16string text;  // its digits, or UNREAD
};

std::optional<NOTE_MARK> note_mark_of(WORD_CHOICE& reading) {
  const std::vector<WORD_ENTRY>& entries = reading.entries;
  std::size_t first = entries.size();
  std::u16string text;
  while (first > 1) {
    const WORD_ENTRY& entry = entries[first - 1];
    const u16 code = code_of(entry);
    const bool may_count = (ChrUIsDigit(code) || may_be_figure(code)) && entry.letter->first_clump;
    if (!may_count || !is_raised_figure(entry.letter->box, *entry.letter->first_clump)) break;
    const u16 digit = ChrUIsDigit(code)                     ? code
                      : looks_like_one(code, *entry.letter) ? u16{0}
                                                            : digit_before(code, *entry.letter);
    text.insert(text.begin(), digit ? static_cast<char16_t>(digit) : UNREAD);
    --first;
  }
  constexpr std::size_t LONGEST = 3;
  if (text.empty() || text.size() > LONGEST) return std::nullopt;
  return NOTE_MARK{&reading, first, text};
}

// The letter that the clump makes alone.
const LETTER_REC* letter_of(const CLUMP* clump) {
  if (clump)
    for (const LETTER_REC* letter : clump->letters)
      if (letter->clump_count == 1) return letter;
  return nullptr;
}

// A full stop and the figure above it look like a question mark, but stand side by side.
void part_from_stop(WORD_CHOICE& reading) {
  const std::size_t last = reading.entries.size() - 1;
  const WORD_ENTRY& entry = reading.entries[last];
  if (last == 0 || code_of(entry) != '?' || entry.letter->clump_count != 2) return;
  const LETTER_REC* const stop = letter_of(entry.letter->first_clump);
  const LETTER_REC* const figure = stop ? letter_of(stop->end_clump) : nullptr;
  if (!figure || stop->box.x1 > figure->box.x0 || !is_raised_figure(figure->box, *figure->first_clump)) return;
  if (const u16 digit = digit_before(CODE_NULL, *figure))
    read_letter_as(reading, last, std::u16string{u'.', static_cast<char16_t>(digit)});
}

// Short French words end in raised letters: "Anme", "Mme". The letters of "me" are hardly ever known, but both together
// are as wide as no note's number: "Anm0", "An1/10".
void read_raised_ending(WORD_CHOICE& reading) {
  constexpr std::u16string_view RINGS = u"e0o8609°ca®©";
  constexpr f32 LEAST_RISE = 0.3f;                     // x-heights
  constexpr f32 LEAST_WIDTH = 2.2f, MOST_WIDTH = 3.f;  // of the height
  const std::vector<WORD_ENTRY>& entries = reading.entries;
  std::size_t end = entries.size();
  while (end > 0 && is_one_of(code_of(entries[end - 1]), u".,;:)")) --end;
  const auto is_raised = [](const WORD_ENTRY& entry) {
    if (!entry.letter || !entry.letter->first_clump) return false;
    const CLUMP& clump = *entry.letter->first_clump;
    return static_cast<f32>(clump.baseline - entry.letter->box.y1) >=
           LEAST_RISE * static_cast<f32>(clump.baseline - clump.x_line);
  };
  std::size_t first = end;
  I2BOX box;
  for (; first > 0 && is_raised(entries[first - 1]); --first) box |= entries[first - 1].letter->box;
  const f32 height = static_cast<f32>(box.height()), width = static_cast<f32>(box.width());
  if (first == 0 || end - first < 2 || !ChrUIsAlpha(code_of(entries[first - 1])) ||
      !is_one_of(code_of(entries[end - 1]), RINGS) || width < LEAST_WIDTH * height || width > MOST_WIDTH * height)
    return;
  read_letter_as(reading, first, u'm');
  for (std::size_t i = first + 1; i + 1 < end; ++i) read_letter_as(reading, i, CODE_NULL);
  read_letter_as(reading, end - 1, u'e');
}

// Marks are counted through the page. One that nobody can read is the number between those before and behind it.
void count_on(std::span<NOTE_MARK> marks) {
  const auto number = [](const NOTE_MARK& mark) {
    i32 value = 0;
    for (const char16_t digit : mark.text) value = digit == UNREAD ? -1000 : 10 * value + (digit - u'0');
    return value;
  };
  for (std::size_t i = 1; i + 1 < marks.size(); ++i) {
    std::u16string& text = marks[i].text;
    const i32 before = number(marks[i - 1]), behind = number(marks[i + 1]);
    if (text.find(UNREAD) == text.npos || before <= 0 || behind != before + 2) continue;
    const std::string counted = std::to_string(before + 1);
    if (counted.size() == text.size()) text.assign(counted.begin(), counted.end());
  }
}

// A page may count its marks from one on, again and again. Without other marks, "Mll" is a raised letter.
void read_ones(std::span<NOTE_MARK> marks) {
  const auto is_read = [](const NOTE_MARK& mark) { return mark.text.find(UNREAD) == mark.text.npos; };
  if (std::ranges::none_of(marks, is_read)) return;
  for (NOTE_MARK& mark : marks) {
    const WORD_ENTRY& entry = mark.reading->entries[mark.first];
    if (mark.text.size() == 1 && mark.text[0] == UNREAD && looks_like_one(code_of(entry), *entry.letter))
      mark.text[0] = u'1';
  }
}

}  // namespace

void settle_note_marks(std::span<POLY_REGN* const> regions) {
  std::vector<NOTE_MARK> marks;
  for_chosen_words(regions, [&marks](const CHOSEN_WORD& word) {
    if (word.reading.entries.empty()) return;
    if (language_row(word.region.language).has(LANGUAGE::RAISED_ENDINGS)) read_raised_ending(word.reading);
    part_from_stop(word.reading);
    if (std::optional<NOTE_MARK> mark = note_mark_of(word.reading)) marks.push_back(std::move(*mark));
  });
  count_on(marks);
  read_ones(marks);
  for (const NOTE_MARK& mark : marks)
    for (std::size_t i = 0; i < mark.text.size(); ++i)
      if (mark.text[i] != UNREAD) read_letter_as(*mark.reading, mark.first + i, mark.text[i]);
}

}  // namespace zenk
