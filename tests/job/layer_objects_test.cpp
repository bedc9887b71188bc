// Objects of a selector: which of them are ink, in which colours, and the rows that they make.
#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "Orvel/mrc/colour_rows.h"
#include "Orvel/mrc/foreground.h"
#include "Orvel/mrc/object_colour.h"
#include "Orvel/mrc/selector_objects.h"
#include "host/image/image_ops.h"
#include "tests/core/traced_bitmap.h"
#include "thresholds/layer_thresholds.h"

namespace zenk {
namespace {

// Draws ink twice, as set pixels in a one-bit selector and as colours on a page, and checks what
// becomes of it. In the first group the selector is traced into outlines, these are arranged as a
// tree of objects, and the objects are then judged with the help of a distance image and the
// page's colours. The tests after that need no images: they give depth counts, or boxes with
// colours, straight to the functions that measure thickness and form rows. Objects name their
// parent, and rows their entries, by index.
constexpr RGB8 PAPER{245, 240, 230}, BLUE{30, 60, 160}, BLACK{20, 20, 20}, RED{170, 30, 40}, SHADE{230, 225, 215};

struct LayerObjects : testing::Test {
  CImage selector, page;

  void SetUp() override {
    // Selector and page have the same size, so one rectangle serves both.
    ASSERT_TRUE(selector.Create(900, 500, 300, 300, 1) && page.Create(900, 500, 300, 300, 24));
    paint(page.bounds(), PAPER);
  }
  // Right and bottom edges are exclusive. A pixel is three bytes in the order red, green, blue.
  void paint(const tagRECT& rect, RGB8 colour) {
    for (i32 y = rect.top; y < rect.bottom; ++y)
      for (i32 x = rect.left; x < rect.right; ++x) {
        u8* const to = page.row(y) + 3 * x;
        to[0] = colour.r, to[1] = colour.g, to[2] = colour.b;
      }
  }
  void print(const tagRECT& rect, RGB8 colour) { selector.SetRect(&rect), paint(rect, colour); }
  void clear(const tagRECT& rect) { selector.ClearRect(&rect), paint(rect, PAPER); }

