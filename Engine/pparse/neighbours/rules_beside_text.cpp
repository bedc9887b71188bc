#include "Engine/pparse/neighbours/rules_beside_text.h"

#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/zone_part.h"
#include "host/base/statistics.h"

namespace zenk {

namespace {

// Whether clumps stand right above the rule whose heights make up a tenth of its length.
bool has_text_above(const ZONE_PART& rule, const NHOOD_GRAPH& graph) {
  constexpr f64 REACH = 10.0;  // rule heights
  constexpr f64 LEAST_SHARE = 0.1;
  const F4COORD direction = rule.p2 - rule.p1;
  i32 heights = 0;
  for_each_entry(graph, nhood_search_window(graph, rule.box, 0, REACH), [&](const NHOOD_ENTRY& entry) {
    const I2BOX& box = entry.box;
    const F4COORD centre{static_cast<f32>(box.x0 + box.x1) / 2, static_cast<f32>(box.y0 + box.y1) / 2};
    const f64 above = cross(centre - rule.p1, direction);  // the distance, times the rule's length
    if (above > 0 && above < static_cast<f64>(box.height()) * rule.length) heights += box.height();
  });
  return static_cast<f32>(heights) > dblmuldbl(rule.length, LEAST_SHARE);
}

}  // namespace

void retype_text_rule_lines(POLY_REGN& region, const NHOOD_GRAPH& graph) {
  for (ZONE_PART* rule : region.rule_parts) {
    if (rule->kind != PART_HORIZONTAL || !has_text_above(*rule, graph)) continue;
    rule->kind = PART_UNDERLINE;
    for (POLY_STEP* outline : rule->outlines) poly_set_shape_class(*outline, PART_UNDERLINE);
  }
}

}  // namespace zenk
