// Blocks that the tags of a page name, from its letters to regions.
#include <gtest/gtest.h>

#include <string>

#include "tests/tagged/tagged_page.h"

namespace zenk {
namespace {

using PAGE = TAGGED_PAGE;

// A plain function pointer takes only lambdas that capture nothing.
struct CASE {
  const char* what;
  void (*fill)(PAGE&);
  const char* regions;
};

// Each case gets a page of its own, since survey() adds regions to the tree of its page.
void expect(std::initializer_list<CASE> cases) {
  for (const CASE& c : cases) {
    PAGE page;
    c.fill(page);
    EXPECT_EQ(page.survey(), c.regions) << c.what;
  }
}

// A letter's tag is the number of tags given so far: a line before the first tag gets 0, and 2
// points past a single tag. The last case is the one to be accepted, though its lines overlap from
// 18 to 20.
TEST(TaggedZones, PagesWhoseTagsCannotBeTrusted) {
  expect({
      {"a letter without a tag", [](PAGE& p) { p.line(10, 10), p.paragraph(1, 10, 30, 1); }, "no tags"},
      {"a tag that is not there", [](PAGE& p) { p.paragraph(1, 10, 10, 1), p.info.letters[0].tag = 2; }, "no tags"},
      {"a type that nobody knows", [](PAGE& p) { p.tag(1, 3), p.line(10, 10); }, "no tags"},
      {"no tagged file", [](PAGE& p) { p.paragraph(1, 10, 10, 1), p.info.is_tagged = false; }, "no tags"},
      {"words that run back", [](PAGE& p) { p.tag(1), p.line(200, 10), p.line(100, 10); }, "no tags"},
      {"a table that goes back to an earlier cell",
       [](PAGE& p) {
         p.tag(1, PDF_TAG::TABLE, 2), p.line(10, 10);
         p.tag(1, PDF_TAG::TABLE, 3), p.line(100, 10);
         p.tag(1, PDF_TAG::TABLE, 2), p.line(10, 25);
       },
       "no tags"},
      {"lines so tight that they touch", [](PAGE& p) { p.tag(1), p.line(10, 10), p.line(10, 18); }, "T1 10,10-60,28"},
  });
}

// The number after T follows the tags, not the height on the page. In the last case the gap from
// 20 to 70 is 50 pixels, five lines of 10, and holds together; the one from 80 to 131 is 51 and
// parts the text.
TEST(TaggedZones, ParagraphsComeInTheOrderOfTheirTags) {
  expect({
      {"the lower one first", [](PAGE& p) { p.paragraph(1, 10, 500, 2), p.paragraph(2, 10, 10, 2); },
       "T1 10,500-60,525 T2 10,10-60,35"},
      {"one that goes on in the next column",
       [](PAGE& p) { p.tag(1), p.line(10, 900), p.line(10, 915), p.line(500, 10), p.line(500, 25); },
       "T1 10,900-60,925 T2 500,10-550,35"},
      {"a gap of five lines, and a larger one",
       [](PAGE& p) { p.tag(1), p.line(10, 10), p.line(10, 70), p.line(10, 131); }, "T1 10,10-60,80 T2 10,131-60,141"},
  });
}

TEST(TaggedZones, TablesHaveCells) {
  const auto table = [](PAGE& p) {
    // Two rows of two cells. The shared element makes them one table, so all four are expected
    // with order 1.
    for (u64 cell = 0; cell < 4; ++cell) {
      p.tag(9, PDF_TAG::TABLE, 10 + cell);
      p.line(100 + 200 * static_cast<i32>(cell % 2), 100 + 30 * static_cast<i32>(cell / 2));
    }
  };
  PAGE page;
  table(page);
  page.paragraph(1, 100, 400, 1);
  EXPECT_EQ(page.survey(),
            "C1 100,100-150,110 C1 300,100-350,110 C1 100,130-150,140 C1 300,130-350,140 T2 100,400-150,410");
  // The free room around it, but for the paragraph, less a little where it reaches far.
  EXPECT_EQ(page.parse.tables[0].box, (tagRECT{5, 5, 994, 395}));

  PAGE mixed;
  // Touches no letter of the table, but lies inside the box around its four cells.
  mixed.paragraph(1, 200, 110, 1);
  table(mixed);
  EXPECT_EQ(mixed.survey().find('C'), std::string::npos) << "a table around a paragraph is none";
}

TEST(TaggedZones, FiguresGiveWayToText) {
  const auto add_figure = [](PAGE& p, const tagRECT& box) {
    // Adding the number of tags gives each figure an element of its own, apart from the
    // paragraphs.
    PDF_TAG& tag = p.tag(50 + p.info.tags.size(), PDF_TAG::FIGURE);
    tag.has_box = true, tag.box = box;
  };
  // A static variable can be used in the lambdas below without a capture.
  static const auto figure = add_figure;
  expect({
      {"a picture without letters",
       [](PAGE& p) {
         p.paragraph(1, 10, 10, 1), figure(p, {100, 100, 300, 200});
       },
       "P 100,100-300,200 T1 10,10-60,20"},
      {"a caption on its lower edge",
       [](PAGE& p) {
         // The caption begins at 195, inside the figure, and the picture is cut back to 190, five
         // pixels above it.
         p.paragraph(1, 100, 195, 1, 20), figure(p, {100, 100, 300, 202});
       },
       "P 100,100-300,190 T1 100,195-300,205"},
      {"beyond the page",
       [](PAGE& p) {
         p.paragraph(1, 10, 10, 1), figure(p, {1000, 100, 1300, 200});
       },
       "T1 10,10-60,20"},
      {"a sliver",
       [](PAGE& p) {
         p.paragraph(1, 10, 10, 1), figure(p, {100, 100, 110, 200});
       },
       "T1 10,10-60,20"},
  });
}

TEST(TaggedZones, RegionsOfTheHostComeFirst) {
  PAGE ignored;
  ignored.add_region(IGNORE_REGN, {0, 0, 500, 500});
  // Only the second paragraph lies outside the ignored area, and it gets order 1 as if the first
  // did not exist.
  ignored.paragraph(1, 10, 10, 1), ignored.paragraph(2, 10, 600, 1);
  EXPECT_EQ(ignored.survey(), "T1 10,600-60,610");

  // A paragraph across the edge of a container falls into two.
  PAGE parted;
  parted.add_region(CONT_REGN, {0, 0, 500, 100});
  // The lines start at 70, 85, 100 and 115, so two end above the container's edge at 100 and two
  // lie below it.
  parted.paragraph(1, 10, 70, 4);
  EXPECT_EQ(parted.survey(), "T1 10,70-60,95 T2 10,100-60,125");

  PAGE closed;
  as_region(closed.tree.front())->text_state = as_region(closed.tree.front())->table_state = STATE_NO;
  closed.paragraph(1, 10, 10, 1);
  // The tags themselves are accepted, so the answer is empty and not "no tags".
  EXPECT_EQ(closed.survey(), "") << "a page that may hold neither text nor tables";
}

TEST(TaggedZones, GroupsHoldWholeBlocks) {
  const auto grouped = [](PAGE& p, u64 element, i32 y) {
    p.paragraph(element, 100, y, 1);
    // Must follow paragraph(), which has just added the tag that back() returns.
    p.info.tags.back().group = 7;
  };
  PAGE page;
  grouped(page, 1, 100), grouped(page, 2, 150);
  EXPECT_EQ(page.survey(), "B 100,100-150,160 T1 100,100-150,110 T2 100,150-150,160");

  PAGE crossed;
  // The line without a group runs from 130 to 140, between the two blocks and through the box
  // around them, which reaches from 100 to 160.
  grouped(crossed, 1, 100), grouped(crossed, 2, 150), crossed.paragraph(3, 50, 130, 1, 20);
  EXPECT_EQ(crossed.survey().find('B'), std::string::npos) << "a line of others runs through it";
}

}  // namespace
}  // namespace zenk
