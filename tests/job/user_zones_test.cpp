// The zones that a page brings along: what they let page parse do, and what becomes of them.
#include "Orvel/zones/user_zones.h"

#include <gtest/gtest.h>

#include <string>

#include "Engine/pparse/records/decomp_flags.h"
#include "Orvel/zones/page_mask.h"

namespace zenk {
namespace {

// The two descriptors differ in what lies outside the user zones. With the second and no user
// zones nothing is left to parse, as the mask cases at the end show.
constexpr u32 PLAIN_PAGE = 0x40404, USER_ZONES_ONLY = 0x10101;

// The image goes in under the index that the mask test reads back. Its 1000 x 1000 pixels are the
// page for the zones below, so a rectangle that ends at 1100 reaches past the edge.
void add_image(CPage& page) {
  auto* image = new CImage;
  image->Create(1000, 1000, 1);
  page.Attach(IMAGE_PAGE_PARSE, image);
}

CZone zone(i32 type, std::vector<tagRECT> rects) {
  CZone made;
  made.type = type;
  made.SetRects(rects);
  return made;
}
// Passing the count as the index appends, so a zone's index is its place in the order of adding.
// ASSERT_TRUE needs a function that returns void and leaves just this helper when it fails.
void add_user_zone(CPage& page, const CZone& z) { ASSERT_TRUE(page.InsertUserZone(page.UserZoneCount(), z)); }
void add_ocr_zone(CPage& page, const CZone& z) { ASSERT_TRUE(page.InsertOCRZone(page.OCRZoneCount(), z)); }

// Regions by their labels, with what lies below them in brackets.
std::string outline_of(const DLIST<POLY_BASE>& nodes) {
  // Siblings are parted by a space and children follow their parent's label in brackets, by
  // recursion. A root with an area and a text below it reads "CONT(CONT TEXT)".
  std::string text;
  for (const POLY_BASE* node : nodes) {
    if (!text.empty()) text += ' ';
    text += region_type_label(as_region(node)->type);
    if (!node->children.empty()) text += '(' + outline_of(node->children) + ')';
  }
  return text;
}

// Builds a new tree on each call, so nothing but the page carries over from one call to the next.
// The outline is returned as text because the regions do not outlive the call.
std::string regions_for(CPage& page, u32 descriptor = PLAIN_PAGE, bool marks_only = false) {
  POLY_LIST tree;
  AddUserAndGridZones(page, tree, nullptr, descriptor, marks_only, nullptr);
  for (int i = 0; i < page.OCRZoneCount(); ++i) page.SetOCRZoneRegion(i, nullptr);  // they end with the tree
  return outline_of(tree);
}

// The root is a CONT of its own, so a page without usable zones still reads "CONT". Areas nest by
// their geometry: the inner one ends up below the outer one whichever was added first. Text inside
// an area does not nest and stays a child of the root. A picture from 900 to 1100 on a page 1000
// wide is dropped, not cut to size.
TEST(UserZones, BecomeRegions) {
  const tagRECT outer{100, 100, 900, 900}, inner{200, 200, 400, 400};
  const struct {
    const char* what;
    std::vector<CZone> zones;
    const char* regions;
  } cases[] = {
      {"none", {}, "CONT"},
      {"areas one inside the other", {zone(WT_AUTO, {outer}), zone(WT_AUTO, {inner})}, "CONT(CONT(CONT))"},
      {"the other way round", {zone(WT_AUTO, {inner}), zone(WT_AUTO, {outer})}, "CONT(CONT(CONT))"},
      {"text stays below the page", {zone(WT_AUTO, {outer}), zone(WT_FLOW, {inner})}, "CONT(CONT TEXT)"},
      {"tables and forms come from elsewhere", {zone(WT_TABLE, {outer}), zone(WT_FORM, {inner})}, "CONT"},
      {"a picture of two parts that touch", {zone(WT_GRAPHIC, {{0, 0, 200, 100}, {0, 100, 300, 300}})}, "CONT(GRPH)"},
      {"off the page", {zone(WT_GRAPHIC, {{900, 0, 1100, 100}})}, "CONT"},
      {"turned text is for others", {zone(WT_LEFTTEXT, {inner})}, "CONT(NOIS)"},
  };
  // A page for each case, because parsing may leave OCR zones behind that would count in the next
  // one.
  for (const auto& c : cases) {
    CPage page;
    add_image(page);
    for (const CZone& z : c.zones) add_user_zone(page, z);
    EXPECT_EQ(regions_for(page), c.regions) << c.what;
  }
}

// The flowing text becomes a region and leaves no OCR zone, while the turned text is copied into
// one. That is why a single zone is expected from two user zones.
TEST(UserZones, OthersReadTurnedTextAsItIs) {
  CPage page;
  add_image(page);
  add_user_zone(page, zone(WT_FLOW, {{0, 0, 100, 100}}));
  add_user_zone(page, zone(WT_RIGHTTEXT, {{200, 0, 300, 100}}));
  for (int parse = 0; parse < 2; ++parse) {  // a parse that starts over makes no second copy
    regions_for(page);
    ASSERT_EQ(page.OCRZoneCount(), 1);
    const CZone& copy = page.OCRZone(0);
    EXPECT_EQ(copy.type, WT_RIGHTTEXT);
    // The index of the user zone that was copied, counted from 0: the turned text was added
    // second.
    EXPECT_EQ(copy.user_zone, 1);
    EXPECT_EQ(copy.order, 1);
    EXPECT_TRUE(copy.zflags & ZONE_FROM_USER);
  }
}

// Four zones stand on the page beforehand. A filling method or a module of its own makes a zone
// foreign: page parse sees it as NOIS and leaves its content alone. The plain text zone and the
// plain table give TEXT and TABL regions.
TEST(UserZones, ZonesOfTheHost) {
  CPage page;
  add_image(page);
  add_ocr_zone(page, zone(WT_FLOW, {{0, 0, 400, 100}}));  // found again by page parse
  CZone foreign = zone(WT_FLOW, {{0, 200, 400, 300}});
  foreign.filling_method = 10;
  add_ocr_zone(page, foreign);
  add_ocr_zone(page, zone(WT_TABLE, {{0, 400, 400, 500}}));
  CZone foreign_table = zone(WT_TABLE, {{0, 600, 400, 700}});
  foreign_table.module = 14;
  add_ocr_zone(page, foreign_table);
  EXPECT_EQ(regions_for(page), "CONT(TEXT NOIS TABL NOIS)");
  // Just the plain text zone is taken away, since parsing finds it again. The foreign text zone
  // moves up from index 1 to 0, which its filling method of 10 proves.
  ASSERT_EQ(page.OCRZoneCount(), 3);
  EXPECT_EQ(page.OCRZone(0).filling_method, 10);
}

// The picture spans 100 to 500 both ways. The first table lies wholly inside and goes. The second
// reaches down to 600 and stays, so it is found at index 0 afterwards.
TEST(UserZones, TablesInPicturesGo) {
  CPage page;
  add_image(page);
  add_ocr_zone(page, zone(WT_TABLE, {{100, 100, 200, 200}}));
  add_ocr_zone(page, zone(WT_TABLE, {{100, 100, 200, 600}}));
  add_ocr_zone(page, zone(WT_TABLE, {{150, 150, 200, 200}}));
  // The third table lies inside the picture too, but the mark of a user zone keeps it.
  page.SetOCRZoneZflags(2, ZONE_FROM_USER, true);
  // The picture remains owned here, and the function is handed a plain pointer to it, so it has to
  // live until the call is over.
  const std::unique_ptr<POLY_REGN> picture = new_rect_region({100, 100, 500, 500});
  picture->type = PICTURE_REGN;
  ValidateGriddedTable(page, {picture.get()});
  ASSERT_EQ(page.OCRZoneCount(), 2);
  EXPECT_EQ(page.OCRZone(0).rect.bottom, 600);
}

TEST(UserZones, TablesTakeTheColourBelowThem) {
  // Three bytes for an entry, the first of them in the lowest byte of the result. Entry 1 is 10,
  // 20, 30, or 0x0a, 0x14, 0x1e, and comes out as 0x1e140a.
  constexpr u8 PALETTE[768] = {0, 0, 0, 10, 20, 30, 40, 50, 60};
  POLY_LIST colours;
  const auto add = [](const I2BOX& box, i32 colour) {
    std::unique_ptr<POLY_REGN> area = new_rect_region(box);
    poly_set_color(*area, colour);
    return area.release();
  };
  colours.append_at_end(add({0, 0, 900, 900}, 1));
  // The small area lies on top of the large one as its child. It covers 90 of the 100 rows of the
  // first table, which is not enough, so that table takes colour 1 from the area below. Of the
  // second table's 99 rows it covers 90, just over nine tenths, and colour 2 wins. The third table
  // begins at 950, beyond both areas, and gets no colour.
  poly_add_child(*colours.front(), add({0, 0, 100, 90}, 2));
  CPage page;
  add_image(page);
  add_ocr_zone(page, zone(WT_TABLE, {{0, 0, 100, 100}}));  // nine tenths of it: not enough
  add_ocr_zone(page, zone(WT_TABLE, {{0, 0, 100, 99}}));
  add_ocr_zone(page, zone(WT_TABLE, {{950, 0, 1000, 100}}));
  set_tablezone_colors(page, colours, PALETTE);
  EXPECT_EQ(page.OCRZone(0).colour, 0x1e140au);
  EXPECT_EQ(page.OCRZone(1).colour, 0x3c3228u);
  EXPECT_EQ(page.OCRZone(2).colour, NO_COLOUR);
}

// What is left of a black page to be parsed, in pixels, and whether rules are sought.
TEST(UserZones, HidePartsOfThePage) {
  // CORNER holds 100 x 100 = 10000 pixels and MIDDLE 200 x 200 = 40000. The ink expected in the
  // cases is counted from these two.
  constexpr tagRECT WHOLE{0, 0, 1000, 1000}, CORNER{0, 0, 100, 100}, MIDDLE{400, 400, 600, 600};
  constexpr i32 ALL = 1000000;
  // Where nothing is to be parsed the view keeps all its ink. In the picture with text inside,
  // both zones claim the corner and the text wins, so just the 40000 pixels of the middle are
  // wiped. With user zones alone, the ink outside them goes and 10000 pixels remain; rules are
  // sought there in an area, but not in a text.
  const struct {
    const char* what;
    u32 descriptor;
    std::vector<CZone> zones;
    bool is_parsed;
    i32 ink;
    bool searches_lines;
  } cases[] = {
      {"an ordinary page", PLAIN_PAGE, {}, true, ALL, true},
      {"only user zones, and none", USER_ZONES_ONLY, {}, false, ALL, false},
      {"all ignored", PLAIN_PAGE, {zone(WT_IGNORE, {WHOLE})}, false, ALL, false},
      {"all one picture", PLAIN_PAGE, {zone(WT_GRAPHIC, {WHOLE})}, true, ALL, false},
      {"a corner ignored", PLAIN_PAGE, {zone(WT_IGNORE, {CORNER})}, true, ALL - 10000, true},
      {"a picture with text inside",
       PLAIN_PAGE,
       {zone(WT_FLOW, {CORNER}), zone(WT_GRAPHIC, {CORNER, MIDDLE})},
       true,
       ALL - 40000,
       true},
      {"one zone and nothing else", USER_ZONES_ONLY, {zone(WT_AUTO, {CORNER})}, true, 10000, true},
      {"one text and nothing else", USER_ZONES_ONLY, {zone(WT_FLOW, {CORNER})}, true, 10000, false},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    CPage page;
    add_image(page);
    for (const CZone& z : c.zones) add_user_zone(page, z);
    CImage view = *page.GetImage(IMAGE_PAGE_PARSE);
    // Without a rectangle the whole view turns black, so the count starts from 1000 x 1000 pixels
    // and whatever is missing later was hidden by the mask.
    view.SetRect(nullptr);
    PageMask mask;
    EXPECT_EQ(prepare_pageparse_mask(view, page, c.descriptor, 0, mask), c.is_parsed);
    EXPECT_EQ(mask.searches_lines, c.searches_lines);
    i32 ink = 0;
    for (i32 y = 0; y < view.height; ++y)
      for (i32 x = 0; x < view.width; ++x) ink += static_cast<i32>(view.GetPixel(x, y));
    EXPECT_EQ(ink, c.ink);
  }
}

}  // namespace
}  // namespace zenk
