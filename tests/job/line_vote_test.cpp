// Which rules a page has, out of those of its image and those of its regions.
#include <gtest/gtest.h>

#include <fstream>
#include <sstream>

#include "Core/ocrclass/outlines/image_outlines.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/zone_part.h"
#include "Engine/linevote/line_dump.h"
#include "Engine/linevote/line_post_processor.h"
#include "Engine/linevote/line_voter.h"
#include "Engine/linevote/page_lines.h"
#include "tests/temporary_folder.h"

namespace zenk {
namespace {

// Checks how rules found in the page's image and rule parts found in its regions become one list
// of lines. The fixture keeps both sources: lines in the page, parts in the one region it puts
// into tree. CLineVoter joins the two, and LinePostProcessor cuts ends that run through words; for
// both, Run has to come before write_back, which brings the result to the page. The remaining
// tests add the sides of boxes and write the lines as XML, without a vote.
class LineVote : public testing::Test {
 protected:
  LineVote() {
    page.Attach(IMAGE_PAGE_PARSE, new CImage);
    CImage& image = *page.GetImage(IMAGE_PAGE_PARSE);
    image.Create(2000, 2000, 1);
    image.x_res = image.y_res = 300;
    region = &region_from_rect({0, 0, 2000, 2000}, tree);
  }
  void add_line(i32 x1, i32 y1, i32 x2, i32 y2, u16 width = 4) {
    // The longer extent decides; a line with equal extents counts as vertical.
    const u16 flags = x2 - x1 > y2 - y1 ? RLINE_HORIZONTAL : RLINE_VERTICAL;
    page.InsertLine(-1, {.x1 = x1, .y1 = y1, .x2 = x2, .y2 = y2, .width = width, .flags = flags});
  }
  // Parts and lines number their styles differently: a part of style 1 comes out of the vote as a
  // line of style 3, which lines() calls dashed.
  void add_part(f32 x1, f32 y1, f32 x2, f32 y2, i32 style = 0, u32 kind = PART_HORIZONTAL) {
    auto* part = new ZONE_PART;
    part->p1 = {x1, y1}, part->p2 = {x2, y2};
    part->thickness = 4, part->style = style, part->kind = kind;
    region->rule_parts.append_at_end(part);
  }
  void add_word(u16 left, u16 top, u16 width, u16 height) {
    // A word is two letters side by side, each half its width; the second one carries the marks
    // for the end of word and line.
    for (const u16 half : {u16{0}, static_cast<u16>(width / 2)}) {
      const LETTER letter{.left = static_cast<u16>(left + half),
                          .top = top,
                          .width = static_cast<u16>(width / 2),
                          .height = height,
                          .code = 'x'};
      page.GetLetters().AddLetter(&letter);
    }
    page.GetLetters().letters().back().marks |= MARK_WORD_END | MARK_LINE_END;
  }
  std::string lines() const {  // "100,500-900,500 solid"
    std::ostringstream text;
    for (int i = 0; i < page.LineCount(); ++i) {
      const RLINE& l = page.Line(i);
      text << (i ? "; " : "") << l.x1 << ',' << l.y1 << '-' << l.x2 << ',' << l.y2 << (l.style == 3 ? " dashed" : "");
    }
    return text.str();
  }
  void vote() {
    // Without write_back, lines() would still show what was put in and not what was voted.
    CLineVoter voter(page);
    voter.Run(tree, nullptr);
    voter.write_back(page);
  }
  CPage page;
  POLY_LIST tree;
  POLY_REGN* region;
};

TEST_F(LineVote, CutsRulesThatRunOnThroughWords) {
  add_line(500, 100, 500, 1900);
  add_line(300, 800, 1800, 800);  // begins in the word beside the column
  add_line(420, 1200, 1800, 1200);
  add_line(497, 1500, 1800, 1500);
  // The word covers x 300 to 450 and y 780 to 820, so the rule at 800 is the one that begins in it
  // and is cut back to the column rule at 500. Those at 1200 and 1500 reach past the column as
  // well, by 80 and by 3, but meet no word and stay.
  add_word(300, 780, 150, 40);
  LinePostProcessor ends(page);
  ends.Run();
  ends.write_back();
  EXPECT_EQ(lines(), "500,100-500,1900; 497,1500-1800,1500; 420,1200-1800,1200; 500,800-1800,800");
}

TEST_F(LineVote, LooksAcrossALine) {
  const tagRECT ink{100, 498, 900, 503};
  page.GetImage(IMAGE_PAGE_PARSE)->SetRect(&ink);
  const LinePostProcessor ends(page);
  const LinePostProcessor::ACROSS there = ends.MeasureAcrossHorizontal(400, 500, 5),
                                  beside = ends.MeasureAcrossHorizontal(1000, 500, 5);
  // Rows 498 to 502 are ink. The two directions together must count each of the five once.
  EXPECT_EQ(there.ink[0] + there.ink[1], 5);
  EXPECT_EQ(beside.ink[0] + beside.ink[1], 0);
  // From the left edge of the ink this direction takes in x 100 to 105, the starting pixel and
  // five more.
  EXPECT_EQ(ends.MeasureAcrossVertical(100, 500, 5).ink[1], 6);  // as far as it looks
}

TEST_F(LineVote, JoinsWhatBothHaveSeen) {
  struct {
    const char* what;
    std::vector<std::array<i32, 4>> of_page;
    std::vector<std::array<i32, 4>> of_engine;  // level; dashed
    const char* voted;
  } cases[] = {
      {"a line that was found twice", {{100, 500, 900, 500}, {100, 502, 800, 502}}, {}, "100,500-900,500"},
      {"dashes that the image search passes over",
       {},
       {{100, 500, 140, 500}, {150, 500, 190, 500}, {200, 500, 240, 500}},
       "100,500-240,500 dashed"},
      {"too short for a rule", {}, {{100, 500, 120, 500}, {130, 500, 150, 500}}, ""},
      {"a worn rule in pieces",
       {{100, 500, 500, 500}, {506, 500, 900, 500}},
       {{100, 500, 300, 500}},
       "100,500-900,500"},
      {"an end that the engine has seen", {{104, 500, 900, 500}}, {{90, 500, 110, 500}}, "90,500-900,500"},
  };
  for (const auto& c : cases) {
    // All cases share one page and one region, so the lines and parts of the case before have to
    // go first.
    page.DeleteLine(-1);
    region->rule_parts.delete_all();
    for (const auto& [x1, y1, x2, y2] : c.of_page) add_line(x1, y1, x2, y2);
    for (const auto& [x1, y1, x2, y2] : c.of_engine)
      add_part(static_cast<f32>(x1), static_cast<f32>(y1), static_cast<f32>(x2), static_cast<f32>(y2), 1);
    vote();
    EXPECT_EQ(lines(), c.voted) << c.what;
  }
}

TEST_F(LineVote, ThickLinesAroundTextAreBoxes) {
  // With a width of 80 around y 520 this line covers 480 to 560, and the word, at 500 to 540, lies
  // inside it.
  add_line(100, 520, 900, 520, 80);
  add_part(1000, 1000, 1400, 1000);
  add_word(300, 500, 200, 40);
  vote();
  ASSERT_EQ(page.LineCount(), 3);
  EXPECT_LT(page.Line(1).y1, 560);
  EXPECT_GT(page.Line(1).y1, 540);
  EXPECT_LT(page.Line(2).y1, 500);
}

TEST_F(LineVote, BoxesGiveTheirSides) {
  POLY_REGN& box = region_from_rect({100, 100, 400, 300}, tree);
  box.type = BOX_REGN;
  POLY_REGN* const blocks[] = {&box};
  add_box_sides(page, blocks);
  // Bottom, top, left and right side, each from corner to corner of the box.
  EXPECT_EQ(lines(), "100,300-400,300; 100,100-400,100; 100,100-100,300; 400,100-400,300");
}

TEST_F(LineVote, WritesThemAsXml) {
  add_line(10, 20, 600, 20, 1);
  add_line(100, 50, 100, 400);
  // Coordinates are written for 300 dpi, here times 1.5: 100 becomes 150 and a width of 4 becomes
  // 6, while a width of 1 stays 1, as the half is cut off. y is scaled by x_res too, for y_res is
  // still 300.
  page.GetImage(IMAGE_PAGE_PARSE)->x_res = 200;
  const TEMPORARY_FOLDER folder;
  const std::string path = (folder.path() / "lines.xml").string();
  write_rulerline_xml(path.c_str(), page);
  std::ostringstream text;
  text << std::ifstream(path).rdbuf();
  EXPECT_EQ(
      text.str(),
      "<?xml version=\"1.0\"?>\n<page>\n"
      "  <rulerline l=\"150\" t=\"75\" r=\"150\" b=\"600\" style=\"simple\" width=\"6\" color=\"-2147483648\" />\n"
      "  <rulerline l=\"15\" t=\"30\" r=\"900\" b=\"30\" style=\"simple\" width=\"1\" color=\"-2147483648\" />\n"
      "</page>\n");
}

}  // namespace
}  // namespace zenk
