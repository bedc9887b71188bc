/*
 * Keeps a coarse byte map of what covers the page, and uses it to find texts that are really
 * strokes on pictures or dirt. Regions are painted line by line with the bit of their type, and
 * part of the map can be cleared and drawn again from the region lists. The demotion reads the map
 * around each candidate, so it must have been painted before.
 */
#include "Engine/blocking/tidy/regions/region_map.h"

#include <algorithm>

#include "Core/ocrclass/letters/clump_measures.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Engine/blocking/records/region_blocking.h"

namespace zenk {

namespace {

constexpr i32 CELL = 8;  // pixels

// A result of 0 means that the region leaves no mark; ignored regions leave one only when they
// come from a zone.
u8 bit_of(const POLY_REGN& region) {
  switch (region.type) {
    case TEXT_REGN:
    case TABLE_REGN:
      return MAP_TEXT;
    case NOISE_REGN:
      return MAP_NOISE;
    case GRAPHIC_REGN:
    case PICTURE_REGN:
      return MAP_GRAPHIC;
    case IGNORE_REGN:
      return region_test_flags(region, POLY_REGN::FROM_ZONE) ? MAP_IGNORED : 0;
    default:
      return 0;
  }
}

template <class VISIT>
void for_each_cell(const RegionMap::CELLS& cells, VISIT visit) {
  for (i32 y = cells.y0; y < cells.y1; ++y)
    for (i32 x = cells.x0; x < cells.x1; ++x) visit(x, y);
}

}  // namespace

RegionMap::RegionMap(i32 page_width, i32 page_height)
    : width_((page_width + CELL - 1) / CELL),
      height_((page_height + CELL - 1) / CELL),
      cells_(static_cast<std::size_t>(width_) * static_cast<std::size_t>(height_)) {}

// The start is rounded down and the end up: pixels 13 to 17 give cells 1 to 3, the end excluded.
// Beyond the right or lower edge the end is raised to the start, so the range is empty and never
// negative.
RegionMap::CELLS RegionMap::cells_of(const I2BOX& box) const {
  const auto last = [](i32 edge, i32 limit) { return std::clamp((edge + CELL - 1) / CELL, 0, limit); };
  const i32 x0 = std::max<i32>(box.x0, 0) / CELL, y0 = std::max<i32>(box.y0, 0) / CELL;
  return {x0, y0, std::max(x0, last(box.x1, width_)), std::max(y0, last(box.y1, height_))};
}

void paint_map_cells(RegionMap& map, const I2BOX& box, u8 bit, PAINT how) {
  for_each_cell(map.cells_of(box), [&](i32 x, i32 y) {
    u8& cell = map.at(x, y);
    cell = static_cast<u8>(how == PAINT::SET ? cell | bit : cell & ~bit);
  });
}

void paint_region_lines(RegionMap& map, const POLY_REGN& region, const I2BOX& box, PAINT how) {
  const u8 bit = bit_of(region);
  const auto cells = map.cells_of(box);
  // The box widened to whole cells, 13 to 17 becoming 8 to 24. Clearing wipes whole cells, so a
  // line at pixel 20 must be painted again although it lies outside the box.
  const I2BOX area(CELL * cells.x0, CELL * cells.y0, CELL * cells.x1, CELL * cells.y1);
  if (bit == 0 || !region.box.overlaps(area)) return;
  for (const LINE_REC* line : region.lines) {
    const I2BOX& whole = line->box;
    const I2BOX part(std::max(whole.x0, area.x0), std::max(whole.y0, area.y0), std::min(whole.x1, area.x1),
                     std::min(whole.y1, area.y1));
    if (!part.is_empty()) paint_map_cells(map, part, bit, how);
  }
}

void draw_region_map(RegionMap& map, const I2BOX& box, const REGION_LIST& texts, const REGION_LIST& others) {
  constexpr u8 ALL = 0xff;
  // A cell does not tell how many regions set a bit, so all bits go, and only what stands in the
  // two lists comes back.
  paint_map_cells(map, box, ALL, PAINT::CLEAR);
  for (const REGION_LIST* regions : {&texts, &others})
    for (const POLY_REGN* region : *regions) paint_region_lines(map, *region, box, PAINT::SET);
}

// --- Strokes on pictures ---

namespace {

// More strokes than letters, and not only strokes of no shape that anybody could read.
bool is_text_of_strokes(const POLY_REGN& region, i32 dpi) {
  constexpr f32 ELONGATED = 2;  // shape factor
  constexpr i32 MANY_CLASSED = 8, MOST_BY_CLASSED = 5;
  i32 plain = 0, classed = 0, strokes = 0;
  for (LINE_REC* line : region.lines)
    for (const CLUMP* clump : blocking_of(*line).clumps) {
      const auto has_class = [](const POLY_STEP* outline) { return poly_shape_class(*outline) != 0; };
      if (clump_shape_factor(*clump) < ELONGATED)
        ++plain;
      else
        ++(std::ranges::any_of(clump->outlines, has_class) ? classed : strokes);
      if (classed > MANY_CLASSED) return false;
    }
  const i32 area = region.box.width() * region.box.height();
  // With 2 plain clumps, 3 strokes and 1 classed one, 2 <= 4 and 5 <= 5 hold; as there is just one
  // classed clump, the box must also have 900 square pixels at 300 dpi.
  return plain <= strokes + classed && strokes + plain <= MOST_BY_CLASSED * classed &&
         (classed != 1 || area >= dpi * dpi / 100);
}

bool lies_on_graphics(const POLY_REGN& region, i32 dpi, const RegionMap& map) {
  I2BOX around = region.box;
  around.outset(dpi / 10);
  const auto cells = map.cells_of(around);
  i32 covered = 0;
  for_each_cell(cells, [&](i32 x, i32 y) {
    covered += (map.at(x, y) & MAP_GRAPHIC) != 0;
    covered += (map.at(x, y) & MAP_NOISE) != 0;
  });
  // A cell with both bits counts twice. Without cells the answer is no.
  return 2 * covered > cells.count();
}

}  // namespace

void demote_elongated_text_on_graphics(REGION_LIST& texts, const REGION_LIST& others, i32 dpi, RegionMap& map) {
  // Walks a copy, because regions are erased from the list on the way.
  for (POLY_REGN* region : REGION_LIST(texts)) {
    const bool is_large = region->box.width() > dpi && region->box.height() > dpi;
    if (region->text_state == STATE_YES || is_large || !is_text_of_strokes(*region, dpi) ||
        !lies_on_graphics(*region, dpi, map))
      continue;
    std::erase(texts, region);
    region->type = NOISE_REGN;
    region_set_flags(*region, POLY_REGN::FROM_ZONE, false);
    draw_region_map(map, region->box, texts, others);
  }
}

}  // namespace zenk
