/*
 * Draws rules and letters pixel by pixel, lets the eraser take a rule out, and compares what is
 * left with what was drawn. The eraser is built once the page holds all its ink; take_out then
 * gets a rule as two end points and a thickness, and appends the outlines of what it took to a
 * list. What stays is read from rest(). The first test also turns the outlines back into pixels,
 * so that the list and rest() must agree on each pixel. The others count pixels, with a small
 * allowance where edges are rough.
 */
#include "Engine/pparse/rules/rule_eraser.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>

#include "tests/core/traced_bitmap.h"

namespace zenk {
namespace {

// Boxes are half open. Only clear pixels are toggled, so boxes may overlap: toggling a pixel twice
// would make it white again where a letter crosses the rule.
void fill(PIXELS& page, const I2BOX& box) {
  for (i32 y = box.y0; y < box.y1; ++y)
    for (i32 x = box.x0; x < box.x1; ++x)
      if (!is_ink(page, x, y)) toggle_pixel(page, x, y);
}

ZONE_PART rule_between(F4COORD from, F4COORD to, f32 thickness) {
  ZONE_PART rule;
  rule.p1 = from, rule.p2 = to;
  rule.thickness = thickness;
  // Only a rule that is wider than tall counts as horizontal. A single point, a rule with its ends
  // swapped and one with NaN ends fail the comparison and become vertical.
  rule.kind = to.x - from.x > to.y - from.y ? PART_HORIZONTAL : PART_VERTICAL;
  return rule;
}

// Draws the outlines into an empty bitmap; each pixel must lie in one piece only.
PIXELS drawn_pieces(const PIXELS& page, const POLY_LIST& pieces) {
  PIXELS bitmap = empty_bitmap(page.x_size(), page.y_size());
  for (const POLY_BASE* node : pieces) {
    const POLY_STEP& piece = *as_outline(node);
    i32 area = 0;
    for_each_step(piece, [&](i32 x, i32 y, int code) {
      // Steps run along the corners of pixels, not their centres, so x1 and y1 themselves are
      // allowed here although boxes are half open.
      EXPECT_TRUE(x >= piece.box.x0 && x <= piece.box.x1 && y >= piece.box.y0 && y <= piece.box.y1);
      if (code != 0 && code != 2) return;
      // Codes 0 and 2 are the steps along x, and their heights add up to the area. A lower edge
      // counts positive and an upper edge negative: a piece 5 wide in rows 40 to 43 gives 5 * 44 -
      // 5 * 40 = 20.
      area += code == 0 ? y : -y;
      // Each step flips the whole column above it. The flips of the lower and the upper edge
      // cancel above the piece, which leaves just the pixels between them. A step with code 2
      // starts at the right corner of its pixel, hence x - 1.
      for (i32 above = 0; above < y; ++above) toggle_pixel(bitmap, code == 0 ? x : x - 1, above);
    });
    EXPECT_EQ(piece.area, area);
    EXPECT_EQ(piece.parent, nullptr);
  }
  return bitmap;
}

// A stroke stays inside the rule only if it goes on at both sides. It then cuts the rule in two,
// which gives 2 pieces and 5 * 4 kept pixels; a stroke that touches from one side leaves the rule
// whole.
TEST(RuleEraser, TakesTheRuleAndLeavesTheLetters) {
  const struct {
    const char* shape;
    std::vector<I2BOX> letters;  // beside and on a rule from (20, 40) to (200, 44)
    i32 kept;                    // pixels that are left inside the rule
    i32 pieces;
  } cases[] = {
      {"nothing on it", {}, 0, 1},
      {"a stroke across", {{100, 20, 105, 60}}, 5 * 4, 2},
      {"a stroke that stands on it", {{100, 20, 105, 40}}, 0, 1},
      {"a stroke that hangs from it", {{100, 44, 105, 60}}, 0, 1},
  };
  for (const bool upright : {false, true})
    for (const auto& c : cases) {
      SCOPED_TRACE(c.shape);
      PIXELS page = empty_bitmap(280, 280);
      // Swapping x and y gives the same case for an upright rule, so one table serves both
      // directions.
      const auto turned = [upright](const I2BOX& b) { return upright ? I2BOX(b.y0, b.x0, b.y1, b.x1) : b; };
      for (const I2BOX& letter : c.letters) fill(page, turned(letter));
      // Taken before the rule is drawn, since this is what must be found again outside the rule.
      const PIXELS letters = page;
      const I2BOX rule = turned({20, 40, 200, 44});
      fill(page, rule);
      RULE_ERASER eraser(page);
      POLY_LIST pieces;
      eraser.take_out(upright ? rule_between({42, 20}, {42, 200}, 4) : rule_between({20, 42}, {200, 42}, 4), pieces);
      EXPECT_EQ(pieces.size(), c.pieces);
      const PIXELS gone = drawn_pieces(page, pieces);
      i32 kept = 0;
      for (i32 y = 0; y < page.y_size(); ++y)
        for (i32 x = 0; x < page.x_size(); ++x) {
          const bool on_rule = x >= rule.x0 && x < rule.x1 && y >= rule.y0 && y < rule.y1;
          // A pixel is in the pieces exactly if it is ink on the page and gone from the rest, or
          // the reverse. This catches ink that was erased without an outline, and outlines of ink
          // that is still there.
          ASSERT_EQ(is_ink(gone, x, y), is_ink(page, x, y) != is_ink(eraser.rest(), x, y)) << x << ", " << y;
          kept += on_rule && is_ink(eraser.rest(), x, y);
          if (!on_rule) {
            ASSERT_EQ(is_ink(eraser.rest(), x, y), is_ink(letters, x, y)) << x << ", " << y;
          }
        }
      EXPECT_EQ(kept, c.kept);
    }
}

// A stem that ends on the rule would lose its part inside it, but here ink below the rule tells
// that the letter goes on. Low ink to the side, 4 rows or 1, makes it a tail; ink 26 rows high is
// a letter of its own, and then nothing is kept.
TEST(RuleEraser, KeepsTailsThatTurnAsideBelowTheRule) {
  const struct {
    const char* shape;
    I2BOX below;  // a stem that stands on the rule from (20, 40) to (200, 44), at 100 to 105
    bool is_tail;
  } cases[] = {{"the hook of a g", {86, 44, 103, 48}, true},
               {"one of which the rule leaves a single row", {90, 44, 100, 45}, true},
               {"a letter that hangs from the rule", {86, 44, 103, 70}, false}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.shape);
    PIXELS page = empty_bitmap(280, 280);
    fill(page, {100, 20, 105, 40});
    fill(page, c.below);
    fill(page, {20, 40, 200, 44});
    RULE_ERASER eraser(page);
    POLY_LIST pieces;
    eraser.take_out(rule_between({20, 42}, {200, 42}, 4), pieces);
    for (i32 y = 40; y < 44; ++y) {
      i32 kept = 0;
      for (i32 x = 20; x < 200; ++x) kept += is_ink(eraser.rest(), x, y);
      // The stem is 5 pixels wide, and each of the four rows of the rule has to keep all of it,
      // not just the same number in total.
      EXPECT_EQ(kept, c.is_tail ? 5 : 0) << y;
    }
  }
}

TEST(RuleEraser, FollowsBentAndHeavyRules) {
  const struct {
    const char* rule;
    i32 thickness, resolution;
    f32 slope, bend;  // pixels
  } cases[] = {{"slanted", 1, 150, 0.03f, 0},
               {"slightly bent", 3, 300, 0.01f, 1},
               {"bent", 3, 300, -0.01f, 9},
               {"heavy", 54, 600, 0.02f, 0},
               {"heavy and steep", 100, 1200, -0.2f, 0}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.rule);
    constexpr i32 LENGTH = 1500, MIDDLE = 400;
    PIXELS page;
    page.allocate(LENGTH + 20, 2 * MIDDLE, 1, c.resolution, c.resolution);
    for (i32 x = 0; x < LENGTH; ++x) {
      const f32 t = 2.0f * static_cast<f32>(x) / LENGTH - 1;
      // t runs from -1 to 1, so the bend is zero at both ends and largest in the middle. The end
      // points given to the eraser therefore fit the drawn rule, while its middle lies up to 9
      // pixels off the straight line between them.
      const i32 top = MIDDLE + static_cast<i32>(std::lround(c.slope * LENGTH * t / 2 + c.bend * (1 - t * t)));
      for (i32 i = 0; i < c.thickness; ++i) toggle_pixel(page, x + 10, top + i);
    }
    const f32 thickness = static_cast<f32>(c.thickness), middle = MIDDLE + thickness / 2, rise = c.slope * LENGTH / 2;
    RULE_ERASER eraser(page);
    POLY_LIST pieces;
    eraser.take_out(rule_between({10, middle - rise}, {LENGTH + 10, middle + rise}, thickness), pieces);
    i32 left = 0;
    for (i32 y = 0; y < page.y_size(); ++y)
      for (i32 x = 0; x < page.x_size(); ++x) left += is_ink(eraser.rest(), x, y);
    // At most 0.2 percent of the ink may stay: 1500 * 3 / 500 is 9 pixels for a rule 3 thick, and
    // 3 pixels for one that is 1 thick.
    EXPECT_LE(left, LENGTH * c.thickness / 500);
  }
}

