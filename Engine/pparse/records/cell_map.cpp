/*
 * Turns outlines, polygons, clumps and PDF letters into bits of a byte grid, and counts those bits
 * again by box. Shapes come in page pixels; the map's origin and cell size make cells of them, and
 * each painter keeps within the grid by a bounds test or a clip. Polygons pass through a list of
 * row runs, which serves painting, clearing and callers alike. A region's maps are made on first
 * request and stay with the region, so later painting adds to what is already there.
 */
#include "Engine/pparse/records/cell_map.h"

#include <bit>
#include <cstdlib>
#include <cstring>

#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/regions/polygon_spans.h"
#include "host/page/page.h"

namespace zenk {

namespace {

void set_bits(u8& cell, u8 bits, bool set) { cell = static_cast<u8>(set ? cell | bits : cell & ~bits); }

void paint_edge(const POLY_STEP& outline, CellMap& map, u8 bits, bool set) {
  // Successive steps mostly stay in one cell, which is then written once. The start value -1, -1
  // lies outside the map, so it cannot hide a cell that should be painted.
  i32 column = -1, row = -1;
  for_each_step(outline, [&](i32 x, i32 y, int) {
    const i32 c = map.column_of(x), r = map.row_of(y);
    if (c == column && r == row) return;
    column = c, row = r;
    if (map.contains(c, r)) set_bits(map.row(r)[c], bits, set);
  });
}

std::vector<CELL_RUN> cells_of(const CellMap& map, const POLY_VECT& polygon, bool holes, i32 far_edge) {
  std::vector<CELL_RUN> runs;
  POLY_SPAN_MAP spans(polygon, holes);
  // One scan line stands for a whole row of cells: the one at the box's top, then every eighth
  // below it.
  for (i32 y = polygon.box.y0; y < polygon.box.y1; y += CELL_SIZE) {
    const i32 row = map.row_of(y);
    if (!map.contains(0, row)) continue;
    const std::span<const i16> ends = spans.row(y);
    // Ends come in pairs, left and right. With origin 0, ends 10 and 30 fall in columns 1 and 3:
    // far_edge 0 gives columns 1 and 2, far_edge 1 adds column 3. A span within one column yields
    // nothing unless far_edge is 1.
    for (std::size_t i = 0; i + 1 < ends.size(); i += 2) {
      const i32 first = std::max(map.column_of(ends[i]), 0);
      const i32 end = std::min(map.column_of(ends[i + 1]) + far_edge, map.width());
      if (first < end) runs.push_back({row, first, end});
    }
  }
  return runs;
}

void paint_runs(CellMap& map, std::span<const CELL_RUN> runs, u8 bits, bool set) {
  for (const CELL_RUN& run : runs)
    for (i32 x = run.x0; x < run.x1; ++x) set_bits(map.row(run.y)[x], bits, set);
}

// Turns a map so that its cell (x, y) goes to place(x, y) of the result.
template <class PLACE>
CellMap turned(const CellMap& map, PLACE place) {
  // Width and height change places, and so do the origin's coordinates; place() must stay within
  // these swapped extents.
  CellMap result(map.height(), map.width(), {map.origin().y, map.origin().x});
  for (i32 y = 0; y < map.height(); ++y)
    for (i32 x = 0; x < map.width(); ++x) {
      const I2COORD to = place(x, y);
      result.row(to.y)[to.x] = map.row(y)[x];
    }
  return result;
}

// Adds, or takes off, the cells of a box that lies inside the map.
void count_cells(const CellMap& map, const I2BOX& cells, i32 sign, CELL_COUNTS& counts) {
  static_assert(std::endian::native == std::endian::little, "the first cell is the lowest byte");
  constexpr u64 ONES = 0x0101010101010101;
  const u8* const end = map.cells().data() + map.cells().size();
  for (i32 y = cells.y0; y < cells.y1; ++y) {
    const u8 *row = map.row(y), *row_end = row + cells.x1;
    for (const u8* cell = row + cells.x0; cell < row_end; cell += 8) {
      u64 eight = 0;
      const std::ptrdiff_t rest = row_end - cell;
      // Eight bytes may be read past the row's end as long as they lie in the map's storage, and
      // the mask then drops the cells beyond the box. Near the end of the storage only the
      // remaining bytes are copied, and the others stay 0.
      if (end - cell >= 8) {
        std::memcpy(&eight, cell, 8);
        if (rest < 8) eight &= (u64{1} << rest * 8) - 1;
      } else {
        std::memcpy(&eight, cell, static_cast<std::size_t>(rest));
      }
      // The mask leaves one bit per cell, and the multiplication sums all eight into the top byte,
      // at most 8. Shifts bring another bit of the same cell to that place. A cell with both noise
      // and graphic counts once as non-text, but one with text and maybe counts in both fields.
      const auto count = [sign](u64 bits) { return sign * static_cast<i32>((bits & ONES) * ONES >> 56); };
      counts.text += count(eight);                        // CELL_TEXT
      counts.non_text += count(eight >> 2 | eight >> 3);  // CELL_NOISE, CELL_GRAPHIC
      counts.maybe += count(eight >> 1);                  // CELL_MAYBE
    }
  }
}

}  // namespace

CellMap::CellMap(i32 width, i32 height, I2COORD origin)
    : width_(std::max(width, 0)),
      height_(std::max(height, 0)),
      origin_(origin),
      cells_(static_cast<std::size_t>(width_) * static_cast<std::size_t>(height_)) {}

// An area 20 pixels wide gets 20 / 8 + 2 = 4 columns: its pixels reach columns 0 to 2, and column
// 3 is the spare one.
CellMap::CellMap(const I2BOX& area)
    : CellMap(std::max(area.width(), 0) / CELL_SIZE + 2, std::max(area.height(), 0) / CELL_SIZE + 2, area.top_left()) {}

// The size comes from the region's box at the first call; a later change of the box does not
// resize the maps. The cast is unchecked, so parse_ext must hold either nothing or a TTBK_INFO.
TTBK_INFO& region_maps(POLY_REGN& region) {
  if (!region.parse_ext) region.parse_ext = std::make_unique<TTBK_INFO>(region.box);
  return static_cast<TTBK_INFO&>(*region.parse_ext);
}

void clear_map_bits(CellMap& map, u8 bits) {
  for (u8& cell : map.cells()) cell = static_cast<u8>(cell & ~bits);
}

CellMap rotate_map_left(const CellMap& map) {
  // In a map 3 cells wide, cell (2, 0) goes to (0, 0): the upper right corner becomes the upper
  // left one.
  return turned(map, [last = map.width() - 1](i32 x, i32 y) {
    return I2COORD{static_cast<i16>(y), static_cast<i16>(last - x)};
  });
}

CellMap rotate_map_right(const CellMap& map) {
  return turned(map, [last = map.height() - 1](i32 x, i32 y) {
    return I2COORD{static_cast<i16>(last - y), static_cast<i16>(x)};
  });
}

void paint_outline_cells(const POLY_STEP& outline, CellMap& map, u8 bits, bool recurse, bool set) {
  if (!recurse) return paint_edge(outline, map, bits, set);
  poly_tree_visit(static_cast<const POLY_BASE&>(outline), [&](const POLY_BASE& node) {
    const POLY_STEP* chain = as_outline(&node);
    if (chain) paint_edge(*chain, map, bits, set);
    return chain != nullptr;
  });
}

void trace_polygon_cells(const POLY_VECT& polygon, CellMap& map, u8 bits) {
  i32 x = map.column_of(polygon.start.x), y = map.row_of(polygon.start.y);
  map.add(x, y, bits);
  for_each_vector(polygon, [&](i32 from_x, i32 from_y, I2COORD v) {
    const i32 to_x = map.column_of(from_x + v.x), to_y = map.row_of(from_y + v.y);
    const i32 dx = std::abs(to_x - x), dy = std::abs(to_y - y);
    // One cell at a time, sideways or up and down, whichever keeps nearer to the straight line.
    for (i32 rows = 0, columns = 0; x != to_x || y != to_y;) {
      // p is the deviation from the straight line that a sideways step would leave, q that of a
      // step up or down; the smaller wins, and a tie goes to the longer direction. For dx 3 and dy
      // 1 the steps are sideways, sideways, row, sideways. As x and y carry over to the next
      // vector, corners leave no gap either.
      const i32 p = std::abs(dy - rows + columns), q = std::abs(dx - columns + rows);
      const bool change_row = y != to_y && (x == to_x || p > q || (p == q && dy > dx));
      if (change_row) {
        y += to_y > y ? 1 : -1;
        rows += dx;
      } else {
        x += to_x > x ? 1 : -1;
        columns += dy;
      }
      map.add(x, y, bits);
    }
  });
}

std::vector<CELL_RUN> polygon_cells(const CellMap& map, const POLY_VECT& polygon, bool holes) {
  return cells_of(map, polygon, holes, 0);
}
std::vector<CELL_RUN> polygon_cells_touched(const CellMap& map, const POLY_VECT& polygon) {
  return cells_of(map, polygon, false, 1);
}
void paint_node_into_map(const POLY_VECT& polygon, CellMap& map, u8 bits) {
  paint_runs(map, polygon_cells_touched(map, polygon), bits, true);
}
// Takes the same runs as paint_node_into_map, so it covers the same cells, but it also clears
// these bits where something else had set them.
void clear_node_from_map(const POLY_VECT& polygon, CellMap& map, u8 bits) {
  paint_runs(map, polygon_cells_touched(map, polygon), bits, false);
}

I2BOX clump_cells(const CellMap& map, const I2BOX& box) {
  struct Range {
    i32 first, end;
  };
  const auto range = [](i32 lo, i32 hi) {
    // Boxes of 9 pixels or more give up one pixel at each end. From 7 to 25 they take cells 1 and
    // 2, without the single pixels in cells 0 and 3; a small box from 7 to 9 keeps both cells 0
    // and 1.
    const i32 margin = hi - lo < 9 ? 0 : 1;
    const i32 first = (lo + margin) / CELL_SIZE;
    return Range{first, std::max((hi + 7 - margin) / CELL_SIZE, first + 1)};
  };
  const I2COORD origin = map.origin();
  const Range x = range(box.x0 - origin.x, box.x1 - origin.x), y = range(box.y0 - origin.y, box.y1 - origin.y);
  return {x.first, y.first, x.end, y.end};
}

void paint_clump_into_map(const CLUMP& clump, u8 kind, i32 level, bool whole, TTBK_INFO& maps) {
  CellMap& map = maps.cells;
  const bool text = kind == CELL_TEXT;
  const u8 bits = !text                                      ? kind
                  : clump_test_flags(clump, CLUMP::VERTICAL) ? CELL_TEXT | CELL_VTEXT
                                                             : CELL_TEXT | CELL_HTEXT;
  if (text || whole) {
    I2BOX cells = clump_cells(map, clump.box);
    if (clump_test_flags(clump, CLUMP::ROW_RUN_SURE) && !clump.outlines.empty() &&
        !poly_test_flag(*clump.outlines.front(), POLY_PART_OF_LINE)) {
      // A dot of a leader stands for a letter of its line.
      const i32 d = clump.band_bottom - clump.band_top;
      // The box grows by the band's height on all sides. A dot from 100 to 104 with a band of 24
      // covers columns 9 to 15 when the origin is 0.
      const i32 x = map.column_of(clump.box.x0 - d), y = map.row_of(clump.box.y0 - d);
      cells = {x, y, std::max(map.column_of(clump.box.x1 + d), x + 1), std::max(map.row_of(clump.box.y1 + d), y + 1)};
    }
    // Neither way of finding the cells keeps within the map, so the clip has to follow both; a box
    // wholly outside becomes empty and paints nothing.
    cells = clump_clip(map, cells);
    for (i32 y = cells.y0; y < cells.y1; ++y) {
      u8* row = map.row(y);
      for (i32 x = cells.x0; x < cells.x1; ++x) row[x] |= bits;
      if (!text || level == 0) continue;
      u8* levels = maps.levels.row(y);
      // Where clumps overlap, the new level is averaged with the old one, rounded up: 10 and 13
      // give 12. A cell without a level takes the new one as it is.
      for (i32 x = cells.x0; x < cells.x1; ++x)
        levels[x] = static_cast<u8>(std::min(levels[x] ? (levels[x] + 1 + level) / 2 : level, 127));
    }
  }
  if (!text || whole)
    for (const POLY_STEP* outline : clump.outlines) paint_outline_cells(*outline, map, bits, true);
}

void paint_pdf_letters_into_map(const CPage& page, CellMap& map) {
  const CLetterCont* letters = page.GetPdfLetters();
  if (!letters) return;
  for (const LETTER& letter : letters->letters()) {
    const I2BOX box(letter.left, letter.top, letter.left + letter.width, letter.top + letter.height);
    const I2BOX cells = clump_cells(map, box), inside = map.clip(cells);
    for (i32 y = inside.y0; y < inside.y1; ++y)
      for (i32 x = inside.x0; x < inside.x1; ++x) map.row(y)[x] |= CELL_TEXT | CELL_MAYBE;
  }
}

CELL_COUNTS count_cells_in_box(const CellMap& map, const I2BOX& box, const I2BOX* excluded) {
  const auto cells_from = [&map](const I2BOX& b) {
    // The cell holding (x1, y1) is included, hence the added 1: with origin 0, a box from 0 to 16
    // counts columns 0 to 2.
    return map.clip({map.column_of(b.x0), map.row_of(b.y0), map.column_of(b.x1) + 1, map.row_of(b.y1) + 1});
  };
  CELL_COUNTS counts;
  const I2BOX cells = cells_from(box);
  count_cells(map, cells, 1, counts);
  if (excluded) {
    const I2BOX out = cells_from(*excluded);
    // Only what both boxes share is taken off, so cells that were never counted are not
    // subtracted; boxes that do not meet give an empty range.
    count_cells(map,
                {std::max(cells.x0, out.x0), std::max(cells.y0, out.y0), std::min(cells.x1, out.x1),
                 std::min(cells.y1, out.y1)},
                -1, counts);
  }
  return counts;
}

}  // namespace zenk
