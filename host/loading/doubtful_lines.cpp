/*
 * Sorts the lines of a page that was read into clear and doubtful ones, and wipes the clear ones
 * from a page's ink. A line counts as clear when each of its words has a high enough chance or is
 * spelt alike in another reading. The letter boxes gathered by the first step are what the second
 * erases.
 */
#include "host/loading/doubtful_lines.h"

#include <algorithm>
#include <cmath>

#include "host/loading/text_sense.h"

namespace zenk {
namespace {

// Rounds outwards so that no edge of a letter is left behind: at a scale of 1.5, sides 3 and 5
// become 4 and 8.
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

CLEAR_LINES find_clear_lines(CPage& page, std::span<const SCAN_WORDS> others) {
  constexpr f32 DOUBTFUL = 0.86f;  // chance of a word; of those that other readings mend, most have less
  constexpr u16 ENDS_LINE = MARK_ENDS & ~MARK_WORD_END;
  const f64 scale = page.GetEnhRatePre2Ocr();
  const SCAN_WORDS words(page);
  const auto is_clear_word = [&](const SCAN_WORDS::WORD& word) {
    return word.chance >= DOUBTFUL ||
           std::ranges::any_of(others, [&](const SCAN_WORDS& other) { return have_same(other, words, word); });
  };
  // Letters are added before their line is judged; one doubtful word cuts the list back to where
  // the line began.
  CLEAR_LINES clear;
  std::size_t line = 0;  // the first of its letters
  bool is_clear = true;
  for (const SCAN_WORDS::WORD& word : words.words()) {
    const std::span<const LETTER> letters = words.letters_of(word);
    for (const LETTER& letter : letters) clear.letters.push_back(in_ink(letter, scale));
    is_clear = is_clear && is_clear_word(word);
    // The last word closes its line even without a mark.
    if (&word != &words.words().back() && !(letters.back().marks & ENDS_LINE)) continue;
    if (!is_clear) clear.letters.resize(line), clear.are_all = false;
    line = clear.letters.size(), is_clear = true;
  }
  return clear;
}

// Boxes are in pixels of the ink, and images of other depths stay as they are.
void leave_out(std::span<const tagRECT> letters, CPage& page) {
  for (const int index : {IMAGE_PAGE_PARSE, IMAGE_OCR})
    if (CImage* const ink = page.GetImage(index); ink && ink->bpp == 1)
      for (const tagRECT& letter : letters) ink->ClearRect(&letter);
}

}  // namespace zenk
