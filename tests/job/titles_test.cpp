// Titles that a host finds, and shapes of large components.
#include "Orvel/zones/titles.h"

#include <gtest/gtest.h>

#include "Orvel/zones/contour_shape.h"
#include "host/decomposition/decomposition.h"

namespace zenk {
namespace {

// The resolution is set on both axes after Create(), which gets just the size and depth here.
std::unique_ptr<CImage> blank(i32 width, i32 height, i32 dpi) {
  auto image = std::make_unique<CImage>();
  image->Create(width, height, 1);
  image->x_res = image->y_res = dpi;
  return image;
}

TEST(Titles, KeepClearOfZones) {
  CPage page;
  page.Attach(IMAGE_OCR, blank(2000, 2000, 300).release());
  CZone text, for_titles;
  text.AddRect(100, 1000, 1900, 1900);
  for_titles.type = 3;
  for_titles.AddRect(50, 50, 1950, 500);
  page.InsertUserZone(0, text);
  page.InsertUserZone(1, for_titles);
  // The second and third candidates reach into the text zone, which starts at row 1000; the third
  // does so with its lower half only. The first and fourth are clear of it.
  const std::vector<tagRECT> found{
      {100, 100, 900, 250}, {100, 1100, 900, 1200}, {100, 900, 900, 1100}, {100, 600, 900, 700}};
  EXPECT_EQ(add_title_zones(page, 1, found), ERR_OK);
  EXPECT_EQ(page.OCRZoneCount(), 0);  // each lies outside one of the two zones
  EXPECT_EQ(add_title_zones(page, 4, found), ERR_OK);
  ASSERT_EQ(page.OCRZoneCount(), 2);
  // An added zone is one pixel larger than its candidate on each side.
  EXPECT_EQ(page.OCRZone(0).rect, (tagRECT{99, 99, 901, 251}));
}

TEST(Titles, AreFoundWhereLettersStandInALine) {
  CPage page;
  auto image = blank(2400, 1200, 300);
  for (i32 i = 0; i < 8; ++i) {  // letters 200 high, 100 wide
    const tagRECT letter{300 + 150 * i, 300, 400 + 150 * i, 500}, hole{330 + 150 * i, 330, 370 + 150 * i, 470};
    image->SetRect(&letter);
    image->ClearRect(&hole);
  }
  page.Attach(IMAGE_PAGE_PARSE, image->Clone());
  std::vector<tagRECT> titles;
  EXPECT_EQ(find_title_zones(page, titles), ERR_OK);
  // Without a DecompForTitle hook the search succeeds and returns no titles, so an empty list is
  // no error.
  EXPECT_TRUE(titles.empty());  // nobody has looked
  DecompForTitle = [](CPage& small, u32, std::vector<tagRECT>& found, std::vector<tagRECT>&) {
    EXPECT_EQ(small.GetImage(IMAGE_PAGE_PARSE)->width, 300);
    // The hook sees the page at an eighth of its size, 300 wide instead of 2400, and answers in
    // that scale. The second box lies where nothing is drawn and must not come back as a title.
    found = {{37, 37, 183, 63}, {10, 100, 40, 103}};
    return ERR_OK;
  };
  EXPECT_EQ(find_title_zones(page, titles), ERR_OK);
  // The hook is global, so it is taken away again before other tests run.
  DecompForTitle = nullptr;
  ASSERT_EQ(titles.size(), 1u);
  // Times 8, the first box is 296, 296, 1464, 504; the result is then wider by 20 at the left and
  // right and by 10 above and below.
  EXPECT_EQ(titles[0], (tagRECT{276, 286, 1484, 514}));
}

TEST(ContourShape, TellsBarsFromScrawls) {
  const auto image = blank(1200, 1200, 300);
  const tagRECT bar{100, 100, 130, 900};
  image->SetRect(&bar);
  tagRECT comb{400, 400, 1000, 440};
  image->SetRect(&comb);
  // Thirty teeth hang from the comb's back, so it is one component with a very long outline for
  // its size.
  for (i32 x = 400; x < 1000; x += 20) {
    const tagRECT tooth{x, 440, x + 10, 700};
    image->SetRect(&tooth);
  }
  const PIXELS pixels(*image);
  CONTOUR_ANALYSER analyser(pixels);
  analyser.add_neighbour({90, 90, 200, 200});
  EXPECT_TRUE(analyser.add_component_contour({0, 0, 20, 20}, {0, 0}));  // too small to be looked at
  EXPECT_TRUE(analyser.add_component_contour(bar, {100, 100}));
  // The comb is followed without failure but yields no shape, so true does not mean that something
  // was added. Only the bar ends up in shapes().
  EXPECT_TRUE(analyser.add_component_contour({400, 400, 1000, 700}, {400, 400}));
  ASSERT_EQ(analyser.shapes().size(), 1u);
  EXPECT_EQ(analyser.shapes()[0].rect, bar);
  EXPECT_EQ(analyser.shapes()[0].direction, 0u);
  EXPECT_EQ(analyser.neighbours()[0].overlaps, 1u);
  // The second argument is where the outline starts. This point is blank, and that is what makes
  // the call fail.
  EXPECT_FALSE(analyser.add_component_contour(bar, {1100, 1100}));  // no outline there
}

}  // namespace
}  // namespace zenk
