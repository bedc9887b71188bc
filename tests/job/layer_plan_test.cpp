#include "Orvel/mrc/layer_plan.h"

#include <gtest/gtest.h>

namespace zenk {
namespace {

TEST(LayerPlan, ResolutionsFollowSettingsAndRequest) {
  const SettingsScope scope;
  struct Case {
    i32 sub_sample, least, most, limit, page_dpi, selector_dpi;
    u32 reduction;
    i32 expected;
  };
  const Case cases[] = {
      {3, 50, 300, 600, 300, 300, 0, 100},
      {3, 150, 300, 600, 300, 300, 0, 150},
      {3, 150, 300, 600, 100, 300, 0, 100},  // a coarse scan stays as it is
      {1, 50, 100, 600, 300, 300, 0, 300},   // as does a layer that is not to be reduced
      {0, 50, 600, 600, 300, 300, 0, 300},
      {0, 50, 600, 600, 300, 300, 0b110, 100},  // the lowest bit counts
      {0, 50, 600, 600, 300, 900, 0b001, 300},  // half of a finer selector would be more than the scan has
      {5, 0, 0, 0, 0, 0, 0, 1},
  };
  LayerResolution& settings = background_resolution;
  for (const Case& c : cases) {
    settings.sub_sample = c.sub_sample, settings.least_dpi = c.least, settings.most_dpi = c.most;
    settings.limit = c.limit;
    EXPECT_EQ(layer_dpi(settings, c.page_dpi, c.selector_dpi, c.reduction), c.expected) << "case " << &c - cases;
  }
}

}  // namespace
}  // namespace zenk
