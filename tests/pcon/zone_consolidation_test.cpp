// Which zones stay, go or become pictures by what was read in them.
#include "Engine/pcon/zone_consolidation.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>

#include "Engine/pcon/graphic_zone_merge.h"
#include "Engine/pcon/rectangles/graphic_rects.h"
#include "Engine/pcon/text_near_graphics.h"

namespace zenk {
namespace {

constexpr u32 DESCRIPTOR = 0x40404;

// Tests fill the page by hand, as a recognizer would. A letter knows its zone only by the zone's
// index, so whatever removes zones must renumber the letters too.
class Consolidation : public testing::Test {
 protected:
  // 2400 x 3000 pixels at 300 dpi make a page of 8 x 10 inches, so each coordinate below is a
  // 300th of an inch.
  Consolidation() {
    page.Attach(IMAGE_OCR, new CImage);
    page.GetImage(IMAGE_OCR)->Create(2400, 3000, 1);
    page.GetImage(IMAGE_OCR)->x_res = page.GetImage(IMAGE_OCR)->y_res = 300;
  }
  // Zones go in at the end, and the index returned holds only until a zone before it is removed.
  int add_zone(const tagRECT& rect, i32 type = WT_FLOW) {
    CZone zone;
    zone.type = type;
    zone.SetRects({&rect, 1});
    page.InsertOCRZone(page.OCRZoneCount(), zone);
    return page.OCRZoneCount() - 1;
  }
  // Letters 20 x 30 in a row from the zone's corner on.
  void read(int zone, const std::u16string& text, u8 doubt = 0) {
    const tagRECT rect = page.OCRZone(zone).rect;
    i32 x = rect.left;
    for (const char16_t c : text) {
      // Letters are set every 24 pixels and never wrap, so long texts run past their zone. They
      // belong to it by the field zone, not by their place.
      const LETTER letter{.left = static_cast<u16>(x),
                          .top = static_cast<u16>(rect.top),
                          .width = 20,
                          .height = 30,
                          .size = 30,
                          .zone = static_cast<u16>(zone),
                          .code = c,
                          .confidence = doubt};
      page.GetLetters().AddLetter(&letter);
      x += 24;
    }
    // The last letter closes both the line and the zone. The text must not be empty, because
    // back() needs a letter.
    page.GetLetters().letters().back().marks |= MARK_LINE_END | MARK_ZONE_END;
  }
  std::string kinds() {
    std::string text;
    // One character for each zone in page order, so a comparison checks the number of zones as
    // well as their types.
    for (int i = 0; i < page.OCRZoneCount(); ++i) text += page.OCRZone(i).type == WT_GRAPHIC ? 'G' : 'T';
    return text;
  }
  CPage page;
};

TEST_F(Consolidation, KeepsPageNumbersAndDropsWhatHoldsNothing) {
  add_zone({200, 200, 2000, 1500});
  std::u16string much;
  for (int i = 0; i < 40; ++i) much += u"text";
  read(0, much);
  read(add_zone({1100, 2800, 1180, 2832}), u"127");
  add_zone({300, 2600, 330, 2620});  // nothing was read there
  // Six letters with a doubt of 99 are as good as nothing: this zone must go like the empty one
  // before it, and take its letters along.
  read(add_zone({1500, 2600, 1760, 2635}), u"\u7F7F\u7F7F%~\u7F7F|", 99);
  EXPECT_EQ(ConsolidatePage(page, DESCRIPTOR), ERR_OK);
  EXPECT_EQ(kinds(), "TT");
  // 40 x 4 letters of the long text and the 3 digits remain; the 6 doubtful ones are gone.
  ASSERT_EQ(page.GetLetters().Count(), 163);
  EXPECT_EQ(page.GetLetters().Last()->zone, 1);
}

TEST_F(Consolidation, KeepsNumbersMadeOfStrokes) {
  // The top bit is a mark apart from the doubt below it. Read as a number, 0x80 would be 128 and
  // weigh more than the 70 that drops the same "(iii)".
  constexpr u8 IN_NO_DICTIONARY = 0x80, DOUBTED = 70;
  struct {
    std::u16string text;
    u8 doubt;
    bool stays;
  } const cases[] = {{u"III.", IN_NO_DICTIONARY, true},
                     {u"(iii)", IN_NO_DICTIONARY | 20, true},
                     {u"G", IN_NO_DICTIONARY, true},
                     {u"(iii)", DOUBTED, false}};
  for (const auto& c : cases) {
    const int width = static_cast<int>(c.text.size()) * 24;
    read(add_zone({1100, 2600, 1100 + width, 2630}), c.text, c.doubt);
    ConsolidatePage(page, DESCRIPTOR);
    EXPECT_EQ(page.OCRZoneCount(), c.stays);
    while (page.OCRZoneCount()) page.DeleteOCRZone(0);
    // The cases share one page, so it has to be empty again before the next zone can get index 0.
    page.GetLetters().letters().clear();
  }
}

TEST_F(Consolidation, NoiseBetweenPicturesJoinsThem) {
  add_zone({100, 400, 500, 900}, WT_GRAPHIC);
  add_zone({600, 400, 1000, 900}, WT_GRAPHIC);
  // This picture and the next one close the gap between the first two above 400 and below 640. The
  // noise then lies in a hole that has pictures on all four sides.
  add_zone({500, 300, 600, 400}, WT_GRAPHIC);
  add_zone({500, 640, 600, 900}, WT_GRAPHIC);
  read(add_zone({510, 500, 590, 580}), u"\u7F7F~\u7F7F", 99);
  ConsolidatePage(page, DESCRIPTOR);
  // The noise turns into a picture and loses its letters. Pictures that merely touch stay zones of
  // their own, hence five.
  EXPECT_EQ(kinds(), "GGGGG");
  EXPECT_EQ(page.GetLetters().Count(), 0);
}

TEST_F(Consolidation, TrustsWhoSaysThatZonesAreRight) {
  add_zone({300, 2600, 330, 2620});
  ConsolidatePage(page, DESCRIPTOR);
  EXPECT_EQ(kinds(), "T");  // the host has kept its letters to itself
  // Now the page has letters, and zone 0 still has none. In the first test a zone at this very
  // place was dropped for that.
  read(add_zone({200, 200, 2000, 240}), u"an ordinary line");
  // The shift binds more tightly than the or, so this adds bit 25 to the descriptor, and the bit
  // alone keeps the empty zone.
  ConsolidatePage(page, DESCRIPTOR | 1u << 25);
  EXPECT_EQ(kinds(), "TT");
  // Here the descriptor is the plain one again, and the mark on the zone itself has to keep it.
  page.SetOCRZoneZflags(0, ZONE_FROM_USER, true);
  ConsolidatePage(page, DESCRIPTOR);
  EXPECT_EQ(kinds(), "TT");
}

TEST_F(Consolidation, LabelsBesideADrawingBelongToIt) {
  ZONE_STAT_SET zones(3);
  const std::vector<LETTER> letters(4, LETTER{.size = 90});
  // The label ends at 200 and the drawing starts at 230. That gap of 30 is a third of the letter
  // size, while the other text stands 900 below the drawing.
  zones[0] = {.kind = ZONE_STAT::TEXT, .box = {100, 100, 200, 190}, .first = 0, .letters = 2};
  zones[1] = {.kind = ZONE_STAT::GRAPHIC, .box = {230, 50, 900, 600}};
  zones[2] = {.kind = ZONE_STAT::TEXT, .box = {100, 1500, 200, 1590}, .first = 2, .letters = 2};
  convert_text_near_graphics(zones, letters, {300, 300});
  EXPECT_EQ(zones[0].kind, ZONE_STAT::GRAPHIC);
  EXPECT_EQ(zones[2].kind, ZONE_STAT::TEXT);
}

TEST_F(Consolidation, PicturesThatOverlapBecomeOne) {
  add_zone({100, 100, 300, 300}, WT_GRAPHIC);
  const int text = add_zone({1000, 100, 1200, 130});
  add_zone({200, 200, 400, 400}, WT_GRAPHIC);
  read(text, u"ab");
  merge_overlapping_graphic_zones(page);
  // The picture at index 0 is merged into the later one, so the text moves from 1 to 0 and its
  // letter must follow.
  ASSERT_EQ(kinds(), "TG");
  EXPECT_EQ(page.OCRZone(1).rect, (tagRECT{100, 100, 400, 400}));
  EXPECT_EQ(page.GetLetters().Last()->zone, 0);
}

using Chains = std::vector<std::vector<tagRECT>>;

TEST(GraphicRects, AreFewAndKeepClearOfText) {
  const GRAPHIC_PAGE page{{2400, 3000}, {300, 300}};
  const tagRECT picture{200, 200, 1200, 900}, strip{200, 1500, 2200, 1510};
  // Gaps of 20 rows are closed and gaps of 200 are not. A strip 10 rows high is dropped beside a
  // real picture, and a notch is filled as long as no text stands in it.
  struct {
    const char* what;
    std::vector<tagRECT> rects, obstacles;
    Chains simple;
  } cases[] = {
      {"twice the same", {picture, picture}, {}, {{picture}}},
      {"a thin strip alone", {picture, strip}, {}, {{picture}}},
      {"a gap of a few rows", {{200, 200, 1200, 500}, {200, 520, 1200, 900}}, {}, {{picture}}},
      {"two far apart",
       {{200, 200, 1200, 500}, {200, 700, 1200, 900}},
       {},
       {{{200, 200, 1200, 500}}, {{200, 700, 1200, 900}}}},
      {"a notch", {{200, 200, 1200, 600}, {200, 600, 900, 900}}, {}, {{picture}}},
  };
  for (const auto& c : cases) EXPECT_EQ(simplify_graphic_rects(c.rects, c.obstacles, page), c.simple) << c.what;

  // This text stands in the notch right of 900 and below 600, so the plain box of the last case
  // would now cover it.
  const tagRECT text{950, 650, 1150, 850};
  for (const auto& chain : simplify_graphic_rects({{200, 200, 1200, 600}, {200, 600, 900, 900}}, {&text, 1}, page))
    for (const tagRECT& rect : chain) EXPECT_TRUE(intersection(rect, text).is_empty());
}

TEST(GraphicRects, TextSetAroundAPictureLeavesFewSteps) {
  const GRAPHIC_PAGE page{{2400, 3000}, {300, 300}};
  // The lines end at 980, 950 and 700, and the picture begins 20 pixels behind each of them.
  const std::vector<tagRECT> lines{{200, 1000, 980, 1040}, {200, 1040, 950, 1080}, {200, 1080, 700, 1120}};
  const std::vector<tagRECT> around{
      {1000, 200, 2000, 1040}, {970, 1040, 2000, 1080}, {720, 1080, 2000, 1120}, {1000, 1120, 2000, 1900}};
  const Chains simple = simplify_graphic_rects(around, lines, page);
  ASSERT_EQ(simple.size(), 1u);
  // Four rectangles may become three because the step from 1000 to 970 is too small to matter. The
  // one to 720 has to stay, which the next check makes sure of.
  EXPECT_LE(simple[0].size(), 3u);
  EXPECT_LT(simple[0][1].left, 730);  // more than a hair of the picture
}

}  // namespace
}  // namespace zenk
