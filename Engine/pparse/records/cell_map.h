// Cell maps: a region of the page on a grid of 8 x 8 pixels, one byte a cell.
//
// The stages of page parse judge a region by such a map: each reads the bits that the one before it wrote. A map knows
// the page pixel of its upper left corner, so boxes and polygons are given in page pixels. What reaches beyond a map is
// clipped; a cell outside reads 0. Its last column and row are spare: clumps never paint them.
#pragma once

#include <algorithm>
#include <span>
#include <vector>

#include "Core/ocrclass/base/extender.h"
#include "Engine/pparse/records/axis.h"
#include "host/base/geometry.h"
#include "host/base/types.h"

namespace zenk {

class CPage;
struct CLUMP;
struct POLY_REGN;
struct POLY_STEP;
struct POLY_VECT;

inline constexpr i32 CELL_SIZE = 8;  // pixels

// Bits of a cell. The first five are kinds, of which a cell may have several until the map is cleaned. A clump's map
// kind (clump_aux) is one of them.
enum CELL : u8 {
  CELL_TEXT = 1,
  CELL_MAYBE = 2,       // may be text
  CELL_NOISE = 4,       // specks
  CELL_GRAPHIC = 8,     // drawing or picture
  CELL_SEPARATOR = 16,  // rule, frame, row of repeated marks
  CELL_SPREAD = 32,     // text has spread over it
  CELL_HTEXT = 64,      // horizontal text is here or near
  CELL_VTEXT = 128,     // the same for vertical text; while non-text is sought: a gap that was bridged
};
inline constexpr u8 CELL_KINDS = 0x1f;

class CellMap {
 public:
  CellMap() = default;  // no cells
  CellMap(i32 width, i32 height, I2COORD origin = {});
  // The map of an area of the page: two cells more each way than fit into it.
  explicit CellMap(const I2BOX& area);

  bool empty() const { return cells_.empty(); }
  i32 width() const { return width_; }  // cells
  i32 height() const { return height_; }
  I2COORD origin() const { return origin_; }
  void set_origin(I2COORD origin) { origin_ = origin; }
  bool operator==(const CellMap&) const = default;

  u8* row(i32 y) { return cells_.data() + static_cast<std::ptrdiff_t>(y) * width_; }
  const u8* row(i32 y) const { return cells_.data() + static_cast<std::ptrdiff_t>(y) * width_; }
  std::span<u8> cells() { return cells_; }  // all, row by row
  std::span<const u8> cells() const { return cells_; }
  bool contains(i32 x, i32 y) const {
    return static_cast<u32>(x) < static_cast<u32>(width_) && static_cast<u32>(y) < static_cast<u32>(height_);
  }
  u8 at(i32 x, i32 y) const { return contains(x, y) ? row(y)[x] : 0; }
  void add(i32 x, i32 y, u8 bits) {
    if (contains(x, y)) row(y)[x] |= bits;
  }
  // For code that serves rows and columns: how many cells there are along the axis, and how far apart two of them lie.
  i32 length(Axis axis) const { return axis == Axis::X ? width_ : height_; }
  std::ptrdiff_t step(Axis axis) const { return axis == Axis::X ? 1 : width_; }

  // The cell of a page pixel. Up to 7 pixels before the map count as its first cell.
  i32 column_of(i32 x) const { return (x - origin_.x) / CELL_SIZE; }
  i32 row_of(i32 y) const { return (y - origin_.y) / CELL_SIZE; }
  // Boxes of cells are half open, as all boxes.
  I2BOX clip(const I2BOX& cells) const {
    return {std::max<i32>(cells.x0, 0), std::max<i32>(cells.y0, 0), std::min<i32>(cells.x1, width_),
            std::min<i32>(cells.y1, height_)};
  }

 private:
  i32 width_ = 0, height_ = 0;
  I2COORD origin_;
  std::vector<u8> cells_;
};

// A cut through row y, from column x0 to before x1.
struct CUT_RUN {
  i32 y = 0, x0 = 0, x1 = 0;
};

// The maps that a region keeps from its parse on.
struct TTBK_INFO final : EXTENDER {
  CellMap cells;
  CellMap levels;  // size of the text: a quarter of its line's height in pixels, 1 to 127; 0 none

  explicit TTBK_INFO(const I2BOX& area) : cells(area), levels(area) {}
};
// The region's maps, made when it has none.
TTBK_INFO& region_maps(POLY_REGN& region);

void clear_map_bits(CellMap& map, u8 bits);
// Quarter turns, also of the origin's coordinates: right undoes left. Polygons and cuts turn along by their own means,
// within the extent of the map, and only with a map whose origin is 0.
CellMap rotate_map_left(const CellMap& map);
CellMap rotate_map_right(const CellMap& map);

// --- Outlines and polygons ---

// Sets or clears bits in every cell that the outline's edge passes, with `recurse` also those of all outlines below it.
void paint_outline_cells(const POLY_STEP& outline, CellMap& map, u8 bits, bool recurse, bool set = true);
// Sets bits along the polygon's edge, without gaps.
void trace_polygon_cells(const POLY_VECT& polygon, CellMap& map, u8 bits);

struct CELL_RUN {
  i32 y, x0, x1;  // half open
};
// The cells inside a polygon, by rows from the top. With `holes`, what lies inside its children drops out.
std::vector<CELL_RUN> polygon_cells(const CellMap& map, const POLY_VECT& polygon, bool holes = false);
// The same with the cells that the right edge only touches.
std::vector<CELL_RUN> polygon_cells_touched(const CellMap& map, const POLY_VECT& polygon);
// Set or clear bits in the cells that the polygon touches.
void paint_node_into_map(const POLY_VECT& polygon, CellMap& map, u8 bits);
void clear_node_from_map(const POLY_VECT& polygon, CellMap& map, u8 bits);

// --- Clumps and letters ---

// The cells of a clump's or letter's box, at least one; a cell that the box hardly enters does not count. Not clipped.
I2BOX clump_cells(const CellMap& map, const I2BOX& box);
// What clumps may paint of a box of cells.
inline I2BOX clump_clip(const CellMap& map, const I2BOX& cells) {
  return {std::max<i32>(cells.x0, 0), std::max<i32>(cells.y0, 0), std::min<i32>(cells.x1, map.width() - 1),
          std::min<i32>(cells.y1, map.height() - 1)};
}
// Paints a clump as `kind`: text over its box, with its level (clump_text_level) and direction, anything else along its
// outlines. With `whole`, both.
void paint_clump_into_map(const CLUMP& clump, u8 kind, i32 level, bool whole, TTBK_INFO& maps);
// Marks the letters of a PDF page, in a map of the page, with CELL_TEXT and CELL_MAYBE.
void paint_pdf_letters_into_map(const CPage& page, CellMap& map);

struct CELL_COUNTS {
  i32 text = 0, non_text = 0, maybe = 0;  // non-text: noise and graphic
};
// Counts the cells from the one that holds the box's upper left corner to the one that holds (x1, y1), but for those of
// the excluded box (or null), which are told in the same way.
CELL_COUNTS count_cells_in_box(const CellMap& map, const I2BOX& box, const I2BOX* excluded = nullptr);

}  // namespace zenk
