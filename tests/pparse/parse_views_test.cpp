/*
 * Draws a cell map and some shapes over a small page, then checks that a PNG file came of it. The
 * views live in an inner scope, and the file is opened after that scope has ended.
 */
#include "Engine/pparse/records/parse_views.h"

#include <gtest/gtest.h>

#include <cstdio>

#include "Engine/pparse/records/cell_map.h"
#include "host/base/strings.h"

namespace zenk {
namespace {

TEST(ParseViews, ArePicturesOfTheParsedPage) {
  EXPECT_EQ(show_parse_image_window("cells"), nullptr);  // no page is shown
  PIXELS page;
  page.allocate(100, 80, 1, 300, 300);
  CellMap map(12, 10);
  map.add(3, 3, CELL_TEXT);
  const std::string path = debug_folder() + "page-after-the-test.png";
  // A file left by an earlier run would let the test pass without anything being written.
  std::remove(path.c_str());
  {
    const ParseViews views(&page);
    show_map_cells("After the 'Test'...", map);
    // The window is found by its title, which also gives the file name: lower case, dashes for
    // spaces, quotes and dots dropped.
    ParseView* view = show_parse_image_window("After the 'Test'...");
    ASSERT_NE(view, nullptr);
    // Nothing of this may leave the picture.
    view->line({-5, -5}, {200, 300}, ViewColour::red);
    view->rectangle({50, 50, 32767, 32767}, ViewColour::blue);
    view->fill({-9, -9, 900, 20}, ViewColour::pink);
    view->number({95, 78}, -1234567890, ViewColour::black);
  }
  std::FILE* file = std::fopen(path.c_str(), "rb");
  ASSERT_NE(file, nullptr);
  char head[4] = {};
  EXPECT_EQ(std::fread(head, 1, 4, file), 4u);
  EXPECT_EQ(std::string(head, 4), "\x89PNG");
  std::fclose(file);
  std::remove(path.c_str());
}

}  // namespace
}  // namespace zenk
