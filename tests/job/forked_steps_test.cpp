// What runs beside page parse: the search for rule lines, and the colour parse.
#include <gtest/gtest.h>

#include "Engine/pparse/records/decomp_flags.h"
#include "Orvel/parse/colour_parse_job.h"
#include "Orvel/parse/line_detection.h"
#include "drawn/sample_pages.h"
#include "host/base/settings.h"
#include "host/loading/page_load.h"

namespace zenk {
namespace {

std::unique_ptr<CPage> scanned_table() {
  const drawn::Drawing drawing = drawn::draw(drawn::table_page(), {.dpi = 200, .grey = true});
  std::unique_ptr<CPage> page;
  EXPECT_EQ(LoadPage(drawing.grey, {}, page), ERR_OK);
  return page;
}

TEST(LineDetection, FindsTheSameTableInEveryImage) {
  const std::unique_ptr<CPage> page = scanned_table();
  const CImage image = *page->GetImage(IMAGE_PAGE_PARSE);
  CImage view = image;
  ASSERT_EQ(LineDetection(*page, image, {}, view, 0), ERR_OK);
  const int lines = page->LineCount();
  EXPECT_GT(lines, 40);

  // Each way turns on one switch and leaves the other two at zero; the plain call above gives the
  // count to compare with.
  struct {
    i32 line_detection, table_flags;
    u32 flags;
  } constexpr WAYS[] = {{0x2, 0, 0}, {0, 0x10, 0}, {0, 0, DECOMP_VERTICAL}, {0, 0x4, 0}};
  for (const auto& way : WAYS) {
    const SettingsScope settings;
    sts_DecompLineDetection = way.line_detection;
    sts_DecompTableFlags = way.table_flags;
    // Found lines are added to the page, so those of the previous round must go first or the
    // counts would pile up.
    page->DeleteLine(-1);
    ASSERT_EQ(LineDetection(*page, image, {}, view, way.flags), ERR_OK);
    EXPECT_NEAR(page->LineCount(), lines, 2);
  }
}

TEST(LineDetection, StaysInsideTheMask) {
  const std::unique_ptr<CPage> page = scanned_table();
  const CImage image = *page->GetImage(IMAGE_PAGE_PARSE);
  CImage view = image, mask;
  mask.Create(image.width, image.height, 1);
  const tagRECT upper_half{0, 0, image.width, image.height / 2};
  // The mask is set in its upper half, and rules are looked for only there.
  mask.SetRect(&upper_half);
  ASSERT_EQ(LineDetection(*page, image, mask, view, DECOMP_VERTICAL), ERR_OK);
  // Without this, the loop below would also pass when no line was found.
  EXPECT_GT(page->LineCount(), 10);
  for (int i = 0; i < page->LineCount(); ++i) EXPECT_LE(page->Line(i).y2, upper_half.bottom);
}

TEST(ColourEdges, ZonesLeaveThem) {
  CPage page;
  for (const int index : {IMAGE_PAGE_PARSE, IMAGE_OCR}) {
    page.Attach(index, new CImage);
    page.GetImage(index)->Create(160, 80, 1);
  }
  CZone user, ocr;
  // At eight pixels a cell, the user's zone covers cells 0 to 9 both ways, and the OCR zone
  // columns 5 to 14 of rows 0 to 4.
  user.AddRect(0, 0, 79, 79);
  ocr.AddRect(40, 0, 119, 39);
  ASSERT_TRUE(page.InsertUserZone(0, user));
  ASSERT_TRUE(page.InsertOCRZone(0, ocr));
  const auto left = [&page](u32 descriptor) {
    page.SetPageDescriptor(descriptor);
    // Cells are cleared in place, so each descriptor starts from a full map.
    CellMap edges(I2BOX(0, 0, 160, 80));
    std::ranges::fill(edges.cells(), u8{8});
    clear_edge_map_in_zones(page, edges);
    std::string cells;
    // In order: user's zone, both zones, user's zone, OCR zone, and twice outside both.
    for (const I2COORD p : {I2COORD{2, 2}, {7, 2}, {7, 7}, {12, 2}, {12, 7}, {18, 2}})
      cells += edges.at(p.x, p.y) ? '8' : '.';
    return cells;
  };
  EXPECT_EQ(left(0x040404), "....88");  // outside all zones
  EXPECT_EQ(left(0x010404), "8.8...");  // in the user's zones alone
}

TEST(FastZoneLocation, TakesThePageForOrdinaryPrint) {
  CImage image;
  image.Create(100, 100, 1);
  // The call may work under a session of its own, but the caller's must be current again
  // afterwards.
  const i32 session = kGetSID();
  // Starts at 0, so the 1 below must come from the call.
  i32 method = 0;
  EXPECT_EQ(fast_zone_location_fork(image, method), ERR_OK);
  EXPECT_EQ(method, 1);
  EXPECT_EQ(kGetSID(), session);
}

}  // namespace
}  // namespace zenk
