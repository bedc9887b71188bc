// Of photographs, ink and paper show only scraps: their greys tell what belongs together.
#include <gtest/gtest.h>

#include <cmath>
#include <memory>
#include <vector>

#include "Orvel/locate_zones.h"
#include "drawn/drawn_page.h"
#include "drawn/sample_text.h"
#include "host/loading/page_load.h"
#include "host/scan/photographs.h"

namespace zenk {
namespace {

constexpr i32 PAPER = 235, INK = 30;

// Expands one bit per pixel to one byte. The leftmost pixel of a byte is its highest bit, so x =
// 10 takes byte 1, shifts it left by 2 and tests 0x80; a set bit is ink.
CImage scanned(const CImage& bw) {
  CImage grey;
  grey.Create(bw.width, bw.height, bw.x_res, bw.y_res, 8);
  for (i32 y = 0; y < bw.height; ++y)
    for (i32 x = 0; x < bw.width; ++x) grey.row(y)[x] = bw.row(y)[x / 8] << x % 8 & 0x80 ? INK : PAPER;
  return grey;
}

// Keeps the darker of the page and the new grey, so text under a tint of 180 stays at 30 while the
// paper drops from 235 to 180. Right and bottom edges are exclusive.
template <class GREY>
void paint(CImage& page, const tagRECT& area, GREY&& grey) {
  for (i32 y = area.top; y < area.bottom; ++y)
    for (i32 x = area.left; x < area.right; ++x)
      page.row(y)[x] = static_cast<u8>(std::min<i32>(page.row(y)[x], grey(x, y)));
}

TEST(Photographs, AreOnePictureEach) {
  drawn::Page page;
  page.add(drawn::Text{.paragraphs = {{.text = drawn::Writer(1).paragraph(40)}}, .columns = {{60, 60, 450, 200}}});
  page.add(drawn::Text{.paragraphs = {{.text = drawn::Writer(2).paragraph(40)}}, .columns = {{60, 560, 450, 200}}});
  CImage grey = scanned(drawn::draw(page).bw);
  const i32 inch = grey.x_res;
  // The hills end at 7 inches and the tint starts at 7.5, across the full width and down to the
  // page's end.
  const tagRECT hills{inch, 4 * inch, 6 * inch, 7 * inch}, tint{0, 15 * inch / 2, grey.width, grey.height};
  // Swings between 60 and 200, so it is darker than the paper everywhere and paint() leaves no
  // paper showing through.
  const auto hill = [inch](i32 x, i32 y) { return 130 + 70 * std::sin(5.0 * x / inch) * std::cos(3.0 * y / inch); };
  paint(grey, hills, [&](i32 x, i32 y) { return static_cast<i32>(hill(x, y)); });
  const tagRECT below{inch, 57 * inch / 8, 6 * inch, 10 * inch};
  CImage two = grey;
  paint(two, below, [&](i32 x, i32 y) { return static_cast<i32>(hill(y, x)); });
  EXPECT_EQ(find_photographs(two).size(), 2u);  // an eighth of an inch lies between them

  // A flat grey is no picture: although the tint covers far more area than the hills, only the
  // hills may come out as a graphic zone below.
  paint(grey, tint, [](i32, i32) { return 180; });
  std::unique_ptr<CPage> loaded;
  ASSERT_EQ(LoadPage(grey, {}, loaded), ERR_OK);
  ASSERT_EQ(locate_zones(*loaded, 0x40404, 0, nullptr, nullptr), ERR_OK);
  std::vector<tagRECT> pictures;
  for (int i = 0; i < loaded->OCRZoneCount(); ++i)
    if (loaded->OCRZone(i).type == WT_GRAPHIC) pictures.push_back(loaded->OCRZone(i).rect);
  ASSERT_EQ(pictures.size(), 1u);
  const i32 near = inch / 10;
  EXPECT_NEAR(pictures[0].left, hills.left, near);
  EXPECT_NEAR(pictures[0].top, hills.top, near);
  EXPECT_NEAR(pictures[0].right, hills.right, near);
  EXPECT_NEAR(pictures[0].bottom, hills.bottom, near);
}

// A title on a dark screen has as many greys as a photograph, but not at its margin.
TEST(Photographs, AreNoTitles) {
  drawn::Page page;
  page.add(drawn::Text{.paragraphs = {{.text = "Exploration of the dark", .font = {.size = 30, .bold = true}}},
                       .columns = {{70, 70, 440, 40}}});
  CImage grey = scanned(drawn::draw(page).bw);
  const i32 inch = grey.x_res;
  // In points the screen starts at 60 and ends at 114, so it surrounds the title's column, which
  // runs from 70 to 110, and leaves it a margin of bare screen.
  for (i32 y = 5 * inch / 6; y < 19 * inch / 12; ++y)
    for (i32 x = 5 * inch / 6; x < 7 * inch; ++x) {
      const bool is_dot = (x / 8 + y / 8) % 2;
      // The title is reversed to light on dark. Comparing with INK is exact because scanned()
      // writes just two values and each pixel is visited once; the rest becomes a chequerboard of
      // 8-pixel squares, 20 and 100.
      grey.row(y)[x] = grey.row(y)[x] == INK ? PAPER : is_dot ? 20 : 100;
    }
  EXPECT_TRUE(find_photographs(grey).empty());
}

}  // namespace
}  // namespace zenk
