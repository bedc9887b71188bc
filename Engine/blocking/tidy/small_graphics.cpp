#include "Engine/blocking/tidy/small_graphics.h"

#include <algorithm>
#include <cstdlib>

#include "Core/ocrclass/places/box_index.h"
#include "Core/ocrclass/records/region.h"

namespace zenk {

namespace {

bool is_graphic(const POLY_REGN& region) { return region.type == GRAPHIC_REGN || region.type == PICTURE_REGN; }
// Text that may stand upright is asked about later.
bool may_change(const POLY_REGN& region) {
  return region.block_state != STATE_YES && !region_test_flags(region, POLY_REGN::VERTICAL_TEXT);
}

void dissolve(POLY_REGN& box) {
  POLY_BASE& parent = *box.parent;
  poly_add_children(parent, box.children);
  parent.children.unlink(&box);
  delete &box;
}

bool is_slice(i32 place, const BoxIndex& graphics) {
  const I2BOX box = graphics[place];
  bool found = false;
  graphics.for_each(I2BOX(box.x0, box.y0 - 1, box.x1, box.y1 + 1), [&](i32 other) {
    found = other != place && (graphics[other].y1 == box.y0 || graphics[other].y0 == box.y1);
    return !found;
  });
  return found;
}

bool holds_only_specks(const POLY_REGN& region) {
  constexpr i32 LARGEST = 20;  // pixels
  i64 sum = 0;
  for (const POLY_BASE* child : region.children) {
    if (child->kind != POLYT_STEP || std::abs(child->area) > LARGEST) return false;
    sum += std::abs(child->area);
  }
  return sum < std::abs(region.area / 100);
}

}  // namespace

void cleanup_small_regions(std::vector<POLY_REGN*>& regions, i32 x_res, i32 y_res) {
  const i32 narrow = x_res / 3, low = 3 * y_res / 10, box_width = x_res / 2, box_height = y_res / 2;
  std::erase_if(regions, [&](POLY_REGN* region) {
    const bool is_small = region->box.width() < box_width && region->box.height() < box_height;
    if (region->type != BOX_REGN || !is_small || !may_change(*region) || !region->parent) return false;
    dissolve(*region);
    return true;
  });

  BoxIndex graphics;
  graphics.assign(static_cast<i32>(regions.size()), [&regions](i32 i) {
    const POLY_REGN& region = *regions[i];
    return is_graphic(region) ? region.box : I2BOX();
  });
  for (std::size_t i = 0; i < regions.size(); ++i) {
    POLY_REGN& region = *regions[i];
    if (!is_graphic(region) || !may_change(region)) continue;
    const bool is_frame = region_test_flags(region, POLY_REGN::FRAME);
    const bool is_small = !is_frame && (region.box.width() < narrow ||
                                        (region.box.height() < low && !is_slice(static_cast<i32>(i), graphics)));
    if (!is_small && !holds_only_specks(region)) continue;
    region.type = NOISE_REGN;
    graphics.set(static_cast<i32>(i), I2BOX());
  }
  std::erase_if(regions, [](const POLY_REGN* region) { return region->type == NOISE_REGN; });
}

}  // namespace zenk
