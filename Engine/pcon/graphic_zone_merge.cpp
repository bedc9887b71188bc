/*
 * Replaces overlapping picture zones, pair by pair, with new zones, one for each connected piece
 * of what the two cover. After each replacement the search starts again from the first zone,
 * because the zone numbers have shifted. Letters are given their new zone before the old zones are
 * deleted. Trimming works apart from this and changes only a zone's list of rectangles.
 */
#include "Engine/pcon/graphic_zone_merge.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "Core/ocrclass/records/vector_polygon.h"
#include "Core/ocrclass/regions/rectangle_union.h"
#include "Engine/pcon/rectangles/polygon_rectangles.h"

namespace zenk {

namespace {

// The user's own zones stay as he drew them, unless he drew a picture.
bool may_change(const CPage& page, const CZone& zone) {
  constexpr i32 USERS_PICTURE = 3;
  if (zone.type != WT_GRAPHIC) return false;
  // A number outside the page's list, negative or too high, means that there is no user zone to
  // respect. Both cases must be ruled out before UserZone is asked.
  return zone.user_zone < 0 || zone.user_zone >= page.UserZoneCount() ||
         page.UserZone(zone.user_zone).type == USERS_PICTURE;
}

bool overlap(const CZone& a, const CZone& b) {
  // The enclosing rectangles are a quick first test. Two L-shaped zones can pass it although none
  // of their rectangles meet.
  if (intersection(a.rect, b.rect).is_empty()) return false;
  return std::ranges::any_of(a.rects, [&](const tagRECT& r) {
    return std::ranges::any_of(b.rects, [&](const tagRECT& other) { return !intersection(r, other).is_empty(); });
  });
}

std::vector<std::vector<tagRECT>> connected_parts(const CZone& a, const CZone& b) {
  std::vector<I2BOX> boxes;
  for (const CZone* zone : {&a, &b})
    for (const tagRECT& rect : zone->rects) boxes.push_back(to_box(rect));
  std::vector<std::vector<tagRECT>> parts;
  for (const POLY_BASE* outline : rect_union_outlines(boxes))
    if (const POLY_VECT* polygon = as_polygon(outline)) parts.push_back(polygon_rectangles(*polygon));
  return parts;
}

// Both zones go; their letters come to the new one that holds their centre, else to the first.
void replace(CPage& page, int i, int j) {
  // A copy, as zones are inserted while it is still needed.
  const CZone old = page.OCRZone(i);
  const std::vector<std::vector<tagRECT>> parts = connected_parts(old, page.OCRZone(j));
  const int first = page.OCRZoneCount();
  for (const std::vector<tagRECT>& rects : parts) {
    CZone zone = old;
    zone.SetRects(rects);
    page.InsertOCRZone(page.OCRZoneCount(), zone);
  }
  for (LETTER& letter : page.GetLetters().letters()) {
    if (letter.zone != i && letter.zone != j) continue;
    const i32 x = letter.left + letter.width / 2, y = letter.top + letter.height / 2;
    int owner = first;
    while (owner < page.OCRZoneCount() && !page.OCRZone(owner).PntInZone(x, y)) ++owner;
    letter.zone = static_cast<u16>(owner < page.OCRZoneCount() ? owner : first);
  }
  // j is the higher number, so deleting it first leaves i valid.
  delete_zone(page, j, ZONE_LETTERS::KEEP);
  delete_zone(page, i, ZONE_LETTERS::KEEP);
}

bool merge_one_pair(CPage& page) {
  for (int i = 0; i < page.OCRZoneCount(); ++i) {
    if (!may_change(page, page.OCRZone(i))) continue;
    for (int j = i + 1; j < page.OCRZoneCount(); ++j)
      if (may_change(page, page.OCRZone(j)) && overlap(page.OCRZone(i), page.OCRZone(j))) {
        replace(page, i, j);
        return true;
      }
  }
  return false;
}

}  // namespace

void merge_overlapping_graphic_zones(CPage& page) {
  while (merge_one_pair(page)) {
  }
}

void trim_hairline_zone_rects(CPage& page) {
  constexpr i32 HAIR = 4;  // pixels
  for (int i = 0; i < page.OCRZoneCount(); ++i) {
    if (!may_change(page, page.OCRZone(i))) continue;
    std::vector<tagRECT> rects = page.OCRZone(i).rects;
    const std::size_t all = rects.size();
    // One rectangle must remain: of heights 3 and 20 the 3 goes, while a lone 3 stays.
    if (rects.size() > 1 && rects.back().height() < HAIR) rects.pop_back();
    if (rects.size() > 1 && rects.front().height() < HAIR) rects.erase(rects.begin());
    if (rects.size() < all) page.SetOCRZoneLayout(i, rects);
  }
}

}  // namespace zenk
