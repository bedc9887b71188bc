/*
 * Judges how well a page was read. Each word gets a place in WORD_CHANCES by dictionary, length
 * and worst letter, and the percentage there splits its length into a right and a wrong share.
 * sense_of adds to the wrong share the letters left out and the letter-sized pieces of ink on
 * which nothing was read. Ink is searched in the OCR image, whose scale differs from the page's,
 * while rows are compared in the scan, so boxes change coordinates on the way.
 */
#include "host/loading/text_sense.h"

#include <unicode/uchar.h>

#include <algorithm>
#include <iterator>
#include <vector>

#include "host/image/ink_labels.h"
#include "host/page/left_out.h"
#include "host/text/word_chances.h"

namespace zenk {

u8 kind_of_word(std::span<const LETTER> word) {
  enum { IN_NO_DICTIONARY, IN_A_DICTIONARY, WITHOUT_LETTERS, KINDS };
  constexpr std::size_t LONGER[] = {3, 6};  // characters
  constexpr u8 LESS_SURE[] = {5, 20, 50};   // of the worst one
  constexpr std::ptrdiff_t LENGTHS = std::size(LONGER) + 1, LEVELS = std::size(LESS_SURE) + 1;
  static_assert(std::size(WORD_CHANCES) == KINDS * LENGTHS * LEVELS);
  int kind = WITHOUT_LETTERS;
  u8 worst = 0;
  for (const LETTER& letter : word) {
    // One flagged letter puts the whole word in no dictionary, and nothing later takes that back:
    // the other branch replaces nothing but WITHOUT_LETTERS.
    if (letter.confidence & NOT_IN_DICTIONARY)
      kind = IN_NO_DICTIONARY;
    else if (kind == WITHOUT_LETTERS && u_isalpha(letter.code))
      kind = IN_A_DICTIONARY;
    worst = std::max<u8>(worst, letter.confidence & ~NOT_IN_DICTIONARY);
  }
  // A length equal to a limit falls into the next class: 2 gives 0, 3 gives 1, 6 gives 2. The
  // sureness goes the same way.
  const auto length = std::ranges::upper_bound(LONGER, word.size()) - std::begin(LONGER);
  const auto sureness = std::ranges::upper_bound(LESS_SURE, worst) - std::begin(LESS_SURE);
  // A dictionary word of 4 letters whose worst one has 12 gives (1 * 3 + 1) * 4 + 1 = 17.
  return static_cast<u8>((kind * LENGTHS + length) * LEVELS + sureness);
}

f32 chance_of(std::span<const LETTER> word) { return static_cast<f32>(WORD_CHANCES[kind_of_word(word)]) / 100; }

namespace {

// The parts of an image that letters cover.
class READ_CELLS {
 public:
  READ_CELLS(const CImage& ink)
      : columns_(ink.width / SIZE + 1),
        rows_(ink.height / SIZE + 1),
        are_read_(static_cast<std::size_t>(columns_) * static_cast<std::size_t>(rows_)) {}

  void add(const tagRECT& letter) {
    // Both ends count: a letter from row 10 to row 17 covers the cells 1 and 2.
    for (i32 y = letter.top / SIZE; y <= std::min(letter.bottom / SIZE, rows_ - 1); ++y)
      for (i32 x = letter.left / SIZE; x <= std::min(letter.right / SIZE, columns_ - 1); ++x)
        are_read_[place(x, y)] = true;
  }
  bool have_middle_of(const tagRECT& box) const {
    return are_read_[place((box.left + box.right) / 2 / SIZE, (box.top + box.bottom) / 2 / SIZE)];
  }

 private:
  static constexpr i32 SIZE = 8;  // pixels

  std::size_t place(i32 x, i32 y) const { return static_cast<std::size_t>(y * columns_ + x); }

  i32 columns_, rows_;
  std::vector<bool> are_read_;
};

tagRECT scaled(const tagRECT& box, f64 scale) {
  const auto by_scale = [scale](i32 side) { return static_cast<i32>(side * scale); };
  return {by_scale(box.left), by_scale(box.top), by_scale(box.right), by_scale(box.bottom)};
}

// The pieces of ink that have the size of the page's letters, where none was read. There are next to none of them on a
// page that was read well.
std::vector<tagRECT> unread_letters(CPage& page) {
  const CImage* const ink = page.GetImage(IMAGE_OCR);
  if (!ink || ink->bpp != 1) return {};
  const f64 scale = page.GetEnhRatePre2Ocr();
  READ_CELLS read(*ink);
  std::vector<i32> heights;
  for (const LETTER& letter : page.GetLetters().letters()) {
    if (letter.code == ' ') continue;
    const tagRECT box = scaled(rect_of(letter), scale);
    read.add(box), heights.push_back(box.height());
  }
  // Without a read letter there is no height to compare the ink with.
  if (heights.empty()) return {};
  const auto middle = heights.begin() + static_cast<std::ptrdiff_t>(heights.size() / 2);
  // The median, so that a few headings or specks do not shift what passes for a letter.
  std::ranges::nth_element(heights, middle);
  // With a middle height of 20 pixels, boxes 14 to 30 high and 4 to 30 wide pass.
  const auto is_letter = [height = static_cast<f32>(*middle)](const tagRECT& box) {
    constexpr f32 LOWEST = 0.7f, HIGHEST = 1.5f, NARROWEST = 0.2f, WIDEST = 1.5f;  // of that height
    const f32 own_height = static_cast<f32>(box.height()) / height, width = static_cast<f32>(box.width()) / height;
    return own_height >= LOWEST && own_height <= HIGHEST && width >= NARROWEST && width <= WIDEST;
  };
  std::vector<tagRECT> unread;
  // Back to the page's scale, because the caller asks for their rows as it does for read letters.
  for (const tagRECT& box : INK_LABELS(*ink).boxes())
    if (is_letter(box) && !read.have_middle_of(box)) unread.push_back(scaled(box, 1 / scale));
  return unread;
}

}  // namespace

f64 row_in_scan(const CPage& page, const tagRECT& box) {
  f64 x = (box.left + box.right) / 2.0, y = (box.top + box.bottom) / 2.0;
  page.TransPre2Or(x, y);
  return y;
}

TEXT_SENSE sense_of(CPage& page, const SCAN_ROWS& rows, i32 first) {
  TEXT_SENSE sense;
  const auto counts = [&](const tagRECT& box) { return rows.have(first + row_in_scan(page, box)); };
  for_each_word(page.GetLetters(), [&](std::span<const LETTER> word) {
    // The first letter decides for the whole word, so a word is never split between two ranges of
    // rows.
    if (!counts(rect_of(word.front()))) return;
    const f32 length = static_cast<f32>(word.size()), chance = chance_of(word);
    // A word of 5 letters with a chance of 0.8 adds 4 to right and 1 to wrong.
    sense.right += chance * length, sense.wrong += (1 - chance) * length;
  });
  for (const LETTER& letter : page.GetLetters().letters())
    if (left_out_before(letter) > 0 && counts(rect_of(letter)))
      sense.wrong += static_cast<f32>(left_out_before(letter));
  sense.wrong += static_cast<f32>(std::ranges::count_if(unread_letters(page), counts));
  return sense;
}

}  // namespace zenk
