/*
 * Turns drawn letters into the measured samples that training uses. A letter gets a code, is
 * unpacked into an image and is measured by the engine's routines; a slot whose code stays 0 is
 * dropped at the end. Threads share the code table and the engine for reading, and write to
 * separate slots, so no lock is needed.
 */
#include "tools/train/zlv_samples.h"

#include <algorithm>
#include <map>

#include "Engine/classifiers/zlv/records/engine_state.h"
#include "Engine/classifiers/zlv/shapes/gap_features.h"
#include "Engine/classifiers/zlv/shapes/match_sample.h"
#include "drawn/crew.h"

namespace zenk::train {

using drawn::LetterSample;
using drawn::SampleKind;

ZLV_IMAGE zlv_image_of(const LetterSample& sample) {
  ZLV_IMAGE image(sample.width, sample.height);
  // Pixels are packed eight to a byte, the leftmost in the highest bit: x = 10 is in byte 1,
  // shifted right by 5.
  for (i32 y = 0; y < image.height; ++y)
    for (i32 x = 0; x < image.width; ++x) image.row(y)[x] = sample.rows[y * sample.stride() + x / 8] >> (7 - x % 8) & 1;
  return image;
}

std::vector<ZlvSample> measure_zlv_samples(const drawn::LetterSamples& letters, CodePage page, i32 threads) {
  constexpr i32 LOW = 12;  // rows
  constexpr size_t TOGETHER = 1000;
  std::vector<ZlvSample> samples(letters.size());
  std::array<u16, 0x10000> codes{};
  // Characters outside this range keep code 0, so letters of them are left out.
  for (u32 c = ' ' + 1; c < 0x2200; ++c) codes[c] = zlv_shape_code(page, static_cast<char16_t>(c));
  const ZLV_ENGINE engine;
  drawn::Crew(threads).run(static_cast<i32>((letters.size() + TOGETHER - 1) / TOGETHER), [&](i32 item) {
    const size_t first = static_cast<size_t>(item) * TOGETHER;
    for (size_t i = first; i < std::min(first + TOGETHER, letters.size()); ++i) {
      const LetterSample letter = letters[i];
      const bool is_letter = letter.kind == SampleKind::letter || letter.kind == SampleKind::cut;
      const bool is_more = letter.kind == SampleKind::touching && i % 4 == 0;
      const u16 code = is_more ? ZLV_SPLIT : is_letter && letter.text.size() == 1 ? codes[letter.text[0]] : u16{0};
      if (code == 0) continue;
      const ZLV_IMAGE image = zlv_image_of(letter);
      ZLV_SAMPLE sample;
      ZlvSample& measured = samples[i];
      // A letter that can't be measured leaves here before its code is set, so the last step
      // removes it.
      if (!zlv_make_sample(engine, image, false, sample) || !zlv_make_feature_vector(image, measured.features))
        continue;
      measured.code = code;
      measured.is_small = sample.is_small, measured.is_low = letter.height < LOW;
      measured.entry = sample.entry;
      measured.entry.aspect = sample.aspect();
    }
  });
  std::erase_if(samples, [](const ZlvSample& sample) { return sample.code == 0; });
  return samples;
}

}  // namespace zenk::train
