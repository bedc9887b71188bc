// Tables and frames: cells with their sides, and the grid of a table.
#pragma once

#include <vector>

#include "host/base/geometry.h"
#include "host/base/types.h"

namespace zenk {

inline constexpr u32 NO_COLOUR = 0x1000000;  // colours are 0x00BBGGRR; from here on there is none
inline constexpr u32 DEFAULT_COLOUR = 0x80000000;

// A table's cell, or a frame. 68 bytes; sides in the order left, top, right, bottom.
struct CELL_INFO {
  tagRECT rect;  // cells: relative to the zone's left and top
  u32 type = 0;  // cells: 0 normal, 6 vertical, 7 left, 8 right text; frames: 0
  u32 fill = NO_COLOUR;
  u32 side_colour[4] = {DEFAULT_COLOUR, DEFAULT_COLOUR, DEFAULT_COLOUR, DEFAULT_COLOUR};
  i32 side_style[4] = {};  // as RLINE's style
  u8 side_width[4] = {};
  u32 zero = 0;
  u32 flags = 0;  // frames: 0x80, 0x81
};
static_assert(sizeof(CELL_INFO) == 68);

// A piece of a rule between the rows or the columns of a table, from the zone's corner on.
struct TABLE_SPLITTER {
  i32 at = 0;            // across: y of a rule between rows
  i32 from = 0, to = 0;  // along
  i32 style = 0;         // as RLINE's
};

// Cells in reading order (rows, then columns), and the edges of the grid's rows and columns, from the zone's corner on.
class CTable {
 public:
  CTable() = default;
  CTable(std::vector<CELL_INFO> cells, std::vector<i32> row_edges, std::vector<i32> column_edges)
      : cells_(std::move(cells)), row_edges_(std::move(row_edges)), column_edges_(std::move(column_edges)) {}

  int GetCellNumber() const { return static_cast<int>(cells_.size()); }
  // False when there is no such cell.
  bool GetCellInfo(int index, CELL_INFO& out) const;
  bool GetCellRect(int index, tagRECT& out) const;
  int GetCellType(int index) const;
  u32 GetCellColor(int index) const;  // the fill
  void SetCellColor(int index, u32 colour);
  const std::vector<i32>& row_edges() const { return row_edges_; }
  const std::vector<i32>& column_edges() const { return column_edges_; }
  // Where the sides of cells have a width, but for the table's own: sorted, from end to end where they go on.
  std::vector<TABLE_SPLITTER> row_splitters() const { return splitters<false>(); }
  std::vector<TABLE_SPLITTER> column_splitters() const { return splitters<true>(); }

 private:
  template <bool VERTICAL>
  std::vector<TABLE_SPLITTER> splitters() const;

  std::vector<CELL_INFO> cells_;
  std::vector<i32> row_edges_, column_edges_;
};

}  // namespace zenk
