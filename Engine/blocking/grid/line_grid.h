// The clumps of a page or a region in cells of 16 x 16 pixels, sorted by their height.
//
// A clump stands in the cell of its centre, so every question about a neighbourhood looks at a few cells. On top the
// cells hold marks: rule lines that cross them, and where text begins and ends. While clumps stand here they are out of
// their regions' lists; line_grid_return_clumps gives them back.
#pragma once

#include <deque>
#include <memory>
#include <vector>

#include "Engine/blocking/records/grid_result.h"
#include "Engine/blocking/records/line_blocking.h"
#include "host/base/geometry.h"
#include "host/base/types.h"

namespace zenk {

struct ROW_LINES;  // text lines that are being made in a row of cells

inline constexpr i32 GRID_CELL_SIZE = 16;  // pixels

enum CELL_LIST { TALL_CLUMPS, NORMAL_CLUMPS, SMALL_CLUMPS, SPECK_CLUMPS, CELL_LISTS };
using CELL_CLUMPS = std::array<OWNED_DLIST<CLUMP>, CELL_LISTS>;

// A place of one of the alignment lines, and the width of the gap there.
struct CELL_MARK {
  enum : i16 { UNSET = -1, TEXT_RUNS_THROUGH = -2 };
  i16 x = UNSET;
  u16 width = 0;
};

struct GRID_CELL {
  CELL_CLUMPS* clumps = nullptr;  // never null: empty cells share one that stays empty
  i16 rule_y = -1;                // of a horizontal rule through the cell; -1 none
  i16 rule_thickness = 0;
  i16 dot_distance = 0;  // the least one between two dots of a sure row; 0 none
  CELL_MARK marks[3];    // left margin, right margin, gap: by ALIGNMENT_KIND - 1
};

struct LINE_GRID {
  LINE_GRID(const I2BOX& area, i32 resolution);
  ~LINE_GRID();
  LINE_GRID(const LINE_GRID&) = delete;
  LINE_GRID& operator=(const LINE_GRID&) = delete;

  const I2BOX box;
  const i32 resolution;  // dots per inch, across
  const i32 columns, rows;
  std::vector<GRID_CELL> cells;  // row by row
  // Set by line_grid_fill. Lower than the first two, or higher than the last: a speck, small, tall.
  i32 speck_height = 0, small_height = 0, median_height = 1, tall_height = 0;
  i32 letter_count = 0;     // clumps that are letters or digits
  i32 piece_count = 0;      // pieces of wide clumps
  i32 attached_count = 0;   // small clumps that have a host
  bool loose_text = false;  // most clumps belong to others: broken letters

  std::vector<std::unique_ptr<LSQ_ROW>> rule_rows;    // horizontal rules, at most one for each row of cells
  std::vector<std::unique_ptr<ROW_LINES>> row_lines;  // empty unless lines are made on the grid

 private:
  friend void line_grid_put(LINE_GRID& grid, CELL_LIST list, std::unique_ptr<CLUMP> clump);
  CELL_CLUMPS nothing_;
  std::deque<CELL_CLUMPS> filled_;
};

// --- Places. What lies outside the box belongs to the cells at its border ---

i32 line_grid_col_of_x(const LINE_GRID& grid, i32 x);
i32 line_grid_row_of_y(const LINE_GRID& grid, i32 y);
inline i32 line_grid_x_of_col(const LINE_GRID& grid, i32 column) { return grid.box.x0 + GRID_CELL_SIZE * column; }
inline i32 line_grid_y_of_row(const LINE_GRID& grid, i32 row) { return grid.box.y0 + GRID_CELL_SIZE * row; }
inline GRID_CELL& line_grid_cell_at(LINE_GRID& grid, i32 column, i32 row) {
  return grid
      .cells[static_cast<std::size_t>(row) * static_cast<std::size_t>(grid.columns) + static_cast<std::size_t>(column)];
}
inline const GRID_CELL& line_grid_cell_at(const LINE_GRID& grid, i32 column, i32 row) {
  return line_grid_cell_at(const_cast<LINE_GRID&>(grid), column, row);
}
inline GRID_CELL& line_grid_cell_of_point(LINE_GRID& grid, i32 x, i32 y) {
  return line_grid_cell_at(grid, line_grid_col_of_x(grid, x), line_grid_row_of_y(grid, y));
}

struct GRID_WINDOW {
  i32 first_column, last_column, first_row, last_row;
};
GRID_WINDOW line_grid_window_around(const LINE_GRID& grid, const I2BOX& box, i32 margin);

// Calls visit(cell, column, row) for the cell and those above and below it that exist, in this order.
template <class GRID, class VISIT>
void for_cell_and_beside(GRID& grid, i32 column, i32 row, VISIT visit) {
  for (const i32 at : {row, row - 1, row + 1})
    if (at >= 0 && at < grid.rows) visit(line_grid_cell_at(grid, column, at), column, at);
}

// --- Clumps ---

void line_grid_put(LINE_GRID& grid, CELL_LIST list, std::unique_ptr<CLUMP> clump);

// Takes all clumps of the list, and measures their median height, at least 1. Wide ones get pieces beside them, which
// stand for the letters that they hold.
i32 line_grid_fill(LINE_GRID& grid, DLIST<CLUMP>& clumps);
inline bool is_grid_piece(const CLUMP& clump) { return clump.stands_for; }

// Deletes clumps that lie across each other in heaps, as no letters do.
void line_grid_remove_crowded(LINE_GRID& grid);
// Dots and accents get the band of the letter that they belong to.
void line_grid_attach_small(LINE_GRID& grid);
// Empties the grid into the list, without the pieces.
void line_grid_return_clumps(LINE_GRID& grid, DLIST<CLUMP>& clumps);

}  // namespace zenk
