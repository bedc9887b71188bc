#include "host/page/table.h"

namespace zenk {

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

}  // namespace zenk
