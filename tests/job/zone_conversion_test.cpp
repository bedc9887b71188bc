/*
 * Turns the regions of a parsed page into OCR zones and checks their order, type, clipping and
 * marks. ParsedPage holds a page, a region tree with one root, and two flat lists that point into
 * the tree. A test adds regions, numbers them where the order matters, and has the conversion
 * write zones into the page, which it then reads back as a short string. The last test takes
 * vertical text out of the lists and the tree for a while and checks that it returns to its exact
 * place.
 */
#include "Orvel/zones/zone_conversion.h"

#include <gtest/gtest.h>

#include <string>

#include "Core/ocrclass/records/region.h"
#include "Engine/blocking/blocking.h"
#include "Engine/pparse/records/decomp_flags.h"
#include "Orvel/parse/vertical_text_pass.h"
#include "Orvel/zones/user_zones.h"

namespace zenk {
namespace {

// A page of 1000 x 1000 pixels with regions below one root.
struct ParsedPage {
  CPage page;
  POLY_LIST tree;
  // Both lists point at regions that hang in the tree, in the order in which they were added. The
  // root is in neither.
  std::vector<POLY_REGN*> text, others;

  ParsedPage() {
    auto* image = new CImage;
    image->Create(1000, 1000, 1);
    page.Attach(IMAGE_PAGE_PARSE, image);
    tree.append_at_end(new_rect_region({0, 0, 1000, 1000}).release());
  }
  // Hangs the region below the given parent, or below the root if there is none, and enters it in
  // the list for its type. The reference it returns lets a test set more fields, such as the
  // sequence number.
  POLY_REGN& add(REGION_TYPE type, const I2BOX& box, POLY_BASE* parent = nullptr) {
    POLY_REGN* region = new_rect_region(box).release();
    region->type = type;
    poly_add_child(parent ? *parent : *tree.front(), region);
    (type == TEXT_REGN ? text : others).push_back(region);
    return *region;
  }
  // Zones as "type left,top", in their order.
  std::string convert(ZONE_SOURCE source) {
    // Names each zone by the first letter of its type and its corner, as in "T0,0 G0,200". Zones
    // that were on the page before the conversion are listed too. A function that returns a string
    // cannot use ASSERT_EQ, hence EXPECT_EQ.
    EXPECT_EQ(zconv_blocks_to_zones(page, source), ERR_OK);
    std::string zones;
    for (int i = 0; i < page.OCRZoneCount(); ++i) {
      const CZone& zone = page.OCRZone(i);
      zones += std::string(i ? " " : "") + zone_type_name(zone.type)[0] + std::to_string(zone.rect.left) + ',' +
               std::to_string(zone.rect.top);
    }
    return zones;
  }
  ZONE_SOURCE blocks() const { return {.text_blocks = text, .nontext_blocks = others}; }
};

// The picture comes from the other list and still lands between the two texts, so the numbers
// decide and not the lists. The sequence numbers 2 and 3 turn up as the sections of the zones, and
// a region without one has section 0.
TEST(ZoneConversion, ZonesStandInReadingOrder) {
  ParsedPage p;
  p.add(TEXT_REGN, {0, 0, 400, 100});
  p.add(PICTURE_REGN, {0, 200, 400, 300}).zone_seq = 2;
  p.add(TEXT_REGN, {0, 400, 400, 500}).zone_seq = 3;
  number_blocks(p.tree, 0);
  EXPECT_EQ(p.convert(p.blocks()), "T0,0 G0,200 T0,400");
  for (int i = 0; i < 3; ++i) EXPECT_EQ(p.page.OCRZone(i).section, i ? i + 1 : 0);
}

TEST(ZoneConversion, UserZonesComeFirstInTheirOrder) {
  ParsedPage p;
  p.add(TEXT_REGN, {950, 0, 1000, 10});
  CZone column;
  column.type = WT_AUTO;
  column.field_name = "remarks";
  // The right column is added first and is user zone 0, the left one is user zone 1.
  for (const i32 left : {500, 0}) {
    column.SetRects(std::vector<tagRECT>{{left, 0, left + 400, 1000}});
    p.page.InsertUserZone(p.page.UserZoneCount(), column);
  }
  // The areas enter the tree the other way round, left before right. The expected order therefore
  // comes from the user zones and not from the tree.
  for (const i32 zone : {1, 0}) {
    // Goes into the tree without the helper, so the area is in neither list and just its children
    // become zones.
    POLY_REGN& area = *new_rect_region({zone ? 0 : 500, 0, zone ? 400 : 900, 1000}).release();
    poly_add_child(*p.tree.front(), &area);
    area.user_zone = zone;
    p.add(TEXT_REGN, {area.box.x0, 0, area.box.x1, 100}, &area);
    p.add(PICTURE_REGN, {area.box.x0, 200, area.box.x1, 300}, &area);
  }
  // Two user zones, hence the 2; the test without any passes 0.
  number_blocks(p.tree, 2);
  // The text at 950 was added first but belongs to no user zone, so it comes last.
  EXPECT_EQ(p.convert(p.blocks()), "T500,0 G500,200 T0,0 G0,200 T950,0");
  // Zone 3 is the picture of the left column. It takes index and field name from its user zone,
  // but is not marked as coming from the user, since page parse made it.
  EXPECT_EQ(p.page.OCRZone(3).user_zone, 1);
  EXPECT_EQ(p.page.OCRZone(3).field_name, "remarks");
  EXPECT_FALSE(p.page.OCRZone(3).zflags & ZONE_FROM_USER);
}

// The table already has a zone that points to its region, so the region makes no second one. The
// text inside it becomes a zone just when the source asks to keep it. Tables and texts both print
// as T, which is why the type of the first zone is checked as well.
TEST(ZoneConversion, TextOfTables) {
  for (const bool keeps : {false, true}) {
    ParsedPage p;
    POLY_REGN& table = p.add(TABLE_REGN, {0, 0, 400, 400});
    p.add(TEXT_REGN, {0, 0, 200, 100}, &table);
    CZone found;
    found.type = WT_TABLE;
    found.rect = {0, 0, 400, 400};
    found.region = &table;
    p.page.InsertOCRZone(0, found);
    ZONE_SOURCE source = p.blocks();
    source.keep_table_text = keeps;
    EXPECT_EQ(p.convert(source), keeps ? "T0,0 T0,0" : "T0,0");
    EXPECT_EQ(p.page.OCRZone(0).type, WT_TABLE);
  }
}

// The first text starts at -20 and is cut to 0, and the picture is cut to 1000 on both sides. The
// second text starts at 1001 and gives no zone.
TEST(ZoneConversion, AreasAreClippedToThePage) {
  ParsedPage p;
  p.add(TEXT_REGN, {-20, 10, 100, 100});
  p.add(TEXT_REGN, {1001, 0, 1100, 100});
  p.add(PICTURE_REGN, {900, 900, 1100, 1100});
  POLY_REGN& partly_outside = p.add(GRAPHIC_REGN, {0, 0, 10, 10});  // a step of it lies outside wholly
  // The points after the start are steps from one corner to the next and return to it. They run
  // down to 1100, right to 800, up to 1000, left to 700, up to 900 and back to 500. The foot from
  // 700 to 800 lies below the page as a whole, and no zone is expected for this region.
  vect_set_points(partly_outside, {500, 900}, {{0, 200}, {300, 0}, {0, -100}, {-100, 0}, {0, -100}, {-200, 0}});
  EXPECT_EQ(p.convert(p.blocks()), "T0,10 G900,900");
  EXPECT_EQ(p.page.OCRZone(1).rect, (tagRECT{900, 900, 1000, 1000}));
}

// --- Text that runs the other way ---

TEST(ZoneConversion, VerticalTextIsMarked) {
  // If vertical text is asked for, the zone gets that type and needs no mark. If not, it stays
  // flowing text and carries the mark that it may be turned. The other region is unaffected either
  // way.
  for (const u32 flags : {u32{0}, u32{DECOMP_VERTICAL}}) {
    ParsedPage p;
    region_set_flags(p.add(TEXT_REGN, {0, 0, 20, 500}), POLY_REGN::VERTICAL_TEXT);
    p.add(TEXT_REGN, {100, 0, 400, 500});
    ZONE_SOURCE source = p.blocks();
    source.flags = flags;
    p.convert(source);
    EXPECT_EQ(p.page.OCRZone(0).type, flags ? WT_VERTTEXT : WT_FLOW);
    EXPECT_EQ(p.page.OCRZone(0).zflags, flags ? 0u : u32{ZONE_MAY_BE_TURNED});
    EXPECT_EQ(p.page.OCRZone(1).type, WT_FLOW);
    EXPECT_EQ(p.page.OCRZone(1).zflags, 0u);
  }
}

TEST(HeldRegions, ComeBackToTheirPlaces) {
  ParsedPage p;
  POLY_REGN& first = p.add(TEXT_REGN, {0, 0, 100, 100});
  POLY_REGN& vertical = p.add(TEXT_REGN, {200, 0, 300, 900});
  POLY_REGN& picture = p.add(PICTURE_REGN, {400, 0, 500, 100});
  POLY_REGN& last = p.add(TEXT_REGN, {600, 0, 700, 100});
  region_set_flags(vertical, POLY_REGN::VERTICAL_TEXT);
  CImage blank = *p.page.GetImage(IMAGE_PAGE_PARSE);
  const PIXELS image(blank);
  POLY_LIST columns;
  BlockingJob job{
      .image = image, .tree = p.tree, .text_regions = p.text, .nontext_regions = p.others, .columns = columns};
  {
    // Takes the vertical text out for as long as the object lives. A region to be ignored, with
    // the same box and parent, stands in its place so that the others do not spread into it.
    const HeldRegions held(job, HeldRegions::VERTICAL);
    EXPECT_FALSE(held.empty());
    EXPECT_EQ(p.text, (std::vector<POLY_REGN*>{&first, &last}));
    ASSERT_EQ(p.others.size(), 2u);
    EXPECT_EQ(p.others[1]->type, IGNORE_REGN);
    EXPECT_EQ(p.others[1]->box, vertical.box);
    EXPECT_EQ(p.others[1]->parent, p.tree.front());
  }
  EXPECT_EQ(p.text, (std::vector<POLY_REGN*>{&first, &vertical, &last}));
  EXPECT_EQ(p.others, std::vector<POLY_REGN*>{&picture});
  const std::vector<POLY_BASE*> nodes(p.tree.front()->children.begin(), p.tree.front()->children.end());
  // The place among the siblings counts as well, not just the parent, because the order of the
  // children has to survive.
  EXPECT_EQ(nodes, (std::vector<POLY_BASE*>{&first, &vertical, &picture, &last}));
  EXPECT_EQ(vertical.type, TEXT_REGN);
  EXPECT_EQ(vertical.parent, p.tree.front());

  // A whole second pass that changes nothing leaves everything as it was, too.
  blank.SetParentPage(&p.page);
  block_vertical_text(job);
  EXPECT_EQ(p.text, (std::vector<POLY_REGN*>{&first, &vertical, &last}));
  EXPECT_EQ(vertical.box, I2BOX(200, 0, 300, 900));
  EXPECT_TRUE(region_test_flags(vertical, POLY_REGN::VERTICAL_TEXT));
  EXPECT_FALSE(region_test_flags(last, POLY_REGN::VERTICAL_TEXT));
}

}  // namespace
}  // namespace zenk
