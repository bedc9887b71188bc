// Two more tables of scores for bit-serial files: decision tables behind a selector, and logarithms by column, row and
// a small value.
#pragma once

#include <span>
#include <vector>

#include "Engine/analysis/decision_table.h"
#include "host/base/types.h"

namespace zenk {

class BIT_SERIAL;

// Several selectors may share a table. One that is out of range means the default selector.
struct DTABLE_SET {
  std::vector<u32> selectors;  // the number of each one's table
  std::vector<DTABLE> tables;
  i32 capacity = 0;
  i32 default_selector = 0;
};

void dtable_set_init(DTABLE_SET& set, i32 selectors, i32 capacity);
bool dtable_set_add(DTABLE_SET& set, i32 selector, DTABLE table);                 // false when the set is full
bool dtable_set_alias(DTABLE_SET& set, i32 selector, i32 other);                  // the other one becomes the default
i32 dtable_set_lookup(const DTABLE_SET& set, i32 selector, i32 tree, u32 point);  // 0 without a table
int dtable_set_serialize(const DTABLE_SET& set, BIT_SERIAL& stream);              // 0, or -1 on failure
int dtable_set_deserialize(DTABLE_SET& set, BIT_SERIAL& stream);

// A cell holds a score for each value. Columns that are out of range mean their row's default column.
struct LOG_SCORE_TABLE {
  f64 floor = 0;  // smaller numbers have its logarithm
  i32 rows = 0, columns = 0;
  i32 values = 0;          // of a cell
  i32 used = 0;            // of `pool`
  std::vector<u32> cells;  // row by row: where each cell begins in `pool`; cells may be shared
  std::vector<i32> pool;
  std::vector<u32> default_columns;  // of each row
};

// At most 7 rows; a cell has at least 3 values, and there is room for `capacity` cells. False for other sizes.
bool log_table_init(LOG_SCORE_TABLE& table, i32 columns, i32 rows, i32 values, i32 capacity, f64 floor);
// Gives the cell the scores of these numbers; false when the pool is full.
bool log_table_set_cell(LOG_SCORE_TABLE& table, i32 column, i32 row, std::span<const f64> numbers);
bool log_table_alias_cell(LOG_SCORE_TABLE& table, i32 column, i32 row, i32 source);  // which becomes the row's default
// Values are those of a candidate's score: 127 is no score, 126 and 125 are the last two of a cell.
i32 log_table_lookup(const LOG_SCORE_TABLE& table, i32 column, i32 value, i32 row);
int log_table_serialize(const LOG_SCORE_TABLE& table, BIT_SERIAL& stream);
int log_table_deserialize(LOG_SCORE_TABLE& table, BIT_SERIAL& stream);

}  // namespace zenk
