// Frames and free rules as a host gets them, and the checks that tell a frame from what only looks like one.
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "Core/ocrclass/records/region.h"
#include "Orvel/finish/frame_candidates.h"
#include "Orvel/finish/frames_and_rules.h"
#include "Orvel/finish/ruled_frames.h"
#include "Orvel/locate_zones.h"
#include "Orvel/post_process.h"
#include "Orvel/recognize.h"
#include "drawn/drawn_page.h"
#include "host/base/settings.h"
#include "host/loading/page_load.h"

namespace zenk {
namespace {

constexpr const char* TEXT = "The mill of the town has stood at a bend of the quiet river since the bridge was built.";

// Takes a drawn page through the whole chain; each step works on what the one before left in the
// page, so the order is fixed. The checks are EXPECT because ASSERT returns without a value and
// cannot stand in a function that has one.
std::unique_ptr<CPage> read(const drawn::Page& drawn, f64 skew = 0) {
  std::unique_ptr<CPage> page;
  EXPECT_EQ(LoadPage(drawn::draw(drawn, {.skew = skew}).bw, {}, page), ERR_OK);
  EXPECT_EQ(locate_zones(*page, page->GetPageDescriptor(), 0, nullptr, nullptr), ERR_OK);
  EXPECT_EQ(__OrvelRecognize(*page, nullptr, nullptr, nullptr, page->GetLetters(), 0), ERR_OK);
  EXPECT_EQ(__OrvelPostProcess(static_cast<u32>(kGetSID()), *page, false, false, false, 0), ERR_OK);
  return page;
}

drawn::Text text_in(const drawn::Area& area) { return {.paragraphs = {{.text = TEXT}}, .columns = {area}}; }

// One page for all: reading it takes longer than the tests.
TEST(Frames, AreFoundAroundTextInTheirStyles) {
  drawn::Page drawn;
  drawn.add_frame({60, 60, 200, 90}, {.width = 1}).add(text_in({74, 74, 172, 62}));
  // Two frames, the inner one 4 points inside the outer, must come back as a single frame with
  // double sides.
  drawn.add_frame({300, 60, 200, 90}, {.width = 2}).add_frame({304, 64, 192, 82}, {.width = 0.5});
  drawn.add(text_in({316, 76, 168, 60}));
  // A title interrupts the upper side.
  const drawn::Stroke stroke{.width = 1};
  // Only the left, right and lower sides are drawn. At the height of the missing upper side stands
  // the title, from x 80 to 240 between the sides at 60 and 260.
  drawn.add(drawn::Rule{{60, 220}, {60, 330}, stroke}).add(drawn::Rule{{260, 220}, {260, 330}, stroke});
  drawn.add(drawn::Rule{{60, 330}, {260, 330}, stroke});
  drawn.add(drawn::Text{.paragraphs = {{.text = "Notes for all visitors", .font = {.size = 14}}},
                        .columns = {{80, 212, 160, 20}}});
  drawn.add(text_in({74, 250, 172, 70}));
  // Columns between rules: these run on beyond each other.
  drawn.add(drawn::Rule{{300, 220}, {520, 220}, stroke}).add(drawn::Rule{{410, 220}, {410, 330}, stroke});
  drawn.add(text_in({300, 230, 100, 100})).add(text_in({420, 230, 100, 100}));

  const std::unique_ptr<CPage> page = read(drawn);
  const auto style_at = [&page](i32 x, i32 y) {  // in points; -1 without a frame
    // Drawn at 300 dpi, a corner at 60 points is at pixel 250. The tolerance of 12 pixels is less
    // than the 16.7 between the two nested corners, so the inner frame cannot be taken for the
    // outer one.
    constexpr f64 POINT = 300 / 72.0;
    for (int i = 0; i < page->FrameCount(); ++i) {
      const tagRECT& r = page->Frame(i).rect;
      if (std::abs(r.left - x * POINT) < 12 && std::abs(r.top - y * POINT) < 12) return page->Frame(i).side_style[3];
    }
    return -1;
  };
  // The double frame counts once.
  EXPECT_EQ(page->FrameCount(), 3);
  EXPECT_EQ(style_at(60, 60), 1);
  EXPECT_EQ(style_at(300, 60), 2);
  EXPECT_EQ(style_at(60, 220), 1);
  // The sides are no lines any more, and no frame is a table.
  EXPECT_EQ(page->LineCount(), 2);
  for (int i = 0; i < page->OCRZoneCount(); ++i) EXPECT_EQ(page->OCRZone(i).type, WT_FLOW);
}

// On a scan that leans, a digit alone in its cell has no line to speak for it.
TEST(Tables, KeepADarkFirstRowAndLoneDigits) {
  drawn::Page drawn;
  // The panel ends at y 120, where the table begins, and its headings stand 100 points apart like
  // the four columns. So it can be read as the table's first row although it has no rules.
  drawn.add(drawn::Panel{.area = {60, 100, 400, 20}, .clearance = -1});
  const char* const heads[] = {"Article", "Number", "Price", "Total"};
  for (int i = 0; i < 4; ++i)
    drawn.add(drawn::Text{
        .paragraphs = {{.text = heads[i], .font = {.family = "Liberation Sans", .size = 9}, .colour = {255, 255, 255}}},
        .columns = {{64 + 100.0 * i, 104, 90, 14}},
        .clearance = -1});
  drawn.add(drawn::Table{.area = {60, 120, 400, 80},
                         .rows = {{"Coal", "12", "3.50", "42.00"},
                                  {"Timber", "7", "1.20", "8.40"},
                                  {"Rope", "3", "2.00", "6.00"},
                                  {"Nails", "90", "0.10", "9.00"}},
                         .stroke = {.width = 0.5},
                         .clearance = -1});
  const std::unique_ptr<CPage> page = read(drawn, 0.7);
  ASSERT_EQ(page->OCRZoneCount(), 1);
  ASSERT_TRUE(page->OCRZone(0).table);
  // Five rows of four: the dark panel and the four ruled ones.
  EXPECT_EQ(page->OCRZone(0).table->GetCellNumber(), 20);
  std::string text = page->GetLetters().Text();
  // Spaces are dropped, so the test depends on the letters and the row breaks but not on the gaps
  // between cells.
  std::erase(text, ' ');
  EXPECT_EQ(text, "ArticleNumberPriceTotal\nCoal123.5042.00\nTimber71.208.40\nRope32.006.00\nNails900.109.00\n\n");
}

// --- Checks on a page of zones alone ---

class FramedPage : public testing::Test {
 protected:
  FramedPage() {
    // Both images are blank and of one size, so zones, boxes and rules can be given in the same
    // pixel coordinates. ASSERT cannot be used in a constructor, hence EXPECT.
    for (const int image : {IMAGE_PAGE_PARSE, IMAGE_OCR}) {
      auto* pixels = new CImage;
      EXPECT_TRUE(pixels->Create(3000, 3000, 1));
      page_.Attach(image, pixels);
    }
  }
  void add_zone(const tagRECT& r, i32 type = WT_FLOW) {
    CZone zone;
    zone.type = type;
    zone.AddRect(r.left, r.top, r.right, r.bottom);
    ASSERT_TRUE(page_.InsertOCRZone(page_.OCRZoneCount(), zone));
  }
  // The region goes into the tree and, as a bare pointer, into the list that add_frames gets. Set
  // the box up here, as frames() reads the list when it is called.
  POLY_REGN* add_box(const I2BOX& box) {
    auto* region = new POLY_REGN;
    region->type = BOX_REGN;
    region->box = box;
    region->zone_value_a = 3;
    tree_.append_at_end(region);
    blocks_.push_back(region);
    return region;
  }
  // Adds frames for the boxes to the page and returns what the page then holds. Call it once,
  // after the zones and boxes are in place.
  std::vector<tagRECT> frames() {
    add_frames(blocks_, nullptr, page_, 0);
    std::vector<tagRECT> found;
    for (int i = 0; i < page_.FrameCount(); ++i) found.push_back(page_.Frame(i).rect);
    return found;
  }

