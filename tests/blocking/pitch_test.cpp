// What the reference boxes of a known page say about the pitch of a region.
#include <gtest/gtest.h>

#include "Core/ocrclass/places/box_grid.h"
#include "Engine/blocking/pitch/pitch_decision.h"
#include "tests/core/boxed_clumps.h"

namespace zenk {
namespace {

TEST(ReferencePitch, CountsTheBoxesInsideTheRegion) {
  constexpr u16 FIXED = 0x400;
  const BOXED_CLUMPS text({}, 400, 100);
  const auto verdict = [&](const std::vector<XY_BOX>& boxes, i32& pitch) {
    std::vector<const XY_BOX*> objects;
    for (const XY_BOX& box : boxes) objects.push_back(&box);
    grid_build_global(objects);
    const i32 found = reference_pitch_verdict(text.region, pitch);
    grid_free_global();
    return found;
  };
  const auto box = [](u16 left, u16 properties, u16 gap = 0) {
    return XY_BOX{.left = left,
                  .right = static_cast<u16>(left + 15),
                  .top = 40,
                  .bottom = 60,
                  .code = 1,
                  .properties = properties,
                  .gap = gap};
  };
  i32 pitch = 0;
  EXPECT_EQ(verdict({box(20, FIXED, 24), box(44, FIXED, 25), box(900, 0)}, pitch), 2);
  EXPECT_EQ(pitch, 25);
  EXPECT_EQ(verdict({box(20, 0), box(44, 0), box(60, 0)}, pitch), -3);
  EXPECT_EQ(verdict({box(20, 0), box(44, FIXED, 24)}, pitch), NO_VERDICT);
  EXPECT_EQ(reference_pitch_verdict(text.region, pitch), NO_VERDICT);  // no page is known
}

}  // namespace
}  // namespace zenk
