#include "Engine/fcon/strokes/letter_strokes.h"

#include <algorithm>
#include <string_view>

#include "Core/ocrclass/letters/glyph_bits.h"
#include "Engine/classifiers/csel/csel_engine.h"
#include "host/image/image_ops.h"
#include "host/page/letters.h"

namespace zenk {
namespace {

constexpr i32 MOST_RUNS = 16;
constexpr i32 SLANTED = 3;  // slants from here on

// The letter's box, cut out.
GLYPH_BITS bits_of(const GALLEY_LETTER& letter, const PIXELS& image) {
  constexpr i32 WORD = 32;
  GLYPH_BITS bits;
  const i32 words = (letter.width + WORD - 1) / WORD;
  bits.width = static_cast<i16>(letter.width), bits.height = static_cast<i16>(letter.height);
  bits.row_padding = static_cast<i16>(words * WORD - letter.width);
  bits.rows.resize(static_cast<std::size_t>(words * letter.height));
  bits.size = static_cast<u32>(bits.rows.size() * sizeof(u32));
  for (i32 y = 0; y < letter.height; ++y) {
    i16 runs[MOST_RUNS][2];
    const i32 count = GetRuns(image, letter.top + y, letter.left, letter.right(), MOST_RUNS, runs);
    for (i32 i = 0; i < count; ++i)
      for (i32 x = runs[i][0] - letter.left; x < runs[i][1] - letter.left; ++x)
        bits.rows[y * words + x / WORD] |= u32{1} << (WORD - 1 - x % WORD);
  }
  return bits;
}

u8 slant_of(const GALLEY_LETTER& letter, const PIXELS& image) {
  constexpr i32 UPRIGHT = 1, MOST = 15, STEP = 32;
  const GLYPH_BITS bits = bits_of(letter, image);
  const i32 lean = csel_style_test(csel_fill_result(bits), letter.code);
  if (lean == 0) return 0;
  return static_cast<u8>(lean < 0 ? UPRIGHT : std::min(SLANTED + lean / STEP, MOST));
}

// Serifs make the foot of a stem wider than the stem.
u8 style_of(const GALLEY_LETTER& letter, const PIXELS& image) {
  constexpr std::string_view WITH_FEET = "fhiklmnprFHIKMNPRTY";  // 'p' stands on its descender
  constexpr i32 LOWEST = 14;
  if (letter.height < LOWEST || letter.code >= 128 || WITH_FEET.find(static_cast<char>(letter.code)) == WITH_FEET.npos)
    return 0;
  const auto first_run = [&](i32 y, i32(&run)[2]) {
    i16 runs[MOST_RUNS][2];
    if (!GetRuns(image, letter.top + y, letter.left, letter.right(), MOST_RUNS, runs)) return false;
    run[0] = runs[0][0], run[1] = runs[0][1];
    return true;
  };
  i32 stem = 0, foot = 0, rows = 0, run[2];
  for (i32 y = letter.height * 11 / 16; y < letter.height * 13 / 16; ++y)
    if (first_run(y, run)) stem += run[1] - run[0], ++rows;
  if (rows == 0) return 0;
  for (i32 y = letter.height - std::max(letter.height / 12, 2); y < letter.height; ++y)
    if (first_run(y, run)) foot = std::max(foot, run[1] - run[0]);
  return foot * rows * 10 > stem * 14 ? LETTER_SERIF : LETTER_SANS_SERIF;
}

}  // namespace

void judge_strokes(GALLEY_LETTER& letter, const PIXELS& image) {
  constexpr i32 NARROWEST = 2, LOWEST = 8, LARGEST = 1000;
  letter.slant = letter.style = 0;
  const bool tells =
      letter.width >= NARROWEST && letter.height >= LOWEST && std::max(letter.width, letter.height) <= LARGEST;
  if (!tells) return;
  letter.slant = slant_of(letter, image);
  // Italics end in hooks, with serifs or without.
  if (letter.slant < SLANTED) letter.style = style_of(letter, image);
}

}  // namespace zenk