  // Traces and judges the selector without looking for rules; objects by their left edges.
  std::vector<MRC_OBJECT> judged() {
    // The objects point to outlines held here, so a second call ends the use of the objects that
    // the first one returned.
    traced.emplace(PIXELS(selector));
    flag_step_outlines(traced->list);
    std::vector<MRC_OBJECT> objects = mrc_object_tree(traced->list);
    mrc_object_black_flags(selector, objects);
    CImage distance;
    // Judging comes last, as it needs the finished tree, this image and the colours of the page.
    EXPECT_EQ(mrc_distance_image(selector, distance), ERR_OK);
    mrc_drop_tree(objects, distance, page);
    return objects;
  }
  std::optional<TRACED> traced;  // holds the outlines
};

// Takes the first object with this left edge, and there must be one; the drawings keep the edges
// they ask for apart.
const MRC_OBJECT& object_at(const std::vector<MRC_OBJECT>& objects, i32 left) {
  return *std::ranges::find(objects, left, [](const MRC_OBJECT& o) { return i32{o.outline->box.x0}; });
}

TEST_F(LayerObjects, AnObjectKnowsWhatLiesInIt) {
  print({10, 10, 110, 110}, BLACK), clear({20, 20, 100, 100});  // a frame
  print({40, 40, 50, 60}, BLACK);                               // in it
  print({200, 10, 210, 30}, BLACK);
  const std::vector<MRC_OBJECT> objects = judged();
  ASSERT_EQ(objects.size(), 3u);
  const MRC_OBJECT &frame = object_at(objects, 10), &inner = object_at(objects, 40), &other = object_at(objects, 200);
  // parent is an index into the same vector, or -1 for an object that lies in no other.
  EXPECT_EQ(&objects[static_cast<std::size_t>(inner.parent)], &frame);
  EXPECT_EQ(frame.children, 1);
  // 10000 pixels less the 6400 cleared inside leave 3600; net_size adds the 10 by 20 block within
  // and comes to 3800.
  EXPECT_EQ(frame.own_size(), 100 * 100 - 80 * 80);
  EXPECT_EQ(frame.net_size, frame.own_size() + 200);
  EXPECT_TRUE(frame.is_alone && inner.is_alone && other.is_alone);
  EXPECT_EQ(other.parent, -1);
}

TEST_F(LayerObjects, InkHasItsColourAndPaperDropsOut) {
  print({10, 10, 13, 50}, BLUE);                                  // a thin stroke
  print({60, 10, 90, 50}, RED);                                   // a thick one
  // SHADE is just 15 below PAPER in each channel. At this size it is dropped, while the small spot
  // below in the same colour stays undecided as FAINT.
  print({200, 10, 300, 110}, SHADE);                              // a stain
  print({330, 10, 336, 16}, SHADE);                               // a small one: ink only beside others
  print({400, 10, 600, 210}, BLACK), clear({405, 15, 595, 205});  // a frame with a text
  // Eight bars of 10 by 100 pixels, which must survive although the frame around them is dropped.
  for (i32 x = 420; x < 580; x += 20) print({x, 50, x + 10, 150}, BLACK);
  const std::vector<MRC_OBJECT> objects = judged();
  EXPECT_EQ(object_at(objects, 10).colour, BLUE);
  EXPECT_EQ(object_at(objects, 60).colour, RED);
  EXPECT_EQ(object_at(objects, 60).paper, PAPER);
  using enum OBJECT_STATE;
  for (const auto& [left, state] :
       {std::pair{10, COLOURED}, {60, COLOURED}, {200, DROPPED}, {330, FAINT}, {400, DROPPED}, {420, COLOURED}})
    EXPECT_EQ(object_at(objects, left).state, state) << left;
}

// Ornate letters of a title are as frayed as the spots that are left of a photograph.
TEST_F(LayerObjects, FrayedSpotsOfManyTonesBelongToPictures) {
  // Both spots get the same shape: a block of 80 by 80, crossed by twenty bars 2 pixels wide that
  // stick out by 80 above and below.
  for (const i32 left : {100, 500}) {
    print({left, 100, left + 80, 180}, BLACK);
    for (i32 i = 0; i < 80; i += 4) print({left + i, 20, left + i + 2, 260}, BLACK);
  }
  // Repaints the page but not the selector, from 20 in the first row to 178 in the last, so the
  // second spot differs from the first in its tones alone.
  for (i32 y = 100; y < 180; ++y)
    paint({500, y, 580, y + 1}, {static_cast<u8>(2 * (y - 90)), static_cast<u8>(2 * (y - 90)), 20});
  const std::vector<MRC_OBJECT> objects = judged();
  EXPECT_EQ(object_at(objects, 100).state, OBJECT_STATE::COLOURED);
  EXPECT_EQ(object_at(objects, 500).state, OBJECT_STATE::DROPPED);
}

// A page of rules that cross it: each is a small part of its box.
TEST_F(LayerObjects, LongThinObjectsAreSampled) {
  // Each line falls by one pixel in ten and starts ten below the one before, so they do not touch.
  // Its box is 881 by 89 pixels, with a stroke two pixels high in it.
  for (i32 line = 0; line < 40; ++line)
    for (i32 x = 0; x < 880; ++x) print({x, 2 * line * 5 + x / 10, x + 2, 2 * line * 5 + x / 10 + 2}, BLUE);
  for (const MRC_OBJECT& object : judged()) EXPECT_EQ(object.colour, BLUE);
}

TEST(ObjectThickness, SpotsWithFrayedEdgesHaveNone) {
  DEPTH_COUNTS stroke{}, spot{};
  // The stroke has the same count at each depth down to 20. The spot falls by half at every second
  // depth, from 4000 at depth 1 to 3 at depth 20, and so has no thickness to tell.
  for (i32 i = 1; i <= 20; ++i) stroke[i] = 100, spot[i] = static_cast<u32>(4000 >> i / 2);
  EXPECT_EQ(mrc_object_thickness(stroke, 300), 20);
  EXPECT_EQ(mrc_object_thickness(spot, 300).has_value(), false);
  // Depth 3 holds 3 of the 73 counted, too few to matter, so the answer is 2.
  EXPECT_EQ(mrc_object_thickness(DEPTH_COUNTS{0, 50, 20, 3}, 300), 2);
}

// --- Rows ---

struct Letter {
  i32 x, y;
  RGB8 colour;
};

// Boxes are 20 wide and 30 high, so letters that start 25 apart leave gaps of 5.
std::vector<MRC_COLOUR_ENTRY> row_of(std::initializer_list<Letter> letters) {
  std::vector<MRC_COLOUR_ENTRY> entries;
  for (const Letter& l : letters)
    entries.push_back({.box = {l.x, l.y, l.x + 20, l.y + 30}, .colour = l.colour, .size = 200});
  return entries;
}

TEST(ColourRows, AWordInAnotherColourIsARowOfItsOwn) {
  // 25 above BLACK in each channel: near enough to stay in its row, while RED makes one of its own
  // and parts the black letters on either side.
  constexpr RGB8 FADED{45, 45, 45};
  std::vector<MRC_COLOUR_ENTRY> entries = row_of({{10, 10, BLACK},
                                                  {35, 10, FADED},
                                                  {60, 12, BLACK},
                                                  {85, 10, RED},
                                                  {110, 10, RED},
                                                  {135, 10, BLACK},
                                                  {10, 90, BLUE}});
  // This is entry 7. It spans 56 to 59, between entry 1, which ends at 55, and entry 2, which
  // begins at 60, and is expected there within the row, not at its end.
  entries.push_back({.box = {56, 36, 59, 39}, .colour = SHADE, .size = 9, .has_colour = false, .is_faint = true});
  entries.push_back({.box = {400, 200, 403, 203}, .colour = SHADE, .size = 9, .has_colour = false, .is_faint = true});
  const COLOUR_ROWS rows = mrc_row_colours(entries, 300);
  std::vector<std::vector<u32>> found;
  for (const MRC_ROW& row : rows.rows) found.push_back(row.entries);
  std::ranges::sort(found);  // the faint full stop stands in its row, the speck in none
  EXPECT_EQ(found, (std::vector<std::vector<u32>>{{0, 1, 7, 2}, {3, 4}, {5}, {6}}));
  // A row's colour is an index into the palette. The first row must come out near BLACK: red and
  // blue together may be less than 20 off, where FADED would be 50 off.
  for (const MRC_ROW& row : rows.rows) {
    const RGB8 own = entries[row.entries[0]].colour;
    EXPECT_LT(std::abs(rows.palette[row.colour].r - own.r) + std::abs(rows.palette[row.colour].b - own.b), 20);
  }
}

TEST(ColourRows, SpecksDropOutWhereTheyAreNotWanted) {
  // Two specks of 9 and 12 pixels. Each first gets a row of its own; the dropout then takes the
  // smaller and keeps the other.
  std::vector<MRC_COLOUR_ENTRY> entries{{.box = {10, 10, 13, 13}, .colour = BLACK, .size = 9},
                                        {.box = {50, 10, 54, 13}, .colour = BLACK, .size = 12}};
  COLOUR_ROWS rows = mrc_row_colours(entries, 300);
  EXPECT_EQ(rows.rows.size(), 2u);
  mrc_small_object_dropout(rows);
  ASSERT_EQ(rows.rows.size(), 1u);
  // The row that is left still names its entry by the place in the vector passed in; nothing is
  // renumbered.
  EXPECT_EQ(rows.rows[0].entries, std::vector<u32>{1});
}

}  // namespace
}  // namespace zenk
