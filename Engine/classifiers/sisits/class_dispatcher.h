// Which rule sets are asked about a letter, and what their verdicts come to.
#pragma once

#include <string>

#include "Engine/classifiers/sisits/records/verdict.h"

namespace zenk {

struct SISITS_RESULT {
  i32 code = 0;           // 0: nobody knows the letter; to 255 a character, from LOOK_ALIKES_FIRST on a group
  std::string remaining;  // of a group: its characters that no rule set has refused
  SHAPE_TEST_OUT shape;
  i32 detail = 0;
};

// Asks the classes that the letter's rough measures allow, and when none of them knows it, all others. After a group
// its other classes are asked, until one is left.
SISITS_RESULT sisits_dispatch(const GLYPH_VIEWS& glyph);

}  // namespace zenk
