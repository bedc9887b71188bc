/*
 * Places clumps as plain boxes and checks which runs of them the neighbourhood search turns into
 * rule parts. Rows are generated from a count, size and pitch, then damaged or turned to give dot
 * leaders, dashes and worn rules. A run that is accepted moves its clumps into one part; otherwise
 * they remain in the region. The last test skips the search and checks on a graph of its own how
 * rules near text are retyped.
 */
#include <gtest/gtest.h>

#include "Core/ocrclass/records/zone_part.h"
#include "Engine/pparse/neighbours/neighbour_search.h"
#include "Engine/pparse/neighbours/rules_beside_text.h"
#include "Engine/pparse/records/decomp_flags.h"
#include "tests/core/boxed_clumps.h"

namespace zenk {
namespace {

struct Marks {
  i32 count, width, height, pitch;
  i32 dx = 0;  // what each one stands farther across than the last, in eighths of a pixel
};

std::vector<I2BOX> row_of(const Marks& marks, i32 left = 200, i32 top = 500) {
  std::vector<I2BOX> boxes;
  for (i32 i = 0; i < marks.count; ++i) {
    // The drift is multiplied before it is divided, so it does not round away at each step: with
    // dx = 10 the fourth mark stands 30 / 8 = 3 lower and the ninth 10 lower.
    const i32 x = left + i * marks.pitch, y = top + i * marks.dx / 8;
    boxes.push_back({x, y, x + marks.width, y + marks.height});
  }
  return boxes;
}
// Swaps x and y, which makes a row starting at (200, 500) a column starting at (500, 200).
std::vector<I2BOX> turned(std::vector<I2BOX> boxes) {
  for (I2BOX& box : boxes) box = {box.y0, box.x0, box.y1, box.x1};
  return boxes;
}

// The last three numbers are compared with the part only if kind is not 0.
struct BandCase {
  const char* name;
  std::vector<I2BOX> boxes;
  u32 kind;  // 0: no band, and every clump stays
  i32 pieces = 0, size = 0, style = 0;
};

TEST(RepeatedMarks, EvenRunsBecomeLines) {
  const Marks leader{.count = 30, .width = 4, .height = 4, .pitch = 12};
  std::vector<I2BOX> touching = row_of(leader), broken = row_of(leader), uneven = row_of(leader);
  // Box 14 now reaches to the end of its neighbour, 16 wide instead of 4, and the neighbour goes.
  // The edge has to be read before the erase.
  touching[14].x1 = touching[15].x1;
  touching.erase(touching.begin() + 15);
  broken.erase(broken.begin() + 15);
  // Every second dot moves by 5, so the distances alternate between 7 and 17 instead of 12.
  for (std::size_t i = 0; i < uneven.size(); i += 2) uneven[i].shift(5, 0);
  const BandCase cases[] = {
      {"leader", row_of(leader), PART_HORIZONTAL, 30, 4, 2},
      {"two dots run together", touching, PART_HORIZONTAL, 30, 4, 2},
      {"a dot is missing", broken, PART_HORIZONTAL, 30, 4, 2},
      {"dashes", row_of({.count = 10, .width = 20, .height = 3, .pitch = 30}), PART_HORIZONTAL, 10, 20, 1},
      {"dotted rule down the page", turned(row_of(leader)), PART_VERTICAL, 30, 4, 2},
      {"upright dashes", turned(row_of({.count = 20, .width = 21, .height = 4, .pitch = 33})), PART_VERTICAL, 20, 21,
       1},
      {"ellipsis", row_of({.count = 3, .width = 4, .height = 4, .pitch = 12}), 0},
      {"uneven", uneven, 0},
      {"steep", row_of({.count = 30, .width = 4, .height = 4, .pitch = 12, .dx = 10}), 0},
  };
  for (const BandCase& c : cases) {
    BOXED_CLUMPS page(c.boxes);
    search_neighbourhood(page.region, 300, {});
    const DLIST<ZONE_PART>& bands = page.region.rule_parts;
    if (c.kind == 0) {
      EXPECT_TRUE(bands.empty()) << c.name;
      EXPECT_EQ(page.region.clumps.size(), static_cast<int>(c.boxes.size())) << c.name;
      continue;
    }
    ASSERT_EQ(bands.size(), 1) << c.name;
    const ZONE_PART& band = *bands.front();
    EXPECT_TRUE(page.region.clumps.empty()) << c.name;
    EXPECT_EQ(band.kind, c.kind) << c.name;
    // The part holds the boxes that are there, whereas piece_count tells how many marks the pitch
    // calls for: 29 outlines but 30 pieces when a dot is missing or two have merged.
    EXPECT_EQ(band.outlines.size(), c.boxes.size()) << c.name;
    EXPECT_EQ(band.piece_count, c.pieces) << c.name;
    EXPECT_EQ(band.piece_size, c.size) << c.name;
    EXPECT_EQ(band.style, c.style) << c.name;
    // The union relies on a default box being empty; otherwise it would reach to the origin.
    I2BOX all;
    for (const I2BOX& box : c.boxes) all |= box;
    EXPECT_EQ(band.box, all) << c.name;
  }
}

TEST(RepeatedMarks, WornRulesAreWhole) {
  std::vector<I2BOX> worn = turned(row_of({.count = 30, .width = 21, .height = 4, .pitch = 33}));
  // Shortens one dash from 21 to 8 and then removes three in a row, which leaves 27 outlines and a
  // gap of 111. The rule still counts 30 pieces over its full length of 978.
  worn[8].y1 -= 13;
  worn.erase(worn.begin() + 15, worn.begin() + 18);
  BOXED_CLUMPS page(worn);
  search_neighbourhood(page.region, 300, {});
  ASSERT_EQ(page.region.rule_parts.size(), 1);
  const ZONE_PART& rule = *page.region.rule_parts.front();
  EXPECT_EQ(rule.piece_count, 30);
  EXPECT_EQ(rule.outlines.size(), worn.size());
  EXPECT_EQ(rule.length, 29 * 33 + 21);
  EXPECT_TRUE(page.region.clumps.empty());
}

TEST(RepeatedMarks, LeadersStayApartWhereTextIsBetween) {
  std::vector<I2BOX> dots = row_of({.count = 40, .width = 4, .height = 4, .pitch = 12});
  // A box of letter size replaces dot 19 and its two neighbours go, leaving 18 dots before it and
  // 19 after. The higher index is erased first, so that 18 still names the right dot.
  dots[19] = {428, 478, 440, 504};
  dots.erase(dots.begin() + 20);
  dots.erase(dots.begin() + 18);
  BOXED_CLUMPS page(dots);
  search_neighbourhood(page.region, 300, {});
  EXPECT_EQ(page.region.rule_parts.size(), 2);
  EXPECT_EQ(page.region.clumps.size(), 1);
}

TEST(RepeatedMarks, FineDotsLeaveTheTextOnVerticalPagesToo) {
  BOXED_CLUMPS page(row_of({.count = 30, .width = 2, .height = 2, .pitch = 12}));
  search_neighbourhood(page.region, 300, {.flags = DECOMP_VERTICAL});
  EXPECT_EQ(page.region.rule_parts.size(), 1);
  EXPECT_TRUE(page.region.clumps.empty());
}

TEST(RulesBesideText, OnlyRulesRightBelowTextUnderlineIt) {
  // Two letters with their feet at 498. A rule at 500 starts 2 below them, the one at 512 starts
  // 14 below, and the one at 470 ends above their tops at 478.
  const std::vector<I2BOX> word{{220, 478, 232, 498}, {240, 478, 252, 498}};
  for (const auto& [top, length, kind] : {std::tuple(500, 300, PART_UNDERLINE),
                                          {500, 500, PART_HORIZONTAL},     // too little text for it
                                          {512, 300, PART_HORIZONTAL},     // too far below
                                          {470, 300, PART_HORIZONTAL}}) {  // above
    BOXED_CLUMPS page(word);
    NHOOD_GRAPH graph(page.region.box, 300, false, 0);
    nhood_reinsert_clumps(page.region.clumps, graph);
    auto* rule = new ZONE_PART;
    rule->kind = PART_HORIZONTAL;
    rule->box = {200, top, 200 + length, top + 2};
    // The end points run along the middle of the rule, which is two pixels high, and agree with
    // its box and length.
    rule->p1 = {200, static_cast<f32>(top + 1)};
    rule->p2 = {static_cast<f32>(200 + length), static_cast<f32>(top + 1)};
    rule->length = static_cast<f32>(length);
    page.region.rule_parts.append_at_end(rule);
    retype_text_rule_lines(page.region, graph);
    EXPECT_EQ(rule->kind, kind) << top << " " << length;
  }
}

}  // namespace
}  // namespace zenk
