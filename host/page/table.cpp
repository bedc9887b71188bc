/*
 * Reads cells by number with a check of the range, and works out the rules between rows or columns
 * from the sides of the cells and the grid's edges. These are not stored, so each call gathers
 * them anew.
 */
#include "host/page/table.h"

#include <algorithm>
#include <tuple>

namespace zenk {

// `out` is left as it was when the answer is false.
bool CTable::GetCellInfo(int index, CELL_INFO& out) const {
  if (index < 0 || index >= GetCellNumber()) return false;
  out = cells_[index];
  return true;
}

bool CTable::GetCellRect(int index, tagRECT& out) const {
  CELL_INFO cell;
  if (!GetCellInfo(index, cell)) return false;
  out = cell.rect;
  return true;
}

int CTable::GetCellType(int index) const {
  CELL_INFO cell;
  return GetCellInfo(index, cell) ? static_cast<int>(cell.type) : 0;
}

u32 CTable::GetCellColor(int index) const {
  CELL_INFO cell;
  return GetCellInfo(index, cell) ? cell.fill : NO_COLOUR;
}

void CTable::SetCellColor(int index, u32 colour) {
  if (index >= 0 && index < GetCellNumber()) cells_[index].fill = colour;
}

template <bool VERTICAL>
std::vector<TABLE_SPLITTER> CTable::splitters() const {
  const std::vector<i32>& edges = VERTICAL ? column_edges_ : row_edges_;
  std::vector<TABLE_SPLITTER> sides;
  for (const CELL_INFO& cell : cells_) {
    const tagRECT& r = cell.rect;
    for (const int side : {VERTICAL ? 0 : 1, VERTICAL ? 2 : 3}) {
      const i32 at = side == 0 ? r.left : side == 1 ? r.top : side == 2 ? r.right : r.bottom;
      // Sides on the grid's first or last edge are the table's own.
      if (cell.side_width[side] == 0 || edges.empty() || at <= edges.front() || at >= edges.back()) continue;
      sides.push_back({at, VERTICAL ? r.top : r.left, VERTICAL ? r.bottom : r.right, cell.side_style[side]});
    }
  }
  // Both cells beside a rule have it, and so has the next one along it.
  std::ranges::sort(sides, {}, [](const TABLE_SPLITTER& s) { return std::tuple(s.at, s.style, s.from); });
  // Cells from 0 to 50 and 50 to 120, above and below a rule at 30, give four sides, which become
  // one piece from 0 to 120. Another style starts a piece of its own.
  std::vector<TABLE_SPLITTER> joined;
  for (const TABLE_SPLITTER& side : sides) {
    const bool goes_on = !joined.empty() && joined.back().at == side.at && joined.back().style == side.style &&
                         side.from <= joined.back().to;
    if (goes_on)
      joined.back().to = std::max(joined.back().to, side.to);
    else
      joined.push_back(side);
  }
  return joined;
}
// The header's inline callers need both forms, and the body stands in this file.
template std::vector<TABLE_SPLITTER> CTable::splitters<false>() const;
template std::vector<TABLE_SPLITTER> CTable::splitters<true>() const;

}  // namespace zenk
