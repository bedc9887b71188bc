/*
 * Runs the search for clumps on drawn pages and on small trees made by hand. A drawn page is
 * traced into an outline tree, gets its heights and line graphics marked, and then goes through
 * find_clumps_in_outline_tree, which flags nodes in place. The tests compare the flagged nodes
 * with the letters known from the drawing, or count them. Underlined and struck words, very deep
 * trees and broken frames have tests of their own.
 */
#include "Engine/pparse/clumps/clump_finder.h"

#include <gtest/gtest.h>

#include <string>

#include "Core/ocrclass/outlines/image_outlines.h"
#include "Core/ocrclass/outlines/outline_drawing.h"
#include "Core/ocrclass/records/region.h"
#include "Engine/pparse/clumps/shape_measures.h"
#include "Engine/pparse/records/decomp_flags.h"
#include "drawn/sample_pages.h"
#include "host/base/settings.h"
#include "tests/core/traced_bitmap.h"

namespace zenk {
namespace {

// The outline tree of a drawn page, with its clumps found.
struct PARSED {
  drawn::Drawing drawing;
  PIXELS page;
  POLY_LIST tree;
  POLY_REGN& root;

  explicit PARSED(const drawn::Page& description, const drawn::Scan& scan = {}, u32 flags = 0)
      : drawing(drawn::draw(description, scan)),
        page(drawing.bw),
        root(region_from_box(page.x_size(), page.y_size(), tree)) {
    load_outlines_into_tree(page, tree, false);
    set_outline_heights(root);
    mark_line_graphics(root, page.x_resolution());
    find_clumps_in_outline_tree(tree, page, flags);
  }

