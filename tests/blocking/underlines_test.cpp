// Underlines leave the line that they run below, and its letters stay whole.
#include "Engine/blocking/noise/underlines.h"

#include <gtest/gtest.h>

#include "Core/ocrclass/outlines/image_outlines.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/zone_part.h"
#include "Engine/blocking/grid/make_lines.h"
#include "Engine/blocking/lines/line_clump_links.h"
#include "Engine/blocking/noise/underlined_letters.h"
#include "Engine/blocking/text_lines.h"
#include "drawn/drawn_page.h"
#include "tests/blocking/read_page.h"

namespace zenk {
namespace {

constexpr i32 INK = 7;  // the colour of all outlines

// The clumps of a drawn page, in one region.
struct CLUMPS_OF_PAGE {
  // Outlines are loaded below the region, and each of its direct children becomes a clump with a
  // letter. Ink that touches is thus one clump, such as a word together with the rule it stands
  // on.
  explicit CLUMPS_OF_PAGE(drawn::Drawing& drawing) : image(drawing.bw) {
    engine_state().allow();
    region = &region_from_box(image.x_size(), image.y_size(), tree);
    region->type = TEXT_REGN;
    load_outlines_into_tree(image, tree, false);
    for (POLY_BASE* node : region->children) {
      poly_set_color(*node, INK);
      // release() gives up the ownership, as the clump goes into the region's list below.
      CLUMP* const clump = clump_from_outline(*as_outline(node)).release();
      clump->band_top = clump->box.y0, clump->band_bottom = clump->box.y1;
      letter_for_clump(*clump, nullptr);
      region->clumps.append_at_end(clump);
    }
    texts = {region};
  }