// The letters are as tall as the rule is thick and stand in the same rows, so neither height nor
// place tells them apart.
TEST(RuleEraser, LeavesTextInOneLineWithAHeavyRule) {
  PIXELS page = empty_bitmap(800, 100);
  for (i32 x = 20; x < 170; x += 25) {  // U, U, U ...
    fill(page, {x, 40, x + 6, 60});
    fill(page, {x, 55, x + 20, 60});
    fill(page, {x + 14, 40, x + 20, 60});
  }
  const PIXELS text = page;
  fill(page, {180, 40, 780, 60});
  RULE_ERASER eraser(page);
  POLY_LIST pieces;
  // The rule is said to start at 20, where the first letter stands, though its ink starts at 180.
  // The eraser has to find the real start by itself.
  eraser.take_out(rule_between({20, 50}, {780, 50}, 20), pieces);
  EXPECT_EQ(rows_of(eraser.rest()), rows_of(text));
}

TEST(RuleEraser, TellsWhatBelongsToTheRule) {
  constexpr i32 LENGTH = 900;
  const struct {
    const char* shape;
    std::vector<I2BOX> rest, rule;  // apart from the rule, from (20, 100) to (920, 104)
  } cases[] = {
      {"a letter in one line with it", {{940, 100, 970, 104}, {940, 97, 942, 107}}, {}},
      {"the shadow at the edge of a scan", {}, {{300, 90, 800, 100}, {200, 104, 500, 115}}},
      {"flat humps of a worn rule", {{100, 60, 106, 100}}, {{300, 98, 330, 100}, {400, 104, 460, 106}}},
      {"another rule that ends there", {{500, 0, 505, 100}}, {{498, 99, 507, 100}}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.shape);
    PIXELS page = empty_bitmap(1000, 160);
    for (const I2BOX& box : c.rest) fill(page, box);
    const PIXELS rest = page;
    for (const I2BOX& box : c.rule) fill(page, box);
    fill(page, {20, 100, 20 + LENGTH, 104});
    RULE_ERASER eraser(page);
    POLY_LIST pieces;
    // The given end, 970, is 50 pixels beyond the ink of the rule, so the letter at 940 lies
    // within the span that is searched.
    eraser.take_out(rule_between({20, 102}, {970, 102}, 4), pieces);
    i32 lost = 0, left = 0;
    for (i32 y = 0; y < page.y_size(); ++y)
      for (i32 x = 0; x < page.x_size(); ++x) {
        lost += is_ink(rest, x, y) && !is_ink(eraser.rest(), x, y);
        left += is_ink(eraser.rest(), x, y) && !is_ink(rest, x, y);
      }
    EXPECT_EQ(lost, 0);
    // Some pixels at a junction may stay. The foot of the upright rule in the last case is 9 wide,
    // 5 of which belong to that rule, so at most 4 are left over.
    EXPECT_LE(left, 5);
  }
}