  std::vector<const POLY_BASE*> clumps() {
    std::vector<const POLY_BASE*> found;
    poly_tree_visit(root, [&](POLY_BASE& node) {
      const bool is_clump = poly_test_flag(node, POLY_CLUMP);
      if (is_clump) found.push_back(&node);
      // The walk does not go below a clump, so a clump inside another one is not listed.
      return !is_clump;
    });
    return found;
  }
  // The letters that lie in no clump, dark or light, or only with a part.
  std::u32string missing_letters() {
    PIXELS held = empty_bitmap(page.x_size(), page.y_size());
    // Drawing the edges and then filling by parity gives the area that the clumps enclose.
    for (const POLY_BASE* clump : clumps()) outline_xor_into_pixels(*clump, {0, 0}, held);
    pixels_parity_fill(held);
    std::u32string missing;
    for (const drawn::Letter& letter : drawing.letters) {
      const PIXELS shape = drawing.letter_image(letter);
      i32 ink = 0, found = 0;
      for (i32 y = 0; y < shape.y_size(); ++y)
        for (i32 x = 0; x < shape.x_size(); ++x) {
          if (!is_ink(shape, x, y)) continue;
          ++ink;
          // The letter's image starts at the corner of its box, which is added to get the place on
          // the page.
          found += is_ink(held, letter.box.left + x, letter.box.top + y);
        }
      // Half of the ink is enough: of 100 pixels 50 will do and 49 will not. A letter without ink
      // is never missing.
      if (2 * found < ink) missing += letter.character;
    }
    return missing;
  }
};

TEST(ClumpFinder, EveryLetterBelongsToAClump) {
  // Light letters, headings, captions, halftones; small letters in the narrow cells of a table.
  EXPECT_EQ(PARSED(drawn::news_page(), {.dpi = 150}).missing_letters(), U"");
  EXPECT_EQ(PARSED(drawn::columns_page(4), {.dpi = 150, .skew = 2, .specks = 0.01}).missing_letters(), U"");
  EXPECT_EQ(PARSED(drawn::vertical_page(), {.dpi = 300}, DECOMP_VERTICAL).missing_letters(), U"");
}

// Such a box is no larger than a letter of a headline.
TEST(ClumpFinder, ABoxWithAYearIsNoLetter) {
  drawn::Page page;
  page.add(drawn::Panel{.area = {100, 100, 23, 10}});
  page.add(drawn::Text{.paragraphs = {{.text = "1775", .font = {"Liberation Sans", 7}, .colour = {255, 255, 255}}},
                       .columns = {{103, 101, 20, 9}}});
  PARSED parsed(page);
  ASSERT_EQ(parsed.drawing.letters.size(), 4u);
  // If the panel itself were taken for a clump, the walk would stop there and find one instead of
  // the four digits.
  EXPECT_EQ(parsed.clumps().size(), 4u);
}

// A line of text with a line through it, or below it.
PARSED lined_words(const std::string& text, bool through, u32 flags = 0) {
  drawn::Page page;
  page.add(drawn::Text{.paragraphs = {{.text = through ? text : "<u>" + text + "</u>", .font = {.size = 13}}},
                       .columns = {{60, 60, 500, 30}}});
  if (through) {
    // The page is drawn once without the rule to learn where the line of text lies.
    const drawn::Drawing plain = drawn::draw(page);
    // Turns pixels at 300 dpi into points, 0.24 for each, and puts the rule a quarter of the text
    // size above the start of the line. It sticks out by 2 points at both ends.
    const f64 point = 72.0 / 300, y = (plain.lines[0].from.y - plain.lines[0].size / 4) * point;
    page.add(drawn::Rule{{58, y}, {plain.lines[0].box.right * point + 2, y}});
  }
  // The result is built directly in the caller's variable, without a copy or move, so root still
  // refers to a node of its own tree.
  return PARSED(page, {}, flags);
}

TEST(ClumpFinder, WordsOnALineAreOneClump) {
  PARSED page = lined_words("The <b>quick brown fox</b> jumps over the lazy dog and goes on", false);
  // The underline ties its words into one outline, which is the widest one on the page.
  const POLY_BASE* words = page.root.children.front();
  for (const POLY_BASE* node : page.root.children)
    if (node->box.width() > words->box.width()) words = node;
  EXPECT_GT(words->box.width(), 1000);
  EXPECT_TRUE(poly_test_flag(*words, POLY_CLUMP));
  EXPECT_TRUE(poly_test_flag(*words, POLY_UNDERLINED));
}

TEST(ClumpFinder, StruckWordsAreFreedOfTheirLine) {
  const std::string text = "a much longer line of words that are struck";
  const SettingsScope settings;
  for (const bool wanted : {false, true}) {
    sts_DecompRecognizeStrikethroughText = wanted;
    PARSED page = lined_words(text, true);
    const std::vector<const POLY_BASE*> clumps = page.clumps();
    EXPECT_EQ(page.missing_letters(), U"");
    // The text has 35 letters, so more than 30 clumps means that nearly all came free, with room
    // for a few that touch.
    EXPECT_EQ(clumps.size() > 30, wanted);
    for (const POLY_BASE* clump : clumps) {
      // Freed letters must hang directly below the page, not below the line they came from.
      EXPECT_EQ(clump->parent, &page.root);
      EXPECT_TRUE(!wanted || clump->box.width() < 100);
    }
  }
  // Some callers need the outlines as they are.
  EXPECT_LT(lined_words(text, true, DECOMP_TABLES).clumps().size(), 5u);
}

// Even codes run along the width and odd ones along the height, so 20 x 20 makes a closed chain of
// 80 steps.
POLY_STEP* rectangle(i32 width, i32 height) {
  auto* outline = new POLY_STEP;
  std::vector<u8> codes;
  for (const u8 code : {0, 1, 2, 3})
    codes.insert(codes.end(), static_cast<std::size_t>(code % 2 ? height : width), code);
  outline_set_chain(*outline, {0, static_cast<i16>(height)}, codes);
  return outline;
}

// The tree is 100,000 levels deep and is built from the inside out. A function that called itself
// for each level would run out of stack, so heights, marking and search must all manage without
// that.
TEST(ClumpFinder, TreesAreAsDeepAsThePageMakesThem) {
  POLY_BASE* leaf = rectangle(20, 20);
  POLY_BASE* node = leaf;
  for (i32 i = 0; i < 100000; ++i) {
    POLY_BASE* outer = i < 99999 ? rectangle(40, 40) : rectangle(2, 60);  // a bar is always searched
    outer->children.append_at_end(node);
    node->parent = outer;
    node = outer;
  }
  POLY_LIST tree;
  tree.append_at_end(node);
  set_outline_heights(*node);
  mark_line_graphics(*node, 300);
  // Stops before the leaf's parent, so this one and the leaf itself do not get the flag.
  for (POLY_BASE* drawing = node; drawing != leaf->parent; drawing = drawing->children.front())
    poly_set_flag(*drawing, POLY_LINE_GRAPHIC);
  find_clumps_in_outline_tree(tree, empty_bitmap(50, 70), 0);
  EXPECT_TRUE(poly_test_flag(*leaf, POLY_CLUMP));

  EXPECT_TRUE(subtree_free_of_line_parts(tree));
  // The one flagged node lies at the very bottom, so the check has to get through all levels to
  // see it.
  poly_set_flag(*leaf, POLY_PART_OF_LINE);
  EXPECT_FALSE(subtree_free_of_line_parts(tree));
}

TEST(ClumpFinder, PiecesOfAFrameAreNoClumps) {
  TRACED page(bitmap_of({
      "#######.########....",
      "....................",
      "#...................",
      "#.................##",
      "#.................##",
      "..................##",
  }));
  // Has to be set before the search, which treats the pieces on the page as parts of a broken
  // frame because of it.
  page.root.region_flags |= POLY_REGN::FRAME;
  find_clumps_in_outline_tree(page.list, empty_bitmap(20, 6), 0);
  std::vector<bool> clumps;
  for (const POLY_STEP* outline : page.outlines) clumps.push_back(poly_test_flag(*outline, POLY_CLUMP));
  // The flag that is true belongs to the second run in the top row; the run of 7 pixels before it
  // is just too short.
  EXPECT_EQ(clumps, (std::vector<bool>{false, true, false, false}));  // only the sliver of 8 pixels is long enough
}

}  // namespace
}  // namespace zenk
