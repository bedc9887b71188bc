// What text flows past: pictures, tables, boxes, quotations and notes. They do not divide the columns that they are set
// into, and come when the story beside them has been read.
#pragma once

#include "Core/ocrclass/regions/reading/reading_blocks.h"

namespace zenk {

// Inserts without text beside them become blocks like others; captions and quotations become inserts.
void sort_out_inserts(const PLACES& places, BLOCKS& text, BLOCKS& inserts);

// Blocks that stand among two columns and in both of them. None when the columns hang together without them.
BLOCKS take_quotations(const PLACES& places, BLOCKS& text, const std::vector<NEIGHBOURS>& pairs);

// A few short texts in a narrow column. What they are said of is the longest text beside them: a heading may join that
// to further columns.
bool are_notes(const PLACES& places, const BLOCKS& column, const BLOCKS& next);

// Where inserts are read among columns.
struct INSERT_PLACES {
  BLOCKS before;                  // all columns
  std::vector<BLOCKS> in_column;  // with the text of each
  std::vector<BLOCKS> after;      // each column
};
INSERT_PLACES place_inserts(const PLACES& places, const std::vector<BLOCKS>& columns, BLOCKS inserts);

}  // namespace zenk
