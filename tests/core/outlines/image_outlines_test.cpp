/*
 * Loads bitmaps into a tree of regions and outlines with load_outlines_into_tree and checks that
 * nothing of the picture is lost on the way. Noise is rebuilt from the vertical steps of its
 * outlines, and signed areas are added up against the number of ink pixels. Further tests set
 * regions, zones and colours against areas worked out by hand. The last two cover the making of a
 * clump from a letter's bitmap and the copying of bit ranges. In the tree tests a list owns the
 * root, so it has to outlive the references taken from it.
 */
#include "Core/ocrclass/outlines/image_outlines.h"

#include <gtest/gtest.h>

#include <random>

#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/region.h"
#include "host/page/page.h"

namespace zenk {
namespace {

// One bit for a pixel, the leftmost in the top bit of its byte. Pixels are flipped, not set, so a
// bitmap has to start blank, and two marks on the same pixel cancel out.
class BITMAP {
 public:
  BITMAP(i32 width, i32 height) { pixels.allocate(width, height, 1, 300, 300); }
  explicit BITMAP(const std::vector<std::string>& rows)
      : BITMAP(static_cast<i32>(rows[0].size()), static_cast<i32>(rows.size())) {
    for (i32 y = 0; y < pixels.y_size(); ++y)
      for (i32 x = 0; x < pixels.x_size(); ++x)
        if (rows[y][x] == '#') toggle(x, y);
  }
  // For x = 10 the mask is 0x80 >> 2 = 0x20, the third bit of the second byte.
  void toggle(i32 x, i32 y) { *pixels.image_data(x, y) ^= static_cast<u8>(0x80 >> x % 8); }
  bool ink(i32 x, i32 y) const { return *pixels.image_data(x, y) << x % 8 & 0x80; }
  std::vector<std::string> rows() const {
    std::vector<std::string> rows;
    for (i32 y = 0; y < pixels.y_size(); ++y) {
      rows.emplace_back();
      for (i32 x = 0; x < pixels.x_size(); ++x) rows.back() += ink(x, y) ? '#' : '.';
    }
    return rows;
  }

