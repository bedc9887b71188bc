/*
 * Draws a small page for each shape, traces it and tries to erase one horizontal rule, which
 * either goes and leaves whole what crosses or touches it, or stays with no pieces cut off.
 */
#include "Engine/pparse/rule_erasing.h"

#include <gtest/gtest.h>

#include "Core/ocrclass/engine_state.h"
#include "Core/ocrclass/outline_drawing.h"
#include "tests/core/traced_bitmap.h"

namespace zenk {
namespace {

TEST(RuleErasing, LeavesWhatCrossesTheRuleWhole) {
  engine_state().allow();
  const struct {
    const char* shape;
    std::vector<I2BOX> ink;
    i32 rest;  // pixels; 0: it stays as it is
  } cases[] = {
      {"a stroke across", {{20, 40, 200, 44}, {100, 20, 105, 60}}, 5 * 40},
      {"a stroke that stands on it", {{20, 40, 200, 44}, {100, 20, 105, 40}}, 5 * 20},
      {"letters with little between them", {{20, 40, 70, 44}, {25, 20, 40, 60}, {50, 20, 65, 60}}, 0},
      {"the edge of a dark panel", {{20, 20, 200, 44}}, 0},
  };
  ZONE_PART rule;
  rule.p1 = {20, 42}, rule.p2 = {260, 42};
  rule.thickness = 4;
  rule.kind = PART_HORIZONTAL;
  for (const auto& c : cases) {
    SCOPED_TRACE(c.shape);
    PIXELS page = empty_bitmap(280, 80);
    // Boxes may overlap, as the first two do at 100 to 105 by 40 to 44. Toggling such pixels twice
    // would clear them again.
    for (const I2BOX& box : c.ink)
      for (i32 y = box.y0; y < box.y1; ++y)
        for (i32 x = box.x0; x < box.x1; ++x)
          if (!is_ink(page, x, y)) toggle_pixel(page, x, y);
    const TRACED traced(page);
    const ZONE_PART* const rules[] = {&rule};
    POLY_LIST pieces, rest;
    // The ink of each case hangs together, so the front outline holds all of it.
    ASSERT_EQ(erase_rules(page, *traced.outlines.front(), rules, pieces, rest), c.rest > 0);
    i32 area = 0;
    for (const POLY_BASE* node : rest) area += node->area;
    EXPECT_EQ(area, c.rest);
    EXPECT_EQ(pieces.empty(), c.rest == 0);
  }
}

}  // namespace
}  // namespace zenk
