// Drawn letters in the form in which the engine puts them to its classifiers.
#pragma once

#include <cmath>

#include "Core/ocrclass/letters/glyph_bits.h"
#include "drawn/letter_samples.h"

namespace zenk::train {

// Lines lie on whole rows, as the engine has them; the descender line is not known.
inline GLYPH_BITS bits_of(const drawn::LetterSample& sample) {
  constexpr i32 WORD_BYTES = 4;
  const i32 words = (sample.stride() + WORD_BYTES - 1) / WORD_BYTES;
  GLYPH_BITS bits;
  bits.width = static_cast<i16>(sample.width), bits.height = static_cast<i16>(sample.height);
  bits.rows.resize(static_cast<size_t>(words * sample.height));
  for (i32 y = 0; y < sample.height; ++y)
    for (i32 i = 0; i < sample.stride(); ++i)
      bits.rows[static_cast<size_t>(y * words + i / WORD_BYTES)] |=
          static_cast<u32>(sample.rows[y * sample.stride() + i]) << (24 - i % WORD_BYTES * 8);
  if (sample.x_height <= 0) return bits;
  const auto row = [&](f32 height) { return static_cast<i16>(std::lround(sample.baseline - height)); };
  bits.baseline = bits.descender_line = row(0), bits.x_line = row(sample.x_height),
  bits.cap_line = row(sample.cap_height);
  bits.line_flags = bits.baseline != bits.x_line ? 0xff : 0;
  return bits;
}

}  // namespace zenk::train
