// Text lines and blocks of both directions, out of clumps alone.
#pragma once

#include <functional>

#include "Core/ocrclass/records/clump.h"
#include "Engine/pparse/records/cell_map.h"
#include "Engine/pparse/text_lines/text_line_records.h"

namespace zenk {

struct BLOCK_SEARCH {
  i32 dpi = 300;
  // The clumps are those of a page image. Else they stand for letters, which all count, however small.
  bool page_parse = true;
  CellMap* map = nullptr;  // gets the direction of the text, CELL_HTEXT or CELL_VTEXT, in the cells of blocks
  // Sees the finished blocks of horizontal and of vertical text, both in page coordinates.
  std::function<void(const CL_SET& page, const CL_SET& turned)> on_blocks;
};

// The clumps come back to their list, those of one character as a single one. Dirt at the edges of a page image's
// blocks does not: its outlines belong to no clump any more. With fewer than five characters in either direction there
// are no blocks. When it throws, the clumps that it has taken end.
void compute_block_map(DLIST<CLUMP>& clumps, const BLOCK_SEARCH& search);

}  // namespace zenk
