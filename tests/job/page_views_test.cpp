// What a developer sees of a page: the host's zones and letters drawn, and the page told in words.
#include <gtest/gtest.h>

#include <string>

#include "Orvel/display/display.h"
#include "Orvel/display/views/letter_overlay.h"
#include "Orvel/display/views/page_dump.h"
#include "Orvel/display/views/page_view.h"
#include "Orvel/display/views/zone_views.h"
#include "host/base/strings.h"
#include "host/base/threshold.h"
#include "host/image/debug_window.h"
#include "host/text/module_glyph.h"
#include "tests/temporary_folder.h"
#include "thresholds/zone_thresholds.h"

namespace zenk {
namespace {

// Remembers what each window showed last.
struct ONLOOKER : WINDOW_VIEWER {
  // `seen` holds the last contents alone, while `all` grows with each showing; an empty `all`
  // proves that nothing was shown at all.
  std::string seen, all;

  // The viewer is registered for the whole process, so the destructor has to take it away before
  // this object is gone.
  ONLOOKER() { MANWIN::set_viewer(this); }
  ~ONLOOKER() override { MANWIN::set_viewer(nullptr); }
  void shown(const MANWIN& window) override { all += seen = window.contents(); }
  void closed(const MANWIN&) override {}
  bool wait(const MANWIN*) override { return false; }
};

// Searching goes on one character after each match, so overlapping matches count too: "aa" is
// found twice in "aaa".
int count_of(const std::string& text, const std::string& part) {
  int count = 0;
  for (std::size_t at = text.find(part); at != text.npos; at = text.find(part, at + 1)) ++count;
  return count;
}

class PageViews : public testing::Test {
 protected:
  // Builds the page that the tests share: a text zone of two rectangles that touch at y = 50, a
  // table zone with one cell, a rule and a frame. The expected strings below contain these
  // coordinates, so a change here changes them as well.
  PageViews() {
    auto* image = new CImage;
    image->Create(600, 800, 1);
    page.Attach(IMAGE_OCR, image);
    CZone text;
    text.AddRect(10, 10, 200, 50);
    text.AddRect(10, 50, 100, 90);
    CZone table;
    table.type = WT_TABLE;
    table.AddRect(10, 300, 200, 400);
    CELL_INFO cell;
    // Relative to the corner of the table: with the zone at (10, 300), the cell's right bottom
    // corner (190, 100) lies at (200, 400) on the page.
    cell.rect = {0, 0, 190, 100};
    // The sides get styles 0, 1, 2 and 0, which the page dump words as No, Simple, Double and No.
    for (int side = 0; side < 4; ++side) cell.side_style[side] = (const i32[]){0, 1, 2, 0}[side];
    table.table = std::make_shared<CTable>(std::vector{cell}, std::vector<i32>{0, 100}, std::vector<i32>{0, 190});
    page.InsertOCRZone(0, text);
    page.InsertOCRZone(1, table);
    page.InsertLine(-1, {.x1 = 10, .y1 = 500, .x2 = 300, .y2 = 500, .kind = 1});
    page.InsertFrame(-1, {.rect = {5, 5, 210, 100}});
  }

  // Returns the letter now held by the page, not the local one, so that a test can still change
  // its marks.
  LETTER& add_letter(u16 code, u16 left) {
    const LETTER letter{.left = left, .top = 20, .width = 10, .height = 15, .code = code};
    page.GetLetters().AddLetter(&letter);
    return page.GetLetters().letters().back();
  }

