// The host's letters over the page: boxes in colours that tell one thing of each, codes, baselines and words.
#pragma once

#include <span>

#include "Orvel/display/patterns/pattern_capture.h"
#include "Orvel/display/records/display_controls.h"
#include "host/page/letters.h"

namespace zenk {

class CPage;
class MANWIN;

enum LETTER_COLOURING : i32 {
  BY_CONFIDENCE = 0,
  BY_ATTRIBUTE = 1,  // 1 to 5: italic, bold, sans serif, serif, proportional
  BY_STYLE = 6,      // 6 to 8: underlined, and both bits of the font group
  BY_FONT = 9,
  BY_OTHER_ATTRIBUTES = 10,
  BY_CONFIDENCE_STEPS = 11,
  BY_ZONE = 12,
  BY_END = 13,  // 13 to 16: of a line, paragraph, word, zone
  BY_DIRECTION = 17,
};

// The letters that the controls choose, after telling them which ones there are. Null for an unknown source.
const CLetterCont* page_view_letters(DISPLAY_CONTROLS& controls, CPage& page);
// Letters that were captured are coloured by how many have the same picture, in place of their confidence.
void letter_overlay_draw(DISPLAY_CONTROLS& controls, MANWIN& window, CPage& page,
                         std::span<const CAPTURED_LETTER> captured = {});

}  // namespace zenk