TEST(RuleEraser, TakesNothingWhereNoRuleIs) {
  PIXELS page = empty_bitmap(100, 60);
  fill(page, {10, 10, 90, 50});
  constexpr f32 HUGE = 1e30f, ENDLESS = std::numeric_limits<f32>::infinity(),
                NONE = std::numeric_limits<f32>::quiet_NaN();
  // These lie off the page or in its white border, have no length or no thickness, or have ends
  // that are huge, infinite or not a number. Some cover the block of ink completely, and still it
  // is no rule.
  const ZONE_PART rules[] = {
      rule_between({-90, 5}, {200, 5}, 4),       rule_between({0, -70}, {99, -70}, 4),
      rule_between({40, 500}, {80, 500}, 4),     rule_between({40, 5}, {40, 5}, 4),
      rule_between({80, 5}, {20, 5}, 0),         rule_between({0, 5}, {99, 5}, 0),
      rule_between({-HUGE, 5}, {HUGE, 5}, HUGE), rule_between({0, HUGE}, {99, -HUGE}, 2),
      rule_between({NONE, NONE}, {99, 5}, NONE), rule_between({0, 5}, {ENDLESS, 5}, ENDLESS),
      rule_between({5, -HUGE}, {5, HUGE}, 1000),
  };
  for (const i32 resolution : {0, 1, 300, 2400}) {
    SCOPED_TRACE(resolution);
    PIXELS scan;
    scan.allocate(page.x_size(), page.y_size(), 1, resolution, resolution);
    scan.paste_in(page, 0, 0);
    RULE_ERASER eraser(scan);
    POLY_LIST pieces;
    // One eraser gets all of them in turn, so a bad rule must not spoil its state for the next.
    for (const ZONE_PART& rule : rules) eraser.take_out(rule, pieces);
    EXPECT_TRUE(pieces.empty());
    EXPECT_EQ(rows_of(eraser.rest()), rows_of(page));
  }
}

}  // namespace
}  // namespace zenk
