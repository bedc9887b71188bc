#include "Engine/blocking/noise/frame_corners.h"

#include <gtest/gtest.h>

#include "Core/ocrclass/records/zone_part.h"
#include "tests/core/boxed_clumps.h"

namespace zenk {
namespace {

TEST(FrameCorners, GoAndHyphensStay) {
  // A frame whose upper side gives way to a heading. The clumps: its corners, a letter, a hyphen in the heading, and
  // one that ends a line of the text inside.
  BOXED_CLUMPS text(
      {{69, 74, 83, 80}, {1357, 77, 1374, 84}, {83, 56, 121, 91}, {600, 74, 614, 80}, {1352, 400, 1366, 406}});
  for (const I2BOX& side : {I2BOX(62, 74, 70, 1440), I2BOX(1369, 77, 1378, 1441)}) {
    auto* rule = new ZONE_PART;
    rule->box = side, rule->kind = PART_FRAME_VERTICAL;
    text.region.rule_parts.append_at_end(rule);
  }
  POLY_REGN* const regions[] = {&text.region};
  remove_frame_corners(regions);
  std::vector<i32> left;
  for (const CLUMP* clump : text.region.clumps) left.push_back(clump->box.x0);
  EXPECT_EQ(left, (std::vector<i32>{83, 600, 1352}));
}

}  // namespace
}  // namespace zenk
