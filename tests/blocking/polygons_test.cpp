// Outlines of regions: block boxes that are cut by what stands beside them, and the polygons around the rest.
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "Engine/blocking/polygons/graphic_outline.h"
#include "Engine/blocking/polygons/merge_graphics.h"
#include "Engine/blocking/polygons/outline_shrink.h"
#include "Engine/blocking/polygons/page_edges.h"
#include "Engine/blocking/polygons/sibling_holes.h"
#include "Engine/blocking/polygons/staircase.h"
#include "Engine/blocking/polygons/text_outline.h"
#include "Engine/blocking/records/line_blocking.h"
#include "drawn/sample_pages.h"
#include "tests/blocking/read_page.h"

namespace zenk {
namespace {

// Left, top, right and bottom, the order in which the expected strings below are written.
std::string text_of(const I2BOX& box) {
  return std::to_string(box.x0) + ',' + std::to_string(box.y0) + ',' + std::to_string(box.x1) + ',' +
         std::to_string(box.y1);
}
// The regions of these tests keep their block boxes in the list of lines, and the string shows
// them in list order.
std::string blocks_of(const POLY_REGN& region) {
  std::string text;
  for (const LINE_REC* block : region.lines) text += (text.empty() ? "" : " ") + text_of(block->box);
  return text;
}
// Corners come in the order of the walk, so a test also fixes where it starts and which way it
// runs: a plain box gives top left, bottom left, bottom right, top right.
std::string corners_of(const POLY_VECT& polygon) {
  std::string text;
  for_each_vector(polygon, [&text](i32 x, i32 y, I2COORD) {
    text += (text.empty() ? "" : " ") + std::to_string(x) + ',' + std::to_string(y);
  });
  return text;
}

// Regions below one page; pictures hold boxes of ink.
class Regions {
 public:
  Regions() { vect_set_box(page_, {0, 0, 2000, 2000}); }

  // The region gets the box around all its ink, one child outline for each piece and a single
  // block over the whole box. It is listed in `others` whatever its type, so a test that needs a
  // text must move it.
  POLY_REGN& add(REGION_TYPE type, const std::vector<I2BOX>& ink) {
    auto* region = new POLY_REGN;
    region->type = type;
    I2BOX box;
    for (const I2BOX& part : ink) box |= part;
    vect_set_box(*region, box);
    for (const I2BOX& part : ink) {
      auto* outline = new POLY_VECT;
      vect_set_box(*outline, part);
      poly_add_child(*region, outline);
    }
    poly_add_child(page_, region);
    region->lines.append_at_end(make_block_box(*region, box).release());
    others.push_back(region);
    return *region;
  }

  REGION_LIST texts, others, standing;
  // Refers to the lists above, so whatever a step adds or drops shows in them, and regions added
  // later are seen too.
  POLYGON_JOB job{.texts = texts, .others = others, .standing = standing};

