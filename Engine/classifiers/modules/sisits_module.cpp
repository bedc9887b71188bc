/*
 * Hands the letter's bitmap to the rules of sisits_classify and turns the one code that they
 * return into candidates. All of them get the same score. The letter's flags tell the rules
 * whether it is a piece or was joined from several.
 */
#include "Core/ocrclass/characters/character_codes.h"
#include "Core/ocrclass/records/letter.h"
#include "Engine/classifiers/modules/modules.h"
#include "Engine/classifiers/sisits/sisits_classifier.h"

namespace zenk {

namespace {

i32 classify_by_rules(const LETTER_TO_READ& letter, const PIXELS& image, CHOICE_LIST& found) {
  constexpr i32 SCORE = 16;  // of all answers: rules hold or do not
  const LETTER_ORIGIN origin{.is_piece = letter_test_flags(letter.letter, LETTER_REC::OF_PIECE),
                             .is_joined = letter_test_flags(letter.letter, LETTER_REC::OF_RANGE)};
  const i32 code =
      sisits_classify({image.x_size(), image.y_size(), image.bytes_per_line(), image.image_data()}, origin).code;
  // Zero means that the rules named nothing; the list stays as it was.
  if (!code) return 0;
  sisits_code_to_choices(found, static_cast<u32>(code), SCORE, CHOICE::SISITS);
  return 1;
}

}  // namespace

CLASSIFIER_ENTRIES sisits_module() {
  return {.control = [](const CLASSIFIER_SETTINGS&) { return u32{CHOICE::SISITS}; },
          .classify_image = classify_by_rules};
}

}  // namespace zenk
