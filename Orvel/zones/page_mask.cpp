/*
 * Blanks those parts of a page image that the user's zones keep out of the parse, and builds a
 * second mask that says where rule lines may be looked for. Plain cases are answered before masks
 * are built, such as one zone over the whole page. Otherwise zones are first cut out of both masks
 * and wanted ones are then put back, so the order of these steps decides who wins where zones
 * overlap. At the end the parse mask is applied to the image itself, while the mask for rules is
 * handed to the caller.
 */
#include "Orvel/zones/page_mask.h"

#include <algorithm>

#include "Core/debug/debug_image.h"
#include "Engine/pparse/records/decomp_flags.h"
#include "host/image/debug_window.h"
#include "host/image/image_ops.h"
#include "host/page/page_descriptor.h"
#include "host/page/recognition.h"
#include "thresholds/zone_thresholds.h"

namespace zenk {

namespace {

constexpr u32 NO_LINES_OUTSIDE_ZONES = 0x10000;  // DECOMP_FLAG

bool is_for_others(i32 type) {
  return type == WT_GRAPHIC || type == WT_IGNORE || type == WT_LEFTTEXT || type == WT_RIGHTTEXT;
}

// The page image and the mask for the search for rules, while zones are cut out of them.
struct ZoneMasks {
  CImage parsed, lines;
  bool searches_lines = true;
  bool has_forms = false;