  CPage page;
  ONLOOKER onlooker;
  DISPLAY_CONTROLS controls;
};

// The zone's box is the union of its rectangles: 10,10,200,50 and 10,50,100,90 give 10,10,200,90.
TEST_F(PageViews, TellThePageInWords) {
  const std::string told = page_dump_text(page, "1. page");
  EXPECT_TRUE(
      told.starts_with("1. page\nPageColor:UNDEF\nText(0)\trectBBox: 10,10,200,90\n"
                       "  rects[0]: 10,10,200,50\n  rects[1]: 10,50,100,90\nTable(1)"))
      << told;
  EXPECT_NE(told.find("cell: 0,0,190,100, No, w:0, Simple, w:0, Double, w:0, No, w:0, color:UNDEF"), told.npos) << told;
  EXPECT_NE(told.find("Line(0): 10,500 - 300,500, rule, w: 1, color:DEFAULT"), told.npos) << told;
  EXPECT_EQ(told.find("PIZZA"), told.npos);

  // Moving the second rectangle from y = 50 to 51 leaves a gap of one pixel, enough for the dump
  // to complain about the shape of the zone.
  const tagRECT apart[] = {{10, 10, 200, 50}, {10, 51, 100, 90}};
  page.SetOCRZoneLayout(0, apart);
  // This puts the table over the text: both cover x from 150 to 200 and y from 40 to 50.
  page.SetOCRZoneLayout(1, std::vector<tagRECT>{{150, 40, 300, 90}});
  const std::string other = page_dump_text(page, "");
  EXPECT_NE(other.find("10,51,100,90NOT PIZZABOX!!"), other.npos) << other;
  EXPECT_NE(other.find("Overlapping zone: 0 (rect:0 (10,10,200,50)) and  zone: 1 (rect:0 (150, 40, 300, 90))"),
            other.npos);
}

TEST_F(PageViews, WriteLaterPagesBehindTheFirst) {
  const TEMPORARY_FOLDER folder;
  page_saveall = folder.path().c_str();
  page.SetPathName("/scans/two pages.tif");
  // Page 0 starts the file anew and page 1 is added to it, so four dumps leave just the two pages
  // of the second run.
  for (const int number : {0, 1, 0, 1}) {  // two runs
    page.SetPage(number);
    page_dump_files(page);
  }
  // The setting is global and names a folder that exists only during this test, so it is put back
  // before the folder goes.
  page_saveall = "";
  std::FILE* const file = fopenU8(folder.file("two pages.txp").c_str(), "r");
  ASSERT_NE(file, nullptr);
  std::string text(10000, 0);
  text.resize(std::fread(text.data(), 1, text.size(), file));
  std::fclose(file);
  EXPECT_EQ(count_of(text, ". page\n"), 2) << text;
}

TEST_F(PageViews, DrawZonesWithTheirCells) {
  // The outline goes down the right edges and back up the left ones. That is why (10, 50), where
  // both left edges meet, is listed twice. The cell's corners are moved by the zone's corner
  // before they are drawn.
  display_zones(page, page.GetImage(IMAGE_OCR), WITH_LINES, "zones");
  // One outline around both rectangles of the text; the cell's sides by their style: top, right, bottom, left.
  EXPECT_NE(
      onlooker.seen.find(R"(["polygon","#194be1",[200,10,200,50,100,50,100,90,10,90,10,50,10,50,10,10],1,false])"),
      std::string::npos)
      << onlooker.seen;
  EXPECT_NE(
      onlooker.seen.find(R"(["line","#dc28c8",[10,300,200,300],1,false],["line","#00afc8",[200,300,200,400],1,false])"),
      std::string::npos)
      << onlooker.seen;
  for (const char* label : {"\"Z0\"", "\"Z1\"", "\"L0\"", "\"F0\""})
    EXPECT_EQ(count_of(onlooker.seen, label), 1) << label;
}

TEST_F(PageViews, FrameLettersOnceAndTellWhatEndsThere) {
  const auto window = MANWIN::create_window("page", {0, 0, 600, 800});
  add_letter('f', 20);
  // Has the same box as the letter before it, so three letters give only two rectangles.
  add_letter('i', 20);  // of one piece of ink
  LETTER& last = add_letter('x', 40);
  // Both marks have to appear behind the one letter, as "Pr" and "Pg" after a single "EOf".
  last.marks = MARK_PARAGRAPH_END | MARK_PAGE_END;
  last.dictionary = 0;
  controls.letter_boxes = 1;
  controls.letter_colours = BY_ZONE;
  letter_overlay_draw(controls, *window, page);
  const std::string seen = window->contents();
  EXPECT_EQ(count_of(seen, "\"rectangle\""), 2) << seen;
  EXPECT_NE(seen.find("EOf Pr Pg"), seen.npos) << seen;
  EXPECT_EQ(controls.letter_sources[0], 1);

  controls.letter_colours = BY_CONFIDENCE;
  // Contents pile up in a window, so the earlier drawing has to be cleared before the next one is
  // checked.
  window->clear_from(0);
  // The entries go with the letters by index; 'f' and 'i' share one pattern and therefore have
  // equal entries.
  const CAPTURED_LETTER captured[] = {{1, 5}, {1, 5}, {2, 1}};
  letter_overlay_draw(controls, *window, page, captured);
  EXPECT_NE(window->contents().find("[\"rectangle\",\"#007878\""), std::string::npos) << window->contents();

  // A source that holds no letters here draws nothing, so the cleared window stays at layer 0.
  controls.letter_source = 5;
  window->clear_from(0);
  letter_overlay_draw(controls, *window, page);
  EXPECT_EQ(window->layer(), 0u);
}

// Redrawing without zones has to remove their layers but leave the one image in place. Once the
// view is reset while `redraw_sign` is 0, the next drawing ends without an image.
TEST_F(PageViews, KeepTheImageWhileTheRestIsDrawnAnew) {
  const auto window = MANWIN::create_window("page", {0, 0, 600, 800});
  controls.zones = 1;
  page_view_reset();
  page_view_draw_page(controls, window.get(), page, {});
  const std::size_t all = window->layer();
  controls.zones = 0;
  page_view_draw_page(controls, window.get(), page, {});
  EXPECT_LT(window->layer(), all);
  EXPECT_EQ(window->images().size(), 1u);
  controls.redraw_sign = 0;
  page_view_draw_page(controls, window.get(), page, {});
  page_view_reset();
  page_view_draw_page(controls, window.get(), page, {});
  EXPECT_TRUE(window->images().empty());

  controls.image = 255;
  auto* layer = new CImage;
  layer->Create(8, 8, 1);
  // With the OCR image gone, the page still has its layer image, and the view must hand out that
  // very object, not a copy.
  page.DropImage(IMAGE_OCR);
  page.Attach(IMAGE_LAYER, layer);
  EXPECT_EQ(page_view_image(controls, page), layer);
}

TEST_F(PageViews, ShowTheGlyphOfAnotherModule) {
  static const VOQ_COMPONENT component{
      .left = 16, .top = 2, .right = 30, .bottom = 14, .candidates = {{.code = 'w', .score = 7}}};
  // Eight bytes for each of 20 rows; `stride` and `height` below have to agree with this size.
  std::vector<u8> bits(8 * 20, 0x18);
  VOQ_GLYPH glyph;
  // Only number 1 is known, others give null. The component is static, so the lambda can use it
  // without a capture and still serve as a plain function.
  glyph.component = [](u32 number) { return number == 1 ? &component : nullptr; };
  glyph.bitmaps[0] = bits.data();
  glyph.first_component = glyph.own_component = 1;
  glyph.left = 16, glyph.top = 2, glyph.right = 30, glyph.bottom = 14;
  glyph.height = 20, glyph.stride = 8;
  glyph.percent = 93;
  glyph.states[0] = 7;

  draw_module_glyph(&glyph);  // nobody has asked for it
  EXPECT_EQ(onlooker.all, "");
  zenk_show_page = 1;
  // A glyph whose size is not VOQ_GLYPH::SIZE is refused even though drawing is now switched on.
  glyph.size = 192;
  draw_module_glyph(&glyph);
  EXPECT_EQ(onlooker.all, "");
  glyph.size = VOQ_GLYPH::SIZE;
  draw_module_glyph(&glyph);
  for (const char* part : {"\"VOQ\"", "\"VOQCh\"", "93%", "betu ", "{w\\u000c}"})
    EXPECT_NE(onlooker.all.find(part), std::string::npos) << part;
  draw_module_glyph(nullptr);
  zenk_show_page = 0;

  u16 values[] = {9, 9, 9};
  u32 a = 1, b = 1, c = 1;
  EXPECT_EQ(module_controls(values, 4, a, b, c), 0u);
  // One sum checks four numbers: with `values[0]` still 9, each of `a`, `b` and `c` must have gone
  // from 1 to 0.
  EXPECT_EQ(values[0] + a + b + c, 9u);
  module_controls(values, 2, a, b, c);
  EXPECT_EQ(values[1], 1);
  // With a count of 2 the entry behind the first two must not be touched.
  EXPECT_EQ(values[2], 9);
}

}  // namespace
}  // namespace zenk
