// Drawn letters as zlv sees them: the form that is compared with templates, and the features of its networks.
#pragma once

#include <array>
#include <vector>

#include "Engine/classifiers/zlv/records/glyph_context.h"
#include "Engine/classifiers/zlv/records/network.h"
#include "Engine/classifiers/zlv/records/template_set.h"
#include "drawn/crew.h"
#include "drawn/letter_samples.h"
#include "host/image/image.h"
#include "tools/train/zlv/zlv_characters.h"

namespace zenk::train {

struct ZlvSample {
  u32 letter = 0;         // its number among the drawn ones
  u16 code = 0;           // of its shape; ZLV_SPLIT: more than a letter
  bool is_small = false;  // too low for the ordinary templates
  bool is_low = false;    // too low for the ordinary networks
  ZLV_TEMPLATE_ENTRY entry;
  std::array<u8, ZLV_FEATURES> features{};
};

ZLV_IMAGE zlv_image_of(const drawn::LetterSample& sample);
ZLV_IMAGE zlv_image_of(const PIXELS& letter);
ZLV_GLYPH_CONTEXT zlv_glyph_of(const drawn::LetterSample& sample);
// Whole letters of the code page, and what is more than one.
std::vector<ZlvSample> measure_zlv_samples(const drawn::LetterSamples& letters, CodePage page, drawn::Crew& crew);

}  // namespace zenk::train
