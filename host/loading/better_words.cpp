#include "host/loading/better_words.h"

#include <unicode/uchar.h>

#include <algorithm>
#include <cmath>
#include <vector>

namespace zenk {
namespace {

constexpr u8 NOT_IN_DICTIONARY = 0x80;  // of LETTER::confidence

struct WORD {
  std::size_t first = 0, end = 0;  // letters
  tagRECT box;                     // on its page
  // In the scan, along its line and across it.
  bool runs_down = false;  // or up
  f64 from = 0, to = 0, row = 0, height = 0;
  i32 letters = 0;
  bool is_known = true;
};

std::vector<WORD> words_of(CPage& page) {
  std::vector<WORD> words;
  const std::vector<LETTER>& letters = page.GetLetters().letters();
  bool is_open = false;
  for (std::size_t i = 0; i < letters.size(); ++i) {
    const LETTER& letter = letters[i];
    if (letter.code == ' ') {
      is_open = false;
      continue;
    }
    const tagRECT box{letter.left, letter.top, letter.left + letter.width, letter.top + letter.height};
    if (!is_open) words.push_back({.first = i, .box = box});
    WORD& word = words.back();
    word.end = i + 1;
    word.box = united(word.box, box);
    word.letters += u_isalpha(letter.code) != 0;
    word.is_known &= !(letter.confidence & NOT_IN_DICTIONARY);
    is_open = !(letter.marks & MARK_ENDS);
  }
  const auto middle = [&](const LETTER& letter) {
    f64 x = letter.left + letter.width / 2.0, y = letter.top + letter.height / 2.0;
    page.TransPre2Or(x, y);
    return std::pair(x, y);
  };
  for (WORD& word : words) {
    f64 x0 = word.box.left, x1 = word.box.right, y0 = word.box.top, y1 = word.box.bottom;
    page.TransPre2Or(x0, y0), page.TransPre2Or(x1, y1);
    const auto [first_x, first_y] = middle(letters[word.first]);
    const auto [last_x, last_y] = middle(letters[word.end - 1]);
    word.runs_down = std::abs(last_y - first_y) > std::abs(last_x - first_x);
    if (word.runs_down) std::swap(x0, y0), std::swap(x1, y1);
    word.from = std::min(x0, x1), word.to = std::max(x0, x1);
    word.row = (y0 + y1) / 2, word.height = std::abs(y1 - y0);
  }
  return words;
}

// Whether these two are one word of the scan.
bool is_same_place(const WORD& a, const WORD& b) {
  constexpr f64 NEAR = 0.5;  // of the height of the word
  const f64 near = NEAR * std::max(a.height, b.height);
  return a.runs_down == b.runs_down && std::abs(a.from - b.from) < near && std::abs(a.to - b.to) < near &&
         std::abs(a.row - b.row) < near;
}

// The letter as it stands in the word `to` instead of `from`.
LETTER moved(LETTER letter, const tagRECT& from, const tagRECT& to, const LETTER& model) {
  const auto scaled = [](i32 at, i32 start, i32 length, i32 new_start, i32 new_length) {
    return static_cast<u16>(new_start + (i64{at} - start) * new_length / std::max(length, 1));
  };
  const u16 right = scaled(letter.left + letter.width, from.left, from.width(), to.left, to.width());
  const u16 bottom = scaled(letter.top + letter.height, from.top, from.height(), to.top, to.height());
  LETTER result = model;
  result.left = scaled(letter.left, from.left, from.width(), to.left, to.width());
  result.top = scaled(letter.top, from.top, from.height(), to.top, to.height());
  result.width = static_cast<u16>(right - result.left), result.height = static_cast<u16>(bottom - result.top);
  result.code = letter.code, result.confidence = letter.confidence, result.dictionary = letter.dictionary;
  result.alternatives = 0, result.alternatives_offset = 0;
  result.marks &= static_cast<u16>(~MARK_ENDS), result.line_start = 0;
  return result;
}

}  // namespace

i32 take_better_words(CPage& page, CPage& other) {
  constexpr i32 LEAST_LETTERS = 2;
  std::vector<WORD> known = words_of(other);
  std::erase_if(known, [](const WORD& word) { return !word.is_known || word.letters < LEAST_LETTERS; });
  std::ranges::sort(known, {}, &WORD::row);

  const std::vector<WORD> words = words_of(page);
  std::vector<LETTER> old = page.GetLetters().Detach(), letters;
  const std::vector<LETTER>& theirs = other.GetLetters().letters();
  std::size_t done = 0;
  i32 count = 0;
  for (const WORD& word : words) {
    if (word.is_known || word.letters == 0) continue;
    auto found = std::ranges::lower_bound(known, word.row - word.height, {}, &WORD::row);
    while (found != known.end() && found->row < word.row + word.height && !is_same_place(word, *found)) ++found;
    if (found == known.end() || found->row >= word.row + word.height) continue;
    letters.insert(letters.end(), old.begin() + static_cast<std::ptrdiff_t>(done),
                   old.begin() + static_cast<std::ptrdiff_t>(word.first));
    const std::size_t first = letters.size();
    for (std::size_t i = found->first; i < found->end; ++i)
      letters.push_back(moved(theirs[i], found->box, word.box, old[word.first]));
    letters[first].line_start = old[word.first].line_start;
    letters.back().marks |= old[word.end - 1].marks & MARK_ENDS;
    done = word.end;
    ++count;
  }
  letters.insert(letters.end(), old.begin() + static_cast<std::ptrdiff_t>(done), old.end());
  page.GetLetters().Attach(std::move(letters));
  return count;
}

}  // namespace zenk