  CPage page_;
  POLY_LIST tree_;
  std::vector<POLY_REGN*> blocks_;
};

TEST_F(FramedPage, ShrinkUntilNoTextCrossesThem) {
  add_box({500, 500, 1500, 1500});
  add_zone({600, 700, 1200, 1400});
  add_zone({1400, 600, 1900, 900});  // of the next column
  // The second zone crosses the right side at 1500, so that side moves back to the zone's left
  // edge at 1400. The first zone ends at 1200 and is still inside.
  EXPECT_EQ(frames(), (std::vector<tagRECT>{{500, 500, 1400, 1500}}));
}

TEST_F(FramedPage, GrowWithTextThatSticksOutALittle) {
  add_box({500, 500, 1500, 1500});
  add_zone({600, 600, 1550, 1400});
  // The text passes the right side by 50 of 1000 pixels, so the side moves out to the text's edge;
  // the other three stay.
  EXPECT_EQ(frames(), (std::vector<tagRECT>{{500, 500, 1550, 1500}}));
}

// The zones lie 5 and 20 pixels inside their boxes, so each box is just the border of its table or
// picture.
TEST_F(FramedPage, AreNoBordersOfTablesAndPictures) {
  add_box({500, 500, 1500, 1500});
  add_zone({505, 505, 1495, 1495}, WT_TABLE);
  add_box({1700, 500, 2700, 1500});
  add_zone({1720, 520, 2680, 1480}, WT_GRAPHIC);
  EXPECT_TRUE(frames().empty());
}

TEST_F(FramedPage, OfOneColourAndPlaceAreEqual) {
  std::vector<FrameCandidate> two(2);
  for (FrameCandidate& frame : two) frame.state = FrameCandidate::KEPT;
  // The second lies 20 pixels inside the first on each side. Of such a pair the outer one is kept.
  two[0].box = {0, 0, 1000, 1000}, two[1].box = {20, 20, 980, 980};
  EXPECT_EQ(frames_equal_test(two[0].box, two[1].box), 2);
  drop_equal_frames(two);
  EXPECT_TRUE(two[0].is_kept());
  EXPECT_FALSE(two[1].is_kept());

  add_zone({100, 100, 500, 500});
  add_zone({1200, 100, 1500, 500});
  // The first zone lies within the box and gets the colour. The second begins at 1200, beyond the
  // box's right edge at 1000, and is left alone.
  paint_text_zones_in_box(two[0].box, ZONE_RECTS(page_), true);
  EXPECT_EQ(page_.OCRZone(0).colour, 0xffffffu);
  EXPECT_EQ(page_.OCRZone(1).colour, NO_COLOUR);
}

// --- Rules ---

RLINE line(i32 x1, i32 y1, i32 x2, i32 y2) {
  RLINE rule;
  rule.x1 = x1, rule.y1 = y1, rule.x2 = x2, rule.y2 = y2, rule.width = 3;
  rule.flags = x2 - x1 > y2 - y1 ? RLINE_HORIZONTAL : RLINE_VERTICAL;
  return rule;
}

TEST_F(FramedPage, TakeTheRulesAlongTheirSides) {
  CELL_INFO outer, inner;
  // The inner frame lies 15 pixels inside the outer one, close enough for the two to be one double
  // frame.
  outer.rect = {500, 500, 1500, 1500}, inner.rect = {515, 515, 1485, 1485};
  for (CELL_INFO* frame : {&outer, &inner})
    for (int side = 0; side < 4; ++side) frame->side_style[side] = 1, frame->side_width[side] = 3;
  page_.InsertFrame(-1, outer);
  page_.InsertFrame(-1, inner);
  add_rulelines(page_);
  ASSERT_EQ(page_.FrameCount(), 1);
  EXPECT_EQ(page_.Frame(0).rect, outer.rect);
  EXPECT_EQ(page_.Frame(0).side_style[0], 2);
  // The double side is as wide as both rules with their gap: 15 from rule to rule plus the width
  // of 3.
  EXPECT_EQ(page_.Frame(0).side_width[0], 18);

  page_.InsertLine(-1, line(600, 502, 1400, 502));  // repeats the upper side
  page_.InsertLine(-1, line(600, 1000, 1400, 1000));
  // Returns how many lines it took away. The one at 502 is 2 pixels from the frame's side at 500,
  // while the one at 1000 is far from every side.
  EXPECT_EQ(remove_line_zones_from_frame_boundaries(page_), 1);
  ASSERT_EQ(page_.LineCount(), 1);
  EXPECT_EQ(page_.Line(0).y1, 1000);
}

TEST_F(FramedPage, ComeOnceForEachColouredArea) {
  // The first two differ by 4 pixels at most and are one area. The third begins 100 pixels lower
  // and stays on its own.
  for (const tagRECT& rect : {tagRECT{500, 500, 1500, 1500}, {504, 496, 1496, 1500}, {504, 600, 1496, 1500}}) {
    CELL_INFO area;
    area.rect = rect, area.fill = 0x80c0f0;
    page_.InsertFrame(-1, area);
  }
  add_rulelines(page_);
  ASSERT_EQ(page_.FrameCount(), 2);
  // The union of the first two: left 500 from the one, top 496 from the other.
  EXPECT_EQ(page_.Frame(0).rect, (tagRECT{500, 496, 1500, 1500}));
  // Merging areas that have a fill and no sides must not give them a border.
  EXPECT_EQ(page_.Frame(0).side_style[0], 0);
}

TEST_F(FramedPage, AreMadeOfRulesThatPageParseKnewToBeSides) {
  add_zone({600, 600, 1400, 1400});
  for (const RLINE& side : {line(500, 500, 1500, 500), line(500, 1500, 1500, 1500), line(500, 500, 500, 1500)})
    page_.InsertLine(-1, side);
  RLINE known = line(1500, 500, 1500, 1500);
  // Only this fourth side carries the mark; the other three are plain rules, and together they
  // close one frame.
  known.kind = 5;
  page_.InsertLine(-1, known);
  EXPECT_EQ(find_ruled_frames(page_, {300, 300}).size(), 1u);
}

TEST_F(FramedPage, LeaveBordersToTheirTables) {
  add_zone({1000, 1000, 2000, 2000}, WT_TABLE);
  // Rules 8 pixels above and 5 to the right of the table are its borders and go. The one 30 below
  // it is far enough off to stand by itself.
  page_.InsertLine(-1, line(1000, 992, 2000, 992));
  page_.InsertLine(-1, line(2005, 1000, 2005, 2000));
  page_.InsertLine(-1, line(1000, 2030, 2000, 2030));
  filter_rule_lines(page_);
  ASSERT_EQ(page_.LineCount(), 1);
  EXPECT_EQ(page_.Line(0).y1, 2030);
}

TEST_F(FramedPage, LeaveTheRulesThatStandFree) {
  add_zone({1000, 1000, 2000, 2000});
  page_.InsertLine(-1, line(500, 1500, 2500, 1500));  // runs through the text
  page_.InsertLine(-1, line(500, 2500, 560, 2500));   // a stroke
  page_.InsertLine(-1, line(500, 5, 2500, 5));        // the edge of the scan
  RLINE side = line(700, 500, 700, 900);
  side.flags |= RLINE_FRAME_SIDE;
  page_.InsertLine(-1, side);
  filter_rule_lines(page_);
  // The long rule is cut where the text zone begins and ends, which leaves 500 to 1000 and 2000 to
  // 2500. The stroke, the scan's edge and the frame side are dropped.
  ASSERT_EQ(page_.LineCount(), 2);
  EXPECT_EQ(page_.Line(0).x2, 1000);
  EXPECT_EQ(page_.Line(1).x1, 2000);
}

TEST_F(FramedPage, GetSavedRulesBackThatAreNotThere) {
  page_.InsertLine(-1, line(500, 1000, 1500, 1000));
  // The existing rule at 1000 stands for a saved one up to 4 pixels away, so the first is taken as
  // present. The second is 5 away and comes back.
  page_.saved_lines = {line(700, 1004, 1400, 1004), line(700, 1005, 1400, 1005)};
  restore_saved_lines(page_, 0x10101);
  ASSERT_EQ(page_.LineCount(), 2);
  EXPECT_EQ(page_.Line(1).y1, 1005);
}

}  // namespace
}  // namespace zenk
