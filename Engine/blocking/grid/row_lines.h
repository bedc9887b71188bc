// The text lines that are being made in one row of cells of a line grid.
#pragma once

#include "Engine/blocking/records/line_blocking.h"
#include "host/base/types.h"

namespace zenk {

struct ROW_LINES {
  f64 top = 0, bottom = 0;  // of its lines; set once these are in order
  OWNED_DLIST<LINE_REC> lines;
  BK_LINE* current = nullptr;   // of the list: the one that takes clumps
  const CLUMP* last = nullptr;  // the clump placed last
};

}  // namespace zenk
