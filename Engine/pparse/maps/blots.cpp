/*
 * Turns small blots between two stretches of text into part of their line. Areas of noise and
 * graphic cells are outlined in the map, the rows with text on both sides are found, and the cells
 * are repainted; a second walk then deletes the low clumps inside those areas. Blot boxes count in
 * cells, clump boxes in pixels.
 */
#include "Engine/pparse/maps/blots.h"

#include <algorithm>
#include <vector>

#include "Core/ocrclass/records/clump.h"
#include "Engine/pparse/maps/clump_kinds.h"
#include "Engine/pparse/records/cell_areas.h"

namespace zenk {

namespace {

constexpr u8 BLOT = CELL_NOISE | CELL_GRAPHIC;

bool has_text(const CellMap& map, i32 row, i32 from, i32 to) {
  // At the map's edge the range may become empty and holds no text, so a blot there belongs to no
  // line.
  from = std::max(from, 0), to = std::min(to, map.width());
  for (i32 x = from; x < to; ++x)
    if (map.row(row)[x] & CELL_TEXT) return true;
  return false;
}

// The rows of the line that runs on both sides of the blot, in cells; empty where there is none.
I2BOX part_in_line(const I2BOX& blot, const CellMap& map, i32 space) {
  const auto is_of_line = [&](i32 row) {
    return has_text(map, row, blot.x0 - space, blot.x0) && has_text(map, row, blot.x1, blot.x1 + space);
  };
  // Only the ends are trimmed. With text on both sides in rows 12, 13 and 15 of a blot from 10 to
  // 17, the part is 12 to 15, row 14 included.
  i32 first = blot.y0, end = blot.y1;
  while (first < end && !is_of_line(first)) ++first;
  while (first < end && !is_of_line(end - 1)) --end;
  return {blot.x0, first, blot.x1, end};
}

void paint(const I2BOX& blot, const I2BOX& in_line, CellMap& map) {
  for (i32 y = blot.y0; y < blot.y1; ++y)
    for (i32 x = blot.x0; x < blot.x1; ++x)
      if (u8& cell = map.row(y)[x]; y >= in_line.y0 && y < in_line.y1)
        cell = static_cast<u8>((cell & ~BLOT) | CELL_TEXT | CELL_HTEXT);
      else if (cell & BLOT)
        cell = 0;
}

}  // namespace

void take_blots_into_lines(StageContext& stage) {
  constexpr f64 WIDEST = 0.6, HIGHEST = 0.6, SPACE = 0.15;  // inches
  constexpr i32 LEAST_ROWS = 3;                             // cells; the line is no dirt
  CellMap& map = stage.maps.cells;
  const auto cells = [&stage](f64 inches) { return static_cast<i32>(inches * stage.x_res() / CELL_SIZE); };
  struct PLACE {
    I2BOX blot, in_line;
  };
  std::vector<PLACE> places;
  for (const POLY_BASE* blot : cell_outlines(map, BLOT, CELL_SEPARATOR)) {
    if (blot->box.width() > cells(WIDEST) || blot->box.height() > cells(HIGHEST)) continue;
    const I2BOX in_line = part_in_line(blot->box, map, cells(SPACE));
    if (in_line.height() < LEAST_ROWS) continue;
    // Later blots see these cells as text, so one blot can link the next to the line.
    paint(blot->box, in_line, map);
    places.push_back({blot->box, in_line});
  }
  if (places.empty()) return;
  for (DLIST_ITERATOR clump(stage.region.clumps); *clump;) {
    const I2BOX& box = clump->box;
    // The centre decides, so a clump that only reaches into a blot from outside stays.
    const I2COORD cell{clamp_i16(map.column_of((box.x0 + box.x1) / 2)), clamp_i16(map.row_of((box.y0 + box.y1) / 2))};
    const bool is_speck = clump_aux(**clump) != CELL_TEXT && std::ranges::any_of(places, [&](const PLACE& place) {
                            return place.blot.contains(cell) && 2 * box.height() < place.in_line.height() * CELL_SIZE;
                          });
    // Removal already leads on to the next clump; a step in both cases would pass one over.
    if (is_speck)
      delete clump.remove();
    else
      ++clump;
  }
}

}  // namespace zenk
