/*
 * Packs the letter's ink into 32-bit words, hands the bitmap to the csel style test with the
 * letter's code, and folds the signed lean it answers into the small slant code of the galley.
 * Boxes outside the size limits never reach the test.
 */
#include "Engine/fcon/strokes/slant_by_ink.h"

#include <algorithm>

#include "Core/ocrclass/letters/glyph_bits.h"
#include "Engine/classifiers/csel/csel_engine.h"
#include "host/image/image_ops.h"

namespace zenk {
namespace {

// The letter's box, cut out.
GLYPH_BITS bits_of(const GALLEY_LETTER& letter, const PIXELS& image) {
  constexpr i32 WORD = 32, MOST_RUNS = 16;
  GLYPH_BITS bits;
  const i32 words = (letter.width + WORD - 1) / WORD;
  bits.width = static_cast<i16>(letter.width), bits.height = static_cast<i16>(letter.height);
  // A width of 40 takes two words a row and leaves 24 bits of padding.
  bits.row_padding = static_cast<i16>(words * WORD - letter.width);
  bits.rows.resize(static_cast<std::size_t>(words * letter.height));
  bits.size = static_cast<u32>(bits.rows.size() * sizeof(u32));
  for (i32 y = 0; y < letter.height; ++y) {
    i16 runs[MOST_RUNS][2];
    const i32 count = GetRuns(image, letter.top + y, letter.left, letter.right(), MOST_RUNS, runs);
    // Run ends are exclusive, and the leftmost pixel goes to the highest bit of its word.
    for (i32 i = 0; i < count; ++i)
      for (i32 x = runs[i][0] - letter.left; x < runs[i][1] - letter.left; ++x)
        bits.rows[y * words + x / WORD] |= u32{1} << (WORD - 1 - x % WORD);
  }
  return bits;
}

}  // namespace

u8 slant_by_ink(const GALLEY_LETTER& letter, const PIXELS& image) {
  constexpr i32 NARROWEST = 2, LOWEST = 8, LARGEST = 1000, UPRIGHT = 1, SLANTED = 3, MOST = 15, STEP = 32;
  if (letter.width < NARROWEST || letter.height < LOWEST || std::max(letter.width, letter.height) > LARGEST) return 0;
  const GLYPH_BITS bits = bits_of(letter, image);
  const i32 lean = csel_style_test(csel_fill_result(bits), letter.code);
  if (lean == 0) return 0;
  // A lean of 70 gives 3 + 2 = 5; 0 stays free for unknown.
  return static_cast<u8>(lean < 0 ? UPRIGHT : std::min(SLANTED + lean / STEP, MOST));
}

}  // namespace zenk
