#include <cmath>

#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "Engine/classifiers/amm/glyph_matching.h"
#include "Engine/classifiers/amm/prototype_set.h"
#include "Engine/classifiers/modules/modules.h"

namespace zenk {

namespace {

constexpr i32 MOST_ROWS = 64;  // of letters that amm looks at; headlines repeat too few

// Small letters, or a taller one whose only outline is a stroke: an 'i' may have lost its dot to the line above.
bool is_tall_stroke(const LETTER_REC& letter) {
  const CLUMP& clump = *letter.first_clump;
  return letter.clump_count == 1 && clump.outlines.size() == 1 && letter.box.y0 <= (clump.x_line + clump.cap_line) / 2;
}

// False for letters that have no line to be measured by, or stand far off it.
bool can_compare(const LETTER_REC& letter, const PIXELS& image, AMM_GLYPH& glyph) {
  const CLUMP* clump = letter.first_clump;
  if (!clump || image.empty() || image.y_size() > MOST_ROWS || clump->baseline <= clump->x_line) return false;
  glyph.band_height = static_cast<f32>(clump->baseline - clump->x_line);
  glyph.band_middle = static_cast<f32>(clump->baseline + clump->x_line) * 0.5f - static_cast<f32>(letter.box.y0);
  return std::abs(glyph.band_middle) <= 2 * MOST_ROWS;
}

u32 control(const CLASSIFIER_SETTINGS& settings) {
  if (settings.initialise) amm_forget_page();
  return CHOICE::AMM;
}

i32 learn(const LETTER_TO_READ& letter, const CHOICE& taught) {
  const LETTER_REC& record = letter.letter;
  AMM_GLYPH glyph{.image = letter.image(), .font = static_cast<u32>(letter.font)};
  if (choice_code(taught, 0) <= CODE_SPACE || !can_compare(record, glyph.image, glyph)) return 0;
  glyph.is_tall = is_tall_stroke(record);
  glyph.confidence = static_cast<f32>(record.confidence) + (taught.is_combined() ? 10.0f * taught.CLP : 0.0f);
  return amm_set_add_sample(amm_model(), taught, glyph);
}

i32 classify(const LETTER_TO_READ& letter, const PIXELS& image, CHOICE_LIST& found) {
  AMM_GLYPH glyph{.image = image, .font = static_cast<u32>(letter.font)};
  if (!can_compare(letter.letter, image, glyph)) return 0;
  return amm_classify_glyph(amm_model(), glyph, letter.letter.candidates, found);
}

i32 score_codes(const LETTER_TO_READ& letter, const PIXELS& image, CHOICE& scored, CHOICE_LIST&) {
  AMM_GLYPH glyph{.image = image, .font = static_cast<u32>(letter.font)};
  if (!can_compare(letter.letter, image, glyph)) return 0;
  amm_score_candidate(amm_model(), glyph, scored);
  return 1;
}

}  // namespace

CLASSIFIER_ENTRIES amm_module() {
  return {.control = control,
          .classify_word_image = learn,
          .classify_image = classify,
          .classify_image_forced = score_codes,
          .shutdown = amm_forget_page};
}

}  // namespace zenk
