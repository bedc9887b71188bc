#include "host/loading/better_words.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "host/loading/text_sense.h"

namespace zenk {
namespace {

// Or two of a line.
struct WORD {
  std::size_t first = 0, end = 0;  // letters
  tagRECT box;                     // on its page
  // In the scan, along its line and across it.
  bool runs_down = false;  // or up
  f64 from = 0, to = 0, row = 0, height = 0;
  f32 chance = 0;  // to be right
};

std::vector<WORD> words_of(CPage& page, i32 first_row) {
  std::vector<WORD> words;
  const std::vector<LETTER>& letters = page.GetLetters().letters();
  for_each_word(page.GetLetters(), [&](std::span<const LETTER> letters_of_word) {
    const std::size_t first = static_cast<std::size_t>(letters_of_word.data() - letters.data());
    WORD word{.first = first, .end = first + letters_of_word.size(), .box = rect_of(letters_of_word.front())};
    for (const LETTER& letter : letters_of_word) word.box = united(word.box, rect_of(letter));
    word.chance = chance_of(letters_of_word);
    words.push_back(word);
  });
  const auto middle = [&](const LETTER& letter) {
    f64 x = letter.left + letter.width / 2.0, y = letter.top + letter.height / 2.0;
    page.TransPre2Or(x, y);
    return std::pair(x, y);
  };
  for (WORD& word : words) {
    f64 x0 = word.box.left, x1 = word.box.right, y0 = word.box.top, y1 = word.box.bottom;
    page.TransPre2Or(x0, y0), page.TransPre2Or(x1, y1);
    y0 += first_row, y1 += first_row;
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

// Each word with the next one of its line; nothing where it is the last.
std::vector<WORD> pairs_of(std::span<const WORD> words, std::span<const LETTER> letters) {
  constexpr u16 ENDS_LINE = MARK_ENDS & ~MARK_WORD_END;
  std::vector<WORD> pairs(words.size());
  for (std::size_t i = 0; i + 1 < words.size(); ++i) {
    const WORD &a = words[i], &b = words[i + 1];
    const bool is_gap_between =
        b.first == a.end + 1 && !((letters[a.end - 1].marks | letters[a.end].marks) & ENDS_LINE);
    if (!is_gap_between || a.runs_down != b.runs_down) continue;
    const f32 a_length = static_cast<f32>(a.end - a.first), b_length = static_cast<f32>(b.end - b.first);
    pairs[i] = {.first = a.first,
                .end = b.end,
                .box = united(a.box, b.box),
                .runs_down = a.runs_down,
                .from = std::min(a.from, b.from),
                .to = std::max(a.to, b.to),
                .row = (a.row + b.row) / 2,
                .height = std::max(a.height, b.height),
                .chance = (a_length * a.chance + b_length * b.chance) / (a_length + b_length)};
  }
  return pairs;
}

// The one of the other reading that stands in the place of the word, and is more likely right. They are in order of
// rows.
const WORD* surer(std::span<const WORD> others, const WORD& word) {
  const WORD* found = nullptr;
  for (auto i = std::ranges::lower_bound(others, word.row - word.height, {}, &WORD::row);
       i != others.end() && i->row < word.row + word.height; ++i)
    if (is_same_place(word, *i) && i->chance > (found ? found->chance : word.chance)) found = &*i;
  return found;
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
  result.marks = static_cast<u16>((model.marks & ~MARK_ENDS) | (letter.marks & MARK_WORD_END)), result.line_start = 0;
  result.spaces = letter.spaces;
  return result;
}

}  // namespace

i32 take_better_words(CPage& page, CPage& other, i32 first_row) {
  const std::vector<WORD> words = words_of(page, 0), pairs = pairs_of(words, page.GetLetters().letters());
  std::vector<WORD> others = words_of(other, first_row), other_pairs = pairs_of(others, other.GetLetters().letters());
  std::ranges::sort(others, {}, &WORD::row);
  std::ranges::sort(other_pairs, {}, &WORD::row);

  std::vector<LETTER> old = page.GetLetters().Detach(), letters;
  const std::vector<LETTER>& theirs = other.GetLetters().letters();
  std::size_t done = 0;
  i32 count = 0;
  for (std::size_t i = 0; i < words.size(); ++i) {
    if (words[i].first < done) continue;
    // Where one reading has a gap, the other may have none.
    const WORD& pair = pairs[i];
    const WORD* found = surer(others, words[i]);
    if (!found) found = surer(other_pairs, words[i]);
    const WORD* const joined = pair.end > pair.first ? surer(others, pair) : nullptr;
    const WORD& word = joined ? pair : words[i];
    if (joined) found = joined;
    if (!found) continue;
    letters.insert(letters.end(), old.begin() + static_cast<std::ptrdiff_t>(done),
                   old.begin() + static_cast<std::ptrdiff_t>(word.first));
    const std::size_t first = letters.size();
    for (const LETTER& letter : std::span(theirs).subspan(found->first, found->end - found->first))
      letters.push_back(moved(letter, found->box, word.box, old[word.first]));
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
