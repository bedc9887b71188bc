// Takes known rules out of an outline pixel by pixel: the way out where wear has left no edges to cut along.
#pragma once

#include <span>

#include "Core/ocrclass/chain_outline.h"
#include "Core/ocrclass/zone_part.h"
#include "host/image.h"

namespace zenk {

// Parts the outline, with all that lies in it, into pieces of the rules and the rest, both with their holes and
// islands. Where strokes of letters cross a rule they keep its pixels; where they only stand on it they lose them.
// False, and the lists stay empty, when too little of the outline is a rule.
bool erase_rules(const PIXELS& page, const POLY_STEP& outline, std::span<const ZONE_PART* const> rules,
                 POLY_LIST& pieces, POLY_LIST& rest);

}  // namespace zenk
