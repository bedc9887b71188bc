// Zones after recognition: fitted to their letters, without overlaps, pictures as plain as they can be.
#include "Orvel/finish/zone_cleanup.h"

#include <gtest/gtest.h>

#include "Orvel/finish/simplify_zones.h"
#include "Orvel/records/page_context.h"

namespace zenk {
namespace {

// Gives each test a new page with two blank images of 2400 x 3000 pixels, 8 x 10 inches at 300
// dpi. Tests that need ink draw it themselves.
class ZoneCleanup : public testing::Test {
 protected:
  ZoneCleanup() {
    for (const int image : {IMAGE_PAGE_PARSE, IMAGE_OCR}) {
      page.Attach(image, new CImage);
      page.GetImage(image)->Create(2400, 3000, 1);
      page.GetImage(image)->x_res = page.GetImage(image)->y_res = 300;
    }
  }
  // Returns the index of the appended zone. It holds until a zone before it is removed, which the
  // functions under test may do.
  int add_zone(std::vector<tagRECT> rects, i32 type = WT_FLOW) {
    CZone zone;
    zone.type = type;
    zone.SetRects(rects);
    page.InsertOCRZone(page.OCRZoneCount(), zone);
    return page.OCRZoneCount() - 1;
  }
  // The letter is tied to its zone by index, so the zone has to be added first.
  void add_letter(int zone, u16 left, u16 top, u16 width = 20, u16 height = 30) {
    const LETTER letter{
        .left = left, .top = top, .width = width, .height = height, .zone = static_cast<u16>(zone), .code = 'a'};
    page.GetLetters().AddLetter(&letter);
  }
  CPage page;
};

// The first row holds letters from 150 to 720 and shrinks to 150 to 721, since a right edge lies
// one past left + width. Its bottom stays at 200, where the next row joins on. The second row
// shrinks to its one letter but keeps its top for the same reason. The third has no letters and
// goes. A zone without a single letter is left as it was.
TEST_F(ZoneCleanup, FitsTextZonesToTheirLetters) {
  const int zone = add_zone({{100, 100, 1000, 200}, {100, 200, 600, 300}, {100, 300, 600, 400}});
  const int empty = add_zone({{100, 1000, 1000, 1100}});
  add_letter(zone, 150, 120);
  add_letter(zone, 700, 125);
  add_letter(zone, 200, 220);
  EXPECT_EQ(AdjustZoneCoord(page, 0), ERR_OK);
  EXPECT_EQ(page.OCRZone(zone).rects, (std::vector<tagRECT>{{150, 120, 721, 200}, {200, 200, 221, 251}}));
  EXPECT_EQ(page.OCRZone(empty).rect, (tagRECT{100, 1000, 1000, 1100}));
}

// Heading and picture share the place from 400 to 500 across and 150 to 200 down, and the heading
// has a letter there. So the heading keeps its whole rectangle and the picture gives way.
TEST_F(ZoneCleanup, GivesSharedPlacesToTheZoneWithLetters) {
  const int heading = add_zone({{100, 100, 500, 200}}), picture = add_zone({{400, 150, 900, 700}}, WT_GRAPHIC);
  const int other = add_zone({{450, 680, 600, 800}});
  add_letter(heading, 420, 160);
  add_letter(other, 460, 720);
  remove_zone_overlaps(page);
  // Compares the rectangles of each pair of zones, not their bounding boxes: a zone that was cut
  // around another may still enclose it with its box.
  for (int a = 0; a < page.OCRZoneCount(); ++a)
    for (int b = a + 1; b < page.OCRZoneCount(); ++b)
      for (const tagRECT& r : page.OCRZone(a).rects)
        for (const tagRECT& s : page.OCRZone(b).rects) EXPECT_TRUE(intersection(r, s).is_empty());
  EXPECT_EQ(page.OCRZone(heading).rect, (tagRECT{100, 100, 500, 200}));
  EXPECT_EQ(page.OCRZone(picture).type, WT_GRAPHIC);
  // The answer is the zone that has to give the place up. The heading's letter reaches into it, so
  // the picture is named.
  EXPECT_EQ(choose_letterless_zone(page, heading, picture, {410, 155, 430, 180}), picture);

  const int covered = add_zone({{422, 162, 432, 172}});
  remove_zone_overlaps(page);
  // The index of the last zone equals the number of zones before it, so this holds when exactly
  // one zone has gone.
  EXPECT_EQ(page.OCRZoneCount(), covered);  // it had nothing of its own
}

// Four stacked pieces become the one rectangle around them, unless that would cover text. For the
// second label the text lies beside its second piece, so the first two pieces stay as they are and
// just the last two are joined, to {600, 240, 650, 350}.
TEST_F(ZoneCleanup, LabelsOnTheirSideAreFewRectangles) {
  const std::vector<tagRECT> letters{
      {100, 100, 140, 180}, {110, 180, 140, 240}, {100, 240, 150, 300}, {110, 300, 140, 350}};
  const int alone = add_zone(letters, WT_GRAPHIC);
  std::vector<tagRECT> others = letters;
  for (tagRECT& r : others) r.left += 500, r.right += 500;
  const int beside_text = add_zone(others, WT_GRAPHIC);
  // Ends at 608, two pixels short of the piece that starts at 610. It touches no piece, yet lies
  // inside the box around all four.
  add_zone({{600, 200, 608, 230}});
  for (const int zone : {alone, beside_text}) page.SetOCRZoneZflags(zone, ZONE_MAY_BE_TURNED, true);
  SimplifyZones(page, PIXELS(*page.GetImage(IMAGE_OCR)));
  EXPECT_EQ(page.OCRZone(alone).rects, (std::vector<tagRECT>{{100, 100, 150, 350}}));
  EXPECT_EQ(page.OCRZone(beside_text).rects, (std::vector<tagRECT>{others[0], others[1], {600, 240, 650, 350}}));
}

TEST_F(ZoneCleanup, PicturesOfOneAreaArePartedWhereTextStandsAmongThem) {
  CImage& ink = *page.GetImage(IMAGE_OCR);
  // All left and right edges are multiples of 8, so the loop below can fill whole bytes: 200 to
  // 800 is bytes 25 to 99 of a row.
  const tagRECT logo{200, 200, 800, 696}, drawing{1200, 200, 1800, 696}, its_other_half{1200, 720, 1800, 1200};
  for (const tagRECT& r : {logo, drawing, its_other_half})
    for (i32 y = r.top; y < r.bottom; ++y) std::fill(ink.row(y) + r.left / 8, ink.row(y) + r.right / 8, u8{0xff});
  // A single picture zone of three rectangles that encloses the caption from above, left and right
  // without overlapping it.
  add_zone({{100, 100, 1900, 800}, {100, 800, 150, 2900}, {900, 800, 1900, 2900}}, WT_GRAPHIC);
  const int caption = add_zone({{200, 800, 850, 850}});
  SimplifyZones(page, PIXELS(ink));
  std::vector<std::vector<tagRECT>> pictures;
  // The caption is told from the pictures by its index from before the call, so this relies on the
  // caption keeping its place.
  for (int i = 0; i < page.OCRZoneCount(); ++i)
    if (i != caption) pictures.push_back(page.OCRZone(i).rects);
  // The order in which the parts come out is not part of the test, so they are sorted from left to
  // right.
  std::ranges::sort(pictures, {}, [](const auto& picture) { return picture[0].left; });
  // The two halves of the drawing are 24 pixels apart, from 696 to 720, and make one picture. The
  // logo stands 400 pixels away from them and becomes a picture of its own.
  EXPECT_EQ(pictures, (std::vector<std::vector<tagRECT>>{{logo}, {united(drawing, its_other_half)}}));
}

// The picture grows from 500 to 483, into the 4 pixels of the frame's side that start at 480, and
// the frame goes. The long rule is cut into 100 to 483 and 1017 to 2000. The short one would leave
// two stumps of 33 pixels, and just two lines are expected in all.
TEST_F(ZoneCleanup, RulesEndAtPicturesAndFramesOfPicturesGo) {
  add_zone({{500, 500, 1000, 1000}}, WT_GRAPHIC);
  page.InsertLine(-1, {.x1 = 100, .y1 = 700, .x2 = 2000, .y2 = 700, .width = 4, .flags = RLINE_HORIZONTAL});
  page.InsertLine(-1, {.x1 = 450, .y1 = 800, .x2 = 1050, .y2 = 800, .width = 4, .flags = RLINE_HORIZONTAL});
  page.InsertFrame(-1, {.rect = {480, 480, 1020, 1020}, .side_width = {4, 4, 4, 4}});
  SimplifyZones(page, PIXELS(*page.GetImage(IMAGE_OCR)));
  ASSERT_EQ(page.OCRZoneCount(), 1);
  EXPECT_EQ(page.OCRZone(0).rect, (tagRECT{483, 483, 1017, 1017}));
  EXPECT_EQ(page.FrameCount(), 0);
  ASSERT_EQ(page.LineCount(), 2);
  EXPECT_EQ(page.Line(0).x2, 483);
  EXPECT_EQ(page.Line(1).x1, 1017);
}

// Bars that are filled are frames, the sides of others are rules. Those of a table are of one height.
TEST_F(ZoneCleanup, BarChartsArePictures) {
  // Draws three bars 100 wide and 50 apart on a common base line and returns how many zones come
  // of them. It runs several times on one page, so it first removes what the last run left. Zones
  // are deleted from the back so that the indices still to come stay valid.
  const auto pictures_with = [this](bool are_filled, i32 step) {
    for (int i = page.OCRZoneCount(); i-- > 0;) page.DeleteOCRZone(i);
    page.DeleteLine(-1);
    while (page.FrameCount() > 0) page.DeleteFrame(0);
    for (i32 bar = 0; bar < 3; ++bar) {
      // Each bar is higher than the one before by the step. With 100 the tops lie at 800, 700 and
      // 600, with 0 all at 800.
      const i32 left = 500 + 150 * bar, top = 800 - step * bar;
      if (are_filled) page.InsertFrame(-1, {.rect = {left, top, left + 100, 1000}, .fill = 0x808080});
      for (const i32 x : {left, left + 100})
        if (!are_filled) page.InsertLine(-1, {.x1 = x, .y1 = top, .x2 = x, .y2 = 1000, .width = 4, .flags = 0});
    }
    page.InsertLine(-1, {.x1 = 450, .y1 = 1000, .x2 = 950, .y2 = 1000, .width = 4, .flags = RLINE_HORIZONTAL});
    SimplifyZones(page, PIXELS(*page.GetImage(IMAGE_OCR)));
    return page.OCRZoneCount();
  };
  EXPECT_EQ(pictures_with(true, 100), 1);
  // Reads what the first run left, so it has to come before the next run clears the page. The box
  // follows the base line from 450 to 950 and the highest bar at 600; right and bottom lie one
  // past the last pixel.
  EXPECT_EQ(page.OCRZone(0).rect, (tagRECT{450, 600, 951, 1001}));
  EXPECT_EQ(page.FrameCount(), 0);
  EXPECT_EQ(pictures_with(false, 100), 1);
  // Upright rules of one height are taken for a table, so no picture is made.
  EXPECT_EQ(pictures_with(false, 0), 0);
}

// Both texts lie inside the photograph and are of the same size. The one with three letters is
// kept and the one with two is dropped.
TEST_F(ZoneCleanup, WhatLooksLikeLettersInAPhotographIsNoText) {
  LocateOrvelCtx context(page, 0, 0);
  context.photographs = {{400, 400, 1600, 1600}};
  page.engine_ctx = &context;
  const int title = add_zone({{500, 500, 700, 540}}), texture = add_zone({{500, 900, 700, 940}});
  for (u16 i = 0; i < 3; ++i) add_letter(title, static_cast<u16>(500 + 25 * i), 500);
  for (u16 i = 0; i < 2; ++i) add_letter(texture, static_cast<u16>(500 + 25 * i), 900);
  SimplifyZones(page, PIXELS(*page.GetImage(IMAGE_OCR)));
  // The context is a local that ends before the fixture's page does, so the page must not keep
  // pointing at it.
  page.engine_ctx = nullptr;
  ASSERT_EQ(page.OCRZoneCount(), 1);
  EXPECT_EQ(page.OCRZone(0).rect, (tagRECT{500, 500, 700, 540}));
}

}  // namespace
}  // namespace zenk
