/*
 * Collects boxes for all regions of a page, so that a point can be traced to the regions there.
 * Texts are entered by their rows, or by their outline when they have none, and other regions by
 * their outline. A box and its entry in owners_ share one index.
 */
#include "Engine/blocking/tidy/regions/region_places.h"

#include "Core/ocrclass/records/region.h"
#include "Engine/blocking/records/text_rows.h"
#include "Engine/pcon/rectangles/polygon_rectangles.h"

namespace zenk {

RegionPlaces::RegionPlaces(std::span<POLY_REGN* const> texts, std::span<std::vector<TEXT_ROW>> rows,
                           std::span<POLY_REGN* const> others) {
  std::vector<I2BOX> boxes;
  i32 owner = 0;
  const auto add = [&](const I2BOX& box) {
    boxes.push_back(box);
    owners_.push_back(owner);
  };
  const auto add_outline = [&](const POLY_REGN& region) {
    for (const tagRECT& rect : polygon_rectangles(region)) add(to_box(rect));
  };
  for (const POLY_REGN* text : texts) {
    std::vector<TEXT_ROW>& own_rows = rows[static_cast<std::size_t>(owner)];
    if (own_rows.empty()) add_outline(*text);
    for (TEXT_ROW& row : own_rows) {
      // Written back to the caller's row, as the index of the box added next.
      row.piece = static_cast<i32>(boxes.size());
      add(row.box);
    }
    ++owner;
  }
  for (const POLY_REGN* region : others) {
    if (region->type != NOISE_REGN) add_outline(*region);
    // Noise adds no box but still uses up a number: after 3 texts, the second of `others` is 4 in
    // any case.
    ++owner;
  }
  boxes_.assign(static_cast<i32>(boxes.size()), [&boxes](i32 i) { return boxes[i]; });
}

std::vector<i32> RegionPlaces::owners_at(I2COORD point) const {
  std::vector<i32> owners;
  for_each(I2BOX(point.x, point.y, point.x + 1, point.y + 1), [&owners](i32 owner, i32) {
    // A region can have several boxes at the point, but is named once.
    if (!is_one_of(owners, owner)) owners.push_back(owner);
  });
  return owners;
}

}  // namespace zenk
