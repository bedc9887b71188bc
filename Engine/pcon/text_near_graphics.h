// Text of a PDF page that stands against or inside pictures: labels of a drawing, which are part of it.
#pragma once

#include <span>

#include "Engine/pcon/zone_letter_rules.h"

namespace zenk {

// Marks such zones as graphics. Conversion spreads from zone to zone until nothing changes.
void convert_text_near_graphics(std::span<ZONE_STAT> zones, std::span<const LETTER> letters, tagSIZE dpi);

}  // namespace zenk
