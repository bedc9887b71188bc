// The lean and the orientation of drawn pages.
#include <gtest/gtest.h>

#include <cmath>

#include "drawn/sample_pages.h"
#include "host/image/image_ops.h"
#include "host/image/leptonica_bridge.h"
#include "host/image/line_lean.h"
#include "host/page/page.h"

namespace zenk {
namespace {

TEST(SkewTest, SlopeIsThatOfTheTextLines) {
  for (const f64 degrees : {1.5, -0.8}) {
    const drawn::Drawing drawing = drawn::draw(drawn::columns_page(2), {.dpi = 150, .skew = degrees});
    CPage page;
    page.Attach(IMAGE_PAGE_PARSE, drawing.bw.Clone());
    const drawn::Line& line = drawing.lines.at(drawing.lines.size() / 2);
    // The slope is in thousandths: a lean of 1.5 degrees makes about 26. The tolerance of 2 is
    // near a tenth of a degree.
    const f64 slope = 1000 * (line.to.y - line.from.y) / (line.to.x - line.from.x);
    EXPECT_NEAR(ImgAskSlope(page), slope, 2);
    page.SetSlope(7);
    // A slope that has been set wins over the image, which would still measure about 26 or 14 in
    // size.
    EXPECT_EQ(ImgAskSlope(page), 7);
  }
  EXPECT_EQ(ImgAskSlope(CPage()), 0);
}

// Leptonica moves all pixels for each angle; counting them where they stand must tell the same.
TEST(SkewTest, LinesLeanAsIfThePageWereSheared) {
  for (const f64 degrees : {0., 0.3, -2.4, 6.6}) {
    const CImage bw = drawn::draw(drawn::columns_page(2), {.dpi = 150, .skew = degrees}).bw;
    const tagRECT upper{0, 0, bw.width, bw.height / 2};
    // The upper half checks that only the rows asked for are counted.
    for (const tagRECT& area : {bw.bounds(), upper}) {
      const LINE_LEAN lean = find_line_lean(bw, area.top, area.bottom);
      f32 angle = 0, confidence = 0;
      ASSERT_EQ(pixFindSkew(to_pix(bw, &area).get(), &angle, &confidence), 0);
      // The angle must be exactly equal, so both have to try the same angles and compute them
      // alike; the confidence may differ by a thousandth.
      EXPECT_EQ(lean.degrees, angle);
      EXPECT_NEAR(lean.confidence, confidence, 1e-3 * confidence);
    }
  }
}

TEST(SkewTest, OrientationIsKnownForAFewLines) {
  const drawn::Drawing drawing = drawn::draw(drawn::columns_page(2), {.dpi = 200});
  const drawn::Zone* text = nullptr;
  for (const drawn::Zone& zone : drawing.zones)
    if (zone.kind == drawn::ZoneKind::text && !text) text = &zone;
  ASSERT_TRUE(text);
  tagRECT piece = text->box;
  // At 200 dpi, 250 rows are an inch and a quarter, which holds just a few lines.
  piece.bottom = std::min(piece.bottom, piece.top + 250);
  CImage image;
  // No valid answer is -1, so a call that leaves the variable alone is noticed.
  i32 rotation = -1;
  for (const i32 turn : {1, 3}) {
    ASSERT_TRUE(drawing.bw.RotateImageArea(image, &piece, turn));
    ASSERT_EQ(ImageOrientDetect(nullptr, image, 0, rotation, 0), ERR_OK);
    EXPECT_EQ(rotation, turn);
  }
  image.ClearRect(nullptr);
  ASSERT_EQ(ImageOrientDetect(nullptr, image, 0, rotation, 0), ERR_OK);
  // The variable still held 3 from the loop, so on a blank image 0 must really be written.
  EXPECT_EQ(rotation, 0);
}

}  // namespace
}  // namespace zenk
