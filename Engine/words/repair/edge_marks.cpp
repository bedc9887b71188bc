#include "Engine/words/repair/edge_marks.h"

#include <algorithm>
#include <string_view>
#include <utility>
#include <vector>

#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Engine/classifiers/pack/word_alternatives.h"
#include "Engine/words/readings/chosen_text.h"
#include "host/text/characters.h"
#include "host/text/letter_shapes.h"

namespace zenk {

namespace {

bool is_apostrophe(u16 code) { return code == '\'' || code == 0x2018 || code == 0x2019; }
bool is_apostrophe(const WORD_ENTRY& entry) { return is_apostrophe(code_of(entry)); }
bool says_letter(const WORD_ENTRY& entry) { return ChrUIsAlpha(code_of(entry)); }

bool parts_sentence(u16 code) { return code == ',' || code == ':' || code == ';'; }

// Of its box, in squares of the x-height; 0 unknown.
f32 size_of(const WORD_ENTRY& entry) {
  const CLUMP& clump = *entry.letter->first_clump;
  const auto x_height = static_cast<f32>(clump.baseline - clump.x_line);
  const I2BOX& box = entry.letter->box;
  return x_height > 0 ? static_cast<f32>(box.width() * box.height()) / (x_height * x_height) : 0;
}

// An apostrophe rises above the small letters.
bool hangs_low(const WORD_ENTRY& entry) { return entry.letter->box.y0 >= entry.letter->first_clump->x_line; }

// The middle one; 0 when there are too few.
f32 middle_of(std::vector<f32> sizes, std::size_t enough) {
  if (sizes.size() < enough) return 0;
  const auto middle = sizes.begin() + std::ssize(sizes) / 2;
  std::ranges::nth_element(sizes, middle);
  return *middle;
}

// The usual size of those inside words. Where there are few, that of all beside words: single quotes look the same.
f32 usual_apostrophe(std::span<POLY_REGN* const> regions) {
  constexpr std::size_t ENOUGH = 3, ENOUGH_QUOTES = 6;
  std::vector<f32> inside, all;
  for_chosen_words(regions, [&inside, &all](const CHOSEN_WORD& word) {
    const std::vector<WORD_ENTRY>& entries = word.reading.entries;
    for (std::size_t i = 0; i < entries.size() && entries.size() > 1; ++i) {
      if (!is_apostrophe(entries[i])) continue;
      all.push_back(size_of(entries[i]));
      if (i > 0 && i + 1 < entries.size() && says_letter(entries[i - 1]) && says_letter(entries[i + 1]))
        inside.push_back(all.back());
    }
  });
  const f32 usual = middle_of(std::move(inside), ENOUGH);
  return usual > 0 ? usual : middle_of(std::move(all), ENOUGH_QUOTES);
}

// Its longer side, in x-heights.
f32 length_of(const WORD_ENTRY& entry) {
  const CLUMP& clump = *entry.letter->first_clump;
  const I2BOX& box = entry.letter->box;
  const i32 x_height = clump.baseline - clump.x_line;
  return x_height > 0 ? static_cast<f32>(std::max(box.width(), box.height())) / static_cast<f32>(x_height) : 0;
}

// The usual length or size of the full stops that end words.
f32 usual_stop(std::span<POLY_REGN* const> regions, f32 (*measure)(const WORD_ENTRY&)) {
  constexpr std::size_t ENOUGH = 5;
  std::vector<f32> found;
  for_chosen_words(regions, [&found, measure](const CHOSEN_WORD& word) {
    const std::vector<WORD_ENTRY>& entries = word.reading.entries;
    if (entries.size() > 1 && code_of(entries.back()) == '.' && says_letter(entries[entries.size() - 2]))
      found.push_back(measure(entries.back()));
  });
  return middle_of(std::move(found), ENOUGH);
}

// Where dirt seldom falls, and decimal points stand.
bool is_between_figures(const std::vector<WORD_ENTRY>& entries, std::size_t at) {
  return at > 0 && at + 1 < entries.size() && ChrUIsDigit(code_of(entries[at - 1])) &&
         ChrUIsDigit(code_of(entries[at + 1]));
}

// In faint print the end of a "t" or a "c" comes off. It lies beside the letter as no mark does: a full stop stands on
// the line and is as wide as high, a comma hangs below it.
bool is_end_of_letter(const std::vector<WORD_ENTRY>& entries, std::size_t at) {
  constexpr i32 PART = 10;  // of the x-height
  if (at == 0 || !says_letter(entries[at - 1]) || !is_one_of(code_of(entries[at]), u".,")) return false;
  const I2BOX &box = entries[at].letter->box, &letter = entries[at - 1].letter->box;
  const CLUMP& clump = *entries[at].letter->first_clump;
  const i32 rise = clump.baseline - box.y1;
  return box.x0 < letter.x1 &&
         (PART * rise >= clump.baseline - clump.x_line || (rise >= 0 && 2 * box.height() >= 3 * box.width()));
}

// Full stops are the smallest marks that are printed: what is much smaller is dirt, whatever it was read as.
// `stop`: the size of those around, 0 unknown. Dots in a row may be smaller.
bool is_speck(const std::vector<WORD_ENTRY>& entries, std::size_t at, f32 stop) {
  constexpr std::u16string_view MARKS = u",;:'\"`\u2018\u2019\u201c\u201d\u2022*\u00ab\u00bb";
  constexpr f32 WORN = 0.35f, SMALL = 0.5f;
  if (is_end_of_letter(entries, at)) return true;
  const u16 code = code_of(entries[at]);
  const auto is_dot = [&entries](std::size_t i) { return i < entries.size() && code_of(entries[i]) == '.'; };
  if (code == '.' && (is_dot(at + 1) || (at > 0 && is_dot(at - 1)) || is_between_figures(entries, at))) return false;
  const bool ends_word = at > 0 && at + 1 == entries.size();
  const f32 part = code == '.' || code == '-'                                   ? WORN
                   : is_one_of(code, MARKS) || (ends_word && ChrUIsAlNum(code)) ? SMALL
                                                                                : 0;
  return part > 0 && size_of(entries[at]) < part * stop;
}

// What a sign at the end of a word or inside a number must be that is too low for any letter or figure: a blot is the
// full stop of a worn type, and a flat one the hyphen. 0: it is none. Raised figures and letters are higher than flat.
u16 mark_of_low_letter(const WORD_CHOICE& reading, std::size_t at) {
  constexpr f32 LOWEST_LETTER = 0.68f, SURELY_NONE = 0.5f;  // x-heights
  constexpr f32 FLAT = 1.4f, ON_LINE = 0.1f, POINT = 0.4f;
  const bool ends_word = at > 0 && at + 1 == reading.entries.size(), is_point = is_between_figures(reading.entries, at);
  const u16 code = code_of(reading.entries[at]);
  if (is_point ? code == '.' || code == ',' : !ends_word || !ChrUIsAlNum(code)) return 0;
  const LETTER_REC& letter = *reading.entries[at].letter;
  const CLUMP& clump = *letter.first_clump;
  const I2BOX& box = letter.box;
  const auto x_height = static_cast<f32>(clump.baseline - clump.x_line);
  const auto width = static_cast<f32>(box.width()), height = static_cast<f32>(box.height());
  const f32 highest = reading.origin == WORD_CHOICE::SYS_DICT ? SURELY_NONE : LOWEST_LETTER;
  if (letter.clump_count != 1 || height >= highest * x_height) return 0;
  const bool is_on_line = std::abs(static_cast<f32>(box.y1 - clump.baseline)) <= ON_LINE * x_height;
  if (is_point) return is_on_line && std::max(width, height) < POINT * x_height ? '.' : 0;
  if (width >= FLAT * height) return '-';
  return is_on_line && height <= FLAT * width ? '.' : 0;
}

void drop_specks(std::span<POLY_REGN* const> regions) {
  constexpr f32 LARGEST = 0.12f;  // of print. Typed ones are larger, and may stand below a printed head
  const f32 usual = std::min(usual_stop(regions, size_of), LARGEST);
  for (POLY_REGN* region : regions) {
    const f32 own = usual_stop({&region, 1}, size_of), stop = own > 0 ? own : usual;
    for_chosen_words({&region, 1}, [stop](const CHOSEN_WORD& word) {
      WORD_CHOICE& reading = word.reading;
      if (reading.entries.size() == 1 && is_speck(reading.entries, 0, stop) &&
          lp_may_discard(word.region, word.alternative))
        word_alt_set_flag(word.alternative, WORD_ALT::JUNK);
      for (std::size_t i = 0; i < reading.entries.size() && reading.entries.size() > 1; ++i)
        if (const u16 mark = mark_of_low_letter(reading, i); mark && is_between_figures(reading.entries, i))
          read_letter_as(reading, i, mark);
        else if (is_speck(reading.entries, i, stop))
          read_letter_as(reading, i, CODE_NULL);
        else if (mark)
          read_letter_as(reading, i, mark);
    });
  }
}

// Commas begin above the baseline, with a full stop. What begins on it belongs to the next line, or to nothing; so do
// full stops below it.
bool lies_below_line(const WORD_ENTRY& entry) {
  const CLUMP& clump = *entry.letter->first_clump;
  const i32 x_height = clump.baseline - clump.x_line, highest = code_of(entry) == ',' ? -x_height / 10 : x_height / 8;
  return entry.letter->box.y0 - clump.baseline > highest;
}

// A hyphen is a third as long as small letters are high, and lies in their middle.
bool may_be_hyphen(const WORD_ENTRY& entry) {
  const CLUMP& clump = *entry.letter->first_clump;
  const I2BOX& box = entry.letter->box;
  const i32 x_height = clump.baseline - clump.x_line;
  return 3 * box.width() >= x_height && 20 * (clump.baseline - box.y0) >= 9 * x_height;
}

// As those inside the page's words do, if there are some. `usual`: their size.
bool looks_like_apostrophe(const WORD_ENTRY& entry, f32 usual) {
  constexpr f32 LEAST = 0.7f, MOST = 1.5f;
  const f32 size = size_of(entry);
  return size >= LEAST * usual && size <= MOST * usual && !hangs_low(entry);
}

// Whether a quotation that begins with the word comes to its end. One that the block cuts short may.
bool is_closed(const CHOSEN_WORD& word) {
  constexpr std::size_t LONGEST = 40, SHORTEST = 8;  // words
  const std::vector<REGION_WORD>& words = word.region.chosen_words;
  const std::size_t end = std::min(words.size(), word.at + LONGEST);
  for (std::size_t i = word.at; i < end; ++i) {
    if (!words[i].reading) continue;
    std::u16string_view text = words[i].reading->text;
    while (text.size() > 1 && ChrUIsPunct(text.back()) && !is_apostrophe(text.back())) text.remove_suffix(1);
    if (text.size() > 1 && is_apostrophe(text.back())) return true;
  }
  return end < word.at + SHORTEST;
}

// Brackets open before what they hold, and close in the same word when they open inside it: "document[s]".
bool is_lost_bracket(const std::vector<WORD_ENTRY>& entries, std::size_t at) {
  const u16 own = code_of(entries[at]);
  const auto closes = [](const WORD_ENTRY& entry) { return is_one_of(code_of(entry), u"]}"); };
  if (closes(entries[at])) return at == 0 && says_letter(entries[1]);
  if (at == 0 || !is_one_of(own, u"[{")) return false;
  const bool follows_text = says_letter(entries[at - 1]) || code_of(entries[at - 1]) == '.';
  return follows_text && (at + 1 == entries.size() || says_letter(entries[at + 1])) &&
         std::none_of(entries.begin() + static_cast<std::ptrdiff_t>(at), entries.end(), closes);
}

// Before a number, which is hardly ever quoted, and with no other one behind it.
bool is_lost_quotation_mark(const CHOSEN_WORD& word) {
  constexpr std::u16string_view MARKS = u"\"\u201c\u201d\u201e";
  constexpr std::size_t LONGEST = 20;  // words
  if (!is_one_of(code_of(word.reading.entries[0]), MARKS) || !ChrUIsDigit(code_of(word.reading.entries[1])))
    return false;
  const std::vector<REGION_WORD>& words = word.region.chosen_words;
  for (std::size_t i = word.at; i < std::min(words.size(), word.at + LONGEST); ++i)
    if (words[i].reading && words[i].reading->text.find_first_of(MARKS, i == word.at) != std::u16string::npos)
      return false;
  return true;
}

// Whether the mark is none of this word's, by its place and size. `apostrophe`: the size of the page's, `stop`: the
// length of its full stops.
bool is_stray_mark(const CHOSEN_WORD& word, std::size_t at, f32 apostrophe, f32 stop) {
  constexpr f32 SMALL = 0.75f;
  const std::vector<WORD_ENTRY>& entries = word.reading.entries;
  const auto code = [&entries](std::size_t i) { return i < entries.size() ? code_of(entries[i]) : u16{0}; };
  const u16 own = code(at), next = code(at + 1), before = at > 0 ? code(at - 1) : u16{0};
  if (at == 0 && is_apostrophe(own))
    return ChrUIsAlpha(next) && !looks_like_apostrophe(entries[at], apostrophe) && !is_closed(word);
  if (own == '-' && at == 0) return ChrUIsAlpha(next) && !may_be_hyphen(entries[at]);
  if (is_lost_bracket(entries, at) || (at == 0 && is_lost_quotation_mark(word))) return true;
  if (own != '.' && !parts_sentence(own)) return false;
  // A word that goes on in the next line ends with its hyphen.
  if (at + 1 == entries.size() && at > 1 && before == '-') return ChrUIsLower(code(at - 2));
  if (own != '.' && own != ',') return false;
  if (lies_below_line(entries[at])) return true;
  const bool is_inside = ChrUIsAlpha(before) && ChrUIsLower(next);
  const bool is_ahead = at == 0 && own == '.' && ChrUIsAlpha(next);
  return (is_inside || is_ahead) && length_of(entries[at]) < SMALL * stop;
}

}  // namespace

void drop_stray_edge_marks(std::span<POLY_REGN* const> regions) {
  constexpr f32 SMALL = 0.5f;
  drop_specks(regions);
  const f32 usual = usual_apostrophe(regions), stop = usual_stop(regions, length_of);
  for_chosen_words(regions, [usual, stop](const CHOSEN_WORD& word) {
    WORD_CHOICE& reading = word.reading;
    for (std::size_t i = 0; i < reading.entries.size() && reading.entries.size() > 1; ++i)
      if (is_stray_mark(word, i, usual, stop)) read_letter_as(reading, i, CODE_NULL);
    if (reading.entries.size() < 3) return;
    const std::size_t last = reading.entries.size() - 1;
    const auto is_stray = [&](std::size_t mark, std::size_t beside) {
      const WORD_ENTRY& entry = reading.entries[mark];
      return says_letter(reading.entries[beside]) && is_apostrophe(entry) &&
             (size_of(entry) < SMALL * usual || hangs_low(entry));
    };
    const bool has_stray_end = is_stray(last, last - 1);
    // No small word begins with a comma; before others one may stand for its own.
    if (is_stray(0, 1) || (code_of(reading.entries[0]) == ',' && ChrUIsLower(code_of(reading.entries[1]))))
      read_letter_as(reading, 0, CODE_NULL);
    // Nor does one end with two such marks.
    const bool has_two_ends = parts_sentence(code_of(reading.entries[last])) &&
                              parts_sentence(code_of(reading.entries[last - 1])) &&
                              says_letter(reading.entries[last - 2]);
    if (has_stray_end || has_two_ends) read_letter_as(reading, last, CODE_NULL);
  });
}

}  // namespace zenk
