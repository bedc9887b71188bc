/*
 * Writes region trees as lines of text, reads them back and compares, and feeds the reader files
 * that it has to refuse. region_tree_dump_text numbers the regions from two lists that the caller
 * gives, while dump_outline_tree writes a whole tree, outlines included. In the file a region
 * names its parent by number, and the reader rebuilds the tree from these numbers.
 */
#include "Engine/analysis/region_text_file.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

#include "tests/core/added_region.h"
#include "tests/core/boxed_clumps.h"
#include "tests/temporary_folder.h"

namespace zenk {
namespace {

class RegionTextFileTest : public testing::Test {
 protected:
  const TEMPORARY_FOLDER folder_;
  const std::string file_ = folder_.file("regions.txt");

  std::string content() const {
    std::ifstream stream(file_, std::ios::binary);
    return {std::istreambuf_iterator<char>(stream), {}};
  }
};

// Text inside a table stands in the first list, and below the table in the second.
TEST_F(RegionTextFileTest, RegionsOfAPageComeBack) {
  BOXED_CLUMPS page({});
  POLY_REGN& table = add_region(page.region, {10, 10, 200, 200}, TABLE_REGN);
  POLY_REGN& text = add_region(table, {20, 20, 90, 90}, TEXT_REGN);
  POLY_REGN& more = add_region(page.region, {10, 300, 200, 400}, TEXT_REGN);
  add_region(table, {100, 20, 190, 90}, CELL_REGN);
  // The root is in neither list, and the cell is reached only through the table. The numbers run
  // text 1, more 2, table 3, cell 4, and a parent of 5, one past nPoly, stands for the root that
  // is not written.
  POLY_REGN *const texts[] = {&text, &more}, *const others[] = {&table};
  ASSERT_TRUE(region_tree_dump_text(file_.c_str(), texts, others, 300));
  const std::string written = content();
  EXPECT_EQ(
      written.substr(0, written.find("Box(10,300")),
      "Ver0\ndpi:300\nnPoly:4\n"
      "Id:1,parent:3\nTEXT_REGN\nBox(20,20,90,90)\nStart(20,20)\nnsteps:4\n 0,70\n 70,0\n 0,-70\n -70,0\nnchildren:0\n"
      "Id:2,parent:5\nTEXT_REGN\n");
  EXPECT_NE(written.find("Id:3,parent:5\nTABLE_REGN\n"), written.npos);
  EXPECT_NE(written.find("nchildren:2\n 1 4\n"), written.npos);

  POLY_LIST read;
  i32 resolution = 0;
  ASSERT_TRUE(region_tree_load_text(file_.c_str(), read, resolution));
  EXPECT_EQ(resolution, 300);
  // Regions whose parent was not written become roots: more first, then the table with the text
  // and the cell below it.
  ASSERT_EQ(read.size(), 2);
  EXPECT_EQ(read.front()->box, more.box);
  ASSERT_EQ(read.back()->children.size(), 2);
  EXPECT_EQ(read.back()->children.front()->box, text.box);
  EXPECT_EQ(as_region(read.back()->children.back())->type, CELL_REGN);
}

TEST_F(RegionTextFileTest, BadFilesAreRefused) {
  const std::string region = "TEXT_REGN\nBox(0,0,1,1)\nStart(0,0)\nnsteps:4\n 0,1\n 1,0\n 0,-1\n -1,0\nnchildren:0\n";
  const std::string head = "Ver0\ndpi:300\nnPoly:2\n";
  // A parent of 0 or of nPoly + 1 stands for none, so the first two rows are right, the second
  // even though a parent comes after its child. Circles, repeated numbers, numbers above nPoly and
  // missing records are refused.
  const struct {
    std::string text;
    bool is_right;
  } rows[] = {
      {head + "Id:1,parent:0\n" + region + "Id:2,parent:1\n" + region, true},
      {head + "Id:1,parent:2\n" + region + "Id:2,parent:3\n" + region, true},
      {"Ver0\ndpi:300\nnPoly:0\n", true},
      {head + "Id:1,parent:2\n" + region + "Id:2,parent:1\n" + region, false},
      {head + "Id:1,parent:0\n" + region + "Id:1,parent:0\n" + region, false},
      {head + "Id:1,parent:0\n" + region + "Id:3,parent:0\n" + region, false},
      {head + "Id:1,parent:0\n" + region, false},
      {"Ver0\ndpi:300\nnPoly:1\nId:1,parent:0\nUNKNOWN" + region.substr(9), false},
      {"Ver0\ndpi:300\nnPoly:1\nId:1,parent:0\n" + region.substr(0, 50) + " 0,1\n 1,0\n 0,1\n -1,0\nnchildren:0\n",
       false},
      {"Ver0\ndpi:300\nnPoly:1\nId:1,parent:0\nTEXT_REGN\nBox(0,0,1,1)\nStart(0,0)\nnsteps:-1\n", false},
      {"Ver0\ndpi:300\nnPoly:2000000000\n", false},
      {"Ver0\ndpi:0\nnPoly:0\n", false},
      {"", false},
  };
  for (const auto& row : rows) {
    std::ofstream(file_) << row.text;
    POLY_LIST read;
    i32 resolution = -1;
    EXPECT_EQ(region_tree_load_text(file_.c_str(), read, resolution), row.is_right) << row.text;
    // A refused file must leave the resolution at its old value, -1, and the list empty.
    EXPECT_EQ(resolution, row.is_right ? 300 : -1);
    EXPECT_TRUE(row.is_right || read.empty());
  }
}

TEST_F(RegionTextFileTest, WholeTreesAreWrittenInRuns) {
  BOXED_CLUMPS page({{10, 10, 13, 15}});
  poly_set_flag2(*page.region.children.front(), POLY2_RECTANGULAR);
  ASSERT_TRUE(dump_outline_tree(file_.c_str(), page.tree));
  const std::string written = content();
  // The box of 3 by 5 has 16 unit steps, written as 4 runs. Here the page itself takes number 1,
  // so the outline is number 2.
  EXPECT_NE(
      written.find("Id:2,parent:1\nPOLYT_STEP\nRECTANGULAR\nBox(10,10,13,15)\nStart(10,10)\nnsteps:4\n 0,5\n 3,0\n"
                   " 0,-5\n -3,0\nColor=256\nnchildren:0\n"),
      written.npos)
      << written;
}

}  // namespace
}  // namespace zenk
