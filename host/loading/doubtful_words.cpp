#include "host/loading/doubtful_words.h"

#include <algorithm>
#include <cmath>

#include "host/loading/text_sense.h"

namespace zenk {
namespace {

tagRECT in_ink(const LETTER& letter, f64 scale) {
  const tagRECT box = rect_of(letter);
  const auto low = [scale](i32 side) { return static_cast<i32>(side * scale); };
  const auto high = [scale](i32 side) { return static_cast<i32>(std::ceil(side * scale)); };
  return {low(box.left), low(box.top), high(box.right), high(box.bottom)};
}

bool have_same(const SCAN_WORDS& other, const SCAN_WORDS& words, const SCAN_WORDS::WORD& word) {
  const SCAN_WORDS::WORD* const there = other.word_at(word);
  return there &&
         std::ranges::equal(other.letters_of(*there), words.letters_of(word), {}, &LETTER::code, &LETTER::code);
}

}  // namespace

CLEAR_WORDS find_clear_words(CPage& page, std::span<const SCAN_WORDS> others) {
  constexpr f32 DOUBTFUL = 0.92f;        // chance of a word; of those that other readings mend, most have less
  constexpr std::size_t NEIGHBOURS = 2;  // on each side, that show how high its letters stand and how far apart
  constexpr u16 ENDS_LINE = MARK_ENDS & ~MARK_WORD_END;
  const SCAN_WORDS own(page);
  const std::vector<SCAN_WORDS::WORD>& words = own.words();
  const auto is_clear = [&](const SCAN_WORDS::WORD& word) {
    return word.chance >= DOUBTFUL ||
           std::ranges::any_of(others, [&](const SCAN_WORDS& other) { return have_same(other, own, word); });
  };
  const auto ends_line = [&](std::size_t i) { return (own.letters_of(words[i]).back().marks & ENDS_LINE) != 0; };
  std::vector<bool> are_wanted(words.size());
  CLEAR_WORDS clear;
  for (std::size_t i = 0; i < words.size(); ++i) {
    if (is_clear(words[i])) continue;
    clear.are_all = false;
    std::size_t first = i, last = i;
    while (first > 0 && i - first < NEIGHBOURS && !ends_line(first - 1)) --first;
    while (last + 1 < words.size() && last - i < NEIGHBOURS && !ends_line(last)) ++last;
    for (std::size_t near = first; near <= last; ++near) are_wanted[near] = true;
  }
  const f64 scale = page.GetEnhRatePre2Ocr();
  for (std::size_t i = 0; i < words.size(); ++i)
    if (!are_wanted[i])
      for (const LETTER& letter : own.letters_of(words[i])) clear.letters.push_back(in_ink(letter, scale));
  return clear;
}

void leave_out(std::span<const tagRECT> letters, CPage& page) {
  for (const int index : {IMAGE_PAGE_PARSE, IMAGE_OCR})
    if (CImage* const ink = page.GetImage(index); ink && ink->bpp == 1)
      for (const tagRECT& letter : letters) ink->ClearRect(&letter);
}

}  // namespace zenk
