/*
 * Turns the zones that a page brings along into a tree of regions for page parse, and tidies the
 * tables, colours and uncovered areas among the page's zones. AddUserAndGridZones puts the root in
 * first, then the user's zones, then the OCR zones, so that later regions find their place among
 * earlier ones. Page and tree stay tied by pointers: an OCR zone names its region, which carries
 * HAS_ZONE in return. Once blocking has ended regions, forget_ended_regions must run before such a
 * pointer is followed.
 */
#include "Orvel/zones/user_zones.h"

#include <algorithm>
#include <cstdlib>
#include <ranges>
#include <utility>

#include "Core/ocrclass/outlines/image_outlines.h"
#include "Core/ocrclass/outlines/polygon_points.h"
#include "Core/ocrclass/regions/rectangle_union.h"
#include "Engine/cpparse/colour_regions.h"
#include "Engine/pcon/rectangles/polygon_rectangles.h"
#include "Engine/pcon/rectangles/rectangle_sets.h"
#include "Orvel/zones/page_mask.h"
#include "Orvel/zones/zone_conversion.h"
#include "host/page/page_descriptor.h"
#include "host/page/recognition.h"

namespace zenk {

namespace {

// --- The root ---

REGION_STATE state_from(u32 descriptor, int first_bit) {
  // The lower of two neighbouring bits means no and wins over the upper, which means yes. With
  // first_bit 16, 0x20000 shifts down to 2 and gives STATE_YES; 0x30000 shifts down to 3 and gives
  // STATE_NO.
  if (descriptor >> first_bit & 1) return STATE_NO;
  return descriptor >> first_bit & 2 ? STATE_YES : STATE_UNDECIDED;
}

void set_root_region_attributes(POLY_REGN& root, u32 descriptor) {
  constexpr u32 HAS_TABLES = 0x200;
  root.type = CONT_REGN;
  if (descriptor & (FORM_PAGE | HAS_TABLES)) {
    root.text_state = descriptor & FORM_PAGE ? STATE_NO : STATE_UNDECIDED;
    root.table_state = root.block_state = STATE_NO;
  } else {
    root.text_state = state_from(descriptor, 0);
    root.table_state = descriptor & NO_TABLES ? STATE_NO : STATE_UNDECIDED;
    root.block_state = state_from(descriptor, 16);
  }
}

// --- Zones of the page ---

constexpr int NO_ZONE = -1;

// Makes the zone's region, or none when one of its rectangles reaches out of its box. The first outline; the tree owns
// it.
POLY_REGN* add_region(const CZone& zone, i32 type, POLY_LIST& tree) {
  // An empty list is handled like a single rectangle, from the zone's box. The pointer is taken
  // before the move, since the tree owns the region afterwards.
  if (zone.rects.size() <= 1) {
    std::unique_ptr<POLY_REGN> region = new_rect_region(to_box(zone.rect));
    POLY_REGN* const added = region.get();
    insert_zone_region(std::move(region), {type, zone.user_zone, zone.value_b}, tree, false);
    return added;
  }
  const std::span<const tagRECT> rects = sound_rects(zone);
  if (rects.size() < zone.rects.size()) return nullptr;
  std::vector<I2BOX> boxes;
  for (const tagRECT& rect : rects) boxes.push_back(to_box(rect));
  POLY_LIST outlines = rect_union_outlines(boxes);
  // insert_zone_outlines empties the list, so the first outline is noted beforehand. Further
  // outlines go into the tree as well, but the caller learns of this one alone.
  POLY_REGN* const first = as_region(outlines.front());
  insert_zone_outlines(outlines, {type, zone.user_zone, zone.value_a}, tree);
  return first;
}

// Whether this engine leaves a user zone to others.
bool is_for_others(CPage& page, CZone& zone) {
  switch (zone.type) {
    case WT_FLOW: {
      const int engine = OcrGetUserZoneEngine(page, zone);
      return !WillOrvelRun(page, engine) && !WillArabicImproveLatinRun(page, engine);
    }
    case WT_VERTTEXT:
      return !WillOrvelRun(page, OcrGetUserZoneEngine(page, zone));
    case WT_LEFTTEXT:
    case WT_RIGHTTEXT:
      return true;
    default:
      return false;
  }
}

// The OCR zone that is a copy of the user zone. A parse that starts over finds the one that it made before.
int copy_user_zone(CPage& page, int index) {
  // The index alone would not do: what is found in a user's WT_AUTO zone carries it too, but
  // without ZONE_FROM_USER.
  for (int i = 0; i < page.OCRZoneCount(); ++i)
    if (page.OCRZone(i).user_zone == index && page.OCRZone(i).zflags & ZONE_FROM_USER) return i;
  const int copy = page.OCRZoneCount();
  if (!page.InsertOCRZone(copy, page.UserZone(index))) return NO_ZONE;
  page.OCRZone(copy).options |= ZONE_MADE_FROM_USER;
  page.SetOCRZoneOrder(copy, index);
  page.SetOCRZoneUserZoneIndex(copy, index);
  page.SetOCRZoneZflags(copy, ZONE_FROM_USER, true);
  return copy;
}

void add_user_zones(CPage& page, const tagRECT& bounds, bool marks_only, POLY_LIST& tree) {
  for (int i = 0; i < page.UserZoneCount(); ++i) {
    CZone zone = page.UserZone(i);
    if (!is_usable(zone, bounds) || zone.type == WT_TABLE || zone.type == WT_FORM) continue;
    if (marks_only && zone.type != WT_IGNORE) continue;
    zone.user_zone = i;
    const int copy = is_for_others(page, zone) ? copy_user_zone(page, i) : NO_ZONE;
    // What others read becomes an area to ignore, which keeps the parse out while the copy carries
    // the zone. Vertical text that stays here is parsed as plain text; add_text_zone later takes
    // its type from the user zone.
    const i32 type = copy != NO_ZONE ? WT_IGNORE : zone.type == WT_VERTTEXT ? WT_FLOW : zone.type;
    POLY_REGN* const region = add_region(zone, type, tree);
    if (copy == NO_ZONE) continue;
    page.SetOCRZoneRegion(copy, region);
    if (region) region_set_flags(*region, POLY_REGN::HAS_ZONE);
  }
}

bool is_read_by_others(const CZone& zone) {
  return zone.type == WT_FLOW && (zone.filling_method == 3 || zone.filling_method == 10 || zone.filling_method == 11);
}

bool is_table_of_others(const CZone& zone) { return zone.type == WT_TABLE && (zone.module == 14 || zone.module == 17); }

// Whether a zone of the host's needs a region.
bool takes_part(CPage& page, const CZone& zone) {
  if (zone.type != WT_FLOW) return zone.type == WT_TABLE || zone.type == WT_FORM;
  if (is_read_by_others(zone) || zone.user_zone < 0) return true;
  // Text of a user zone has its region from add_user_zones already, and a second one would double
  // it. In a WT_AUTO zone the text was found, not drawn, so it still needs one.
  return zone.user_zone < page.UserZoneCount() && page.UserZone(zone.user_zone).type == WT_AUTO;
}

void add_ocr_zones(CPage& page, const tagRECT& bounds, bool marks_only, POLY_LIST& tree) {
  for (int i = 0; i < page.OCRZoneCount(); ++i) {
    CZone& zone = page.OCRZone(i);
    if (!marks_only && !takes_part(page, zone)) continue;
    const bool is_foreign = !marks_only && is_read_by_others(zone);
    const bool is_ignored = marks_only || is_foreign || is_table_of_others(zone);
    // The intersection equals the rectangle just when it lies wholly on the page. A zone that
    // sticks out gets a null region, which also clears a pointer from an earlier run.
    const bool is_on_page = intersection(zone.rect, bounds) == zone.rect;
    POLY_REGN* const region = is_on_page ? add_region(zone, is_ignored ? i32{WT_IGNORE} : zone.type, tree) : nullptr;
    zone.region = region;
    if (region) region_set_flags(*region, POLY_REGN::HAS_ZONE);
    if (region && marks_only) region_set_flags(*region, POLY_REGN::FROM_ZONE);
    if (is_foreign || (zone.type != WT_FLOW && zone.type != WT_TABLE)) continue;
    // insert_zone_region has set KEEPS_BOX; text and found tables lose it again here, while a
    // user's own table keeps it.
    if (region) region_set_flags(*region, POLY_REGN::KEEPS_BOX, zone.type == WT_TABLE && zone.zflags & ZONE_FROM_USER);
    if (zone.type == WT_FLOW) page.DeleteOCRZone(i--);
  }
}

}  // namespace

void forget_ended_regions(CPage& page, const POLY_LIST& tree) {
  // Compares addresses without following the zone's pointer, because the region behind it may be
  // gone. Whoever ties a zone to a region must set HAS_ZONE as well, or the tie is cut here
  // although the region still stands.
  std::vector<const POLY_BASE*> standing;
  for (const POLY_BASE* top : tree)
    poly_tree_visit(*top, [&standing](const POLY_BASE& node) {
      const POLY_REGN* region = as_region(&node);
      if (region && region_test_flags(*region, POLY_REGN::HAS_ZONE)) standing.push_back(&node);
    });
  for (int i = 0; i < page.OCRZoneCount(); ++i)
    if (const POLY_BASE* region = page.OCRZone(i).region;
        region && std::ranges::find(standing, region) == standing.end())
      page.SetOCRZoneRegion(i, nullptr);
}

void AddUserAndGridZones(CPage& page, POLY_LIST& tree, POLY_LIST* colour_tree, u32 descriptor, bool zone_marks_only,
                         const u8* palette) {
  constexpr u32 MARKED_PAGE = 0x40101;  // holds nothing but pictures
  const tagSIZE size = page.GetImgSize(IMAGE_PAGE_PARSE);
  const tagRECT bounds{0, 0, size.cx, size.cy};
  // The root has to come first: insert_zone_region hangs zones below the front of the tree, and in
  // an empty tree the first zone would become the root itself.
  set_root_region_attributes(region_from_box(size.cx, size.cy, tree), zone_marks_only ? MARKED_PAGE : descriptor);
  add_user_zones(page, bounds, zone_marks_only, tree);
  add_ocr_zones(page, bounds, zone_marks_only, tree);
  if (colour_tree) add_color_regions(page, tree, *colour_tree, palette);
}

// --- Regions from zones ---

void zone_type_to_region(i32 zone_type, POLY_REGN& region) {
  const auto set = [&region](REGION_TYPE type, REGION_STATE text, REGION_STATE table, REGION_STATE other) {
    region.type = type;
    region.text_state = text, region.table_state = table, region.block_state = other;
  };
  const bool is_special_graphic = zone_type >= 128 && zone_type <= 255;
  // The states stand for text, table and other content, in that order. WT_IGNORE and types not
  // named here fall through to noise, so an unknown type closes its area.
  if (zone_type == WT_FLOW || zone_type == WT_FORM)
    set(TEXT_REGN, STATE_YES, STATE_NO, STATE_NO);
  else if (zone_type == WT_TABLE)
    set(TABLE_REGN, STATE_UNDECIDED, STATE_YES, STATE_NO);
  else if (zone_type == WT_GRAPHIC || is_special_graphic)
    set(GRAPHIC_REGN, STATE_NO, STATE_NO, STATE_YES);
  else if (zone_type == WT_AUTO)
    set(CONT_REGN, STATE_UNDECIDED, STATE_UNDECIDED, STATE_UNDECIDED);
  else
    set(NOISE_REGN, STATE_NO, STATE_NO, STATE_NO);
}

namespace {

bool lies_inside(const POLY_VECT& region, const POLY_BASE& node) {
  const POLY_VECT* around = as_polygon(&node);
  return around && vect_inside_vect(region, *around);
}

POLY_BASE* first_around(const POLY_VECT& region, const POLY_LIST& nodes) {
  for (POLY_BASE* node : nodes)
    if (lies_inside(region, *node)) return node;
  return nullptr;
}

// Moves the nodes that lie inside the region below it, in their order.
void take_what_lies_inside(POLY_REGN& region, POLY_LIST& nodes) {
  // remove() already moves on to the next node, so a further step would skip the one after a moved
  // node.
  for (DLIST_ITERATOR<POLY_BASE> it(nodes); !it.at_end();) {
    const POLY_VECT* polygon = as_polygon(*it);
    if (polygon && lies_inside(*polygon, region))
      poly_add_child(region, it.remove());
    else
      ++it;
  }
}

}  // namespace

void insert_region_below(std::unique_ptr<POLY_REGN> region, POLY_BASE& node) {
  // Goes down to the innermost region that encloses the new one. The start node is not tested, so
  // the caller has to make sure that it does enclose it.
  POLY_BASE* around = &node;
  while (POLY_BASE* inner = first_around(*region, around->children)) around = inner;
  // What lies inside must move before the region joins the list. If A holds tables T1 and T2 and
  // the new area surrounds T1, T1 moves below that area, and A ends up with T2 and the new area.
  take_what_lies_inside(*region, around->children);
  poly_add_child(*around, region.release());
}

void insert_zone_region(std::unique_ptr<POLY_REGN> region, const ZONE_ORIGIN& zone, POLY_LIST& tree, bool below_root) {
  zone_type_to_region(zone.type, *region);
  region_set_flags(*region, POLY_REGN::KEEPS_BOX);
  region->user_zone = zone.user_zone;
  region->zone_attr = zone.value;
  const bool nests = zone.type == WT_TABLE || zone.type == WT_AUTO || zone.type == WT_IGNORE;
  if (tree.empty()) {
    tree.append_at_end(region.release());
  } else if (!nests || below_root) {
    poly_add_child(*tree.front(), region.release());
  } else if (POLY_BASE* around = first_around(*region, tree)) {
    insert_region_below(std::move(region), *around);
  } else {
    take_what_lies_inside(*region, tree);
    tree.append_at_end(region.release());
  }
}

void insert_zone_outlines(POLY_LIST& outlines, const ZONE_ORIGIN& zone, POLY_LIST& tree) {
  // Ownership goes from the list to the pointer and on to the tree. Children of an outline are its
  // holes; they stay below it as noise, so the inside of a ring-shaped zone remains closed.
  while (POLY_BASE* node = outlines.pop_front()) {
    std::unique_ptr<POLY_REGN> outline(as_region(node));
    for (POLY_BASE* child : outline->children)
      if (POLY_REGN* hole = as_region(child)) zone_type_to_region(WT_IGNORE, *hole);
    insert_zone_region(std::move(outline), zone, tree, true);
  }
}

std::unique_ptr<POLY_REGN> new_rect_region(const I2BOX& box) {
  auto region = std::make_unique<POLY_REGN>();
  vect_set_box(*region, box);
  return region;
}

// --- After the parse ---

void ValidateGriddedTable(CPage& page, const std::vector<POLY_REGN*>& nontext_blocks) {
  // Tests the picture's box, not its outline, and one picture must hold the whole table: a table
  // that lies half in each of two neighbours stays.
  const auto lies_in_picture = [&](const tagRECT& table) {
    return std::ranges::any_of(nontext_blocks, [&table](const POLY_REGN* block) {
      const bool is_picture = block->type == GRAPHIC_REGN || block->type == PICTURE_REGN;
      return is_picture && intersection(table, to_rect(block->box)) == table;
    });
  };
  for (int i = 0; i < page.OCRZoneCount();) {
    const CZone& zone = page.OCRZone(i);
    const bool goes = zone.type == WT_TABLE && !(zone.zflags & ZONE_FROM_USER) && lies_in_picture(zone.rect);
    // After a deletion the next zone has taken index i, so the index stands still. A refused
    // deletion must move it on, or the loop would not end.
    if (!goes || !page.DeleteOCRZone(i)) ++i;
  }
}

void set_tablezone_colors(CPage& page, const POLY_LIST& colour_tree, const u8* palette) {
  std::vector<int> uncoloured;
  for (int i = 0; i < page.OCRZoneCount(); ++i)
    if (page.OCRZone(i).type == WT_TABLE && page.OCRZone(i).colour >= NO_COLOUR) uncoloured.push_back(i);
  if (uncoloured.empty() || !palette) return;

  std::vector<const POLY_VECT*> areas;  // each ahead of those inside it
  for (const POLY_BASE* top : colour_tree)
    poly_tree_visit(*top, [&areas](const POLY_BASE& node) {
      if (const POLY_VECT* area = as_polygon(&node); area && poly_color(node) < POLY_NO_COLOR) areas.push_back(area);
    });
  // From the back, an inner area comes before the one around it, so a table gets the colour of the
  // innermost area that covers enough of it. It then leaves the list, and the outer area cannot
  // recolour it.
  for (const POLY_VECT* area : areas | std::views::reverse) {
    std::vector<tagRECT> rects;
    std::erase_if(uncoloured, [&](int i) {
      const tagRECT& table = page.OCRZone(i).rect;
      if (intersection(table, to_rect(area->box)).is_empty()) return false;
      if (rects.empty()) rects = polygon_rectangles(*area);
      // Worked out in 64 bits, because the product times 9 could overflow 32. A table of 100 x 50
      // gives 5000 * 9 / 10 = 4500: an overlap of 4500 falls short, 4501 is enough.
      const i64 nine_tenths = i64{table.width()} * table.height() * 9 / 10;
      if (rect_list_overlap_area(rects, {&table, 1}) <= nine_tenths) return false;
      const u8* colour = palette + 3 * poly_color(*area);
      page.SetOCRZoneColor(i, colour[0], colour[1], colour[2]);
      return true;
    });
  }
}

void set_default_zone_colors(CPage& page) {
  constexpr u32 WHITE = 0xffffff, BLACK = 0;
  if (page.GetPageColor() < NO_COLOUR) return;
  for (int i = 0; i < page.OCRZoneCount(); ++i) {
    const CZone& zone = page.OCRZone(i);
    // A zone that has a colour keeps it, so set_tablezone_colors belongs before this call.
    // Pictures stay without one.
    if (zone.type != WT_GRAPHIC && zone.colour >= NO_COLOUR)
      page.SetOCRZoneColor(i, zone.zflags & ZONE_INVERSE ? BLACK : WHITE);
  }
  page.SetPageColor(BLACK);
}

void fill_outside_user_zones(CPage& page, u32 descriptor) {
  constexpr i32 MADE_ZONE = 16;  // filling method
  if ((descriptor & KINDS) != ZONES_ONLY || page.UserZoneCount() == 0) return;
  const tagSIZE size = page.GetImgSize(IMAGE_OCR);
  const tagRECT bounds{0, 0, size.cx, size.cy};
  std::vector<tagRECT> known;
  for (int i = 0; i < page.UserZoneCount(); ++i) {
    const CZone& zone = page.UserZone(i);
    if (zone.type == WT_IGNORE) continue;
    for (const tagRECT& rect : zone.rects) {
      if (intersection(rect, bounds) != rect) break;
      known.push_back(rect);
    }
  }
  // On a 1000 x 800 page with one user zone over the top 300 rows, the area from row 300 to 800 is
  // filled. The module number lets drop_found_zones remove these zones before another run.
  for (const tagRECT& rest : rect_without(bounds, known))
    page.InsertOCRZone(page.OCRZoneCount(),
                       {.rect = rest, .type = WT_IGNORE, .filling_method = MADE_ZONE, .module = ENGINE_MODULE});
}

bool frame_matches_rect(const CPage& page, const tagRECT& rect) {
  constexpr i32 REACH_DIVISOR = 30;  // of an inch
  tagSIZE dpi;
  GetImgDPI(page, IMAGE_PAGE_PARSE, dpi);
  // At 300 dpi the reach is 10 pixels, and the comparison is strict: an edge 9 pixels off matches,
  // one 10 off does not. The horizontal resolution serves both directions.
  const auto is_near = [reach = dpi.cx / REACH_DIVISOR](i32 a, i32 b) { return std::abs(a - b) < reach; };
  for (int i = 0; i < page.FrameCount(); ++i) {
    const tagRECT& frame = page.Frame(i).rect;
    if (is_near(frame.left, rect.left) && is_near(frame.top, rect.top) && is_near(frame.right, rect.right) &&
        is_near(frame.bottom, rect.bottom))
      return true;
  }
  return false;
}

}  // namespace zenk
