/*
 * Keeps the counted confidences of the classifiers, reads and writes them as a bit stream, and
 * looks one up by character and raw score. The first use of the shared copy loads it from the data
 * folder. Reading is all or nothing: when a check fails, the tables fall back to their defaults,
 * so a look-up still has a row to answer from. Reader and writer must agree field by field, since
 * nothing in the stream marks where a field begins.
 */
#include "Engine/classifiers/pack/raw_score_tables.h"

#include <algorithm>

#include "Core/ocrclass/records/letter.h"
#include "Engine/analysis/bit_schema.h"
#include "host/base/bit_stream.h"
#include "host/base/strings.h"
#include "thresholds/startup.h"

namespace zenk {

namespace {

constexpr u32 TABLE_VERSION = 1;
// 20 bits hold magnitudes up to 1048575. Confidences are stored without their sign, so none may be
// above 0.
constexpr int TABLE_VERSION_BITS = 16, CONFIDENCE_BITS = 20, TABLE_COUNT_BITS = 16;

struct LOADED_SCORES {
  RAW_SCORE_TABLES tables;
  bool loaded = false;

  LOADED_SCORES() { load(); }
  int load() {
    const std::string path = zTorGetDataPathU8() + RAW_SCORE_FILE;
    BIT_SERIAL stream;
    if (stream.open(path.c_str()) < 0) return file_failure(path.c_str(), "it cannot be read");
    if (raw_scores_read(tables, stream) < 0) return file_failure(path.c_str(), stream.reason());
    loaded = true;
    return 0;
  }
};
ProcessObject<LOADED_SCORES> loaded_scores;

// Columns, rows, the confidences without their sign; then how many classes there are, and the row of each.
RAW_SCORE_TABLE read_table(BIT_SERIAL& stream) {
  RAW_SCORE_TABLE table{.columns = static_cast<i32>(stream.read_bits(8)), .rows = {}, .row_of_class = {}};
  const u32 rows = stream.read_bits(8), values = rows * static_cast<u32>(table.columns);
  // An empty table would leave confidence() without a cell to answer from, even after clamping.
  if (values == 0) stream.fail("a table is empty");
  // Checked before the loop, so that a damaged count cannot make it read past the end.
  if (u64{values} * CONFIDENCE_BITS > stream.bits_left()) stream.fail("a count is larger than the file");
  if (stream.failed()) return {};
  for (u32 i = 0; i < values; ++i) table.rows.push_back(-static_cast<i32>(stream.read_bits(CONFIDENCE_BITS)));
  const u32 classes = stream.read_bits(TABLE_COUNT_BITS);
  if (u64{classes} * 8 > stream.bits_left()) stream.fail("a count is larger than the file");
  for (u32 i = 0; i < classes && !stream.failed(); ++i) {
    table.row_of_class.push_back(static_cast<u8>(stream.read_bits(8)));
    // Checked here because confidence() uses the row as it is.
    if (table.row_of_class.back() >= rows) stream.fail("a class has a row that is not there");
  }
  return table;
}

void write_table(const RAW_SCORE_TABLE& table, BIT_SERIAL& stream) {
  const std::size_t rows = table.rows.size() / static_cast<std::size_t>(table.columns);
  // These limits are what the 8-bit and 16-bit fields can hold. The fields are written all the
  // same; the failure stays with the stream.
  if (table.columns > 255 || rows > 255 || table.row_of_class.size() >> TABLE_COUNT_BITS)
    stream.fail("a table is too large");
  stream.write_bits(static_cast<u32>(table.columns), 8);
  stream.write_bits(static_cast<u32>(rows), 8);
  for (const i32 confidence : table.rows) stream.write_bits(static_cast<u32>(-confidence), CONFIDENCE_BITS);
  stream.write_bits(static_cast<u32>(table.row_of_class.size()), TABLE_COUNT_BITS);
  for (const u8 row : table.row_of_class) stream.write_bits(row, 8);
}

}  // namespace

i32 RAW_SCORE_TABLE::confidence(i32 character, i32 raw_score) const {
  const std::size_t own = static_cast<std::size_t>(character);
  const i32 row = character >= 0 && own < row_of_class.size() ? row_of_class[own] : 0;
  // With 10 columns, row 2 and raw score 14, the score counts as 9 and the cell is 2 * 10 + 9 =
  // 29.
  return rows[static_cast<std::size_t>(row * columns + std::clamp(raw_score, 0, columns - 1))];
}

int raw_scores_read(RAW_SCORE_TABLES& tables, BIT_SERIAL& stream) {
  RAW_SCORE_TABLES read;
  if (stream.read_bits(TABLE_VERSION_BITS) != TABLE_VERSION) stream.fail("it is of another version");
  // The order of COUNTED is the order in the stream. Classifiers not in it keep the default table.
  for (const int source : RAW_SCORE_TABLES::COUNTED)
    if (!stream.failed()) read.of[static_cast<std::size_t>(source)] = read_table(stream);
  tables = stream.failed() ? RAW_SCORE_TABLES() : std::move(read);
  return stream.failed() ? -1 : 0;
}

void raw_scores_write(const RAW_SCORE_TABLES& tables, BIT_SERIAL& stream) {
  stream.write_bits(TABLE_VERSION, TABLE_VERSION_BITS);
  for (const int source : RAW_SCORE_TABLES::COUNTED) write_table(tables[source], stream);
}

const RAW_SCORE_TABLES& raw_scores() { return loaded_scores.get().tables; }
int raw_scores_load() {
  // The first get() already loads in the constructor, so load() runs here only when no earlier
  // attempt succeeded.
  LOADED_SCORES& scores = loaded_scores.get();
  return scores.loaded ? 0 : scores.load();
}

}  // namespace zenk
