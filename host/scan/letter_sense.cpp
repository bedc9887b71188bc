#include "host/scan/letter_sense.h"

#include <algorithm>
#include <memory>

#include "host/text/letter_reader.h"
#include "host/text/pcc.h"

namespace zenk {

namespace {

constexpr std::size_t ENOUGH = 150;

std::vector<tagRECT> some_letters(std::span<const tagRECT> letters) {
  constexpr i32 SMALLEST = 12;  // pixels
  std::vector<tagRECT> tall;
  std::ranges::copy_if(letters, std::back_inserter(tall),
                       [](const tagRECT& box) { return box.bottom - box.top >= SMALLEST; });
  const std::size_t step = tall.size() / ENOUGH + 1;
  std::vector<tagRECT> some;
  for (std::size_t i = 0; i < tall.size(); i += step) some.push_back(tall[i]);
  return some;
}

// How likely the network's first answer is, when that is a letter. Where the letter stands in its line is not told.
f32 sense(const LetterReader& reader, const CImage& bits, const tagRECT& box, bool turned) {
  const i32 width = box.right - box.left, height = box.bottom - box.top, stride = (width + 7) / 8;
  std::vector<u8> rows(static_cast<std::size_t>(stride) * static_cast<std::size_t>(height));
  for (i32 y = 0; y < height; ++y) {
    const u8* from = bits.row(box.top + y);
    for (i32 x = 0; x < width; ++x) {
      const i32 at = box.left + x;
      if (!(from[at / 8] << at % 8 & 0x80)) continue;
      const i32 to_x = turned ? width - 1 - x : x, to_y = turned ? height - 1 - y : y;
      rows[static_cast<std::size_t>(to_y * stride + to_x / 8)] |= static_cast<u8>(0x80 >> to_x % 8);
    }
  }
  const LetterReading reading = reader.read({.width = width, .height = height, .stride = stride, .rows = rows.data()});
  const LetterAnswer& best = reading.answers[0];
  return best.letter >= LetterModel::FIRST_TEXT ? best.share : 0;
}

}  // namespace

bool reads_better_upside_down(const CImage& bits, std::span<const tagRECT> letters, const std::vector<i32>& languages) {
  constexpr f32 CLEARLY = 1.1f;
  const std::unique_ptr<const LetterReader> reader = read_letter_file(languages);
  if (!reader) return false;
  f32 upright = 0, turned = 0;
  for (const tagRECT& box : some_letters(letters)) {
    upright += sense(*reader, bits, box, false);
    turned += sense(*reader, bits, box, true);
  }
  return turned > CLEARLY * upright;
}

}  // namespace zenk
