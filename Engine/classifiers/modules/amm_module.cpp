/*
 * Connects amm to the classifier slot. Learning, classifying and scoring each wrap the letter's
 * image in an AMM_GLYPH, let can_compare place it against its text line, and pass it to the model
 * that amm_model() returns. A letter that can_compare turns down yields 0 and does not reach the
 * model.
 */
#include <cmath>

#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "Engine/classifiers/amm/debug_views.h"
#include "Engine/classifiers/amm/glyph_matching.h"
#include "Engine/classifiers/amm/prototype_set.h"
#include "Engine/classifiers/modules/modules.h"
#include "thresholds/amm_thresholds.h"

namespace zenk {

namespace {

// Small letters, or a taller one whose only outline is a stroke: an 'i' may have lost its dot to the line above.
bool is_tall_stroke(const LETTER_REC& letter) {
  // Reads the first clump unchecked, so callers run can_compare before this.
  const CLUMP& clump = *letter.first_clump;
  return letter.clump_count == 1 && clump.outlines.size() == 1 && letter.box.y0 <= (clump.x_line + clump.cap_line) / 2;
}

// False for letters that are too high or stand far off their line.
bool can_compare(const LETTER_REC& letter, const PIXELS& image, AMM_GLYPH& glyph) {
  const CLUMP* clump = letter.first_clump;
  if (!clump || image.empty() || image.y_size() > amm_max_rows) return false;
  glyph.band_height = static_cast<f32>(clump->baseline - clump->x_line);
  glyph.band_middle = static_cast<f32>(clump->baseline + clump->x_line) * 0.5f - static_cast<f32>(letter.box.y0);
  return std::abs(glyph.band_middle) <= static_cast<f32>(2 * amm_max_rows);
}

u32 amm_control(const CLASSIFIER_SETTINGS& settings) {
  // Without `initialise`, what was learned so far stays.
  if (settings.initialise) amm_forget_page();
  amm_show_proto.add_callback(amm_show_proto_callback);
  return CHOICE::AMM;
}

void amm_set_option(u32 option) { amm_model().amm_options = option; }

i32 amm_learn_letter(const LETTER_TO_READ& letter, const CHOICE& taught) {
  const LETTER_REC& record = letter.letter;
  AMM_GLYPH glyph{.image = letter.image(), .box = record.box, .font = static_cast<u32>(letter.font)};
  // Spaces and the codes below them are not learned.
  if (choice_code(taught, 0) <= CODE_SPACE || !can_compare(record, glyph.image, glyph)) return 0;
  glyph.is_tall = is_tall_stroke(record);
  // A combined choice adds ten times its own confidence: 50 with a taught 8 becomes 130.
  glyph.confidence = static_cast<f32>(record.confidence) + (taught.is_combined() ? 10.0f * taught.confidence : 0.0f);
  return amm_learn_glyph(amm_model(), taught, glyph);
}

i32 amm_classify_letter(const LETTER_TO_READ& letter, const PIXELS& image, CHOICE_LIST& found) {
  AMM_GLYPH glyph{.image = image, .box = letter.letter.box, .font = static_cast<u32>(letter.font)};
  if (!can_compare(letter.letter, image, glyph)) return 0;
  glyph.is_tall = is_tall_stroke(letter.letter);
  // A dot needs exactly two outlines in the first clump and a single part above the letter.
  glyph.has_dot =
      letter.letter.first_clump->outlines.size() == 2 && letter_parts_above(letter.letter, letter.clumps).count == 1;
  return amm_classify_glyph(amm_model(), glyph, letter.letter.candidates, found);
}

i32 amm_score_letter(const LETTER_TO_READ& letter, const PIXELS& image, CHOICE& scored, CHOICE_LIST&) {
  AMM_GLYPH glyph{.image = image, .box = letter.letter.box, .font = static_cast<u32>(letter.font)};
  if (!can_compare(letter.letter, image, glyph)) return 0;
  // The result goes into `scored`; the list stays untouched.
  amm_score_candidate(amm_model(), glyph, scored);
  return 1;
}

void amm_shutdown() {
  amm_show_proto.remove_callback(amm_show_proto_callback);
  amm_forget_page();
}

}  // namespace

CLASSIFIER_ENTRIES amm_module() {
  // Learning is entered as classify_word_image, the entry that receives a taught choice.
  return {.control = amm_control,
          .set_option = amm_set_option,
          .classify_word_image = amm_learn_letter,
          .classify_image = amm_classify_letter,
          .classify_image_forced = amm_score_letter,
          .shutdown = amm_shutdown};
}

}  // namespace zenk
