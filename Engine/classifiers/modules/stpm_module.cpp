/*
 * Recognizes letters by pictures of letters taught earlier. Teaching stores a template with its
 * character and position; reading looks for a template that matches and names its character only
 * if `tells` finds it trustworthy. Both work on the one store behind stpm_store(), which is
 * emptied on initialisation and at shutdown.
 */
#include <algorithm>
#include <string_view>

#include "Core/ocrclass/records/letter.h"
#include "Engine/classifiers/modules/modules.h"
#include "Engine/classifiers/stpm/glyph_templates.h"
#include "host/base/log.h"

namespace zenk {

namespace {

u32 stpm_control(const CLASSIFIER_SETTINGS& settings) {
  // Without `initialise` the templates learned so far are kept.
  if (settings.initialise) stpm_clear_templates();
  return CHOICE::STPM;
}

i32 learn(const LETTER_TO_READ& letter, const CHOICE& taught) {
  std::optional<GLYPH_TEMPLATE> glyph = stpm_template_from_image(letter.image());
  // A shape that matches a stored one is not stored again, so the character taught first remains.
  if (!glyph || stpm_find_template(*glyph, STPM_ANY_KIND)) return 1;
  // The position identifies the letter for `tells`, which refuses a template at the same x and y.
  glyph->x = letter.letter.box.x0;
  glyph->y = letter.letter.box.y0;
  glyph->code = choice_code(taught, 0);
  stpm_store_template(std::move(*glyph));
  return 1;
}

// What was learned from a letter must not confirm it, and a shape that stands for several characters names none.
bool tells(const GLYPH_TEMPLATE& known, const GLYPH_TEMPLATE& glyph) {
  constexpr std::u16string_view ALIKE = u"0O1lI|.,:;'`";
  // Every stored template is checked, not just the one found: a single match under another code is
  // enough to refuse.
  return (known.x != glyph.x || known.y != glyph.y) && ALIKE.find(known.code) == ALIKE.npos &&
         std::ranges::none_of(stpm_store().templates(), [&](const GLYPH_TEMPLATE& other) {
           return other.code != known.code && glyph_templates_match(other, glyph);
         });
}

i32 classify_by_pictures(const LETTER_TO_READ& letter, const PIXELS& image, CHOICE_LIST& found) {
  constexpr i32 SMALLEST = 3;  // pixels; specks match everything
  if (image.x_size() < SMALLEST || image.y_size() < SMALLEST) return 0;
  std::optional<GLYPH_TEMPLATE> glyph = stpm_template_from_image(image);
  if (!glyph) return 0;
  glyph->x = letter.letter.box.x0;
  glyph->y = letter.letter.box.y0;
  const GLYPH_TEMPLATE* known = stpm_find_template(*glyph, STPM_ANY_KIND);
  if (known && tells(*known, *glyph)) {
    constexpr i32 DISTANCE = 0;  // each keeps to the other's masks
    choice_list_add(found, choice_init(CHOICE::STPM, DISTANCE, known->code));
  }
  // 1 even when no character was named; 0 is kept for images that are too small or give no
  // template.
  return 1;
}

// Only reports the number of templates; none is removed.
i32 flush() {
  ZENK_LOG(LOG_GENERAL, 6, "stpm: %zu templates\n", stpm_store().templates().size());
  return 0;
}

}  // namespace

CLASSIFIER_ENTRIES stpm_module() {
  return {.control = stpm_control,
          .flush = flush,
          .classify_word_image = learn,
          .classify_image = classify_by_pictures,
          .shutdown = stpm_clear_templates};
}

}  // namespace zenk
