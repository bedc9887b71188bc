/*
 * Tests polygons stored as a start point and a closed run of vectors. Setting the vectors tidies
 * them and derives area and direction, growing one passes its new extent to the regions above, and
 * a span map reads it back by rows and columns. Spans are pairs of begin and exclusive end.
 */
#include "Core/ocrclass/records/vector_polygon.h"

#include <gtest/gtest.h>

#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/regions/polygon_spans.h"

namespace zenk {
namespace {

using VECTORS = std::vector<I2COORD>;

TEST(VectorPolygon, SettingCleansTheVectors) {
  const struct {
    const char* what;
    I2COORD start;
    VECTORS given, kept;
    I2COORD kept_start;
    i32 area;
  } cases[] = {
      {"a box",
       {10, 20},
       {{0, 40}, {30, 0}, {0, -40}, {-30, 0}},
       {{0, 40}, {30, 0}, {0, -40}, {-30, 0}},
       {10, 20},
       1200},
      {"the other way",
       {10, 20},
       {{30, 0}, {0, 40}, {-30, 0}, {0, -40}},
       {{30, 0}, {0, 40}, {-30, 0}, {0, -40}},
       {10, 20},
       -1200},
      {"one line in pieces",
       {0, 0},
       {{5, 0}, {0, 0}, {5, 0}, {0, 4}, {-10, 0}, {0, -4}},
       {{10, 0}, {0, 4}, {-10, 0}, {0, -4}},
       {0, 0},
       -40},
      {"a spike", {0, 0}, {{4, 0}, {0, 3}, {0, -1}, {-4, 0}, {0, -2}}, {{4, 0}, {0, 2}, {-4, 0}, {0, -2}}, {0, 0}, -8},
      {"a spike across the start",
       {5, 0},
       {{-5, 0}, {0, 2}, {3, 0}, {0, -2}, {2, 0}},
       {{-3, 0}, {0, 2}, {3, 0}, {0, -2}},
       {3, 0},
       6},
      {"a start within a side",
       {0, 0},
       {{-3, 0}, {0, 2}, {4, 0}, {0, -2}, {-1, 0}},
       {{-3, 0}, {0, 2}, {4, 0}, {0, -2}, {-1, 0}},
       {0, 0},
       8},
      {"a spike on a spike",
       {0, 0},
       {{4, 0}, {0, 5}, {2, 0}, {-2, 0}, {0, -3}, {-4, 0}, {0, -2}},
       {{4, 0}, {0, 2}, {-4, 0}, {0, -2}},
       {0, 0},
       -8},
      {"nothing left", {7, 7}, {{3, 0}, {-3, 0}}, {}, {7, 7}, 0},
  };
  // Zero vectors go, neighbours on one line merge, and spikes are cut back, again if that bares
  // another: 2 and -2 cancel, then 5 and -3 leave 2. A spike across the start moves the start: 2
  // and -5 leave -3, from x = 3. A start within a straight side stays, with the side in two parts.
  for (const auto& c : cases) {
    POLY_VECT polygon;
    EXPECT_EQ(vect_set_points(polygon, c.start, c.given), static_cast<i32>(c.kept.size())) << c.what;
    EXPECT_EQ(polygon.points, c.kept) << c.what;
    EXPECT_EQ(polygon.start, c.kept_start) << c.what;
    EXPECT_EQ(polygon.area, c.area) << c.what;
    // Going down first and then right gives a positive area, the other way a negative one. An
    // empty polygon has area 0 and isn't inverse.
    EXPECT_EQ(poly_test_flag(polygon, POLY_INVERSE), c.area < 0) << c.what;
  }
}

TEST(VectorPolygon, AGrowingPolygonWidensWhatIsAboveIt) {
  POLY_REGN page, keeps;
  vect_set_size(page, 100, 100);
  vect_set_size(keeps, 100, 100);
  region_set_flags(keeps, POLY_REGN::KEEPS_BOX);
  for (POLY_REGN* above : {&page, &keeps}) {
    auto* child = new POLY_REGN;
    vect_set_size(*child, 10, 10);
    poly_add_child(*above, child);
    auto* inner = new POLY_BASE;
    inner->box = {0, 0, 150, 10};
    child->children.append_at_end(inner);
    // The child's box becomes its own 20 by 20 joined with the 150 wide box of `inner`. That width
    // passes on to `page`, while `KEEPS_BOX` holds the other region at 100.
    vect_set_points_grow(*child, {0, 0}, {{0, 20}, {20, 0}, {0, -20}, {-20, 0}});
    EXPECT_EQ(child->box, I2BOX(0, 0, 150, 20));
  }
  EXPECT_EQ(page.box.x1, 150);
  EXPECT_EQ(keeps.box.x1, 100);
}

TEST(VectorPolygon, SpansLeaveOutChildren) {
  POLY_REGN region;
  vect_set_box(region, {10, 20, 40, 60});
  auto* hole = new POLY_REGN;
  vect_set_box(*hole, {20, 30, 30, 40});
  poly_add_child(region, hole);
  POLY_SPAN_MAP map(region, true);
  // Copies the spans into a vector for comparison. It reads `map` by reference, so it also sees
  // the later `attach`.
  const auto row = [&](i32 y) {
    const auto spans = map.row(y);
    return std::vector<int>(spans.begin(), spans.end());
  };
  EXPECT_EQ(row(19), std::vector<int>{});
  EXPECT_EQ(row(20), (std::vector{10, 40}));
  // Row 35 crosses the hole, which splits 10 to 40 into 10 to 20 and 30 to 40.
  EXPECT_EQ(row(35), (std::vector{10, 20, 30, 40}));
  EXPECT_EQ(row(60), std::vector<int>{});
  const auto column = map.column(25);
  EXPECT_EQ(std::vector<int>(column.begin(), column.end()), (std::vector{20, 30, 40, 60}));
  // With `false` the child is no longer left out, and the same row is whole again.
  map.attach(region, false);
  EXPECT_EQ(row(35), (std::vector{10, 40}));
}

}  // namespace
}  // namespace zenk
