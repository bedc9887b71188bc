/*
 * Loads the input as a text file of regions and, if that succeeds, adds each region of the list to
 * one node table.
 */
#include "Core/ocrclass/records/region.h"
#include "Engine/analysis/region_text_file.h"
#include "fuzz/input_file.h"

using namespace zenk;

extern "C" int LLVMFuzzerTestOneInput(const u8* bytes, std::size_t size) {
  const INPUT_FILE file(bytes, size);
  POLY_LIST regions;
  i32 resolution = 0;
  if (!region_tree_load_text(file.path(), regions, resolution)) return 0;
  NODE_TABLE table;
  for (const POLY_BASE* region : regions) node_table_add(table, *region, false);
  return 0;
}
