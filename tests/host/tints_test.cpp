// Dots of tints go, and leave letters and photographs whole.
#include <gtest/gtest.h>

#include <cmath>
#include <string>

#include "drawn/sample_pages.h"
#include "host/image/image_ops.h"

namespace zenk {
namespace {

using drawn::Drawing;

// Pixels of an area that differ.
i32 differences(const CImage& a, const CImage& b, const tagRECT& area) {
  i32 count = 0;
  for (i32 y = area.top; y < area.bottom; ++y)
    for (i32 x = area.left; x < area.right; ++x) count += a.GetPixel(x, y) != b.GetPixel(x, y);
  return count;
}

// The share of the letters that have kept nearly all of their ink, and got hardly any other.
f64 whole_letters(const Drawing& truth, const CImage& cleaned) {
  i32 whole = 0;
  for (const drawn::Letter& letter : truth.letters) {
    u32 counts[2];
    ImageHistogram(truth.text, &letter.box, counts);
    whole += differences(truth.text, cleaned, letter.box) <= static_cast<i32>(counts[1] / 5);
  }
  return static_cast<f64>(whole) / static_cast<f64>(truth.letters.size());
}

TEST(TintsTest, LettersComeOutWhole) {
  const struct {
    f64 tone, screen;
    drawn::Scan scan;
    f64 whole;
  } cases[] = {
      {0.05, 110, {}, 0.98},          {0.2, 65, {}, 0.98},
      {0.4, 65, {.dpi = 600}, 0.96},  {0.3, 85, {.skew = 1.5}, 0.95},
      {0.3, 150, {.dpi = 400}, 0.95}, {0.1, 85, {.dpi = 200}, 0.9},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << 100 * c.tone << " % at " << c.screen << " lines, " << c.scan.dpi << " dpi");
    const Drawing truth = drawn::draw(drawn::tints_page(c.tone, c.screen), c.scan);
    CImage cleaned = truth.bw;
    ASSERT_EQ(RemoveTints(cleaned), ERR_OK);
    EXPECT_GT(whole_letters(truth, cleaned), c.whole);
    for (const drawn::Zone& zone : truth.zones) {
      const bool is_picture = zone.kind == drawn::ZoneKind::picture;
      EXPECT_EQ(is_picture ? differences(truth.bw, cleaned, zone.box) : 0, 0);
    }
  }
}

TEST(TintsTest, HeadsOfTablesMayBePaler) {
  const Drawing truth = drawn::draw(drawn::shaded_tables_page());
  CImage cleaned = truth.bw;
  ASSERT_EQ(RemoveTints(cleaned), ERR_OK);
  EXPECT_GT(whole_letters(truth, cleaned), 0.9);
}

// A dark tint becomes a black ground for its light letters.
TEST(TintsTest, LightLettersComeOutWhole) {
  const auto heading = [](f64 tone) {
    drawn::Page page{.width = 260, .height = 100};
    page.add(drawn::Panel{.area = {20, 20, 220, 40}, .tone = tone});
    page.add(drawn::Text{.paragraphs = {{.text = "Harbour Counts Its Boats",
                                         .font = {.family = "Liberation Sans", .size = 12, .bold = true},
                                         .colour = {255, 255, 255}}},
                         .columns = {{30, 30, 200, 20}}});
    return page;
  };
  for (const f64 tone : {0.6, 0.75, 0.9}) {
    const Drawing solid = drawn::draw(heading(1));
    CImage cleaned = drawn::draw(heading(tone)).bw;
    ASSERT_EQ(RemoveTints(cleaned), ERR_OK);
    i32 whole = 0;
    for (const drawn::Letter& letter : solid.letters)
      whole += 5 * differences(solid.bw, cleaned, letter.box) < letter.box.width() * letter.box.height();
    EXPECT_GE(whole, 20) << tone;  // of 21
  }
}

// Light letters on two dark bands that lie close together, with a pitch in pixels for the dots of each; none for black.
CImage scanned_slide(f64 upper_pitch, f64 lower_pitch) {
  constexpr i32 WIDTH = 1500, HEIGHT = 320, FINE = 4;  // places to a pixel's side
  constexpr f64 INK = 0.7;
  const auto is_dark = [=](f64 x, f64 y) {
    const bool is_upper = y < 160;
    if (x < 40 || x >= WIDTH - 40 || y < 30 || y >= 290 || std::abs(y - 160) < 9) return false;
    const f64 line = y - (is_upper ? 60 : 190), place = std::fmod(x, 30);
    if (line >= 0 && line < 60 && x >= 80 && x < 900 && (place < 10 || (place < 22 && line < 10))) return false;
    const f64 pitch = is_upper ? upper_pitch : lower_pitch;
    const auto from_dot = [pitch](f64 shift, f64 at_x, f64 at_y) {
      return std::hypot(std::remainder(at_x + shift, pitch), std::remainder(at_y + shift, pitch));
    };
    const f64 radius = pitch * std::sqrt(INK / (2 * M_PI));
    return pitch == 0 || std::min(from_dot(0, x, y), from_dot(pitch / 2, x, y)) < radius;
  };
  CImage grey, bw;
  grey.Create(WIDTH, HEIGHT, 300, 300, 8);
  for (i32 y = 0; y < HEIGHT; ++y)
    for (i32 x = 0; x < WIDTH; ++x) {
      i32 dark = 0;
      for (i32 i = 0; i < FINE * FINE; ++i) dark += is_dark(x + (i % FINE + 0.5) / FINE, y + (i / FINE + 0.5) / FINE);
      grey.row(y)[x] = static_cast<u8>(255 - 255 * dark / (FINE * FINE));
    }
  EXPECT_EQ(ImgConvert2BW_1(grey, 0, 50, 0, 0, bw), ERR_OK);
  EXPECT_EQ(RemoveTints(bw, &grey), ERR_OK);
  return bw;
}

TEST(TintsTest, BandsOfSlidesComeOutSolid) {
  const CImage solid = scanned_slide(0, 0);
  for (const f64 pitch : {3.3, 4.2, 5.0})
    EXPECT_LT(differences(solid, scanned_slide(pitch, 0), solid.bounds()), solid.width * solid.height / 60) << pitch;
}

// In a grey scan a tint is darker paper, even where it is no higher than a line of text.
TEST(TintsTest, GreyRowsArePaper) {
  const Drawing truth = drawn::draw(drawn::tints_page(0.35), {.grey = true, .grain = 6});
  CImage bw;
  ASSERT_EQ(ImgConvert2BW_1(truth.grey, 0, 50, 0, 0, bw), ERR_OK);
  EXPECT_GT(whole_letters(truth, bw), 0.95);
  for (const drawn::Zone& zone : truth.zones) {
    if (zone.kind != drawn::ZoneKind::table) continue;
    u32 found[2], printed[2];
    ImageHistogram(bw, &zone.box, found);
    ImageHistogram(truth.text, &zone.box, printed);
    EXPECT_LT(found[1], 3 * printed[1] / 2);
  }
}

// Where a grey scan shows the dots, their size in ink depends on the letters beside them: the scan knows better.
TEST(TintsTest, GreyScansTellTheirTints) {
  drawn::Page page{.width = 260, .height = 200};
  page.add(drawn::Panel{.area = {20, 20, 220, 160}, .tone = 0.3, .screen = 110});
  const std::string words = "The postman delivered the parcels by hand at half past nine, until the money ran out. ";
  page.add(drawn::Text{.paragraphs = {{.text = words + words + words}}, .columns = {{30, 30, 200, 140}}});
  const Drawing truth = drawn::draw(page), print = drawn::draw(page, {.dpi = 1200});
  const tagSIZE size{truth.bw.width, truth.bw.height};
  CImage grey, bw;
  ASSERT_TRUE(print.bw.GetImageArea(grey, nullptr, &size, 3));
  grey.x_res = grey.y_res = 300;
  ASSERT_EQ(ImgConvert2BW_1(grey, 0, 50, 0, 0, bw), ERR_OK);
  ASSERT_EQ(RemoveTints(bw, &grey), ERR_OK);
  u32 found[2], printed[2];
  ImageHistogram(bw, nullptr, found);
  ImageHistogram(truth.text, nullptr, printed);
  EXPECT_NEAR(found[1], printed[1], 0.1 * printed[1]);
}

// The dots of a coarse scan change their shapes from one to the next once it is enlarged.
TEST(TintsTest, EnlargedScansLoseTheirDots) {
  drawn::Page page{.width = 260, .height = 140};
  page.add(drawn::Panel{.area = {20, 20, 220, 100}, .tone = 0.12, .screen = 110});
  const std::string words = "The postman delivered the parcels by hand at half past nine. ";
  page.add(drawn::Text{.paragraphs = {{.text = words + words, .font = {.family = "Liberation Sans", .size = 12}}},
                       .columns = {{30, 30, 200, 80}}});
  const Drawing truth = drawn::draw(page), print = drawn::draw(page, {.dpi = 1200});
  const tagSIZE size{truth.bw.width, truth.bw.height}, coarse{size.cx * 2 / 3, size.cy * 2 / 3};
  CImage scan, grey, bw;
  ASSERT_TRUE(print.bw.GetImageArea(scan, nullptr, &coarse, 3));
  ASSERT_TRUE(scan.GetImageArea(grey, nullptr, &size, 0));
  grey.x_res = grey.y_res = 300;
  ASSERT_EQ(ImgConvert2BW_1(grey, 0, 50, 0, 0, bw), ERR_OK);
  ASSERT_EQ(RemoveTints(bw, &grey), ERR_OK);
  u32 found[2], printed[2];
  ImageHistogram(bw, nullptr, found);
  ImageHistogram(truth.text, nullptr, printed);
  EXPECT_NEAR(found[1], printed[1], 0.15 * printed[1]);
}

// The even dots of a bar in a chart, or of a photograph's sky, belong to their pictures. In a coarse scan thin letters
// are dots, too.
TEST(TintsTest, OtherPagesStay) {
  drawn::Page chart{.width = 300, .height = 200};
  for (i32 i = 0; i < 4; ++i)
    chart.add(drawn::Panel{.area = {40 + 60.0 * i, 150 - 30.0 * i, 30, 10 + 30.0 * i}, .tone = 0.1 + 0.1 * i});
  const drawn::Page pages[] = {chart, drawn::halftone_page(), drawn::news_page(), drawn::columns_page(3)};
  for (const i32 dpi : {200, 300, 400})
    for (const drawn::Page& page : pages) {
      const Drawing truth = drawn::draw(page, {.dpi = dpi});
      CImage cleaned = truth.bw;
      ASSERT_EQ(RemoveTints(cleaned), ERR_OK);
      EXPECT_EQ(differences(truth.bw, cleaned, truth.bw.bounds()), 0) << dpi;
    }
}

}  // namespace
}  // namespace zenk