  bool create(const CImage& page) {
    return parsed.Create(page.width, page.height, page.x_res, page.y_res, 1) &&
           lines.Create(page.width, page.height, page.x_res, page.y_res, 1);
  }
};

void start_masks(ZoneMasks& masks, u32 descriptor, u32 flags) {
  masks.searches_lines = !(flags & NO_LINES_OUTSIDE_ZONES);
  const bool is_unlined = descriptor & FORM_PAGE || (!zconv_retainrulelines && (descriptor & TABLE_KIND) == NO_TABLES);
  if ((descriptor & KINDS) == ZONES_ONLY || is_unlined) masks.searches_lines = false;
  // Both masks stay as they were created here, so that add_user_zones alone decides what is
  // parsed.
  if ((descriptor & KINDS) == ZONES_ONLY) return;
  masks.parsed.SetRect(nullptr);
  // An unlined page is still parsed as a whole, but its mask for rules gets nothing except the
  // zones that are added later.
  if (!is_unlined) masks.lines.SetRect(nullptr);
}

void cut_user_zones(CPage& page, const tagRECT& bounds, ZoneMasks& masks) {
  for (int i = 0; i < page.UserZoneCount(); ++i) {
    const CZone& zone = page.UserZone(i);
    if (!is_usable(zone, bounds)) continue;
    const bool has_no_rules =
        zone.type == WT_FLOW || zone.type == WT_GRAPHIC || zone.type == WT_IGNORE || zone.type == WT_FORM;
    for (const tagRECT& rect : sound_rects(zone)) {
      if (is_for_others(zone.type)) masks.parsed.ClearRect(&rect);
      if (has_no_rules && masks.searches_lines) masks.lines.ClearRect(&rect);
    }
  }
}

// Zones to be parsed win over others that they overlap.
void add_user_zones(CPage& page, const tagRECT& bounds, ZoneMasks& masks) {
  for (int i = 0; i < page.UserZoneCount(); ++i) {
    const CZone& zone = page.UserZone(i);
    masks.has_forms |= zone.type == WT_FORM;
    if (zone.type == WT_FORM || !is_usable(zone, bounds)) continue;
    // A table zone that already carries its table adds nothing to the mask for rules.
    const bool may_have_rules = zone.type == WT_AUTO || (zone.type == WT_TABLE && !zone.table);
    for (const tagRECT& rect : sound_rects(zone)) {
      if (!is_for_others(zone.type)) masks.parsed.SetRect(&rect);
      if (!may_have_rules) continue;
      masks.lines.SetRect(&rect);
      // One such zone turns the search on again, even where start_masks has turned it off for the
      // page.
      masks.searches_lines = true;
    }
  }
}

void cut_host_marks(CPage& page, const tagRECT& bounds, ZoneMasks& masks) {
  for (int i = 0; i < page.OCRZoneCount(); ++i) {
    const CZone& zone = page.OCRZone(i);
    for (const tagRECT& rect : zone.rects)
      if (const tagRECT part = intersection(rect, intersection(zone.rect, bounds)); !part.is_empty())
        masks.lines.ClearRect(&part);
  }
}

void show_masks(const CImage& image, const PageMask& mask) {
  const auto show = [](const char* title, const CImage& shown) {
    if (const auto window = MANWIN::create_window(title, {0, 0, shown.width, shown.height})) window->image(0, 0, shown);
  };
  show("Pageparse image", image);
  if (!mask.lines.empty()) show("Mask image", mask.lines);
}

// The type of the one user zone that covers the whole page; -1: there is none.
i32 whole_page_zone(CPage& page, const tagRECT& bounds) {
  if (page.UserZoneCount() != 1) return -1;
  const CZone& zone = page.UserZone(0);
  // Two halves that cover the page together do not count; it takes a single rectangle equal to the
  // bounds.
  return zone.rects.size() == 1 && zone.rects[0] == bounds ? zone.type : -1;
}

}  // namespace

// A zone that sticks out is refused as a whole, not clipped: on a page 1000 wide, a right edge of
// 1001 is enough.
bool is_usable(const CZone& zone, const tagRECT& page_bounds) {
  return !zone.rect.is_empty() && intersection(zone.rect, page_bounds) == zone.rect;
}

// The span points into the zone, so it must not outlive a change of its rectangles. If the second
// of three reaches out, only the first is returned, even when the third is sound.
std::span<const tagRECT> sound_rects(const CZone& zone) {
  const auto reaches_out = [&zone](const tagRECT& rect) {
    return rect.left > rect.right || rect.top > rect.bottom || intersection(rect, zone.rect) != rect;
  };
  return {zone.rects.begin(), std::ranges::find_if(zone.rects, reaches_out)};
}

bool prepare_pageparse_mask(CImage& image, CPage& page, u32 descriptor, u32 flags, PageMask& mask) {
  mask = {};
  ZoneMasks masks;
  const bool is_form_page = descriptor & FORM_PAGE;
  const bool has_host_marks = flags & DECOMP_ZONE_MARKS;
  if (page.UserZoneCount() == 0 && (!has_host_marks || page.OCRZoneCount() == 0)) {
    if (!is_form_page) {
      mask.searches_lines = (descriptor & KINDS) != ZONES_ONLY;
      return mask.searches_lines;
    }
    // A form page goes on even without zones, because the form filter below still has to run.
    masks.has_forms = true;
  }
  const i32 only_type = whole_page_zone(page, image.bounds());
  if (only_type == WT_GRAPHIC || only_type == WT_IGNORE) {
    mask.searches_lines = false;
    return only_type == WT_GRAPHIC;
  }
  // The image stays as it is, and the fresh mask means that rules are searched everywhere.
  if (only_type >= 0 && only_type != WT_FORM) return true;

  if (!masks.create(image)) return true;
  start_masks(masks, descriptor, flags);
  cut_user_zones(page, image.bounds(), masks);
  add_user_zones(page, image.bounds(), masks);
  if (has_host_marks && masks.searches_lines) cut_host_marks(page, image.bounds(), masks);

  // This must come before AndImgs, where the parse mask is used for the last time.
  if (masks.has_forms) ImgFormFilterOCRInterestArea(image, page, masks.parsed);
  AndImgs(image, masks.parsed);
  ImgFormFieldZonesCleanup(image, page);
  mask.searches_lines = masks.searches_lines;
  // An empty mask stands for the whole page, so a caller has to look at searches_lines before it
  // reads this one.
  if (masks.searches_lines) mask.lines = std::move(masks.lines);
  if (zconv_debug_displaytempimage) show_masks(image, mask);
  return true;
}

}  // namespace zenk
