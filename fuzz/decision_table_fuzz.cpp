/*
 * Reads a decision table from the input, looks up keys in it and writes it again; a positive
 * lookup or a failed write traps.
 */
#include "Engine/analysis/decision_table.h"
#include "host/base/bit_stream.h"

using namespace zenk;

extern "C" int LLVMFuzzerTestOneInput(const u8* bytes, std::size_t size) {
  BIT_SERIAL stream;
  stream.open_array(bytes, size);
  DTABLE table;
  if (dtable_deserialize(table, stream) < 0) return 0;
  // Tries numbers just outside the trees too: -1, and tree_count if that is at most 50.
  for (i32 tree = -1; tree <= std::min(table.tree_count, 50); ++tree)
    for (u32 i = 0; i < 50; ++i)
      if (dtable_lookup(table, tree, i * (table.cells / 50 + 1), tree) > 0) __builtin_trap();
  BIT_SERIAL copy;
  copy.create_array();
  if (dtable_serialize(table, copy) < 0) __builtin_trap();
  return 0;
}
