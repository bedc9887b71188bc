/*
 * Converts drawn letters to the engine's images and glyphs, and measures them for training. A
 * table made beforehand gives the shape code of each character, and workers then fill one slot for
 * each letter. A slot keeps the code 0 until both the template form and the features have been
 * made, and such slots are removed at the end. Each sample therefore carries the number of its
 * letter, as its own index no longer tells it.
 */
#include "tools/train/zlv/zlv_samples.h"

#include <algorithm>
#include <map>

#include "Engine/classifiers/zlv/records/zlv_state.h"
#include "Engine/classifiers/zlv/shapes/gap_features.h"
#include "Engine/classifiers/zlv/shapes/match_sample.h"
#include "drawn/crew.h"

namespace zenk::train {

using drawn::LetterSample;
using drawn::SampleKind;

namespace {

// Ordinary print at 300 dpi. What is smaller is enlarged before it is read, and headlines look like other letters.
bool has_usual_size(const LetterSample& letter) {
  constexpr f32 LEAST_X_HEIGHT = 10, MOST_X_HEIGHT = 42;
  return letter.x_height >= LEAST_X_HEIGHT && letter.x_height <= MOST_X_HEIGHT;
}

}  // namespace

ZLV_IMAGE zlv_image_of(const LetterSample& sample) {
  ZLV_IMAGE image(sample.width, sample.height);
  // Unpacks eight pixels to a byte, the leftmost in the highest bit. Pixel 10 is in byte 1 and is
  // shifted down by 5.
  for (i32 y = 0; y < image.height; ++y)
    for (i32 x = 0; x < image.width; ++x) image.row(y)[x] = sample.rows[y * sample.stride() + x / 8] >> (7 - x % 8) & 1;
  return image;
}

ZLV_IMAGE zlv_image_of(const PIXELS& letter) {
  ZLV_IMAGE image(letter.x_size(), letter.y_size());
  for (i32 y = 0; y < image.height; ++y)
    for (i32 x = 0; x < image.width; ++x) image.row(y)[x] = letter.image_data(0, y)[x / 8] >> (7 - x % 8) & 1;
  return image;
}

ZLV_GLYPH_CONTEXT zlv_glyph_of(const LetterSample& sample) {
  // Bottom and right are the last row and column inside the image, hence one less than its size.
  ZLV_GLYPH_CONTEXT glyph{.bottom = static_cast<i16>(sample.height - 1), .right = static_cast<i16>(sample.width - 1)};
  glyph.image = zlv_image_of(sample);
  ZLV_GLYPH_PART& part = glyph.parts.emplace_back(ZLV_GLYPH_PART{.bottom = glyph.bottom, .right = glyph.right});
  for (i32 y = 0; y < sample.height; ++y)
    for (i32 x = 0; x < sample.width; ++x) {
      if (!glyph.image.row(y)[x]) continue;
      // Runs are kept row by row with both ends included: the pixels 01101 give 1 to 2 and 4 to 4.
      // The test of x keeps a run from going on into the next row, and a set pixel at the left
      // means that there is a run to extend.
      if (x > 0 && glyph.image.row(y)[x - 1])
        part.runs.back().last = static_cast<i16>(x);
      else
        part.runs.push_back({static_cast<i16>(y), static_cast<i16>(x), static_cast<i16>(x)});
    }
  return glyph;
}

std::vector<ZlvSample> measure_zlv_samples(const drawn::LetterSamples& letters, CodePage page, drawn::Crew& crew) {
  constexpr i32 LOW = 12;  // rows
  constexpr size_t TOGETHER = 1000;
  std::vector<ZlvSample> samples(letters.size());
  // Has a place for each 16-bit character, so a letter's text can be the index without a check.
  // Those that are not filled in stay 0 and are skipped.
  std::array<u16, 0x10000> codes{};
  for (u32 c = ' ' + 1; c < 0x2200; ++c) codes[c] = zlv_shape_code(page, static_cast<char16_t>(c));
  const ZLV_ENGINE engine;
  crew.run(static_cast<i32>((letters.size() + TOGETHER - 1) / TOGETHER), [&](i32 item) {
    const size_t first = static_cast<size_t>(item) * TOGETHER;
    for (size_t i = first; i < std::min(first + TOGETHER, letters.size()); ++i) {
      const LetterSample letter = letters[i];
      const bool is_letter = letter.kind == SampleKind::letter || letter.kind == SampleKind::cut;
      // One in four of the touching letters is taken, by number, as an example of what must be
      // split.
      const bool is_more = letter.kind == SampleKind::touching && i % 4 == 0;
      const u16 code = is_more ? ZLV_SPLIT : is_letter && letter.text.size() == 1 ? codes[letter.text[0]] : u16{0};
      if (code == 0 || !has_usual_size(letter)) continue;
      const ZLV_IMAGE image = zlv_image_of(letter);
      ZLV_SAMPLE sample;
      ZlvSample& measured = samples[i];
      if (!zlv_make_sample(engine, image, false, sample) || !zlv_make_feature_vector(image, measured.features))
        continue;
      measured.letter = static_cast<u32>(i);
      measured.code = code;
      measured.is_small = sample.is_small, measured.is_low = letter.height < LOW;
      measured.entry = sample.entry;
      // Set after the entry is copied, which would overwrite it.
      measured.entry.aspect = sample.aspect();
    }
  });
  std::erase_if(samples, [](const ZlvSample& sample) { return sample.code == 0; });
  return samples;
}

}  // namespace zenk::train