 private:
  POLY_REGN page_;
};

// The ink is like a "C": full bars above and below, and only 100 to 200 between them. A box in the
// opening draws that band back to the ink at 200, not merely to its own side at 500. On a bar the
// bands are split but keep their width. A box that covers the full height or lies outside changes
// nothing.
TEST(Polygons, BlocksAreCutWhereABoxReachesIn) {
  const struct {
    const char* name;
    I2BOX by;
    const char* blocks;
  } cases[] = {
      {"beside the ink", {500, 200, 600, 400}, "100,100,900,200 100,200,200,400 100,400,900,500"},
      {"on the ink", {500, 420, 600, 450}, "100,100,900,420 100,420,900,450 100,450,900,500"},
      {"over all rows", {500, 0, 600, 900}, "100,100,900,500"},
      {"beyond the region", {950, 300, 990, 400}, "100,100,900,500"},
  };
  for (const auto& c : cases) {
    Regions page;
    POLY_REGN& picture = page.add(PICTURE_REGN, {{100, 100, 900, 200}, {100, 200, 200, 400}, {100, 400, 900, 500}});
    trim_blocks_by_box(picture, c.by);
    EXPECT_EQ(blocks_of(picture), c.blocks) << c.name;
  }
}

TEST(Polygons, LowLinesMakeNoNotch) {
  const struct {
    const char* name;
    i32 height;
    const char* corners;
  } cases[] = {
      {"low", 9, "0,0 0,100 300,100 300,0"},
      {"high enough", 10, "0,0 0,40 50,40 50,50 0,50 0,100 300,100 300,0"},
  };
  for (const auto& c : cases) {
    POLY_REGN region;
    // Each band is top, bottom, left and right. The middle one starts 50 pixels further in: 9
    // pixels high it is filled up to its neighbours, and from 10 on it makes a notch with four
    // more corners.
    set_staircase(region, {{0, 40, 0, 300}, {40, 40 + c.height, 50, 300}, {40 + c.height, 100, 0, 300}},
                  LOW_BANDS::FILLED);
    EXPECT_EQ(corners_of(region), c.corners) << c.name;
  }
}

TEST(Polygons, TextsGetStraightSidesWhereThereIsRoom) {
  POLY_REGN text;
  const auto add_line = [&text](const I2BOX& box, i16 right_limit) {
    std::unique_ptr<LINE_REC> line = make_text_line(&text);
    line->box = box;
    // The last two numbers are how far to the right the line has room.
    line->extent = {100, 100, right_limit, right_limit};
    text.lines.append_at_end(line.release());
  };
  add_line({100, 100, 690, 120}, 700);
  add_line({130, 130, 700, 150}, 700);  // the first one of a paragraph
  add_line({100, 160, 330, 180}, 400);  // a picture stands beside the others
  add_line({100, 190, 390, 210}, 400);
  // Nothing is returned, as the region keeps its text in one polygon. The left side runs straight
  // at 100 past the indented line. On the right each pair of lines ends at its widest one, 700 and
  // 390, and not at the limit of 400; the step lies at 150, the bottom of the second line.
  EXPECT_TRUE(text_region_polygons(text, 0, false).empty());
  EXPECT_EQ(corners_of(text), "100,100 100,210 390,210 390,150 700,150 700,100");
}

// The ink leaves a gap from 250 to 600. A hole with picture on all sides leaves the outline a box,
// and one that touches the top or bottom edge becomes a notch with four more corners. Two holes
// that together reach from top to bottom split the picture; the right part comes first.
TEST(Polygons, WhatStandsInAGapIsCutOut) {
  const struct {
    const char* name;
    std::vector<I2BOX> holes;
    std::vector<const char*> boxes;  // of the parts; none when the region stays whole
    std::size_t corners;             // of the region that stays
  } cases[] = {
      {"closed all around", {{300, 200, 500, 300}}, {}, 4},
      {"open at the top", {{300, 100, 500, 300}}, {}, 8},
      {"open at the bottom", {{300, 200, 500, 500}}, {}, 8},
      {"from top to bottom", {{300, 100, 500, 250}, {300, 250, 500, 500}}, {"500,100,900,500", "100,100,300,500"}, 0},
  };
  for (const auto& c : cases) {
    Regions page;
    POLY_REGN& picture = page.add(PICTURE_REGN, {{100, 100, 250, 500}, {600, 100, 900, 500}});
    const REGION_LIST parts = cut_sibling_holes(page.job, picture, c.holes);
    ASSERT_EQ(parts.size(), c.boxes.size()) << c.name;
    // The outline of the picture counts only while it stays whole; after a split the parts are
    // checked instead.
    if (parts.empty()) {
      EXPECT_EQ(picture.points.size(), c.corners) << c.name;
    }
    for (std::size_t i = 0; i < parts.size(); ++i) {
      EXPECT_EQ(text_of(parts[i]->box), c.boxes[i]) << c.name;
      // Each part takes along the one piece of ink that lies in it.
      EXPECT_EQ(parts[i]->children.size(), 1) << c.name;
    }
  }
}

TEST(Polygons, SmallNotchesAreFilledWhereNothingStands) {
  for (const bool is_free : {true, false}) {
    Regions page;
    POLY_REGN& picture = page.add(PICTURE_REGN, {{0, 0, 1500, 1000}});
    cut_sibling_holes(page.job, picture, {{300, 0, 500, 100}});
    // Makes sure that there is a notch at all, or the check at the end would pass without any
    // filling.
    ASSERT_EQ(picture.points.size(), 8U);
    // Stands inside the notch, which reaches from 300 to 500 and down to 100, so filling would
    // cover it.
    if (!is_free) page.add(TABLE_REGN, {{310, 10, 490, 60}});
    fill_polygon_notches(page.job, picture);
    EXPECT_EQ(picture.points.size(), is_free ? 4U : 8U);
  }
}

// An overlap of 3 pixels, from 497 to 500, moves the top of the smaller box down to 500. With 4
// pixels the two become one box around both. A box that lies wholly inside another is no conflict,
// and both stay.
TEST(Polygons, BoxesGiveWayToEachOther) {
  const struct {
    const char* name;
    I2BOX smaller;
    const char* boxes;
  } cases[] = {
      {"a little", {300, 497, 500, 700}, "100,100,900,500 300,500,500,700"},
      {"much", {300, 496, 500, 700}, "100,100,900,700"},
      {"inside", {300, 200, 500, 400}, "100,100,900,500 300,200,500,400"},
  };
  for (const auto& c : cases) {
    Regions page;
    page.add(BOX_REGN, {{100, 100, 900, 500}});
    page.add(BOX_REGN, {c.smaller});
    resolve_box_overlaps(page.job);
    std::string boxes;
    for (const POLY_REGN* region : page.others) boxes += (boxes.empty() ? "" : " ") + text_of(region->box);
    EXPECT_EQ(boxes, c.boxes) << c.name;
  }
}

// Slices join below a gap of 60 pixels. The text from 510 to 540 lies in a gap that would be small
// enough and keeps them apart.
TEST(Polygons, SlicesOfAPictureAreOne) {
  const struct {
    const char* name;
    i32 gap;
    bool has_text_between;
    std::size_t regions;
  } cases[] = {{"near", 59, false, 1}, {"a fifth of an inch", 60, false, 2}, {"text between them", 59, true, 2}};
  for (const auto& c : cases) {
    Regions page;
    page.add(PICTURE_REGN, {{100, 100, 900, 500}});
    page.add(PICTURE_REGN, {{100, 500 + c.gap, 800, 900}});
    if (c.has_text_between) {
      // The helper lists everything in `others`, so the text is moved to the list where the step
      // looks for texts.
      page.texts.push_back(&page.add(TEXT_REGN, {{200, 510, 400, 540}}));
      page.others.pop_back();
    }
    join_stacked_graphics(page.job);
    EXPECT_EQ(page.others.size(), c.regions) << c.name;
  }
}

TEST(Polygons, OutlinesAreDrawnInToTheirContent) {
  Regions page;
  POLY_REGN& picture = page.add(PICTURE_REGN, {{200, 300, 800, 600}});
  // Blows the outline up beyond the ink above and below, so that there is something to draw in.
  vect_set_box(picture, {200, 100, 800, 900});
  shrink_outline_to_content(picture);
  EXPECT_EQ(text_of(picture.box), "200,300,800,600");
}

// A photograph that has grown together with the dark strips beside the sheet.
TEST(Polygons, ScannerEdgesAreNoPictures) {
  CImage image;
  image.Create(2000, 2000, 1);
  // Writes whole bytes of eight pixels. The strips at the right and at the bottom are solid black,
  // while the photograph is a chequer of 8 x 8 squares and so only half black.
  for (i32 y = 0; y < 2000; ++y)
    for (i32 x = 0; x < 2000; x += 8)
      if (x >= 1920 || y >= 1900 || (x < 800 && y >= 900 && (x + y) % 16 < 8)) image.row(y)[x / 8] = 0xff;
  Regions page;
  POLY_REGN& picture = page.add(PICTURE_REGN, {{0, 900, 800, 1900}, {1920, 0, 2000, 1900}, {0, 1900, 2000, 2000}});
  // The helper made one block over everything. The strips can only be dropped if they have blocks
  // of their own, so three take its place. The photograph also touches the left edge of the sheet
  // and must stay.
  picture.lines.delete_all();
  for (const I2BOX& box : {I2BOX(1920, 0, 2000, 1900), I2BOX(0, 900, 800, 1900), I2BOX(0, 1900, 2000, 2000)})
    picture.lines.append_at_end(make_block_box(picture, box).release());
  drop_page_edges(page.job, PIXELS(image));
  EXPECT_EQ(blocks_of(picture), "0,900,800,1900");
}

// An outline that followed the end of every line would have far more than 12 corners. The scan is
// drawn once and read anew for each kind, since reading builds its own regions.
TEST(Polygons, TextsHaveFewCornersOnEveryKindOfPage) {
  constexpr int MOST_CORNERS = 12;
  const CImage scan = drawn::draw(drawn::columns_page(3), {.dpi = 200}).bw;
  for (const PAGE_KIND& kind : {PAGE_KIND{}, {.one_line_regions = true}, {.textual_pdf = true}}) {
    const ReadPage page(scan, kind);
    EXPECT_GT(page.texts.size(), 5u);
    for (const POLY_REGN* text : page.texts) {
      int corners = 0;
      for_each_vector(*text, [&corners](i32, i32, I2COORD) { ++corners; });
      EXPECT_LE(corners, MOST_CORNERS) << text_of(text->box) << ", one-line regions " << kind.one_line_regions;
    }
  }
}

}  // namespace
}  // namespace zenk
