/*
 * Cuts the page's letters into words, lets the letters vote on face and style, and gives each word
 * a size in points. `WORDS` measures while it is constructed; `run` asks for the sizes afterwards,
 * since they rest on all words of the page.
 */
#include "host/page/word_fonts.h"

#include <algorithm>
#include <span>

#include "host/page/page.h"
#include "host/page/turned_letters.h"

namespace zenk {
namespace {

// Fixed pitch is asked first, so it wins over serifs on the same letter.
FACE face_of(u16 attributes) {
  if (attributes & LETTER_FIXED_PITCH) return FACE::fixed;
  if (attributes & LETTER_SERIF) return FACE::serif;
  return attributes & LETTER_SANS_SERIF ? FACE::sans : FACE::unknown;
}

class WORDS {
 public:
  WORDS(const CLetterCont& container, tagSIZE page, i32 resolution)
      : container_(container), page_(page), types_(resolution) {
    const std::vector<LETTER>& letters = container.letters();
    for (std::size_t i = 0, first = 0; i < letters.size(); ++i) {
      const bool is_space = letters[i].code == SPACE_CODE;
      if (!is_space && i + 1 < letters.size() && !(letters[i].marks & (MARK_WORD_END | MARK_LINE_END))) continue;
      // A space ends a word without being part of it, while a letter with an end mark is part. Two
      // spaces in a row give an empty range, which is skipped.
      if (const std::size_t end = is_space ? i : i + 1; end > first)
        add(std::span(letters).subspan(first, end - first));
      first = i + 1;
    }
  }

  // Moves the words out, so it serves for one call. `sizes_` and `words_` run in step.
  std::vector<WORD_FONT> run() {
    for (std::size_t i = 0; i < words_.size(); ++i) words_[i].points = types_.points(words_[i].face, sizes_[i]);
    return std::move(words_);
  }

 private:
  void add(std::span<const LETTER> letters) {
    WORD_FONT word{.box = {letters[0].left, letters[0].top, letters[0].left, letters[0].top}};
    i32 bold = 0, italic = 0, underlined = 0, faces[4] = {};
    std::vector<i16> sizes;
    std::vector<LETTER> upright;
    for (const LETTER& letter : letters) {
      // The type is measured on the turned copy; the box is that of the letter as it stands on the
      // page.
      upright.push_back(upright_letter(letter, page_));
      word.text += static_cast<char16_t>(letter.code);
      word.box.left = std::min<i32>(word.box.left, letter.left);
      word.box.top = std::min<i32>(word.box.top, letter.top);
      word.box.right = std::max(word.box.right, letter.left + letter.width);
      word.box.bottom = std::max(word.box.bottom, letter.top + letter.height);
      bold += letter.attributes & LETTER_BOLD ? 1 : 0;
      italic += letter.attributes & LETTER_ITALIC ? 1 : 0;
      underlined += letter.attributes & LETTER_UNDERLINED ? 1 : 0;
      ++faces[static_cast<int>(face_of(letter.attributes))];
      sizes.push_back(letter.size);
    }
    // More than half is needed: 3 letters of 4, or 3 of 5. Colours come from the middle letter.
    const std::ptrdiff_t half = std::ssize(letters) / 2;
    word.colour = container_.colour(letters[half].fg_colour), word.ground = container_.colour(letters[half].bg_colour);
    word.bold = bold > half, word.italic = italic > half, word.underlined = underlined > half;
    // A tie goes to the face that comes first in the enum, so `unknown` wins over the others.
    word.face = static_cast<FACE>(std::ranges::max_element(faces) - faces);
    std::ranges::nth_element(sizes, sizes.begin() + half);
    types_.add(upright, word.face, sizes[half]);
    sizes_.push_back(sizes[half]);
    words_.push_back(std::move(word));
  }

  const CLetterCont& container_;
  const tagSIZE page_;
  std::vector<WORD_FONT> words_;
  std::vector<i16> sizes_;  // of each word: how high its capitals are
  TYPE_SIZES types_;
};

}  // namespace

const char* face_name(FACE face) {
  constexpr const char* NAMES[] = {"?", "serif", "sans", "fixed"};
  return NAMES[static_cast<int>(face)];
}

std::vector<WORD_FONT> word_fonts(CPage& page) {
  const CImage* image = page.GetImage(IMAGE_OCR);
  // Without an image the resolution is 0, and each word gets 0 points.
  return image ? WORDS(page.GetLetters(), {image->width, image->height}, image->y_res).run()
               : WORDS(page.GetLetters(), {}, 0).run();
}

}  // namespace zenk
