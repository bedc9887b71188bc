// Combs on rules: strokes that stand on one at a regular pitch, so that each letter gets its place.
#pragma once

#include <span>

#include "Core/ocrclass/base/owned_list.h"
#include "Core/ocrclass/records/outline_node.h"
#include "Core/ocrclass/records/zone_part.h"
#include "host/image/image.h"

namespace zenk {

// Finds the teeth by those that stand free among the outlines, and adds a line for each place of the pitch where most
// of a tooth shows: a worn print breaks some, and joins others to pieces of the rule.
void find_teeth_on_rules(const PIXELS& image, std::span<const ZONE_PART* const> rules, const DLIST<POLY_BASE>& outlines,
                         OWNED_DLIST<ZONE_PART>& teeth);

}  // namespace zenk
