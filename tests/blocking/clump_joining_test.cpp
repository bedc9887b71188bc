// Clumps above, below and within each other: which of them are one letter.
#include "Engine/blocking/lines/clump_joining.h"

#include <gtest/gtest.h>

#include "tests/core/boxed_clumps.h"

namespace zenk {
namespace {

// Writes each run out as one code per pixel: 3 goes down, 0 right, 1 up and 2 left. The runs must
// lead back to `start`, as an outline is a closed loop.
void draw(CLUMP& clump, I2COORD start, std::initializer_list<std::pair<i32, i32>> steps) {
  std::vector<u8> codes;
  for (const auto& [code, length] : steps)
    codes.insert(codes.end(), static_cast<std::size_t>(length), static_cast<u8>(code));
  outline_set_chain(*clump.outlines.front(), start, codes);
}

// A stem on the left with an arm at its top, as a "y" or an "r" has it.
void give_arm(CLUMP& clump) {
  constexpr i32 STEM = 6, ARM = 6;
  const i32 width = clump.box.width(), height = clump.box.height();
  // For a box of 20 by 20 this goes down 20, right 6, up 14, right 14, up 6 and left 20. The box
  // still covers the corner right of the stem and below the arm, but no ink stands there.
  draw(clump, clump.box.top_left(),
       {{3, height}, {0, STEM}, {1, height - ARM}, {0, width - STEM}, {1, ARM}, {2, width}});
}

i32 clumps_left(BOXED_CLUMPS& text) {
  LINE_REC record;
  BK_LINE line(record);
  line.slope = 0, line.bottom_offset = 120, line.top_offset = 100;
  line.clumps.append_list(text.region.clumps);
  std::vector<POLY_REGN*> none;
  POLY_LIST columns;
  CImage image;
  image.Create(200, 200, 1);
  const PIXELS pixels(image);
  join_line_clumps(
      line, 20,
      {.image = pixels, .tree = text.tree, .text_regions = none, .nontext_regions = none, .columns = columns});
  return line.clumps.size();
}

TEST(ClumpJoining, MarksBelowAnArmStayApart) {
  // `STOP` lies wholly inside the box of `LETTER`, in the corner that its outline leaves empty.
  // What sets it apart from a broken foot in the cases below is the next letter, which stands 3
  // pixels to its right there instead of 20.
  constexpr I2BOX LETTER{100, 100, 120, 120}, STOP{116, 116, 120, 120}, COMMA{116, 114, 122, 125};
  const struct {
    const char* name;
    std::vector<I2BOX> boxes;
    i32 left;
  } cases[] = {
      {"a full stop", {LETTER, STOP, {140, 100, 160, 120}}, 3},
      {"a comma", {LETTER, COMMA, {140, 100, 160, 120}}, 3},
      {"a comma before a closing quote", {LETTER, COMMA, {124, 92, 128, 100}}, 3},
      {"a foot that has broken off, and the next letter", {LETTER, STOP, {123, 100, 143, 120}}, 2},
      {"a piece of the arm", {LETTER, {114, 109, 120, 115}, {140, 100, 160, 120}}, 2},
  };
  for (const auto& c : cases) {
    BOXED_CLUMPS text(c.boxes);
    give_arm(*text.clumps.front());
    EXPECT_EQ(clumps_left(text), c.left) << c.name;
  }
}

// In italics it is longer than half of the "j".
TEST(ClumpJoining, ATailBelowTheLetterBeforeStaysApart) {
  BOXED_CLUMPS text({{96, 92, 112, 120}, {102, 100, 118, 128}, {130, 100, 146, 120}});
  // The tail fills y 122 to 128 and reaches left to x 102, under the first clump, whose box ends
  // at x 112 and y 120.
  draw(*text.region.clumps.get_next(text.clumps.front()), {112, 100},
       {{3, 22}, {2, 10}, {3, 6}, {0, 16}, {1, 28}, {2, 6}});
  EXPECT_EQ(clumps_left(text), 3);
}

}  // namespace
}  // namespace zenk
