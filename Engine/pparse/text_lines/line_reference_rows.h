// The rows on which the text of a line stands: the top of its small letters, and its baseline.
//
// Lines of a page image take the edges of their boxes. Where the letters are known, each code says where its letter
// stands; what few letters say is confirmed by the lines beside.
#pragma once

#include "Engine/pparse/text_lines/text_line_records.h"

namespace zenk {

// What a character says about one of the rows.
struct ROW_GUESS {
  i32 y = -1;      // -1: nothing
  i32 weight = 0;  // of one that stands on the row 4, of one that passes it 1
};
ROW_GUESS char_xline(const CL_CHAR& character);
ROW_GUESS char_baseline(const CL_CHAR& character);

void line_baselines(const CL_SET& set, CL_LINE& line);  // of one line, with the flags of what is a guess
void Baselines(CL_SET& set);                            // of all, confirmed by their neighbours
// Joins neighbours whose rows agree. As every merge: the number of joins; the set is sorted and without merged lines
// before and after.
i32 merge_by_baselines(CL_SET& set);

}  // namespace zenk
