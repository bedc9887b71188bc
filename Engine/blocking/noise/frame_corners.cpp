/*
 * Deletes flat clumps that touch an end of an upright rule, where the rule belongs to the text's
 * region or to one around it. The clumps are those in the region's own list, not those of its
 * lines.
 */
#include "Engine/blocking/noise/frame_corners.h"

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/zone_part.h"

namespace zenk {

namespace {

std::vector<const ZONE_PART*> upright_rules_around(const POLY_REGN& region) {
  std::vector<const ZONE_PART*> rules;
  for (const POLY_BASE* node = &region; node; node = node->parent)
    if (const POLY_REGN* around = as_region(node))
      for (const ZONE_PART* rule : around->rule_parts)
        if (rule->box.height() > rule->box.width()) rules.push_back(rule);
  return rules;
}

// A flat stroke that begins where the rule does, or ends there.
bool is_corner(const I2BOX& stroke, const I2BOX& rule) {
  // With a rule at x 100 to 104 that starts at y 200, a stroke at x 105 to 125 and y 199 to 204 is
  // a corner. A hyphen halfway down the rule meets neither end and stays.
  constexpr i32 NEAR = 2;  // pixels
  return 2 * stroke.width() >= 3 * stroke.height() && stroke.height() <= rule.width() + NEAR &&
         stroke.x0 <= rule.x1 + NEAR && stroke.x1 >= rule.x0 - NEAR &&
         (std::abs(stroke.y0 - rule.y0) <= NEAR || std::abs(stroke.y1 - rule.y1) <= NEAR);
}

}  // namespace

void remove_frame_corners(std::span<POLY_REGN* const> texts) {
  for (POLY_REGN* region : texts) {
    const std::vector<const ZONE_PART*> rules = upright_rules_around(*region);
    if (rules.empty()) continue;
    for (DLIST_ITERATOR<CLUMP> clump(region->clumps); *clump;) {
      const auto is_its_corner = [&](const ZONE_PART* rule) { return is_corner(clump->box, rule->box); };
      if (std::ranges::any_of(rules, is_its_corner))
        delete clump.remove();
      else
        ++clump;
    }
  }
}

}  // namespace zenk
