#include "Engine/words/repair/address_signs.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <string>
#include <string_view>
#include <vector>

#include "Core/ocrclass/letters/clump_measures.h"
#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Engine/words/readings/chosen_text.h"
#include "host/text/characters.h"
#include "host/text/letter_shapes.h"

namespace zenk {

namespace {

i32 x_height_of(const LETTER_REC& letter) { return letter.first_clump->baseline - letter.first_clump->x_line; }

// How far a straight thin stroke leans to the right, by its height; 0 for every other shape. It is looked at in bands:
// brackets bulge, and letters are wider in some.
f64 slope_of_stroke(const LETTER_REC& letter) {
  constexpr std::size_t BANDS = 5;
  constexpr f64 LEAST_HEIGHT = 1.2;                         // x-heights
  constexpr f64 WIDEST = 0.3, UNEVEN = 0.12, BENT = 0.045;  // of the height
  const CLUMP& clump = *letter.first_clump;
  const f64 height = clump.box.height();
  if (letter.clump_count != 1 || clump.chop_strength || height < LEAST_HEIGHT * x_height_of(letter)) return 0;
  std::array<f64, BANDS> middles;
  f64 widest = 0, narrowest = height;
  for (std::size_t band = 0; band < BANDS; ++band) {
    const auto edge = [&](std::size_t i) {
      return clump.box.y0 + static_cast<i32>(height * static_cast<f64>(i) / BANDS);
    };
    I2BOX part{32767, 0, -32767, 0};
    clump_x_extent_in_yband(clump, edge(band), edge(band + 1), part);
    if (part.x0 >= part.x1) return 0;
    middles[band] = (part.x0 + part.x1) * 0.5;
    widest = std::max<f64>(widest, part.width()), narrowest = std::min<f64>(narrowest, part.width());
  }
  const f64 lean = middles.front() - middles.back();
  for (std::size_t band = 1; band + 1 < BANDS; ++band) {
    const f64 on_line = middles.front() - lean * static_cast<f64>(band) / (BANDS - 1);
    if (std::abs(middles[band] - on_line) > BENT * height) return 0;
  }
  if (widest > WIDEST * height || widest - narrowest > UNEVEN * height) return 0;
  return lean / height * BANDS / (BANDS - 1);
}

bool may_be_letter(const WORD_ENTRY& entry) { return !code_of(entry) || ChrUIsAlpha(code_of(entry)); }

// A slash or a backslash; 0 for other letters. An "f" or a "J" may lean as much in italics, and nearly so elsewhere.
u16 slash_of(const CHOSEN_WORD& word, std::size_t at) {
  constexpr f64 LEAST_SLOPE = 0.31, LEAST_IN_WORD = 0.4;
  const std::vector<WORD_ENTRY>& entries = word.reading.entries;
  const f64 slope = slope_of_stroke(*entries[at].letter);
  if (slope <= -LEAST_SLOPE) return '\\';
  const bool may_slant = is_one_of(code_of(entries[at]), u"fJIl1");
  if (may_slant && word_alt_test_flag(word.alternative, WORD_ALT::ITALIC)) return 0;
  return slope >= (may_slant && std::ranges::all_of(entries, may_be_letter) ? LEAST_IN_WORD : LEAST_SLOPE) ? '/' : 0;
}

// Flat and on the line. One that stands between letters is none of the strokes below a word.
bool is_underscore(const std::vector<WORD_ENTRY>& entries, std::size_t at) {
  constexpr f64 LEAST_WIDTH = 0.6, HIGHEST = 0.15;  // x-heights
  const LETTER_REC& letter = *entries[at].letter;
  const I2BOX& box = letter.box;
  const f64 x_height = x_height_of(letter);
  return at > 0 && at + 1 < entries.size() && !ChrUIsDigit(code_of(entries[at])) && box.width() >= 4 * box.height() &&
         box.width() >= LEAST_WIDTH * x_height && letter.first_clump->baseline - box.y0 <= HIGHEST * x_height;
}

// The halves of one that was cut: two would fill two cells.
void join_underscores(WORD_CHOICE& reading) {
  constexpr f64 WIDEST = 1.75;  // x-heights
  const std::vector<WORD_ENTRY>& entries = reading.entries;
  for (std::size_t i = 1; i < entries.size(); ++i) {
    if (code_of(entries[i - 1]) != '_' || code_of(entries[i]) != '_') continue;
    const LETTER_REC &left = *entries[i - 1].letter, &right = *entries[i].letter;
    if (right.box.x1 - left.box.x0 <= WIDEST * x_height_of(left)) read_letter_as(reading, i, CODE_NULL);
  }
}

// A "hyphen" on the line, no wider than high.
bool is_stop(const std::vector<WORD_ENTRY>& entries, std::size_t at) {
  constexpr f64 OFF_LINE = 0.12, HIGHEST = 0.5;  // x-heights
  const LETTER_REC& letter = *entries[at].letter;
  const I2BOX& box = letter.box;
  const f64 x_height = x_height_of(letter);
  return code_of(entries[at]) == '-' && at > 0 && at + 1 < entries.size() && 2 * box.width() <= 3 * box.height() &&
         std::abs(letter.first_clump->baseline - box.y1) <= OFF_LINE * x_height &&
         letter.first_clump->baseline - box.y0 <= HIGHEST * x_height;
}

// The second "e" of "mikeeexample.org": it is taller than small letters are, and the word has the end of an address.
void read_at_sign(WORD_CHOICE& reading) {
  constexpr f64 LEAST_HEIGHT = 1.3;  // x-heights
  constexpr std::size_t LONGEST_END = 4;
  const std::vector<WORD_ENTRY>& entries = reading.entries;
  std::size_t end = entries.size();
  while (end > 0 && !ChrUIsAlpha(code_of(entries[end - 1]))) --end;
  std::size_t dot = end;
  while (dot > 0 && ChrUIsLower(code_of(entries[dot - 1]))) --dot;
  if (dot == 0 || code_of(entries[dot - 1]) != '.' || end - dot < 2 || end - dot > LONGEST_END) return;
  for (std::size_t i = 1; i + 2 < dot; ++i) {
    const WORD_ENTRY& entry = entries[i];
    if (code_of(entry) == '/' || code_of(entry) == '@') return;
    if (is_one_of(code_of(entry), u"ea©®") && entry.letter->box.height() >= LEAST_HEIGHT * x_height_of(*entry.letter))
      return read_letter_as(reading, i, '@');
  }
}

// Behind "https:" stand two slashes, whatever they look like together.
void read_slashes_of_scheme(WORD_CHOICE& reading) {
  const std::vector<WORD_ENTRY>& entries = reading.entries;
  std::u16string text;
  for (std::size_t i = 0; i + 1 < entries.size() && code_of(entries[i]) != '/'; ++i) {
    if (code_of(entries[i]) == ':' && (text.ends_with(u"http") || text.ends_with(u"https") || text.ends_with(u"ftp")))
      return is_one_of(code_of(entries[i + 1]), u"HNMWU") ? read_letter_as(reading, i + 1, u"//") : void();
    text += static_cast<char16_t>(code_of(entries[i]));
  }
}

// Lines of programs close each bracket. In small type "])" comes as one letter, "bake[28D;", and "!" as another
// bracket.
void read_open_brackets(WORD_CHOICE& reading) {
  std::u16string codes;
  for (const WORD_ENTRY& entry : reading.entries) codes += static_cast<char16_t>(code_of(entry));
  const std::size_t open = codes.find(u'[');
  if (open == codes.npos || codes.find(u']') != codes.npos) return;
  if (open == 0 && codes.size() > 2 && codes.ends_with(u')') && codes.find(u'(') == codes.npos && ChrUIsAlpha(codes[1]))
    return read_letter_as(reading, 0, '!');
  const std::size_t closing = codes.find(u'D', open);
  const bool ends = closing != codes.npos && (closing + 1 == codes.size() || codes.ends_with(u"D;"));
  if (open > 0 && ends && ChrUIsDigit(codes[closing - 1])) read_letter_as(reading, closing, u"])");
}

}  // namespace

void settle_address_signs(std::span<POLY_REGN* const> regions) {
  for_chosen_words(regions, [](const CHOSEN_WORD& word) {
    WORD_CHOICE& reading = word.reading;
    for (std::size_t i = 0; i < reading.entries.size(); ++i) {
      const u16 code = code_of(reading.entries[i]);
      if (!code || is_one_of(code, u"/\\_") || x_height_of(*reading.entries[i].letter) <= 0) continue;
      if (const u16 slash = slash_of(word, i))
        read_letter_as(reading, i, slash);
      else if (is_underscore(reading.entries, i))
        read_letter_as(reading, i, '_');
      else if (is_stop(reading.entries, i))
        read_letter_as(reading, i, '.');
    }
    join_underscores(reading);
    read_slashes_of_scheme(reading);
    read_at_sign(reading);
    read_open_brackets(reading);
  });
}

}  // namespace zenk
