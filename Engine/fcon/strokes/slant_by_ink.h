// The slant of a letter by where its ink lies: for those whose strokes do not show it.
#pragma once

#include "Engine/fcon/records/galley.h"

namespace zenk {

// As GALLEY_LETTER::slant.
u8 slant_by_ink(const GALLEY_LETTER& letter, const PIXELS& image);

}  // namespace zenk
