// Rules are found and erased; letters, boxes and pictures are not.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>

#include "drawn/dice.h"
#include "drawn/sample_pages.h"
#include "host/image/image_ops.h"

namespace zenk {
namespace {

struct Drawing {
  CImage image;
  Drawing() { EXPECT_TRUE(image.Create(1200, 900, 1)); }
  // The right and bottom edges are exclusive: rows 200 to 204 make a rule 4 pixels thick with its
  // middle at 202.
  void box(i32 x0, i32 y0, i32 x1, i32 y1) {
    const tagRECT area{x0, y0, x1, y1};
    image.SetRect(&area);
  }
  // Touching letters: stems of uneven height, joined low on the line.
  void word(i32 x, i32 baseline, i32 letters) {
    for (i32 i = 0; i < letters; ++i) {
      // These feet join into a bar 3 pixels thick that wavers by one pixel from letter to letter.
      // Twenty letters make it 400 pixels long, enough for a rule by length alone, and still it
      // must not be reported.
      box(x + 20 * i, baseline - 3 - i % 2, x + 20 * i + 20, baseline - i % 2);
      box(x + 20 * i + 4, baseline - 20 - i * 7 % 15, x + 20 * i + 9, baseline + i * 5 % 9);
      box(x + 20 * i + 12, baseline - 20, x + 20 * i + 18, baseline);
    }
  }
};

constexpr i32 RES = 300;

std::vector<RECLINE> search(const CImage& image, int direction) {
  std::vector<RECLINE> lines;
  // Lines need at least 100 pixels of length and may be up to 15 thick; the 0 between the two sets
  // no upper limit to the length.
  EXPECT_EQ(ImgSearchLine(image, direction, nullptr, lines, RES / 3, 0, RES / 20, 85), ERR_OK);
  return lines;
}

void expect_line(const std::vector<RECLINE>& lines, i32 x1, i32 y1, i32 x2, i32 y2, i32 width) {
  const bool vertical = y2 - y1 > x2 - x1;
  // Ends may be off by 3 pixels along the line, where wear and crossings blur them, but by only 1
  // across it.
  const i32 x_off = vertical ? 1 : 3, y_off = vertical ? 3 : 1;
  const auto is_near = [&](const RECLINE& line) {
    return std::abs(line.x1 - x1) <= x_off && std::abs(line.y1 - y1) <= y_off && std::abs(line.x2 - x2) <= x_off &&
           std::abs(line.y2 - y2) <= y_off && std::abs(line.width - width) <= 1;
  };
  // Exactly one match is asked for, so a rule reported twice fails as well as one that is missed
  // or broken in two.
  EXPECT_EQ(std::count_if(lines.begin(), lines.end(), is_near), 1) << x1 << ',' << y1 << " to " << x2 << ',' << y2;
}

TEST(RuleSearchTest, RulesAreFoundAmongLettersBoxesAndOtherRules) {
  Drawing d;
  // Each piece of 100 pixels lies one lower than the last, so the middle falls from 51 to 58 over
  // the whole length. The line must be followed down and still end at x = 900, where the black box
  // begins.
  for (i32 i = 0; i < 8; ++i) d.box(100 + 100 * i, 50 + i, 200 + 100 * i, 52 + i);  // leans, and ends at a black box
  d.box(900, 20, 1100, 120);
  d.box(100, 200, 500, 204), d.box(503, 200, 900, 204);  // a small gap
  d.word(100, 300, 20);
  // Some stems reach down as far as 8 pixels below the baseline, to 406, and so pass right through
  // the underline at 400 to 403.
  d.word(100, 398, 15), d.box(100, 400, 400, 403);  // underlined
  for (const i32 x : {600, 750, 900}) d.box(x, 400, x + 3, 800);
  for (const i32 y : {400, 600, 797}) d.box(600, y, 903, y + 3);

  const std::vector<RECLINE> rows = search(d.image, 0), columns = search(d.image, 1);
  expect_line(rows, 100, 50, 900, 58, 2);
  expect_line(rows, 100, 202, 900, 202, 4);
  expect_line(rows, 100, 401, 400, 401, 3);
  for (const i32 y : {401, 601, 798}) expect_line(rows, 600, y, 903, y, 3);
  // One leaning rule, one with a gap, one underline and three from the grid. The total shows that
  // the black box and the feet of the words gave nothing.
  EXPECT_EQ(rows.size(), 6u);
  for (const i32 x : {601, 751, 901}) expect_line(columns, x, 400, x, 800, 3);
  EXPECT_EQ(columns.size(), 3u);
}

TEST(RuleSearchTest, ATableWithTextOnItsWornRulesIsWhole) {
  const drawn::Drawing drawing = drawn::draw(drawn::table_page({.width = 0.6, .rough = 0.5}, 5), {.specks = 0.0005});
  std::vector<RECLINE> lines[2] = {search(drawing.bw, 0), search(drawing.bw, 1)};
  for (const drawn::DrawnRule& rule : drawing.rule_lines) {
    const bool vertical = rule.box.height() > rule.box.width();
    expect_line(lines[vertical], static_cast<i32>(rule.from.x), static_cast<i32>(rule.from.y),
                static_cast<i32>(rule.to.x), static_cast<i32>(rule.to.y), static_cast<i32>(rule.width));
  }
  // Together with the single match for each drawn rule, equal totals leave no room for lines made
  // out of text or specks.
  EXPECT_EQ(lines[0].size() + lines[1].size(), drawing.rule_lines.size());
}

TEST(RuleSearchTest, LengthsAndAreaLimitTheSearch) {
  Drawing d;
  for (i32 i = 0; i < 5; ++i) d.box(200 + 60 * i, 300 - 15 * i, 204 + 60 * i, 320);  // 20, 35, 50, 65, 80 pixels high
  std::vector<RECLINE> lines;
  ASSERT_EQ(ImgSearchLine(d.image, 1, nullptr, lines, 30, 60, 8, 100), ERR_OK);
  // Between 30 and 60 pixels only the heights 35 and 50 fit.
  ASSERT_EQ(lines.size(), 2u);
  const tagRECT area{300, 200, 500, 400};
  ASSERT_EQ(ImgSearchLine(d.image, 1, &area, lines, 30, 60, 8, 100), ERR_OK);
  // The stroke of 35 stands at x = 260, left of the area, so the one of 50 remains. The vector
  // still held two lines before the call: the search replaces its contents and does not append.
  ASSERT_EQ(lines.size(), 1u);
  expect_line(lines, 322, 270, 322, 320, 4);
  EXPECT_EQ(ImgSearchLine(CImage(), 0, nullptr, lines, 30, 60, 8, 100), ERR_NO_IMAGE);
}

// Short pieces lean steeply, some out of the image.
TEST(RuleSearchTest, AnyStrokesAndLimits) {
  drawn::Dice dice(1);
  for (i32 round = 0; round < 400; ++round) {
    SCOPED_TRACE(round);
    CImage image;
    const i32 width = static_cast<i32>(1 + dice.below(150)), height = static_cast<i32>(1 + dice.below(60));
    ASSERT_TRUE(image.Create(width, height, 1));
    image.x_res = image.y_res = static_cast<i32>(dice.below(120));
    for (u32 strokes = dice.below(80); strokes > 0; --strokes) {
      const i32 x = static_cast<i32>(dice.below(150)), y = static_cast<i32>(dice.below(60));
      const tagRECT stroke{x, y, x + static_cast<i32>(dice.below(30)), y + static_cast<i32>(1 + dice.below(2))};
      image.SetRect(&stroke);
    }
    for (const int direction : {0, 1}) {
      std::vector<RECLINE> lines;
      // Both limits can be 0, as can the resolution, and strokes may have no width or lie outside
      // the image; the search must succeed all the same.
      const i32 min_length = static_cast<i32>(dice.below(10)), max_width = static_cast<i32>(dice.below(6));
      EXPECT_EQ(ImgSearchLine(image, direction, nullptr, lines, min_length, 0, max_width, 70), ERR_OK);
      for (const RECLINE& line : lines) {
        // Only the coordinate along the search direction is held to the image, since a steep piece
        // may be extended past the border across it.
        EXPECT_GE(direction ? line.y1 : line.x1, 0);
        EXPECT_LE(direction ? line.y2 : line.x2, direction ? height : width);
      }
    }
  }
}

TEST(RuleSearchTest, ErasingARuleLeavesTheStrokesThatCrossIt) {
  Drawing d, letters;
  for (i32 i = 0; i < 10; ++i)
    for (Drawing* drawing : {&d, &letters}) drawing->box(100 + 40 * i, 100, 106 + 40 * i, 140);
  d.box(90, 120, 510, 123);
  // The ends give just the middle of the rule, and all 3 rows of it must go. The join with the
  // bare letters then leaves ink wherever a stem was damaged or a piece of the rule remains.
  ASSERT_EQ(ImgRemoveLine(d.image, {90, 121}, {510, 121}), ERR_OK);
  ASSERT_EQ(XorImgs(d.image, letters.image), ERR_OK);
  EXPECT_TRUE(IsImgEmpty(d.image));

  for (i32 i = 0; i < 200; ++i) d.box(700 + i / 50, 200 + i, 703 + i / 50, 201 + i);
  // The drawing is blank again at this point. The ends are given from bottom to top, so their
  // order must not matter, and the rule drifts 3 pixels to the right on its way down.
  ASSERT_EQ(ImgRemoveLine(d.image, {704, 399}, {701, 200}), ERR_OK);
  EXPECT_TRUE(IsImgEmpty(d.image));
}

}  // namespace
}  // namespace zenk
