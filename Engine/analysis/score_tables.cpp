/*
 * Fills, looks up and stores two kinds of score tables. Both reach their scores through numbers, a
 * table's number for each selector or a cell's start in `pool`, so an alias copies a number and no
 * scores. Init fixes the sizes, add or set_cell brings the scores, and an alias also moves the
 * default that lookups fall back on. Deserializing reads the fields in the order in which
 * serializing wrote them, and leaves an empty table on failure.
 */
#include "Engine/analysis/score_tables.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "host/base/bit_stream.h"

namespace zenk {

namespace {

constexpr int SELECTOR_BITS = 15, TABLE_BITS = 20;
constexpr int ROW_BITS = 3, COLUMN_BITS = 15, SCORE_POOL_BITS = 24;
constexpr i32 LEAST_VALUES = 3;
constexpr i32 NO_SCORE = -262144;

bool in_range(i32 i, std::size_t count) { return i >= 0 && static_cast<std::size_t>(i) < count; }

std::size_t cell_index(const LOG_SCORE_TABLE& table, i32 column, i32 row) {
  return static_cast<std::size_t>(row) * static_cast<std::size_t>(table.columns) + static_cast<std::size_t>(column);
}

bool has_cell(const LOG_SCORE_TABLE& table, i32 column, i32 row) {
  return row >= 0 && row < table.rows && column >= 0 && column < table.columns;
}

i32 log_score(f64 number, f64 floor) {
  constexpr f64 UNITS = 35577.0;
  const f64 positive = std::max(std::max(floor, number), std::numeric_limits<f64>::min());
  return static_cast<i32>(std::log(positive) * UNITS - 0.5);
}

}  // namespace

void dtable_set_init(DTABLE_SET& set, i32 selectors, i32 capacity) {
  set = {};
  // All selectors start at table 0: before the first add a lookup gives 0, and after it any
  // selector not yet set uses that first table.
  set.selectors.resize(static_cast<std::size_t>(selectors));
  set.capacity = capacity;
}

bool dtable_set_add(DTABLE_SET& set, i32 selector, DTABLE table) {
  const i32 used = static_cast<i32>(set.tables.size());
  if (!in_range(selector, set.selectors.size()) || used >= set.capacity) return false;
  // The number is the place that push_back fills next. A second add for one selector takes a new
  // place, and the older table stays for selectors that share it.
  set.selectors[selector] = static_cast<u32>(used);
  set.tables.push_back(std::move(table));
  return true;
}

bool dtable_set_alias(DTABLE_SET& set, i32 selector, i32 other) {
  if (!in_range(selector, set.selectors.size()) || !in_range(other, set.selectors.size())) return false;
  set.selectors[selector] = set.selectors[other];
  set.default_selector = other;
  return true;
}

i32 dtable_set_lookup(const DTABLE_SET& set, i32 selector, i32 tree, u32 point) {
  if (!in_range(selector, set.selectors.size())) selector = set.default_selector;
  // The default needs the same test: without selectors even 0 is out of range, and a loaded
  // default is tested here, not on reading.
  if (!in_range(selector, set.selectors.size())) return 0;
  const u32 table = set.selectors[selector];
  return table < set.tables.size() ? dtable_lookup(set.tables[table], tree, point) : 0;
}

int dtable_set_serialize(const DTABLE_SET& set, BIT_SERIAL& stream) {
  if (set.selectors.size() >> SELECTOR_BITS || set.capacity >> TABLE_BITS) stream.fail("a set of tables is too large");
  stream.write_bits(static_cast<u32>(set.selectors.size()), SELECTOR_BITS);
  stream.write_bits(static_cast<u32>(set.capacity), TABLE_BITS);
  stream.write_bits(static_cast<u32>(set.tables.size()), TABLE_BITS);
  stream.write_bits(static_cast<u32>(set.default_selector), SELECTOR_BITS);
  for (const DTABLE& table : set.tables) dtable_serialize(table, stream);
  for (const u32 table : set.selectors) stream.write_bits(table, TABLE_BITS);
  return stream.failed() ? -1 : 0;
}

int dtable_set_deserialize(DTABLE_SET& set, BIT_SERIAL& stream) {
  set = {};
  const u32 selectors = stream.read_bits(SELECTOR_BITS);
  set.capacity = static_cast<i32>(stream.read_bits(TABLE_BITS));
  const u32 tables = stream.read_bits(TABLE_BITS);
  set.default_selector = static_cast<i32>(stream.read_bits(SELECTOR_BITS));
  if (tables > static_cast<u32>(set.capacity)) stream.fail("a set holds more tables than it has room for");
  for (u32 i = 0; i < tables && !stream.failed(); ++i) dtable_deserialize(set.tables.emplace_back(), stream);
  for (u32 i = 0; i < selectors && !stream.failed(); ++i) {
    set.selectors.push_back(stream.read_bits(TABLE_BITS));
    // A set without tables still has its selectors at 0, as init leaves them, so the limit is at
    // least 1.
    if (set.selectors.back() >= std::max(tables, 1u)) stream.fail("a selector names a table that is not there");
  }
  if (stream.failed()) set = {};
  return stream.failed() ? -1 : 0;
}

bool log_table_init(LOG_SCORE_TABLE& table, i32 columns, i32 rows, i32 values, i32 capacity, f64 floor) {
  table = {};
  // Multiplied in 64 bits, so that large sizes cannot wrap round and pass the test below.
  const i64 pool = static_cast<i64>(values) * capacity;
  const bool fits = columns > 0 && columns >> COLUMN_BITS == 0 && rows > 0 && rows >> ROW_BITS == 0 &&
                    values >= LEAST_VALUES && values >> COLUMN_BITS == 0 && capacity > 0 &&
                    pool >> SCORE_POOL_BITS == 0;
  if (!fits) return false;
  table.floor = floor;
  table.rows = rows, table.columns = columns, table.values = values;
  table.cells.resize(static_cast<std::size_t>(rows) * static_cast<std::size_t>(columns));
  table.default_columns.resize(static_cast<std::size_t>(rows));
  table.pool.resize(static_cast<std::size_t>(pool));
  return true;
}

bool log_table_set_cell(LOG_SCORE_TABLE& table, i32 column, i32 row, std::span<const f64> numbers) {
  const std::size_t begin = static_cast<std::size_t>(table.used), values = static_cast<std::size_t>(table.values);
  if (!has_cell(table, column, row) || numbers.size() != values || begin + values > table.pool.size()) return false;
  // New scores go behind all used ones even if the cell had some before, because aliased cells may
  // still point at the old ones. Setting a cell twice takes room for two.
  table.cells[cell_index(table, column, row)] = static_cast<u32>(begin);
  for (std::size_t i = 0; i < values; ++i) table.pool[begin + i] = log_score(numbers[i], table.floor);
  table.used += table.values;
  return true;
}

bool log_table_alias_cell(LOG_SCORE_TABLE& table, i32 column, i32 row, i32 source) {
  if (!has_cell(table, column, row) || !has_cell(table, source, row)) return false;
  table.cells[cell_index(table, column, row)] = table.cells[cell_index(table, source, row)];
  table.default_columns[row] = static_cast<u32>(source);
  return true;
}

i32 log_table_lookup(const LOG_SCORE_TABLE& table, i32 column, i32 value, i32 row) {
  if (table.rows == 0) return 0;
  row = std::clamp(row, 0, table.rows - 1);
  if (column < 0 || column >= table.columns) column = static_cast<i32>(table.default_columns[row]);
  // With 10 values, 0 to 7 stand for themselves, 8 to 124 share place 7, 125 takes place 8 and 126
  // place 9; negative values read place 0. This needs the three values that init and loading
  // insist on.
  const i32 last_common = table.values - 3;
  if (value > last_common) {
    if (value == 127) return NO_SCORE;
    value = value == 126 ? table.values - 1 : value == 125 ? table.values - 2 : last_common;
  }
  return table.pool[table.cells[cell_index(table, column, row)] + static_cast<std::size_t>(std::max(value, 0))];
}

int log_table_serialize(const LOG_SCORE_TABLE& table, BIT_SERIAL& stream) {
  stream.write_bytes(&table.floor, 64);
  stream.write_bits(static_cast<u32>(table.rows), ROW_BITS);
  stream.write_bits(static_cast<u32>(table.values), COLUMN_BITS);
  stream.write_bits(static_cast<u32>(table.columns), COLUMN_BITS);
  stream.write_bits(static_cast<u32>(table.pool.size()), SCORE_POOL_BITS);
  for (const i32 score : table.pool) stream.write_bits(static_cast<u32>(score), 32);
  for (const u32 cell : table.cells) stream.write_bits(cell, 32);
  for (const u32 column : table.default_columns) stream.write_bits(column, 32);
  return stream.failed() ? -1 : 0;
}

int log_table_deserialize(LOG_SCORE_TABLE& table, BIT_SERIAL& stream) {
  table = {};
  f64 floor = 0;
  stream.read_bytes(&floor, 64);
  const u32 rows = stream.read_bits(ROW_BITS), values = stream.read_bits(COLUMN_BITS);
  const u32 columns = stream.read_bits(COLUMN_BITS), pool = stream.read_bits(SCORE_POOL_BITS);
  // Counts the 32-bit words that must follow before anything is resized, so that a damaged size
  // cannot claim memory its file does not fill. A pool of 100 with 2 rows of 10 columns needs 122
  // words, or 3904 bits.
  const u64 words = u64{pool} + u64{rows} * columns + rows;
  if (32 * words > stream.bits_left()) stream.fail("a table of scores is longer than its file");
  if (stream.failed()) return -1;
  if (rows == 0 && words == 0) return 0;

  table.floor = floor;
  table.rows = static_cast<i32>(rows), table.columns = static_cast<i32>(columns);
  table.values = static_cast<i32>(values);
  table.pool.resize(pool);
  table.cells.resize(std::size_t{rows} * columns);
  table.default_columns.resize(rows);
  for (i32& score : table.pool) score = static_cast<i32>(stream.read_bits(32));
  for (u32& cell : table.cells) cell = stream.read_bits(32);
  for (u32& column : table.default_columns) column = stream.read_bits(32);
  // Lookup uses cells and default columns as indexes without testing them, so they are tested
  // here. The sum is 64 bits wide, as a cell near 2^32 would otherwise wrap to a small number and
  // pass.
  const bool is_sound = table.values >= LEAST_VALUES && rows > 0 && columns > 0 &&
                        std::ranges::all_of(table.cells, [&](u32 cell) { return u64{cell} + values <= pool; }) &&
                        std::ranges::all_of(table.default_columns, [&](u32 column) { return column < columns; });
  if (is_sound) return 0;
  stream.fail("a table of scores leads nowhere");
  table = {};
  return -1;
}

}  // namespace zenk