  PIXELS image;
  POLY_LIST tree, columns;
  POLY_REGN* region = nullptr;
  std::vector<POLY_REGN*> texts, others;
  // Names the members above it, so it has to be declared after them.
  BlockingJob job{.image = image, .tree = tree, .text_regions = texts, .nontext_regions = others, .columns = columns};
};

// The one line of a drawn page, as line making leaves it.
struct UNDERLINED_LINE : CLUMPS_OF_PAGE {
  // Lines come first, because an underline is sought below the letters of a line. The tests read
  // the front line, which makes a single line their precondition.
  explicit UNDERLINED_LINE(drawn::Drawing& drawing) : CLUMPS_OF_PAGE(drawing) {
    MakeLines(texts, 300);
    EXPECT_EQ(region->lines.size(), 1);
    remove_underlines(job, texts);
  }
};

TEST(Underlines, LeaveTheLettersThatTheyTouch) {
  drawn::Page text;
  text.add(drawn::Text{.paragraphs = {{.text = "Old <u>happy gypsy</u> farm", .font = {.size = 16}}},
                       .columns = {{20, 20, 300, 30}}});
  drawn::Drawing drawing = drawn::draw(text);
  UNDERLINED_LINE page(drawing);
  POLY_REGN& region = *page.region;

  const BK_LINE& line = blocking_of(*region.lines.front());
  for (const drawn::Letter& letter : drawing.letters) {
    const I2BOX box = to_box(letter.box);
    // Each drawn letter needs a clump with the same left and right edge, give or take a pixel. A
    // word that still hangs on its rule would be too wide for that. Heights are left out of the
    // comparison.
    EXPECT_TRUE(std::ranges::any_of(line.clumps, [&box](const CLUMP* clump) {
      return std::abs(clump->box.x0 - box.x0) <= 1 && std::abs(clump->box.x1 - box.x1) <= 1;
    })) << static_cast<char>(letter.character);
  }
  // The rule runs through the space between the two words, so it has to come out as one part and
  // not as one for each word.
  ASSERT_EQ(region.rule_parts.size(), 1);
  const ZONE_PART& underline = *region.rule_parts.front();
  EXPECT_EQ(underline.kind, PART_UNDERLINE);
  EXPECT_NEAR(underline.p1.x, drawing.rule_lines[0].from.x, 3);
  EXPECT_NEAR(underline.p2.x, drawing.rule_lines[0].to.x, 3);

  // Recognition learns of it.
  attach_clumps_to_lines(page.texts);
  LINE_REC& record = *region.lines.front();
  // The baseline and the ranges of the clumps are set by hand around the underline's height, which
  // gives the last step known positions to compare.
  base_curve_set_single(record.base_curve, 1000, 0, underline.p1.y);
  for (CLUMP* clump : region.clumps)
    clump_set_ranges(*clump, static_cast<i32>(underline.p1.y) - 3, 80, 70, static_cast<i32>(underline.p1.y) + 5);
  assign_underlines_to_lines(page.texts);
  const auto marked =
      std::ranges::count_if(region.clumps, [](const CLUMP* clump) { return clump->underline_size > 0; });
  // Five letters each of "happy" and "gypsy"; "Old" and "farm" must stay unmarked.
  EXPECT_EQ(marked, 10);
}

// Page parse may have taken the ink of letters for a rule, which is cut off its underline afterwards, and is gone then.
TEST(Underlines, LeaveRulesTheirColourWhenTheirInkIsCut) {
  drawn::Page text;
  text.add(drawn::Text{.paragraphs = {{.text = "Old <u>happy gypsy</u> farm", .font = {.size = 16}}},
                       .columns = {{20, 20, 300, 30}}});
  drawn::Drawing drawing = drawn::draw(text);
  // The plain page is used, since the rule has to be in place before make_text_lines cuts the
  // underline off.
  CLUMPS_OF_PAGE page(drawing);
  // The rule ties both underlined words together, which makes them the widest clump.
  const CLUMP& widest =
      **std::ranges::max_element(page.region->clumps, {}, [](const CLUMP* c) { return c->box.width(); });
  auto* rule = new ZONE_PART;
  rule->outlines = widest.outlines;
  page.region->rule_parts.append_at_end(rule);
  make_text_lines(page.job);

  // The outlines are gone by now, as the loop below checks, so the colour must have been taken
  // from them before the cut.
  EXPECT_EQ(rule->colour, INK);
  EXPECT_EQ(page.region->rule_parts.size(), 2) << "that one, and the underline that was cut off";
  for (const ZONE_PART* part : page.region->rule_parts) EXPECT_TRUE(part->outlines.empty());
}

// Nothing of the rule is free below such words, and what is cut off them goes to another list than the letters.
TEST(Underlines, LeaveShortWordsThatStandOnThem) {
  drawn::Page text;
  text.add(drawn::Text{.paragraphs = {{.text = "She said so once or twice", .font = {.size = 16}}},
                       .columns = {{20, 20, 300, 30}}});
  // Drawn once without the rule to measure where the third word, "so", ends up. Its box is in
  // pixels and the rule is placed in points, hence the division by 300 / 72, about 4.17 pixels to
  // a point.
  const drawn::Drawing plain = drawn::draw(text, {.dpi = 300});
  constexpr f64 POINT = 300 / 72.0;
  const tagRECT& word = plain.words[2].box;
  // 0.4 points lie within half the rule's width of one point, so a stroke centred here reaches up
  // to the word. It is just as long as the word and has no free ends.
  const f64 y = word.bottom / POINT + 0.4;
  text.add(drawn::Rule{{word.left / POINT, y}, {word.right / POINT, y}, {.width = 1}});
  drawn::Drawing drawing = drawn::draw(text, {.dpi = 300});
  const UNDERLINED_LINE page(drawing);
  const BK_LINE& line = blocking_of(*page.region->lines.front());
  EXPECT_EQ(line.underlines.size(), 1);
  for (const CLUMP* clump : line.clumps) {
    EXPECT_LT(clump->box.width(), word.right - word.left);
    // A letter that began with the clump of the rule would lead to another list than the line's
    // letters. The underlines in turn must hold no letters.
    for (const LETTER_REC* letter : clump->ending_letters) EXPECT_EQ(letter->first_clump->line_link, &line);
  }
  for (const CLUMP* underline : line.underlines) EXPECT_TRUE(underline->letters.empty());
}

// It fills its cell, and is as thin as a rule.
TEST(Underlines, AreNoUnderscores) {
  drawn::Page text{.width = 400, .height = 100};
  text.add(drawn::Text{.paragraphs = {{.text = "ministers_garden kitchen_corner molecule_landing",
                                       .font = {.family = "DejaVu Sans Mono", .size = 13}}},
                       .columns = {{20, 20, 300, 60}}});
  const drawn::Drawing drawing = drawn::draw(text, {.dpi = 300});
  // Goes through the whole reading, and asks for a letter at each drawn box, the three underscores
  // included.
  const ReadPage read(drawing.bw);
  for (const drawn::Letter& letter : drawing.letters)
    EXPECT_TRUE(read.letter_at(letter.box)) << static_cast<char>(letter.character) << " at " << letter.box.left;
}

// The label of a form stands between two lines of the text beside it, and some of its letters touch.
TEST(Underlines, AreNoWordsThatStandLower) {
  drawn::Page text{.width = 400, .height = 60};
  // At 300 dpi this is 22.5 pixels.
  constexpr f64 LOWER = 5.4;  // points
  text.add(drawn::Text{.paragraphs = {{.text = "I will return it for a full and", .font = {.size = 16}}},
                       .columns = {{20, 10, 300, 30}}});
  text.add(
      drawn::Text{.paragraphs = {{.text = "Address", .font = {.size = 16}}}, .columns = {{220, 10 + LOWER, 200, 30}}});
  drawn::Drawing drawing = drawn::draw(text, {.dpi = 300});
  // The last four letters, "ress". Three rows of ink, 8 to 10 pixels below the top of the last
  // one, join them into one wide and low-standing clump that could be taken for an underline. The
  // highest bit of a byte is its leftmost pixel, and a set bit is ink.
  const tagRECT first = drawing.letters[drawing.letters.size() - 4].box, last = drawing.letters.back().box;
  for (i32 y = last.top + 8; y < last.top + 11; ++y)
    for (i32 x = first.left; x < last.right; ++x) drawing.bw.row(y)[x / 8] |= static_cast<u8>(0x80 >> x % 8);
  const UNDERLINED_LINE page(drawing);
  EXPECT_TRUE(blocking_of(*page.region->lines.front()).underlines.empty());
}

// Scans lose the hairline that holds the foot of a "2".
TEST(Underlines, AreNoFeetThatHaveBrokenOff) {
  drawn::Page text{.width = 200, .height = 60};
  text.add(drawn::Text{.paragraphs = {{.text = "2 2 2 2", .font = {.family = "Liberation Serif", .size = 10}}},
                       .columns = {{20, 20, 160, 20}}});
  drawn::Drawing drawing = drawn::draw(text, {.dpi = 300});
  for (const drawn::Letter& letter : drawing.letters) {
    // Clearing one row across each figure parts its foot from the rest, so the foot becomes a flat
    // clump of its own at the bottom of the line, shaped like a short underline.
    u8* const row = drawing.bw.row(letter.box.bottom - 5);
    for (i32 x = letter.box.left; x < letter.box.right; ++x) row[x / 8] &= static_cast<u8>(~(0x80 >> x % 8));
  }
  UNDERLINED_LINE page(drawing);
  EXPECT_TRUE(blocking_of(*page.region->lines.front()).underlines.empty());
}

}  // namespace
}  // namespace zenk
