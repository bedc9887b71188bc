// Puts the columns of a page together from candidates, and says how the lines of a column are aligned.
//
// Candidates come from single regions: pieces of columns, one above the other or side by side. What is left at the end
// is worth a column: long, wide and well filled. Narrow ones are parts of a table.
#pragma once

#include <span>
#include <vector>

#include "host/base/geometry.h"
#include "host/base/types.h"

namespace zenk {

struct LINE_REC;

struct COLUMN {
  I2BOX box;
  i32 line_num = 0;  // rows of text
  i32 line_height = 0, line_gap = 0;
  i32 covered_height = 0;  // by rows of text; more than its own where texts side by side became one
  i64 area = 0;            // of the boxes of its pieces
  bool part_of_table = false;
};
using COLUMN_LIST = std::vector<COLUMN>;

// `regular` columns are those of long texts with straight margins; `stray` ones, of headings and the like, give way to
// wide columns. `obstacles` keep apart what stands on both sides of them.
COLUMN_LIST merge_column_candidates(COLUMN_LIST regular, COLUMN_LIST stray, COLUMN_LIST others,
                                    std::span<const COLUMN> obstacles, i32 dpi);

// Whether an obstacle parts the two.
bool columns_blocked(const COLUMN& a, const COLUMN& b, std::span<const COLUMN> obstacles);
// Two long columns of one width, with a gutter between them.
bool columns_side_by_side(const COLUMN& a, const COLUMN& b);
inline i32 compare_column_line_num(const COLUMN& a, const COLUMN& b) { return a.line_num - b.line_num; }

// The alignment (POLY_REGN::ALIGNMENT) of the lines that fill the column. `lines` are sorted from top to bottom; lower
// ones than `least_height` do not count.
u32 column_alignment(const I2BOX& column, std::span<LINE_REC* const> lines, i32 least_height);

}  // namespace zenk