  PIXELS pixels;
};

// Marks every vertical step, then fills each row by parity.
std::vector<std::string> filled(const POLY_BASE& root, i32 width, i32 height) {
  BITMAP bitmap(width, height);
  poly_tree_visit(root, [&](const POLY_BASE& node) {
    if (const POLY_STEP* outline = as_outline(&node))
      for_each_step(*outline, [&](i32 x, i32 y, int code) {
        // Odd codes are the vertical steps. A step with code 3 runs down from y and passes row y;
        // one with code 1 runs up and passes row y - 1. The mark goes on the pixel to the right of
        // the step, so a step on the right edge has none, and the row just ends inside the ink.
        if (code % 2 && x < width) bitmap.toggle(x, code == 3 ? y : y - 1);
      });
  });
  std::vector<std::string> rows = bitmap.rows();
  for (std::string& row : rows) {
    bool inside = false;
    // The state flips before the pixel is written: marks at 2 and 5 give ink at 2, 3 and 4.
    for (char& c : row) c = (inside ^= c == '#') ? '#' : '.';
  }
  return rows;
}

TEST(ImageOutlines, NoiseComesBackFromItsOutlines) {
  std::mt19937 random(7);
  for (const u32 ink_percent : {8, 50, 92}) {
    BITMAP noise(203, 150);
    i32 ink = 0;
    for (i32 y = 0; y < 150; ++y)
      for (i32 x = 0; x < 203; ++x)
        if (random() % 100 < ink_percent) noise.toggle(x, y), ++ink;

    POLY_LIST page;
    const POLY_REGN& root = region_from_box(203, 150, page);
    load_outlines_into_tree(noise.pixels, page, false);
    EXPECT_EQ(filled(root, 203, 150), noise.rows()) << ink_percent;
    i32 area = 0;
    poly_tree_visit(root, [&](const POLY_BASE& node) {
      if (node.kind != POLYT_STEP) return;
      // Holes have negative areas, so the sum over the tree is the number of ink pixels: a ring of
      // 3 by 3 gives 9 - 1 = 8.
      area += node.area;
      EXPECT_EQ(poly_test_flag(node, POLY_INVERSE), node.area < 0);
      EXPECT_FALSE(poly_test_flag(node, POLY_INVALID));
      EXPECT_TRUE(node.parent->box.contains(node.box));
      EXPECT_GT(node.parent->height, node.height);
    });
    EXPECT_EQ(area, ink) << ink_percent;
  }
}

TEST(ImageOutlines, ATracedOutlineIsWhatItsCodesMake) {
  const BITMAP letters({
      "..............................",
      "..####....#......#######......",
      ".#....#..##......#.....#......",
      ".#.##.#...#......#.###.#......",
      ".#.##.#...#......#.#.#.#......",
      ".#....#...#......#.###.#......",
      "..####...###.....#.....#......",
      ".................#######......",
  });
  POLY_LIST page;
  const POLY_REGN& root = region_from_box(30, 8, page);
  load_outlines_into_tree(letters.pixels, page, false);
  ASSERT_EQ(root.children.size(), 3);
  EXPECT_LT(root.children.front()->box.x0, root.children.back()->box.x0);
  // The figure on the right is the deepest: outline, hole, small ring and the hole in that make
  // four levels under the root.
  EXPECT_EQ(root.height, 4);
  poly_tree_visit(root, [](const POLY_BASE& node) {
    const POLY_STEP* outline = as_outline(&node);
    if (!outline) return;
    std::vector<u8> codes(static_cast<std::size_t>(outline->count));
    outline_get_steps(*outline, 0, codes);
    POLY_STEP again;
    // Start and codes are the whole input, so box, area, measure, flags and class must follow from
    // the chain alone.
    outline_set_chain(again, outline->start, codes);
    EXPECT_EQ(again.count, outline->count);
    EXPECT_EQ(again.box, outline->box);
    EXPECT_EQ(again.area, outline->area);
    EXPECT_EQ(again.measure, outline->measure);
    EXPECT_EQ(again.flags, outline->flags);
    EXPECT_EQ(again.shape_class, outline->shape_class);
  });
}

// Ink belongs to the innermost region that holds it, and is cut at its edge.
TEST(ImageOutlines, RegionsShareThePage) {
  BITMAP all(40, 20);
  for (i32 y = 0; y < 20; ++y)
    for (i32 x = 0; x < 40; ++x) all.toggle(x, y);
  POLY_LIST page;
  POLY_REGN& column = region_from_rect({10, 5, 20, 15}, page);
  POLY_REGN& closed = region_from_rect({25, 5, 35, 15}, page);
  closed.text_state = closed.table_state = closed.block_state = STATE_NO;
  // Made last, as it takes in the two regions that are already in the list; the list then holds
  // nothing but the root.
  POLY_REGN& root = region_from_box(40, 20, page);
  ASSERT_EQ(page.size(), 1);
  load_outlines_into_tree(all.pixels, page, false);
  ASSERT_EQ(column.children.size(), 1);
  EXPECT_EQ(column.children.front()->area, 100);
  EXPECT_TRUE(closed.children.empty());
  // The closed region gets no outlines, yet its ink is cut out of the page like that of the
  // column, 100 pixels for each.
  EXPECT_EQ(poly_area_with_children(*root.children.front()), 800 - 200);
  EXPECT_EQ(root.children.back(), &closed);
}

TEST(ImageOutlines, ZonesMaskThePage) {
  CPage page;
  auto* image = new CImage;
  ASSERT_TRUE(image->Create(40, 20, 1));
  image->SetRect(nullptr);
  page.Attach(IMAGE_PAGE_PARSE, image);
  page.SetPageDescriptor(0x010101);  // nothing but the zones
  CZone text, picture;
  text.AddRect(0, 0, 20, 20);
  picture.type = WT_IGNORE;
  picture.AddRect(0, 0, 5, 20);
  page.InsertUserZone(0, text);
  page.InsertUserZone(1, picture);
  const PIXELS pixels(*image);
  for (const bool masked : {false, true}) {
    POLY_LIST list;
    const POLY_REGN& root = region_from_box(40, 20, list);
    load_outlines_into_tree(pixels, list, masked);
    ASSERT_EQ(root.children.size(), 1);
    // The picture zone covers the left 5 of the text zone's 20 columns, which leaves 15.
    EXPECT_EQ(root.children.front()->area, masked ? 15 * 20 : 40 * 20);
  }
}

// On a page of colours paper is an area like any other, and what the zones leave out is one without a colour.
TEST(ImageOutlines, AreasOfOneColourHaveIt) {
  enum { WHITE = 7, RED = 30 };
  CPage page;
  auto* image = new CImage;
  ASSERT_TRUE(image->Create(40, 20, 8));
  // A red square of 10 by 10 with one white pixel in it, at (12, 8).
  for (i32 y = 0; y < 20; ++y)
    for (i32 x = 0; x < 40; ++x)
      image->row(y)[x] = y >= 5 && y < 15 && x >= 10 && x < 20 && !(x == 12 && y == 8) ? RED : WHITE;
  page.Attach(IMAGE_PREPROCESSED, image);
  CZone picture;
  picture.type = WT_GRAPHIC;
  picture.AddRect(30, 0, 40, 20);
  page.InsertUserZone(0, picture);
  image->SetParentPage(&page);
  for (const bool masked : {false, true}) {
    POLY_LIST list;
    const POLY_REGN& root = region_from_box(40, 20, list);
    load_outlines_into_tree(PIXELS(*image), list, masked);
    ASSERT_EQ(root.children.size(), masked ? 2 : 1);
    const POLY_BASE& paper = *root.children.front();
    EXPECT_EQ(poly_color(paper), WHITE);
    EXPECT_EQ(paper.area, masked ? 30 * 20 : 40 * 20);
    EXPECT_EQ(poly_test_flag(*root.children.back(), POLY_MASKED), masked);
    const POLY_BASE& hole = *paper.children.front();
    EXPECT_TRUE(poly_test_flag(hole, POLY_HOLE));
    // The hole is the full square, with the white pixel counted in. Below it the levels alternate:
    // red area, its hole, white pixel.
    EXPECT_EQ(hole.area, -100);
    const POLY_BASE& box = *hole.children.front();
    EXPECT_EQ(poly_color(box), RED);
    EXPECT_EQ(poly_color(*box.children.front()->children.front()), WHITE);
  }
}

TEST(ImageOutlines, ALettersBitmapBecomesOneClump) {
  const BITMAP letter({".#.", "...", "###", "#.#", "###"});
  CLUMP source;
  source.baseline = 105;
  source.box = {0, 0, 500, 500};
  const std::unique_ptr<JOINED_CLUMP> clump = clump_from_bitmap(letter.pixels, {10, 100}, &source);
  // Place and size come from the offset and the bitmap, 10 + 3 and 100 + 5, not from the box of
  // the source.
  EXPECT_EQ(clump->box, I2BOX(10, 100, 13, 105));
  EXPECT_EQ(clump->baseline, 105);
  ASSERT_EQ(clump->outlines.size(), 2u);
  EXPECT_TRUE(poly_test_flag(*clump->outlines[1], POLY_CLUMP));
  EXPECT_EQ(clump->outlines[1]->children.front()->box, I2BOX(11, 103, 12, 104));
}

TEST(ImageOutlines, CopiedBitsKeepTheirNeighbours) {
  const struct {
    I2BOX box;
    std::vector<u8> result;
  } cases[] = {
      {{3, 0, 5, 1}, {0x18, 0, 0}},
      {{6, 0, 19, 1}, {0x03, 0xff, 0xe0}},
      {{8, 0, 16, 1}, {0, 0xff, 0}},
      {{4, 0, 4, 1}, {0, 0, 0}},
  };
  for (const auto& c : cases) {
    std::vector<u8> target(3);
    const u8 source[3] = {0xff, 0xff, 0xff};
    // The right end of the box is exclusive: 6 to 19 takes the last two bits of the first byte,
    // the whole second and three bits of the third.
    copy_bit_rect(target.data(), source, 3, c.box);
    EXPECT_EQ(target, c.result);
  }
}

}  // namespace
}  // namespace zenk
