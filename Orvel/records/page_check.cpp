/*
 * Tests in debug builds that the links between a page's records still hold. check_page goes from
 * the engine's text to the zones and then to the letters, and hands the name of the step to each
 * check. Nothing is changed on the way.
 */
#include "Orvel/records/page_check.h"

#ifndef NDEBUG

#include <algorithm>
#include <unordered_set>

#include "Core/ocrclass/regions/tree_check.h"
#include "Orvel/records/page_context.h"

namespace zenk {

namespace {

I2BOX box_of(const tagRECT& rect) {
  return {clamp_i16(rect.left), clamp_i16(rect.top), clamp_i16(rect.right), clamp_i16(rect.bottom)};
}

// Collects the addresses of all nodes in the tree. A zone's pointer can then be looked up without
// being followed, which matters when its region has been deleted.
std::unordered_set<const POLY_BASE*> nodes_of(const LocateOrvelCtx& context) {
  std::unordered_set<const POLY_BASE*> nodes;
  for (const POLY_BASE* top : context.outline_tree)
    poly_tree_visit(*top, [&nodes](const POLY_BASE& node) { nodes.insert(&node); });
  return nodes;
}

void check_zones(CPage& page, const char* step) {
  // Without a context the set is empty, so a zone that still names a region is reported.
  const auto nodes = page.engine_ctx ? nodes_of(*page.engine_ctx) : std::unordered_set<const POLY_BASE*>();
  for (int i = 0; i < page.OCRZoneCount(); ++i) {
    const CZone& zone = page.OCRZone(i);
    check_record(!zone.region || nodes.contains(zone.region), step, "a zone names a region that is gone",
                 box_of(zone.rect));
    // A zone without rectangles passes. An empty rectangle fails even inside the box.
    const bool holds_its_area = std::ranges::all_of(zone.rects, [&zone](const tagRECT& rect) {
      return !rect.is_empty() && rect.left >= zone.rect.left && rect.top >= zone.rect.top &&
             rect.right <= zone.rect.right && rect.bottom <= zone.rect.bottom;
    });
    check_record(holds_its_area, step, "a zone's rectangles reach out of its box", box_of(zone.rect));
  }
}

void check_letters(CPage& page, const char* step) {
  const CLetterCont& letters = page.GetLetters();
  for (const LETTER& letter : letters.letters()) {
    const I2BOX box{static_cast<i16>(letter.left), static_cast<i16>(letter.top), clamp_i16(letter.left + letter.width),
                    clamp_i16(letter.top + letter.height)};
    // A page without zones counts as having one, so letters of zone 0 pass there.
    check_record(letter.zone < std::max(page.OCRZoneCount(), 1), step, "a letter stands in a zone that is gone", box);
    // The offset counts only for a letter that has alternatives. In a list of 10, offset 9 passes
    // and 10 fails.
    check_record(letter.alternatives == 0 || letter.alternatives_offset < letters.alternatives().size(), step,
                 "a letter has lost its alternatives", box);
  }
}

}  // namespace

void check_page(CPage& page, const char* step) {
  if (page.engine_ctx) check_text(page.engine_ctx->text_blocks, step);
  check_zones(page, step);
  check_letters(page, step);
}

}  // namespace zenk

#endif
