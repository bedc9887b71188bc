// The zones of a PDF page beside the text that the file has for it.
#include "Orvel/parse/drawn_text_zones.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <memory>

#include "host/page/pdf_info.h"

namespace zenk {
namespace {

constexpr i32 SIZE = 40, ADVANCE = 25, LINE = 60;

// A page with four lines of text from (200, 300) on.
std::unique_ptr<PDF_INFO> text_of_page() {
  // Baselines lie at 300, 360, 420 and 480. Boxes reach 28 up from them, and the last letter of a
  // line ends at 200 + 29 * 25 + 20 = 945.
  auto info = std::make_unique<PDF_INFO>();
  for (i32 row = 0; row < 4; ++row)
    for (i32 column = 0; column < 30; ++column) {
      const i32 x = 200 + column * ADVANCE, y = 300 + row * LINE;
      info->letters.push_back({.box = {x, y - 28, x + 20, y},
                               .x = static_cast<f32>(x),
                               .y = static_cast<f32>(y),
                               .next_x = static_cast<f32>(x + ADVANCE),
                               .next_y = static_cast<f32>(y),
                               .size = SIZE,
                               .code = 'x'});
    }
  return info;
}

CZone zone(i32 type, tagRECT rect) {
  CZone zone;
  zone.type = type;
  zone.SetRects({&rect, 1});
  return zone;
}

class DrawnTextZones : public testing::Test {
 protected:
  void SetUp() override {
    auto* image = new CImage;
    ASSERT_TRUE(image->Create(1200, 1000, 1));
    page_.Attach(IMAGE_PAGE_PARSE, image);
  }
  CPage page_;
};

// What counts is how much of the text lies in zones of whatever type, so a picture zone serves as
// well. The third case holds 30 of the 120 letters, which is too few.
TEST_F(DrawnTextZones, TheZonesStandWhenTheyHoldTheText) {
  const struct {
    const char* what;
    std::vector<CZone> zones;
    bool stands;
  } cases[] = {
      {"all of it", {zone(WT_FLOW, {100, 200, 1100, 600})}, true},
      {"in a picture", {zone(WT_GRAPHIC, {100, 100, 1100, 700})}, true},
      {"one line of four", {zone(WT_FLOW, {200, 260, 950, 310})}, false},
      {"beside it", {zone(WT_FLOW, {200, 600, 950, 900})}, false},
      {"none", {}, false},
  };
  // With no PDF text there is nothing that the zones could miss.
  EXPECT_TRUE(save_pdf_contracted_zone(page_)) << "a page without text of its own";
  page_.SetPdfInfo(text_of_page());
  for (const auto& c : cases) {
    // Zones of the case before would otherwise count for this one, too.
    page_.FreeOCRZoneBuffer();
    for (const CZone& found : c.zones) page_.InsertOCRZone(page_.OCRZoneCount(), found);
    EXPECT_EQ(save_pdf_contracted_zone(page_), c.stands) << c.what;
  }
}

TEST_F(DrawnTextZones, LinesWithRulesInThemAreTold) {
  std::unique_ptr<PDF_INFO> info = text_of_page();
  // Only the first two rules may be told. The third lies just below the second line, too, but runs
  // far beyond the text on both sides.
  info->rules = {{200, 305, 700, 307},   // below words of the first line
                 {400, 408, 500, 410},   // through some of the third
                 {0, 366, 1200, 368},    // across the page
                 {600, 250, 602, 500}};  // upright
  page_.SetPdfInfo(std::move(info));
  const std::vector<tagRECT> ruled = put_text_zones(page_, {zone(WT_FLOW, {200, 260, 950, 490})});
  ASSERT_EQ(ruled.size(), 2u);
  // The box of the first line grows from 300 down to 307 to take in its rule; the rule in the
  // third line is inside the box already.
  EXPECT_EQ(ruled[0], (tagRECT{200, 272, 945, 307}));
  EXPECT_EQ(ruled[1], (tagRECT{200, 392, 945, 420}));
  mark_underlined_letters(*page_.GetPdfInfo());
  // The first rule spans 200 to 700, which covers the letters from x 200 to 675. The rule through
  // the third line marks none.
  EXPECT_EQ(std::ranges::count_if(page_.GetPdfInfo()->letters,
                                  [](const PDF_LETTER& letter) { return letter.attributes & LETTER_UNDERLINED; }),
            20);
}

TEST_F(DrawnTextZones, TextAroundATableIsTwoZones) {
  page_.InsertOCRZone(0, zone(WT_TABLE, {190, 320, 960, 430}));
  put_text_zones(page_, {zone(WT_FLOW, {200, 260, 950, 490}), zone(WT_FLOW, {200, 600, 950, 700})});
  // The table cuts the first zone into a part above 320 and one below 430. The second zone holds
  // no letters and adds nothing.
  ASSERT_EQ(page_.OCRZoneCount(), 3);
  EXPECT_EQ(page_.OCRZone(0).rect, (tagRECT{200, 260, 950, 320}));
  EXPECT_EQ(page_.OCRZone(1).rect, (tagRECT{200, 430, 950, 490}));
}

}  // namespace
}  // namespace zenk
