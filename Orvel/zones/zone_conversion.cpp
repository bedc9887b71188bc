/*
 * Writes the regions of a finished parse back to the page as OCR zones. zconv_blocks_to_zones lets
 * regions inherit their user zone, completes the zones that others read, then handles text,
 * tables, turned text and pictures, and sorts at the end. Most of this goes through
 * zone_from_region, which appends a zone or fills in an existing one from its region. The steps
 * depend on their order, because they pass on the VERTICAL_TEXT mark of a region and use zone
 * indexes that sorting changes.
 */
#include "Orvel/zones/zone_conversion.h"

#include <algorithm>
#include <numeric>
#include <optional>

#include "Core/debug/debug_image.h"
#include "Core/debug/outline_views.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/regions/region_tree.h"
#include "Engine/pcon/rectangles/polygon_rectangles.h"
#include "Engine/pparse/records/decomp_flags.h"
#include "host/base/log.h"
#include "host/base/settings.h"
#include "host/image/debug_window.h"
#include "host/image/image_ops.h"
#include "host/page/page_descriptor.h"
#include "thresholds/job_thresholds.h"

namespace zenk {

namespace {

constexpr int NEW_ZONE = -1;

enum RETAIN_COLOUR : i32 { RETAIN_NONE = 0, RETAIN_COLOURS = 1 };

// drop_found_zones goes by this module number; a new zone with neither it nor ZONE_MADE_FROM_USER
// would outlive the next run.
CZone blank_zone() { return {.module = ENGINE_MODULE}; }

struct Conversion {
  CPage& page;
  const ZONE_SOURCE& source;
  const CImage& image;
  i32 retain_colour = RETAIN_NONE;
  bool finds_rotated_text = false;
};

// --- Order ---

// A region without a user zone belongs to that of the nearest one around it.
void inherit_user_zone(POLY_REGN& region, u32 keeps_order) {
  // The walk starts at the region itself, so one that has a user zone stays as it is. Otherwise
  // the nearest region above that has one passes on its index, and its reading order too, unless
  // the given flags shield the region's own.
  const POLY_BASE* node = &region;
  while (node && !(as_region(node) && as_region(node)->user_zone >= 0)) node = node->parent;
  if (!node || node == &region) return;
  const POLY_REGN& around = *as_region(node);
  region.user_zone = around.user_zone;
  if (!region_test_flags(region, keeps_order)) region.reading_order = around.reading_order;
}

// Equal ones stay as they are.
void sort_zones(CPage& page) {
  std::vector<int> sorted(static_cast<std::size_t>(page.OCRZoneCount()));  // which zone comes to each place
  std::iota(sorted.begin(), sorted.end(), 0);
  std::ranges::stable_sort(sorted, {}, [&page](int i) { return page.OCRZone(i).order; });
  for (int place = 0; place < page.OCRZoneCount(); ++place) {
    // Orders 30, 10, 20 give sorted = 1, 2, 0. Place 0 swaps with 1, then place 1 with 2. Place 2
    // wants zone 0, which has been swapped away: sorted[0] leads to 1 and sorted[1] to 2, where it
    // now stands, so no swap is left.
    int from = sorted[place];
    while (from < place) from = sorted[from];  // it has moved since
    if (from != place) page.SwapOCRZones(place, from);
  }
}

// --- Single zones ---

void set_colour(const Conversion& job, int index, const POLY_REGN& region) {
  constexpr u32 MIXED = 0x2000000;
  CPage& page = job.page;
  const i32 colour = poly_color(region);
  // On an inverted page the sense flips: a region marked inverse counts as normal there, and an
  // unmarked one as inverse.
  const bool is_inverse = region_test_flags(region, POLY_REGN::INVERSE) != (page.GetInversion() != 0);
  if (job.retain_colour == RETAIN_COLOURS && colour < POLY_NO_COLOR) {
    const u8 grey[3] = {static_cast<u8>(colour), static_cast<u8>(colour), static_cast<u8>(colour)};
    const u8* rgb = job.source.palette ? job.source.palette + 3 * colour : grey;
    page.SetOCRZoneColor(index, rgb[0], rgb[1], rgb[2]);
  } else if (job.retain_colour != RETAIN_NONE && !page.GetImage(IMAGE_PDF_INPUT)) {
    const u8 tone = is_inverse ? 0 : 255;
    page.SetOCRZoneColor(index, tone, tone, tone);
  }
  // Has to come last, since it overrides the white or black that may just have been set. It
  // applies whatever the colour setting says.
  if (colour == POLY_MIXED_COLOR) {
    page.SetOCRZoneColor(index, MIXED);
    page.SetOCRZoneZflags(index, ZONE_MIXED_COLOUR, true);
  }
}

// What zones of every kind take from their region.
void set_origin(CPage& page, int index, const POLY_REGN& region) {
  if (region.user_zone >= 0 && region.user_zone < page.UserZoneCount()) {
    const CZone& user_zone = page.UserZone(region.user_zone);
    // What is found inside a WT_AUTO zone does not count as the user's own. The flag has
    // consequences: ValidateGriddedTable spares tables that carry it.
    if (user_zone.type != WT_AUTO) page.SetOCRZoneZflags(index, ZONE_FROM_USER, true);
    if (!user_zone.field_name.empty()) page.OCRZone(index).field_name = user_zone.field_name;
  }
  page.SetOCRZoneSection(index, static_cast<u8>(region.zone_seq));
  page.SetOCRZoneUserZoneIndex(index, region.user_zone);
  // A region of a user zone that has no number of its own takes the zone's index as its place.
  page.SetOCRZoneOrder(index, region.reading_order >= 0 ? region.reading_order : region.user_zone);
  if (region_test_flags(region, POLY_REGN::FROM_TAGS)) page.SetOCRZoneZflags(index, ZONE_FROM_TAGS, true);
}

// Fills in a zone, or makes it from the template. False when the host refuses it.
bool zone_from_region(const Conversion& job, POLY_REGN& region, int index, const CZone& zone = {}) {
  CPage& page = job.page;
  // The template counts for a new zone alone; an existing one keeps its type and rectangles. The
  // flags below are set but not cleared, so it keeps those it had as well.
  if (index == NEW_ZONE) {
    index = page.OCRZoneCount();
    if (!page.InsertOCRZone(index, zone)) return false;
  }
  set_origin(page, index, region);
  if (region_test_flags(region, POLY_REGN::WHOLE_PARAGRAPH)) page.SetOCRZoneZflags(index, ZONE_WHOLE_PARAGRAPH, true);
  if (region_test_flags(region, POLY_REGN::TABLE_CELL)) page.SetOCRZoneZflags(index, ZONE_TABLE_CELL, true);
  if (region_test_flags(region, POLY_REGN::INVERSE) != (page.GetInversion() != 0))
    page.SetOCRZoneZflags(index, ZONE_INVERSE, true);
  set_colour(job, index, region);
  page.SetOCRZoneRegion(index, &region);
  return true;
}

// The region's area as rectangles, clipped to the page. What lies outside is an empty one.
std::vector<tagRECT> clipped_rects(const Conversion& job, const POLY_REGN& region) {
  // Empty rectangles stay in the list because callers treat them differently: add_text_zone drops
  // them, graphic_zones_from_blocks gives up the block, and add_rotated_text tests no letters.
  std::vector<tagRECT> rects = polygon_rectangles(region);
  for (tagRECT& rect : rects) rect = intersection(rect, job.image.bounds());
  return rects;
}
bool is_outside(const tagRECT& rect) { return rect.is_empty(); }

// --- Text ---

// Whether text that stands upright runs up or down the page: WT_LEFTTEXT or WT_RIGHTTEXT, if its letters tell.
std::optional<i32> rotated_text_type(const Conversion& job, const tagRECT& rect) {
  constexpr int QUARTER_TURN_RIGHT = 2, UPRIGHT = 1, UPSIDE_DOWN = 3;
  CImage turned;
  i32 rotation = 0;
  // Text that runs up the page has the tops of its letters to the left, so a quarter turn to the
  // right makes it upright; text that runs down comes out upside down. Another result, or a failed
  // turn or test, gives no type.
  if (!job.image.RotateImageArea(turned, &rect, QUARTER_TURN_RIGHT) ||
      ImageOrientDetect(&job.page, turned, 1000, rotation, 1) != ERR_OK)
    return std::nullopt;
  if (rotation == UPRIGHT) return WT_LEFTTEXT;
  return rotation == UPSIDE_DOWN ? std::optional<i32>(WT_RIGHTTEXT) : std::nullopt;
}

bool makes_text_zone(const Conversion& job, const POLY_REGN& region) {
  if (region.type != TEXT_REGN || region.box.is_empty()) return false;
  if (!job.source.keep_table_text && region_find_child_of_type(region, TABLE_REGN)) return false;
  if (region.user_zone < 0 || region.user_zone >= job.page.UserZoneCount()) return true;
  const i32 user_type = job.page.UserZone(region.user_zone).type;
  // The user's tables and forms are on the page as OCR zones already, so a further zone would
  // double them; cells are the exception. This relies on inherit_user_zone having run.
  const bool is_made_already = user_type == WT_TABLE || user_type == WT_FORM;
  return !is_made_already || region_test_flags(region, POLY_REGN::TABLE_CELL);
}

void add_text_zone(const Conversion& job, POLY_REGN& region) {
  constexpr u16 LOW_FLAGS = 3, SURE_TEXT = 0x80;
  std::vector<tagRECT> rects = clipped_rects(job, region);
  std::erase_if(rects, is_outside);
  if (rects.empty()) return;
  CZone zone = blank_zone();
  if (region.user_zone >= 0 && region.user_zone < job.page.UserZoneCount()) {
    // What is not overwritten below carries over from the user's zone, its module number included.
    // The new options are therefore what drop_found_zones can recognise the zone by.
    zone = job.page.UserZone(region.user_zone);
    zone.options = ZONE_MADE_FROM_USER;
    if (zone.type != WT_VERTTEXT) zone.type = WT_FLOW;
  }
  zone.SetRects(rects);
  // Clears the two lowest bits and keeps the others: 0x13 becomes 0x10, or 0x90 when text of
  // tables is kept.
  zone.flags16 = static_cast<u16>((zone.flags16 & ~LOW_FLAGS) | (job.source.keep_table_text ? SURE_TEXT : 0));
  zone.value_b = region.zone_attr;
  const bool is_vertical = region_test_flags(region, POLY_REGN::VERTICAL_TEXT);
  // When the run handles vertical text, the type is settled at once. Otherwise the letters are
  // tested, except in a user zone, whose type stands. Vertical text that is still WT_FLOW after
  // that is marked as possibly turned, on the last zone, where zone_from_region has just appended
  // it.
  if (is_vertical && job.source.flags & DECOMP_VERTICAL) {
    zone.type = WT_VERTTEXT;
  } else if (is_vertical && job.finds_rotated_text && region.user_zone < 0) {
    zone.type = rotated_text_type(job, zone.rect).value_or(zone.type);
  }
  zone.SetSeq(region.zone_seq);
  if (zone_from_region(job, region, NEW_ZONE, zone) && is_vertical && zone.type == WT_FLOW)
    job.page.SetOCRZoneZflags(job.page.OCRZoneCount() - 1, ZONE_MAY_BE_TURNED, true);
}

// --- All other blocks ---

// Table finding has made the zone already.
void fill_table_zone(const Conversion& job, POLY_REGN& region) {
  // The region pointer identifies the table's zone; a table region that no zone names adds
  // nothing.
  for (int i = 0; i < job.page.OCRZoneCount(); ++i)
    if (const CZone& zone = job.page.OCRZone(i); zone.type == WT_TABLE && zone.region == &region) {
      zone_from_region(job, region, i);
      return;
    }
}

// A picture that may be text running up or down the page. When it is none, it loses the mark.
void add_rotated_text(const Conversion& job, POLY_REGN& region) {
  const std::vector<tagRECT> rects = clipped_rects(job, region);
  const std::optional<i32> type =
      rects.size() == 1 && !is_outside(rects[0]) ? rotated_text_type(job, rects[0]) : std::nullopt;
  if (type) {
    CZone zone = blank_zone();
    zone.type = *type;
    zone.SetRects(rects);
    zone.value_b = region.zone_attr;
    zone_from_region(job, region, NEW_ZONE, zone);
  } else {
    // Clearing the mark lets graphic_zones_from_blocks make a picture zone later. While the mark
    // stays, that function skips the region, so the area does not get both a text and a picture
    // zone.
    region_set_flags(region, POLY_REGN::VERTICAL_TEXT, false);
  }
}

bool is_picture(const POLY_REGN& region) { return region.type == GRAPHIC_REGN || region.type == PICTURE_REGN; }

// One that reaches out of the page with a whole part makes no zone.
void graphic_zones_from_blocks(const Conversion& job) {
  for (const POLY_REGN* region : job.source.nontext_blocks) {
    const bool is_text = job.finds_rotated_text && region_test_flags(*region, POLY_REGN::VERTICAL_TEXT);
    if (!is_picture(*region) || is_text) continue;
    const std::vector<tagRECT> rects = clipped_rects(job, *region);
    if (rects.empty() || std::ranges::any_of(rects, is_outside)) continue;
    CZone zone = blank_zone();
    zone.type = WT_GRAPHIC;
    zone.SetRects(rects);
    const int index = job.page.OCRZoneCount();
    if (!job.page.InsertOCRZone(index, zone)) continue;
    set_origin(job.page, index, *region);
    if (region_test_flags(*region, POLY_REGN::VERTICAL_TEXT))
      job.page.SetOCRZoneZflags(index, ZONE_MAY_BE_TURNED, true);
  }
}

// --- Zones that came with the page ---

// Others read them; page parse has left them alone.
void fill_zones_of_others(const Conversion& job) {
  for (int i = 0; i < job.page.OCRZoneCount(); ++i) {
    const CZone& zone = job.page.OCRZone(i);
    const bool is_turned = zone.type == WT_LEFTTEXT || zone.type == WT_RIGHTTEXT;
    const bool is_marked = job.source.flags & DECOMP_ZONE_MARKS && (zone.type == WT_FLOW || zone.type == WT_VERTTEXT);
    // Zones kept out of the parse have a noise region, as zone_type_to_region gives for WT_IGNORE.
    // The pointer is followed here, so ended regions must have been cleared from the zones before.
    POLY_REGN* region = as_region(zone.region);
    if ((is_turned || is_marked) && region && (region->type == NOISE_REGN || region->type == IGNORE_REGN))
      zone_from_region(job, *region, i);
  }
}

}  // namespace

void number_blocks(const POLY_LIST& tree, i32 first) {
  for (POLY_BASE* top : tree)
    poly_tree_visit(*top, [&first](POLY_BASE& node) {
      // The count runs on from one top node to the next, and the region of a user zone uses up no
      // number.
      POLY_REGN* region = as_region(&node);
      const bool is_found = region && region->user_zone < 0;
      if (is_found) region->reading_order = first++;
      return is_found;
    });
}

void drop_found_zones(CPage& page) {
  // Goes from the back, so a deletion does not move zones still to be visited. The copies from
  // copy_user_zone go as well, so this belongs before AddUserAndGridZones, not after it.
  for (int i = page.OCRZoneCount(); i-- > 0;) {
    const CZone& zone = page.OCRZone(i);
    if (zone.module == ENGINE_MODULE || zone.options & ZONE_MADE_FROM_USER) page.DeleteOCRZone(i);
  }
}

RECERR zconv_blocks_to_zones(CPage& page, const ZONE_SOURCE& source) {
  constexpr const char* FIND_ROTATED_TEXT = "Kernel.Decomp.FindRotatedText";
  if (source.descriptor & FORM_PAGE) return ERR_OK;
  CImage* image = nullptr;
  if (const RECERR code = ImgGetImg(&page, IMAGE_PAGE_PARSE, image)) return code;
  if (!image) return zTorSetError(ERR_NO_IMAGE, __FILE__, __LINE__);
  if (zconv_debug_displayzones) show_block_list("ZConv: block_list", source.text_blocks, source.nontext_blocks);

  Conversion job{.page = page, .source = source, .image = *image};
  zTorGetRetainColor(kGetSID(), job.retain_colour);
  i32 finds_rotated_text = 0;
  if (!(source.flags & DECOMP_OWN_TABLES))
    zTorSettingGetInt(kGetSID(), zTorSettingGetHandle(FIND_ROTATED_TEXT), finds_rotated_text);
  job.finds_rotated_text = finds_rotated_text != 0;

  // Table cells keep their own reading order; otherwise the cells of a user's table would share
  // the number of the region around them.
  for (POLY_REGN* region : source.text_blocks) inherit_user_zone(*region, POLY_REGN::FROM_TAGS | POLY_REGN::TABLE_CELL);
  for (POLY_REGN* region : source.nontext_blocks) inherit_user_zone(*region, POLY_REGN::FROM_TAGS);

  fill_zones_of_others(job);
  for (POLY_REGN* region : source.text_blocks)
    if (makes_text_zone(job, *region)) add_text_zone(job, *region);
  for (POLY_REGN* region : source.nontext_blocks) {
    if (region->type == TABLE_REGN) fill_table_zone(job, *region);
    const bool may_be_text = is_picture(*region) && region_test_flags(*region, POLY_REGN::VERTICAL_TEXT);
    if (job.finds_rotated_text && may_be_text && !region->box.is_empty()) add_rotated_text(job, *region);
  }
  graphic_zones_from_blocks(job);
  // Sorting waits until the end because the steps above append zones and use their indexes. A zone
  // that the host refused is simply absent, and the result is still ERR_OK.
  sort_zones(page);
  return ERR_OK;
}

constexpr i32 TEXT = 7, TABLE = 3, PICTURE = 5;  // colours

void show_block_list(const char* title, std::span<POLY_REGN* const> text_blocks,
                     std::span<POLY_REGN* const> nontext_blocks) {
  const std::unique_ptr<MANWIN> window = create_image_window(title);
  if (!window) return;
  const auto show = [&window](const POLY_REGN& region, int colour) {
    display_outline(region, *window, colour);
    window->text_color(colour);
    window->move(region.box.x0, region.box.y0);
    window->text(region_type_label(region.type));
  };
  for (const POLY_REGN* region : text_blocks) show(*region, region->type == TEXT_REGN ? TEXT : TABLE);
  for (const POLY_REGN* region : nontext_blocks) show(*region, is_picture(*region) ? PICTURE : TABLE);
  window->update();
}

}  // namespace zenk
