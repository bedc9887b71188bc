/*
 * Paints rectangles on a blank page, traces their outlines and lets the object examination set
 * flags in them, which the tests read back as lists of left edges. The fixture's examine() runs
 * these steps in order: the outlines are traced and given heights first, then the morphology hands
 * eroded and dilated images to a callback that judges the traced outlines. A separate test covers
 * the search for the zone around a rectangle.
 */
#include "Orvel/mrc/selector_objects.h"

#include <gtest/gtest.h>

#include "Core/ocrclass/records/region.h"
#include "tests/core/traced_bitmap.h"

namespace zenk {
namespace {

struct Selector : testing::Test {
  CImage page;
  void SetUp() override { page.Create(800, 400, 1); }
  void draw(const tagRECT& rect, bool ink = true) { ink ? page.SetRect(&rect) : page.ClearRect(&rect); }

  // What stays a clump, and what becomes a line, by the left edges of the boxes.
  std::vector<i32> clumps, lines;
  void examine(bool start_as_clumps) {
    const TRACED traced{PIXELS(page)};
    set_outline_heights(traced.root);
    // With this, the outlines are flagged before the examination, so the test sees which ones lose
    // the mark rather than which gain it.
    if (start_as_clumps) flag_step_outlines(traced.list);
    const RECERR code =
        selector_morphology_analysis(page, [&](const CImage&, const CImage& eroded, const CImage& dilated) {
          examine_objects(traced.list, eroded, dilated, 300);
        });
    EXPECT_EQ(code, ERR_OK);
    for (const POLY_STEP* outline : traced.outlines) {
      // The clump list takes just outlines of positive area, while the line list has no such
      // condition.
      if (outline->area > 0 && poly_test_flag(*outline, POLY_CLUMP)) clumps.push_back(outline->box.x0);
      if (poly_test_flag(*outline, POLY_PART_OF_LINE)) lines.push_back(outline->box.x0);
    }
  }
};

TEST_F(Selector, LargeSolidShapesAreNoLetters) {
  draw({10, 10, 90, 90});                                     // a block
  // Clearing the inside leaves strokes 8 pixels wide. The frame has the same outer size as the
  // block, so only its solidity sets them apart.
  draw({110, 10, 190, 90}), draw({118, 18, 182, 82}, false);  // a frame with thin strokes
  draw({210, 10, 234, 200});                                  // as solid as the block, but narrow
  examine(true);
  EXPECT_EQ(clumps, (std::vector<i32>{110, 210}));
}

TEST_F(Selector, LongThinOutlinesAreLines) {
  draw({10, 10, 700, 13});
  draw({10, 100, 30, 120});
  examine(false);
  EXPECT_EQ(lines, (std::vector<i32>{10}));
}

TEST(ZoneForRect, GoesAroundOnce) {
  CPage page;
  page.Attach(IMAGE_OCR, new CImage);
  page.GetImage(IMAGE_OCR)->Create(100, 100, 1);
  POLY_REGN region;
  for (i32 i = 0; i < 3; ++i) {
    CZone zone;
    zone.AddRect(0, 30 * i, 100, 30 * i + 30);
    zone.region = i == 0 ? &region : nullptr;
    ASSERT_TRUE(page.InsertOCRZone(i, zone));
  }
  // The index is both the start of the search and its result. Starting at 2, the search has to
  // wrap round to find zone 0.
  int zone = 2;
  EXPECT_TRUE(zone_for_rect({10, 10, 20, 20}, page, zone));
  EXPECT_EQ(zone, 0);
  // Zone 1 contains the rectangle but has no region: the index still moves to 1, though the answer
  // is false.
  EXPECT_FALSE(zone_for_rect({10, 40, 20, 50}, page, zone));
  EXPECT_EQ(zone, 1);
  // Rows 20 to 40 cross the border between zones 0 and 1, so neither contains the rectangle and
  // the index stays as it was.
  EXPECT_FALSE(zone_for_rect({10, 20, 20, 40}, page, zone));
  EXPECT_EQ(zone, 1);
}

}  // namespace
}  // namespace zenk
