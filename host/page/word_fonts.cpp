#include "host/page/word_fonts.h"

#include <algorithm>
#include <map>
#include <span>
#include <string_view>

#include "host/page/page.h"

namespace zenk {
namespace {

constexpr u16 SPACE = 32;

bool is_one_of(u16 code, std::u16string_view list) { return list.find(static_cast<char16_t>(code)) != list.npos; }

FACE face_of(u16 attributes) {
  if (attributes & LETTER_FIXED_PITCH) return FACE::fixed;
  if (attributes & LETTER_SERIF) return FACE::serif;
  return attributes & LETTER_SANS_SERIF ? FACE::sans : FACE::unknown;
}

struct MEAN {
  i64 sum = 0, count = 0;
  void add(i32 value) { sum += value, ++count; }
  f64 value() const { return count ? static_cast<f64>(sum) / static_cast<f64>(count) : 0; }
};

// The letters of one face and height. Their size is what capitals, and what ascenders with descenders, take of it in
// usual fonts; in fixed pitch it is the width of a cell.
struct TYPE {
  MEAN capitals, ascenders, descenders, cells;

  void add(const LETTER& letter, const LETTER* next) {
    if (is_one_of(letter.code, u"BDEFHIKLMNPRTXZ")) capitals.add(letter.height);
    if (is_one_of(letter.code, u"bdhkl")) ascenders.add(letter.height);
    if (is_one_of(letter.code, u"pq")) descenders.add(letter.top + letter.height - letter.baseline);
    if (next) cells.add(2 * (next->left - letter.left) + next->width - letter.width);
  }

  f64 pixels(FACE face, i32 cap_height) const {
    struct SHARES {
      f64 capital, ascender_to_descender;
    };
    constexpr SHARES USUAL[] = {{0.69, 0.94}, {0.675, 0.94}, {0.71, 0.935}, {0.61, 0.84}};  // by face
    constexpr f64 CELL = 0.6;
    constexpr i64 ENOUGH = 10;
    if (face == FACE::fixed && cells.count >= ENOUGH) return cells.value() / 2 / CELL;
    const SHARES usual = USUAL[static_cast<int>(face)];
    const f64 by_capitals = (capitals.count ? capitals.value() : cap_height) / usual.capital;
    if (ascenders.count < ENOUGH || descenders.count < ENOUGH / 2) return by_capitals;
    return (by_capitals + (ascenders.value() + descenders.value()) / usual.ascender_to_descender) / 2;
  }
};

class WORDS {
 public:
  explicit WORDS(const std::vector<LETTER>& letters) {
    for (std::size_t i = 0, first = 0; i < letters.size(); ++i) {
      const bool is_space = letters[i].code == SPACE;
      if (!is_space && i + 1 < letters.size() && !(letters[i].marks & (MARK_WORD_END | MARK_LINE_END))) continue;
      if (const std::size_t end = is_space ? i : i + 1; end > first)
        add(std::span(letters).subspan(first, end - first));
      first = i + 1;
    }
  }

  std::vector<WORD_FONT> run(i32 resolution) {
    constexpr f64 POINTS_PER_INCH = 72;
    for (std::size_t i = 0; i < words_.size(); ++i)
      if (resolution > 0 && sizes_[i] > 0)
        words_[i].points =
            types_[{words_[i].face, sizes_[i]}].pixels(words_[i].face, sizes_[i]) * POINTS_PER_INCH / resolution;
    return std::move(words_);
  }

 private:
  void add(std::span<const LETTER> letters) {
    WORD_FONT word{.box = {letters[0].left, letters[0].top, letters[0].left, letters[0].top}};
    i32 bold = 0, italic = 0, underlined = 0, faces[4] = {};
    std::vector<i16> sizes;
    for (const LETTER& letter : letters) {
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
    const std::ptrdiff_t half = std::ssize(letters) / 2;
    word.bold = bold > half, word.italic = italic > half, word.underlined = underlined > half;
    word.face = static_cast<FACE>(std::ranges::max_element(faces) - faces);
    std::ranges::nth_element(sizes, sizes.begin() + half);
    const i16 size = sizes[half];
    TYPE& type = types_[{word.face, size}];
    for (std::size_t i = 0; i < letters.size(); ++i)
      type.add(letters[i], i + 1 < letters.size() ? &letters[i + 1] : nullptr);
    words_.push_back(std::move(word));
    sizes_.push_back(size);
  }

  std::vector<WORD_FONT> words_;
  std::vector<i16> sizes_;  // of each word: how high its capitals are
  std::map<std::pair<FACE, i16>, TYPE> types_;
};

}  // namespace

const char* face_name(FACE face) {
  constexpr const char* NAMES[] = {"?", "serif", "sans", "fixed"};
  return NAMES[static_cast<int>(face)];
}

std::vector<WORD_FONT> word_fonts(CPage& page) {
  const CImage* image = page.GetImage(IMAGE_OCR);
  return WORDS(page.GetLetters().letters()).run(image ? image->y_res : 0);
}

}  // namespace zenk
