// Every rule of a drawn page is found from end to end, and nothing else is.
#include "host/decomposition/whole_rules.h"

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "drawn/dice.h"
#include "drawn/sample_pages.h"

namespace zenk {
namespace {

// Whether a found rule runs from end to end of a drawn one.
bool is_same(const WholeRule& found, const drawn::DrawnRule& rule) {
  constexpr f64 along = 3, across = 0.6;  // pixels
  // A row may begin or end up to 3 pixels off in x, but must lie within 0.6 pixels in y; for an
  // upright rule the two limits change places.
  const f64 x = found.is_row ? along : across, y = found.is_row ? across : along;
  const auto is_near = [=](F4COORD a, drawn::Point b) { return std::abs(a.x - b.x) <= x && std::abs(a.y - b.y) <= y; };
  return is_near(found.from, rule.from) && is_near(found.to, rule.to) && std::abs(found.thickness - rule.width) <= 1;
}

// Equal counts rule out surplus finds, and each drawn rule must match exactly one found rule. A
// rule broken near its middle would come back as two pieces and match none, since neither piece
// has both ends.
TEST(WholeRulesTest, ATableIsFoundWholeHoweverItWasPrintedAndScanned) {
  struct Case {
    const char* name;
    drawn::Stroke stroke;
    f64 text_shift;
    i32 dpi;
    f64 skew;
  };
  const Case cases[] = {{"thin and leaning", {}, 0, 150, 2},
                        {"letters on the rules", {.width = 0.75, .rough = 0.3}, 4.8, 300, 0.5},
                        {"letters across heavy rules", {.width = 2}, 6.5, 300, 1},
                        {"worn", {.width = 0.75, .broken = 0.05, .rough = 0.3}, 0, 600, 0},
                        {"broken below letters", {.broken = 0.05}, 6.5, 150, 1}};
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    const drawn::Page page = drawn::table_page(c.stroke, c.text_shift);
    const drawn::Drawing drawing = drawn::draw(page, {.dpi = c.dpi, .skew = c.skew, .specks = 0.0002});
    const std::vector<WholeRule> found = FindWholeRules(drawing.bw);
    EXPECT_EQ(found.size(), drawing.rule_lines.size());
    for (const drawn::DrawnRule& rule : drawing.rule_lines)
      EXPECT_EQ(std::ranges::count_if(found, [&](const WholeRule& f) { return is_same(f, rule); }), 1)
          << rule.from.x << ',' << rule.from.y << " to " << rule.to.x << ',' << rule.to.y;
  }
}

// Wherever one looks for a rule of such a table, another one may cross it.
TEST(WholeRulesTest, EqualColumnsHideNoRow) {
  // From 2 to 24 columns the upright rules move closer together while the ten rows stay, so the
  // crossings fall at other places along a row each time. Just the count is compared here.
  for (i32 columns = 2; columns <= 24; ++columns) {
    drawn::Page page;
    page.add(drawn::Table{.area = {50, 50, 480, 200},
                          .rows = std::vector(10, std::vector<std::string>(static_cast<std::size_t>(columns)))});
    const drawn::Drawing drawing = drawn::draw(page, {.dpi = 200});
    EXPECT_EQ(FindWholeRules(drawing.bw).size(), drawing.rule_lines.size()) << columns;
  }
}

// Every second row is tinted, so that each rule has halftone beside it, and the upright ones on both sides.
TEST(WholeRulesTest, HalftoneBesideARuleDoesNotHideIt) {
  struct Case {
    f64 width, tone, screen;
    i32 dpi;
    f64 skew;
  };
  // Widths are in points of 1/72 inch, so the strokes range from about one pixel (0.5 at 150 dpi)
  // to 50 pixels (6 at 600 dpi), beside tones from 0.1 to 0.5.
  const Case cases[] = {{2, 0.2, 85, 150, 1},    {0.5, 0.2, 85, 300, 0.5}, {2, 0.5, 65, 300, 2},
                        {0.5, 0.35, 65, 600, 1}, {2, 0.1, 150, 600, 0},    {6, 0.2, 85, 600, 0.5},
                        {0.5, 0.2, 100, 150, 0}};
  for (const Case& c : cases) {
    SCOPED_TRACE(testing::Message() << c.width << " points, tone " << c.tone << ", " << c.dpi << " dpi");
    drawn::Page page;
    page.add(drawn::Table{.area = {50, 50, 300, 200},
                          .rows = std::vector(8, std::vector<std::string>{"Oats", "12", "", "7"}),
                          .stroke = {.width = c.width},
                          .shaded = true,
                          .stripes = c.tone,
                          .screen = c.screen});
    const drawn::Drawing drawing = drawn::draw(page, {.dpi = c.dpi, .skew = c.skew});
    const std::vector<WholeRule> found = FindWholeRules(drawing.bw);
    EXPECT_EQ(found.size(), drawing.rule_lines.size());
    for (const drawn::DrawnRule& rule : drawing.rule_lines)
      EXPECT_EQ(std::ranges::count_if(found, [&](const WholeRule& f) { return is_same(f, rule); }), 1)
          << rule.from.x << ',' << rule.from.y << " to " << rule.to.x << ',' << rule.to.y;
  }
}

// Both strokes of a worn double rule are there, though each has ink beside it all the way.
TEST(WholeRulesTest, AWornDoubleRuleIsTwoWholeOnes) {
  for (const f64 width : {0.39, 0.67})
    for (const f64 skew : {0.0, 0.7}) {
      drawn::Page page;
      // A doubled pattern is one Rule to the drawing but two strokes on the page, and the search
      // has to return both.
      page.add(drawn::Rule{{60, 60}, {360, 60}, {.width = width, .pattern = drawn::Pattern::doubled, .broken = 0.05}});
      const std::vector<WholeRule> found = FindWholeRules(drawn::draw(page, {.dpi = 300, .skew = skew}).bw);
      ASSERT_EQ(found.size(), 2u) << width << ' ' << skew;
      // 300 points at 300 dpi are 300 * 300 / 72 = 1250 pixels. Each stroke must have that length
      // to within 5, so one that comes back in pieces fails.
      for (const WholeRule& rule : found) EXPECT_NEAR(rule.to.x - rule.from.x, 1250, 5);
    }
}

TEST(WholeRulesTest, ShortRulesOfFormsAreUnderlinesOrStandBetweenOthers) {
  const drawn::Drawing drawing = drawn::draw(drawn::form_page(), {.dpi = 300, .skew = 0.5});
  const std::vector<WholeRule> found = FindWholeRules(drawing.bw);
  i32 underlines = 0, boxes = 0;
  // The loop goes over the drawn rules and asks whether each was found, so surplus finds would not
  // show here.
  for (const drawn::DrawnRule& rule : drawing.rule_lines) {
    const bool is_found = std::ranges::any_of(found, [&](const WholeRule& f) { return is_same(f, rule); });
    underlines += is_found && rule.kind == drawn::RuleKind::underline;
    // Comparing height with width leaves out the level strokes of a comb, so that just its upright
    // sides count.
    boxes += is_found && rule.kind == drawn::RuleKind::comb && rule.box.height() > rule.box.width();
  }
  EXPECT_EQ(underlines, 3);
  // A field of n places has n + 1 sides: 8 places give 9, and 22 give 23.
  EXPECT_EQ(boxes, 9 + 23);  // the sides of two fields with 8 and 22 places
}

// Bold letters stand on their underlines. Without one, the serifs of neighbours touch, too.
TEST(WholeRulesTest, UnderlinesAreToldFromTheFeetOfLetters) {
  const auto rules_of = [](const char* text, const drawn::Font& font) {
    drawn::Page page;
    page.add(drawn::Text{.paragraphs = {{.text = text, .font = font, .align = drawn::Align::left}},
                         .columns = {{40, 40, 500, 80}}});
    return FindWholeRules(drawn::draw(page, {.dpi = 300, .darkness = 0.7}).bw).size();
  };
  for (const f64 size : {10.0, 16.0}) {
    const drawn::Font bold{.family = "Liberation Sans", .size = size, .bold = true};
    // Two underlined runs must give two rules: the space within the first may not divide its line,
    // and the letters standing on it may not hide it.
    EXPECT_EQ(rules_of("Write in <u>capital letters</u> or by <u>typewriter</u> only.", bold), 2U) << size;
    const drawn::Font serif{.family = "DejaVu Serif", .size = size, .bold = true};
    EXPECT_EQ(rules_of("SKIES MILLINER HHHIII millions minimum", serif), 0U) << size;
  }
}

TEST(WholeRulesTest, TextAndPicturesHoldNone) {
  for (const drawn::Page& page : {drawn::letter_page(), drawn::vertical_page(), drawn::halftone_page()}) {
    const drawn::Drawing drawing = drawn::draw(page, {.dpi = 300});
    // The number comes from the drawing instead of being a fixed zero, so a page that draws rules
    // of its own has to give as many.
    EXPECT_EQ(FindWholeRules(drawing.bw).size(), drawing.rule_lines.size());
  }
}

// The stems of a headline are as slender as rules, and longer than many.
TEST(WholeRulesTest, HeadlinesHoldNone) {
  for (const char* family : {"Liberation Sans", "DejaVu Sans"})
    for (const f64 size : {36.0, 60.0}) {
      drawn::Page page;
      page.add(drawn::Text{.paragraphs = {{.text = "deals Illness", .font = {.family = family, .size = size}}},
                           .columns = {{40, 60, 560, 200}}});
      for (const i32 dpi : {150, 300})
        EXPECT_TRUE(FindWholeRules(drawn::draw(page, {.dpi = dpi}).bw).empty()) << family << ' ' << size << ' ' << dpi;
    }
}

// A column rule ends above a line of text, where an l stands right in its way.
TEST(WholeRulesTest, ARuleEndsBeforeTheLetterBelowIt) {
  // The letter is a bar of 5 by 36 pixels in columns 199 to 203, around the rule's 200 to 202.
  // Were the two joined, a gap of 2 would move the end from 600 to 638.
  constexpr i32 END = 600, LETTER = 36;
  for (const i32 gap : {2, 8, 21}) {
    CImage image;
    ASSERT_TRUE(image.Create(400, 900, 300, 300, 1));
    // Right and bottom are exclusive. The leftmost pixel of a byte is its highest bit: x = 203
    // sets 0x80 >> 3 = 0x10 in byte 25.
    const auto fill = [&](i32 left, i32 top, i32 right, i32 bottom) {
      for (i32 y = top; y < bottom; ++y)
        for (i32 x = left; x < right; ++x) image.row(y)[x / 8] |= static_cast<u8>(0x80 >> x % 8);
    };
    fill(200, 100, 203, END);
    fill(199, END + gap, 204, END + gap + LETTER);
    const std::vector<WholeRule> found = FindWholeRules(image);
    ASSERT_EQ(found.size(), 1u);
    EXPECT_NEAR(found[0].to.y, END, 2) << gap;
  }
}

TEST(WholeRulesTest, AnImageThatChangedIsSearchedAgain) {
  CImage image;
  ASSERT_TRUE(image.Create(600, 400, 1));
  const auto count_with = [&](const tagRECT& ink) {
    image.ClearRect(nullptr);
    image.SetRect(&ink);
    return WholeRulesOf(image).size();
  };
  const tagRECT rule{50, 100, 550, 103}, dot{50, 100, 53, 103};
  // One image object serves all four calls. Asking twice with the same ink must give the same
  // answer; then the dot of 3 by 3 pixels has to replace that answer, and the rule has to come
  // back.
  EXPECT_EQ(count_with(rule), 1u);
  EXPECT_EQ(count_with(rule), 1u);
  EXPECT_EQ(count_with(dot), 0u);
  EXPECT_EQ(count_with(rule), 1u);
}

// Of any size and resolution, in a buffer that ends with the last pixel.
TEST(WholeRulesTest, AnyImageIsSearched) {
  drawn::Dice dice(1);
  for (i32 round = 0; round < 400; ++round) {
    SCOPED_TRACE(round);
    const i32 width = static_cast<i32>(1 + dice.below(400)), height = static_cast<i32>(1 + dice.below(300));
    // Rows have no padding beyond their last byte: a width of 9 takes 2 bytes, and the buffer is
    // exactly stride * height long. The resolution may be 0.
    const i32 dpi = static_cast<i32>(dice.below(700)), stride = (width + 7) / 8;
    std::vector<u8> pixels(static_cast<std::size_t>(stride * height));
    CImage image;
    image.Attach(pixels.data(), width, height, stride, 1, dpi, dpi);
    for (u32 strokes = dice.below(60); strokes > 0; --strokes) {
      // Strokes are placed without regard to the size of the image, so SetRect also gets
      // rectangles that reach outside it, and empty ones when length is 0.
      const i32 x = static_cast<i32>(dice.below(400)), y = static_cast<i32>(dice.below(300));
      const i32 length = static_cast<i32>(dice.below(400)), thickness = static_cast<i32>(1 + dice.below(60) / 10);
      const bool row = dice.below(2) == 0;
      const tagRECT stroke{x, y, x + (row ? length : thickness), y + (row ? thickness : length)};
      image.SetRect(&stroke);
    }
    for (const WholeRule& rule : FindWholeRules(image))
      for (const F4COORD end : {rule.from, rule.to}) {
        // The far edge itself is allowed, since a rule through the last column ends at x = width,
        // not at width - 1.
        EXPECT_TRUE(end.x >= 0 && end.x <= static_cast<f32>(width)) << end.x;
        EXPECT_TRUE(end.y >= 0 && end.y <= static_cast<f32>(height)) << end.y;
      }
  }
}

}  // namespace
}  // namespace zenk
