// Contours: what is traced, filled by parity, gives the bitmap back, and the nesting is the page's.
#include <gtest/gtest.h>
#include <pthread.h>

#include <algorithm>
#include <random>
#include <string>
#include <vector>

#include "host/image/image_ops.h"
#include "host/image/leptonica_bridge.h"

namespace zenk {
namespace {

// Turns text into a bitmap with one bit per pixel, where a dot is paper and other characters are
// ink. The leftmost pixel is the highest bit: x = 10 sets 0x20 in byte 1. The first row gives the
// width, so no row may be shorter.
CImage draw(const std::vector<std::string>& rows) {
  CImage image;
  EXPECT_TRUE(image.Create(static_cast<i32>(rows[0].size()), static_cast<i32>(rows.size()), 1));
  for (i32 y = 0; y < image.height; ++y)
    for (i32 x = 0; x < image.width; ++x)
      if (rows[y][x] != '.') image.row(y)[x / 8] |= static_cast<u8>(0x80 >> x % 8);
  return image;
}

struct Point {
  // A corner between pixels, not a pixel: x runs from 0 to the width inclusive, and y likewise to
  // the height.
  i32 x, y;
  bool operator==(const Point&) const = default;
};

// Follows the codes of one contour and checks all that its record says of them. Each vertical step flips the pixels to
// its right, so that after all contours the ink is set.
void follow(const ContourTree& tree, const Contour& c, std::vector<std::vector<bool>>& ink) {
  // box.y1 is the bottom side, one past the last row, so a contour starts on its lowest edge.
  const Point start{c.start_x, c.box.y1};
  Point p = start;
  i32 left = p.x, right = p.x, top = p.y, bottom = p.y;
  i64 area = 0;
  for (u32 i = 0; i < c.steps; ++i) {
    // Codes 0, 1, 2 and 3 go right, up, left and down, with y growing downwards.
    const int code = tree.code(c, i);
    if (code == 0) ++p.x;
    if (code == 2) --p.x;
    if (code == 1 || code == 3) {
      // A step up from y passes row y - 1, a step down passes row y. That is why the row is taken
      // before p.y changes.
      const i32 row = code == 1 ? p.y - 1 : p.y;
      // Sums the x of steps up less the x of steps down. A pixel at the origin goes up at x = 1
      // and down at x = 0, which gives 1. A hole runs the other way round and comes out negative.
      area += code == 1 ? p.x : -p.x;
      for (i32 x = p.x; x < static_cast<i32>(ink[row].size()); ++x) ink[row][x] = !ink[row][x];
      p.y += code == 1 ? -1 : 1;
    }
    left = std::min(left, p.x), right = std::max(right, p.x);
    top = std::min(top, p.y), bottom = std::max(bottom, p.y);
  }
  EXPECT_EQ(p, start);
  EXPECT_EQ(area, c.hole ? -c.area : c.area);
  // An outer contour sets out to the right along its bottom, a hole upwards.
  EXPECT_EQ(tree.code(c, 0), c.hole ? 1 : 0);
  EXPECT_EQ((I2BOX(left, top, right, bottom)), c.box);
  // Four codes share a byte, the first in the lowest bits. With 38 steps the last byte holds two
  // codes, and what remains after shifting by 4 must be zero.
  const int spare_bits = c.steps % 4 ? tree.packed_codes(c)[c.steps / 4] >> c.steps % 4 * 2 : 0;
  EXPECT_EQ(spare_bits, 0);
}

// Traces only what lies in the area and fills it by parity. Pixels of the area must match the
// image, and those outside must stay empty even where the image has ink.
void expect_drawn_again(const CImage& image, const I2BOX& area) {
  CImage copy = image;
  const ContourTree tree = ImageSegmentContour(PIXELS(copy), &area);
  std::vector<std::vector<bool>> ink(image.height, std::vector<bool>(image.width));
  for (const Contour& c : tree.contours) follow(tree, c, ink);
  int wrong = 0;
  for (i32 y = 0; y < image.height; ++y)
    for (i32 x = 0; x < image.width; ++x) {
      const bool inside = x >= area.x0 && x < area.x1 && y >= area.y0 && y < area.y1;
      wrong += ink[y][x] != (inside && image.GetPixel(x, y));
    }
  EXPECT_EQ(wrong, 0);
}

TEST(ContoursTest, NestingStartsAndAreas) {
  CImage image = draw({
      "..............",
      ".#########..#.",
      ".#.......#.#..",  // the corners at the right touch: one piece of ink
      ".#.###...#....",
      ".#.#.#.#.#..##",
      ".#.###...#..##",
      ".#.......##...",
      ".#########.#..",
      "..............",
  });
  const ContourTree tree = ImageSegmentContour(PIXELS(image), nullptr);
  struct Row {
    bool hole;
    i32 parent, start_x, left, top, right, bottom, area;
    u32 steps;
  };
  // The order is that of the topmost pixels, read row by row, and parent is an index into this
  // same list. An outer area includes its holes: the ring's 65 are 30 pixels of ink and the 35 of
  // its hole. Ink joins over corners, so the pixel at the lower right belongs to the ring.
  const Row expected[] = {
      {false, -1, 1, 1, 1, 12, 8, 65, 38},  // ring
      {false, -1, 11, 11, 1, 13, 3, 2, 8},  // two pixels that touch with a corner
      {true, 0, 2, 2, 2, 9, 7, 35, 24},     // its hole
      {false, 2, 3, 3, 3, 6, 6, 9, 12},     // a ring in the hole
      {true, 3, 4, 4, 4, 5, 5, 1, 4},       // with a hole
      {false, 2, 7, 7, 4, 8, 5, 1, 4},      // beside a pixel alone
      {false, -1, 12, 12, 4, 14, 6, 4, 8},  // at the image's edge
  };
  ASSERT_EQ(tree.contours.size(), std::size(expected));
  for (std::size_t i = 0; i < std::size(expected); ++i) {
    SCOPED_TRACE(i);
    const Contour& c = tree.contours[i];
    const Row& e = expected[i];
    EXPECT_EQ(c.hole, e.hole);
    EXPECT_EQ(c.parent, e.parent);
    EXPECT_EQ(c.start_x, e.start_x);
    EXPECT_EQ(c.box, I2BOX(e.left, e.top, e.right, e.bottom));
    EXPECT_EQ(c.area, e.area);
    EXPECT_EQ(c.steps, e.steps);
  }
  expect_drawn_again(image, {0, 0, 14, 9});
  // This area cuts through both rings, so contours must close along its border.
  expect_drawn_again(image, {4, 2, 12, 7});

  // One contour followed by itself gives the same codes, whichever way the tree was made.
  for (const Contour& c : tree.contours) {
    // Enough for the longest contour of the drawing, which has 38 steps.
    std::vector<u8> codes(64);
    const I2COORD start{c.start_x, c.box.y1};
    ASSERT_EQ(ImageContur(PIXELS(image), start, codes.data(), 64, nullptr), static_cast<int>(c.steps));
    for (u32 i = 0; i < c.steps; ++i) EXPECT_EQ(codes[i], tree.code(c, i));
  }
  u8 few[10];
  // A buffer that is too small gives the missing number as a negative: 10 - 38 = -28.
  EXPECT_EQ(ImageContur(PIXELS(image), {1, 8}, few, 10, nullptr), -28);
  // No contour starts at this corner, which is not an error but a length of 0.
  EXPECT_EQ(ImageContur(PIXELS(image), {0, 0}, few, 10, nullptr), 0);
}

TEST(ContoursTest, NoiseIsDrawnAgainAndCountedLikeComponents) {
  std::mt19937 random(5);
  // Percentages of ink, from scattered specks to a nearly full page with small holes.
  for (const int density : {10, 45, 60, 90}) {
    CImage image;
    ASSERT_TRUE(image.Create(300, 120, 1));
    for (i32 y = 0; y < 120; ++y)
      for (i32 x = 0; x < 300; ++x)
        if (static_cast<int>(random() % 100) < density) image.row(y)[x / 8] |= static_cast<u8>(0x80 >> x % 8);
    expect_drawn_again(image, {0, 0, 300, 120});
    // Neither 61 nor 197 is a multiple of 8, so both sides of the area fall inside a byte.
    expect_drawn_again(image, {61, 7, 197, 99});

    // Connectivity 8 joins pixels over corners, as the contours do. The boxes are expected in the
    // same order as the outer contours; holes have no component and are skipped.
    BOXA* boxes = pixConnCompBB(to_pix(image).get(), 8);
    int number = 0;
    for (const Contour& c : ImageSegmentContour(PIXELS(image), nullptr).contours) {
      if (c.hole) continue;
      l_int32 x = 0, y = 0, w = 0, h = 0;
      boxaGetBoxGeometry(boxes, number++, &x, &y, &w, &h);
      EXPECT_EQ(c.box, I2BOX(x, y, x + w, y + h));
    }
    // Catches components without a contour, which the loop above would not notice.
    EXPECT_EQ(number, boxaGetCount(boxes));
    boxaDestroy(&boxes);
  }
}

// The contours of each colour, filled by parity, give its pixels back, and where there are only two colours the dark
// one has the contours that ink has.
TEST(ContoursTest, AreasOfOneColour) {
  std::mt19937 random(7);
  for (const int colours : {1, 2, 3, 9}) {
    SCOPED_TRACE(colours);
    CImage image;
    ASSERT_TRUE(image.Create(90, 60, 8));
    for (i32 y = 0; y < image.height; ++y)
      for (i32 x = 0; x < image.width; ++x) {
        // About a third of the pixels repeat their left neighbour, so that areas wider than a
        // pixel occur even with nine colours.
        const bool repeats = x > 0 && random() % 3 == 0;
        image.row(y)[x] = repeats ? image.row(y)[x - 1] : static_cast<u8>(random() % colours);
      }
    const I2BOX area(3, 2, 88, 60);
    const PIXELS pixels(image);
    const ContourTree tree = ImageSegmentColor(pixels, &area);
    using Filled = std::vector<std::vector<bool>>;
    // A separate map for each colour, because the border between two colours is traced once for
    // either side and would cancel itself in a shared one.
    std::vector<Filled> filled(colours, Filled(image.height, std::vector<bool>(image.width)));
    for (const Contour& c : tree.contours) {
      const Contour* around = c.parent < 0 ? nullptr : &tree.contours[c.parent];
      if (around) {
        // Outer contours and holes alternate with depth, so a parent is always of the other kind.
        EXPECT_NE(around->hole, c.hole);
        EXPECT_TRUE(around->box.contains(c.box));
      }
      // A hole is an edge of the area around it, so its steps count for the parent's colour, not
      // for what fills the hole.
      follow(tree, c, filled[colour_within(pixels, c.hole ? *around : c)]);
    }
    // The area ends at row 60, which is the image's height, so the check below needs no lower
    // limit for it.
    int wrong = 0;
    for (i32 y = 0; y < image.height; ++y)
      for (i32 x = 0; x < image.width; ++x)
        for (int colour = 0; colour < colours; ++colour)
          wrong += filled[colour][y][x] != (x >= area.x0 && x < area.x1 && y >= area.y0 && image.row(y)[x] == colour);
    EXPECT_EQ(wrong, 0);

    if (colours != 2) continue;
    CImage ink;
    ASSERT_TRUE(ink.Create(image.width, image.height, 1));
    for (i32 y = 0; y < image.height; ++y)
      for (i32 x = 0; x < image.width; ++x)
        if (image.row(y)[x] == 0) ink.row(y)[x / 8] |= static_cast<u8>(0x80 >> x % 8);
    // Points into tree.contours, which must not change while the list is in use.
    std::vector<const Contour*> dark;
    for (const Contour& c : tree.contours)
      if (colour_within(pixels, c.hole ? tree.contours[c.parent] : c) == 0) dark.push_back(&c);
    const ContourTree expected = ImageSegmentContour(PIXELS(ink), &area);
    ASSERT_EQ(dark.size(), expected.contours.size());
    for (std::size_t i = 0; i < dark.size(); ++i) {
      const Contour &c = *dark[i], &e = expected.contours[i];
      EXPECT_EQ(c.box, e.box);
      // Stops at a different length, since the loop below reads the codes of both contours up to
      // the same count.
      ASSERT_EQ(c.steps, e.steps);
      for (u32 step = 0; step < c.steps; ++step) ASSERT_EQ(tree.code(c, step), expected.code(e, step));
    }
  }
}

// Where memory is short, a stack that has to grow ends the process.
TEST(ContoursTest, LeaveTheStackAlone) {
  constexpr std::size_t ROOM = 1 << 20, MOST = 100'000;
  constexpr u8 UNTOUCHED = 0xA5;
  // Static, so that this megabyte does not lie on the test's own stack, and aligned to a page as a
  // thread's stack may have to be.
  alignas(4096) static u8 stack[ROOM];
  std::ranges::fill(stack, UNTOUCHED);
  CImage image;
  ASSERT_TRUE(image.Create(20, 20, 1));
  const tagRECT ink{5, 5, 15, 15};
  image.SetRect(&ink);

  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  // The thread runs on this buffer, so its whole use of the stack can be read afterwards.
  ASSERT_EQ(pthread_attr_setstack(&attributes, stack, sizeof stack), 0);
  const auto trace = [](void* of) -> void* {
    EXPECT_EQ(ImageSegmentContour(PIXELS(*static_cast<CImage*>(of)), nullptr).contours.size(), 1u);
    return nullptr;
  };
  pthread_t thread;
  ASSERT_EQ(pthread_create(&thread, &attributes, trace, &image), 0);
  // The buffer may be examined only once the thread has ended.
  pthread_join(thread, nullptr);
  pthread_attr_destroy(&attributes);
  // The stack grows towards lower addresses, so the first changed byte from the front marks the
  // deepest point. The distance to the end includes what the thread's start and the check itself
  // used.
  const auto deepest = std::ranges::find_if(stack, [](u8 byte) { return byte != UNTOUCHED; });
  // The limit is about a tenth of the buffer, so a moderate excess is measured here instead of
  // running off its end.
  EXPECT_LT(std::end(stack) - deepest, static_cast<std::ptrdiff_t>(MOST));
}

}  // namespace
}  // namespace zenk
