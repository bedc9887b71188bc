/*
 * Turns areas of marked cells into outlines and page regions. The cells that pass a bit test are
 * painted into a one-bit image, whose outlines are loaded as a tree; each outline is then scaled
 * to page pixels. Text regions made this way count their cells to tell whether they run down.
 */
#include "Engine/pparse/records/cell_areas.h"

#include "Core/ocrclass/outlines/image_outlines.h"
#include "Core/ocrclass/outlines/polygon_from_outline.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "host/image/image.h"

namespace zenk {

namespace {

struct DIRECTION_COUNTS {
  i32 horizontal = 0, vertical = 0;
};
// A cell marked for both directions counts for both.
DIRECTION_COUNTS count_region_text_cells(const POLY_REGN& region, const CellMap& map) {
  DIRECTION_COUNTS counts;
  for (const CELL_RUN& run : polygon_cells(map, region))
    for (i32 x = run.x0; x < run.x1; ++x) {
      counts.horizontal += (map.row(run.y)[x] & CELL_HTEXT) != 0;
      counts.vertical += (map.row(run.y)[x] & CELL_VTEXT) != 0;
    }
  return counts;
}

}  // namespace

POLY_LIST cell_outlines(const CellMap& map, u8 any_of, u8 none_of) {
  POLY_LIST tree;
  if (map.empty()) return tree;
  PIXELS bitmap;
  if (!bitmap.allocate(map.width(), map.height(), 1, 300, 300)) throw std::bad_alloc();
  for (i32 y = 0; y < map.height(); ++y) {
    const u8* cells = map.row(y);
    u8* bits = bitmap.image_data(0, y);
    // Pixels are packed with the leftmost in the highest bit: cell 10 sets 0x20 in byte 1.
    for (i32 x = 0; x < map.width(); ++x)
      if (cells[x] & any_of && !(cells[x] & none_of)) bits[x / 8] |= static_cast<u8>(0x80 >> x % 8);
  }
  POLY_REGN& all = region_from_box(map.width(), map.height(), tree);
  load_outlines_into_tree(bitmap, tree, false);
  POLY_LIST outlines = std::move(all.children);
  for (POLY_BASE* outline : outlines) poly_set_parent(*outline, nullptr);
  return outlines;
}

std::unique_ptr<POLY_REGN> region_from_cells(const CellMap& map, const POLY_STEP& outline, REGION_TYPE type) {
  auto region = std::make_unique<POLY_REGN>();
  // Scaling comes before the shift, because the origin is already in page pixels.
  region_outline_build(*region, outline, CELL_SIZE);
  poly_shift(*region, map.origin());
  region->type = type;
  return region;
}

void regions_from_map(const CellMap& map, bool with_holes, POLY_LIST& regions) {
  // Letters of upright typewriting may stand closer to those of the next line, so that much of it seems to run across.
  // Ordinary text hardly ever seems to run down.
  constexpr i32 MISTAKEN = 10;
  poly_delete_children(regions);
  const POLY_LIST outlines = cell_outlines(map, CELL_MAYBE | CELL_SPREAD, CELL_SEPARATOR);
  for (const POLY_BASE* outline : outlines) {
    auto region = region_from_cells(map, static_cast<const POLY_STEP&>(*outline), TEXT_REGN);
    const DIRECTION_COUNTS counts = count_region_text_cells(*region, map);
    // With 50 cells across, 6 down are enough to call the text vertical, and 5 are not. Below 10
    // across the quotient is 0, so a single one suffices; with none of either the text counts as
    // horizontal.
    region_set_flags(*region, POLY_REGN::VERTICAL_TEXT, counts.vertical > counts.horizontal / MISTAKEN);
    if (with_holes)
      for (const POLY_BASE* hole : outline->children)
        poly_add_child(*region, region_from_cells(map, static_cast<const POLY_STEP&>(*hole), NOISE_REGN).release());
    regions.append_at_end(region.release());
  }
}

}  // namespace zenk
