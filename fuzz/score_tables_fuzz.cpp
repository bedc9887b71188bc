// The first byte chooses the kind of table.
#include "Engine/analysis/score_tables.h"
#include "host/base/bit_stream.h"

using namespace zenk;

extern "C" int LLVMFuzzerTestOneInput(const u8* bytes, std::size_t size) {
  if (size == 0) return 0;
  BIT_SERIAL stream;
  stream.open_array(bytes + 1, size - 1);
  // The lowest bit decides: odd bytes choose a set, even ones a single table.
  if (bytes[0] & 1) {
    DTABLE_SET set;
    if (dtable_set_deserialize(set, stream) < 0) return 0;
    // Selectors run from -1 to 39 whatever the set holds, so numbers it does not have are asked
    // for too.
    for (i32 selector = -1; selector < 40; ++selector) dtable_set_lookup(set, selector, selector, 7);
  } else {
    LOG_SCORE_TABLE table;
    if (log_table_deserialize(table, stream) < 0) return 0;
    for (i32 column = -1; column < 40; ++column)
      for (const i32 value : {-1, 0, 5, 125, 126, 127}) log_table_lookup(table, column, value, column % 9);
  }
  return 0;
}
