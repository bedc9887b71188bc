// The colour parse of small drawn images and of a page: which areas it finds, and what becomes of the page's regions.
#include <gtest/gtest.h>

#include <algorithm>

#include "Core/ocrclass/outlines/image_outlines.h"
#include "Core/ocrclass/records/region.h"
#include "Engine/cpparse/colour_decomposition.h"
#include "Engine/cpparse/colour_outlines.h"
#include "Engine/cpparse/colour_regions.h"
#include "Engine/cpparse/edge_map.h"
#include "Engine/cpparse/rectangle_fit.h"
#include "drawn/drawn_page.h"
#include "tests/core/added_region.h"

namespace zenk {
namespace {

// These are palette indices, written as pixel values. WHITE has to stay 0: no test paints the
// paper, and pixels that no fill touches are expected to be WHITE.
enum : u8 { WHITE, RED, BLUE, GREEN };

// A check that returns from the function on failure is possible only in a void one, so a failed
// Create is recorded here and the test runs on.
CImage indexed_page(i32 width, i32 height) {
  CImage image;
  EXPECT_TRUE(image.Create(width, height, 50, 50, 8));
  return image;
}

// Right and bottom are exclusive: {20, 60, 30, 66} paints 10 by 6 pixels. There is no clipping, so
// the area has to lie inside the image.
void fill(CImage& image, const tagRECT& area, u8 colour) {
  for (i32 y = area.top; y < area.bottom; ++y) std::fill(image.row(y) + area.left, image.row(y) + area.right, colour);
}

TEST(ColourOutlines, BoxesFramesAndWhatIsNone) {
  CImage image = indexed_page(400, 300);
  // The white notch of 10 by 6 pixels opens the box to the paper at its left edge. The outline is
  // still expected at the full (20, 20, 180, 120) and still counts as a rectangle.
  fill(image, {20, 20, 180, 120}, RED);  // a box with a letter that touches its edge
  fill(image, {20, 60, 30, 66}, WHITE);
  fill(image, {60, 50, 140, 100}, BLUE);    // one inside it
  // The paper starts 6 pixels inside each side, which leaves a green ring. The ring and the white
  // inside it are expected as two nested areas, the inner one with its exact box.
  fill(image, {200, 20, 380, 120}, GREEN);  // a frame, and paper inside
  fill(image, {206, 26, 374, 114}, WHITE);
  fill(image, {20, 150, 200, 190}, RED);  // an L
  fill(image, {20, 150, 70, 280}, RED);
  // At 10 by 12 pixels this is too small for an area: the page is expected to have three children,
  // the box, the frame and the L.
  fill(image, {300, 200, 310, 212}, BLUE);  // a letter
  POLY_LIST tree;
  CImage edges;
  // The edges have to be there before the segmentation, which gets them to change: the checks on
  // borders further down read the same image afterwards.
  ASSERT_EQ(edge_pixels(image, edges), ERR_OK);
  segment_color_outlines({image, {}}, tree, &edges);

  ASSERT_EQ(tree.size(), 1);
  const POLY_BASE& page = *tree.front();
  EXPECT_EQ(page.box, I2BOX(0, 0, 400, 300));
  EXPECT_EQ(poly_color(page), WHITE);
  ASSERT_EQ(page.children.size(), 3);
  // The walk relies on the order of the children: box, frame, then the L.
  auto area = page.children.begin();
  const POLY_BASE& box = **area;
  EXPECT_EQ(box.box, I2BOX(20, 20, 180, 120));
  EXPECT_EQ(poly_color(box), RED);
  EXPECT_TRUE(is_rectangle(box));
  ASSERT_EQ(box.children.size(), 1);
  EXPECT_EQ(poly_color(*box.children.front()), BLUE);
  const POLY_BASE& frame = **++area;
  EXPECT_EQ(poly_color(frame), GREEN);
  EXPECT_TRUE(is_rectangle(frame));
  ASSERT_EQ(frame.children.size(), 1);
  EXPECT_EQ(frame.children.front()->box, I2BOX(206, 26, 374, 114));
  EXPECT_EQ(poly_color(*frame.children.front()), WHITE);
  EXPECT_FALSE(is_rectangle(**++area));
  poly_tree_visit(page, [](const POLY_BASE& node) { EXPECT_GT(node.area, 0); });

  // Borders of boxes are no edges; those of the L are.
  EXPECT_FALSE(edges.row(20)[100] & EDGE_BIT);
  // Column 179 is the last red one, as the right side of 180 is exclusive.
  EXPECT_FALSE(edges.row(80)[179] & EDGE_BIT);
  // Row 240 is below the wide part of the L, which ends at 190, so its right border is at column
  // 70 here.
  EXPECT_TRUE(edges.row(240)[70] & EDGE_BIT);

  // This has to be a copy. The variable box refers to a node of the tree, and scaling changes that
  // node in place.
  const I2BOX before = box.box;
  // The factors are for x and y in this order: (20, 20, 180, 120) becomes (80, 40, 720, 240).
  scale_outline_tree(tree, 4, 2);
  EXPECT_EQ(box.box, I2BOX(4 * before.x0, 2 * before.y0, 4 * before.x1, 2 * before.y1));
}

TEST(ColourOutlines, OnePlainColourIsThePageAlone) {
  const CImage image = indexed_page(100, 80);
  POLY_LIST tree;
  // The edge image is optional, and null leaves it out.
  segment_color_outlines({image, {}}, tree, nullptr);
  ASSERT_EQ(tree.size(), 1);
  EXPECT_TRUE(tree.front()->children.empty());
}

TEST(EdgeMap, StripesGoAndEdgesStay) {
  CImage image = indexed_page(64, 64);
  fill(image, {0, 32, 64, 64}, RED);
  fill(image, {0, 10, 64, 11}, BLUE);   // a stroke
  fill(image, {20, 45, 23, 48}, BLUE);  // a speck
  CImage edges;
  ASSERT_EQ(make_edge_image(image, &edges), ERR_OK);
  // The stroke is wiped out of the image itself, not just left out of the edges, so a caller that
  // needs the strokes has to keep its own copy.
  EXPECT_EQ(image.row(10)[30], WHITE);
  for (i32 y = 1; y < 63; ++y) {
    // The speck covers rows 45 to 47. What it leaves behind is not laid down, so five rows above
    // and five below it are not checked either.
    const bool is_near_speck = y >= 40 && y <= 52;
    // The colour changes between rows 31 and 32, and the pixels on both sides of the change are
    // marked. Row 10, where the stroke was, has to be empty.
    const u8 expected = y == 31 || y == 32 ? EDGE_PIXEL : 0;
    for (i32 x = 1; x < 63 && !is_near_speck; ++x) EXPECT_EQ(edges.row(y)[x], expected) << x << ' ' << y;
  }

  // Twice as many pixels as cells: the edge is in one row of cells, and only that follows a rule.
  CellMap map(I2BOX(0, 0, 32 * CELL_SIZE, 32 * CELL_SIZE));
  edge_image(edges, map);
  // This counts cells that equal EDGE_BIT. A cell with further bits set would not be counted.
  const auto marked = [&map] { return std::ranges::count(map.cells(), EDGE_BIT); };
  EXPECT_GE(marked(), 30);
  // Two lone cells that belong to no line. At least the first has to outlive the removal, and the
  // limit of 6 leaves room for both and four remnants of the edge.
  map.add(5, 5, EDGE_BIT), map.add(6, 6, EDGE_BIT);
  remove_lines_from_edge_map(map, {37, 37});
  EXPECT_LE(marked(), 6);
  EXPECT_EQ(map.at(5, 5), EDGE_BIT);

  // Three columns are too few for an edge. The call still has to succeed and clear the whole
  // result, padding of the rows included, though edges held a larger picture before.
  CImage narrow = indexed_page(3, 50);
  ASSERT_EQ(make_edge_image(narrow, &edges), ERR_OK);
  EXPECT_TRUE(std::all_of(edges.data, edges.data + edges.stride * edges.height, [](u8 pixel) { return pixel == 0; }));
}

TEST(RectangleFit, LongStepsDrawTheSides) {
  POLY_VECT polygon;
  // A box from (100, 100) to (500, 300) with a notch at its upper edge and a rounded corner.
  vect_set_points(polygon, {100, 100},
                  {{0, 190}, {10, 10}, {390, 0}, {0, -200}, {-150, 0}, {0, -8}, {-10, 0}, {0, 8}, {-240, 0}});
  // The steps run (100, 290), (110, 300), (500, 300), (500, 100), (350, 100), (350, 92), (340,
  // 92), (340, 100) and back to the start. The bounding box would begin at y = 92. The fit gives
  // 100, because steps of 8 or 10 do not count as sides.
  EXPECT_EQ(fit_rect_sides(polygon), I2BOX(100, 100, 500, 300));
}

// The new area is handed to the list and not deleted here, so the reference is good only as long
// as the node lives.
POLY_VECT& add_area(POLY_LIST& tree, const I2BOX& box, i32 colour) {
  auto* area = new POLY_VECT;
  vect_set_box(*area, box);
  poly_set_color(*area, colour);
  poly_set_flag2(*area, POLY2_RECTANGULAR);
  tree.append_at_end(area);
  return *area;
}

TEST(ColourRegions, AreasGiveTheirColoursAndGatherRegions) {
  POLY_LIST tree, colours;
  POLY_REGN& root = region_from_box(2000, 3000, tree);
  POLY_REGN& picture = add_region(root, {100, 100, 900, 700}, GRAPHIC_REGN);
  POLY_REGN& heading = add_region(root, {1100, 120, 1800, 200}, TEXT_REGN);
  POLY_REGN& text = add_region(root, {1100, 240, 1800, 600}, TEXT_REGN);
  POLY_REGN& plain = add_region(root, {100, 1000, 900, 1700}, TEXT_REGN);
  // This lies 3 to 5 pixels inside the picture. That is near enough to be the same thing, so the
  // picture takes the colour and no new region is made.
  add_area(colours, {105, 103, 897, 696}, RED);     // the picture
  add_area(colours, {1050, 100, 1850, 650}, BLUE);  // a box around heading and text
  std::vector<POLY_REGN*> blocks{&picture};
  combine_parser_outlines(tree, blocks, false, colours);

  EXPECT_TRUE(colours.empty());
  EXPECT_EQ(poly_color(picture), RED);
  EXPECT_EQ(poly_color(plain), POLY_NO_COLOR);
  // The call appends to the blocks it was given: the picture stays first and the box made from the
  // blue area follows.
  ASSERT_EQ(blocks.size(), 2u);
  const POLY_REGN& box = *blocks[1];
  EXPECT_EQ(poly_color(box), BLUE);
  EXPECT_EQ(heading.parent, &box);
  EXPECT_EQ(text.parent, &box);
  EXPECT_EQ(poly_color(text), BLUE);
  EXPECT_EQ(box.parent, &root);
}

// Bars stand on a line and end at different heights. Fields of a form do not.
TEST(ColourRegions, BarsOnAColouredGroundAreAPicture) {
  // Both bars end at 800. With a top of 300 they are equally high, as fields are; with 500 the
  // heights are 500 and 300, as in a chart.
  for (const i32 second_top : {300, 500}) {
    POLY_LIST tree, colours;
    POLY_REGN& root = region_from_box(2000, 3000, tree);
    POLY_REGN& ground = add_region(root, {100, 100, 1100, 900}, BOX_REGN);
    POLY_REGN& first = add_region(ground, {300, 300, 400, 800}, CONT_REGN);
    POLY_REGN& second = add_region(ground, {600, second_top, 700, 800}, CONT_REGN);
    // The label starts below the foot of the bars, so it has to stay on the ground even when the
    // bars move into a picture.
    POLY_REGN& label = add_region(ground, {300, 820, 700, 850}, TEXT_REGN);
    add_area(colours, ground.box, BLUE);
    add_area(colours, first.box, RED);
    add_area(colours, second.box, GREEN);
    std::vector<POLY_REGN*> blocks;
    combine_parser_outlines(tree, blocks, false, colours);
    const bool is_chart = second_top != 300;
    EXPECT_EQ(std::ranges::count(blocks, GRAPHIC_REGN, &POLY_REGN::type), is_chart ? 1 : 0);
    EXPECT_EQ(first.parent == &ground, !is_chart);
    EXPECT_EQ(label.parent, &ground);
    EXPECT_EQ(blocks.back()->box == I2BOX(300, 300, 700, 800), is_chart);
  }
}

TEST(ColourRegions, ADrawnPageGetsItsBoxes) {
  drawn::Page page;
  const RGB8 teal{40, 150, 160}, pink{245, 200, 210};
  page.add(drawn::Panel{.area = {60, 60, 300, 200}, .colour = teal});
  page.add(drawn::Panel{.area = {60, 400, 300, 120}, .colour = pink});
  page.add(drawn::Text{.paragraphs = {{.text = "What stands on a box is text like any other."}},
                       .columns = {{80, 420, 260, 80}}});
  const drawn::Drawing drawing = drawn::draw(page, {.dpi = 300, .colour = true, .grain = 4, .blur = 1.2});
  CImage reduced;
  ASSERT_EQ(reduce_color_image(drawing.colour, 4, true, reduced), ERR_OK);
  POLY_LIST colours, tree;
  std::vector<u8> palette;
  // The 4 repeats the factor of the reduction above, so that the outlines come out in pixels of
  // the full drawing. The two have to change together.
  ASSERT_TRUE(color_decomp_image({reduced, 4}, colours, palette, nullptr));
  CPage host;
  host.Attach(IMAGE_PAGE_PARSE, drawing.bw.Clone());
  POLY_REGN& root = region_from_box(drawing.bw.width, drawing.bw.height, tree);
  // The table starts one row above the lower end of the pink box, so the two overlap until the box
  // gives way.
  const i32 foot = drawing.fills[1].box.bottom;
  const POLY_REGN& table =
      add_region(root, {250, foot - 1, 1500, foot + 300}, TABLE_REGN);  // its border touches the box
  add_color_regions(host, tree, colours, palette.data());

  ASSERT_EQ(root.children.size(), 3);
  // The boxes are found by their place among the children: one right after the table, the other at
  // the end.
  const POLY_BASE* found[] = {root.children.get_next(&table), root.children.back()};
  EXPECT_FALSE(found[1]->box.overlaps(table.box));
  for (int i = 0; i < 2; ++i) {
    constexpr i32 NEAR = 6;  // pixels
    // The found box has to lie between two frames, one 6 pixels larger on each side than the drawn
    // panel and one 6 pixels smaller.
    I2BOX expected = to_box(drawing.fills[i].box), around = expected;
    around.outset(NEAR), expected.outset(-NEAR);
    EXPECT_TRUE(around.contains(found[i]->box) && found[i]->box.contains(expected));
    // The palette holds three bytes for each colour, red first, and the region's colour is an
    // index into it.
    const u8* colour = palette.data() + 3 * poly_color(*found[i]);
    EXPECT_NEAR(colour[0], drawing.fills[i].colour.r, 10);
    EXPECT_NEAR(colour[1], drawing.fills[i].colour.g, 10);
    EXPECT_NEAR(colour[2], drawing.fills[i].colour.b, 10);
  }
}

}  // namespace
}  // namespace zenk
