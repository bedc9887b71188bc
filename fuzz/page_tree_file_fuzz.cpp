// What can be read can be written, and gives the same page again.
#include "Core/ocrclass/characters/font_statistics.h"
#include "Core/ocrclass/regions/region_tree.h"
#include "Engine/analysis/page_tree_file.h"
#include "Engine/analysis/region_records.h"
#include "fuzz/input_file.h"

namespace {

using namespace zenk;

std::vector<u8> written(const POLY_LIST& tree) {
  PAGE_PASS pass(PAGE_PASS::WRITING);
  pass.stream.create_array();
  write_schema(outline_tree_schema(), pass.stream);
  if (outline_list_write(pass, tree) < 0 || fontstat_table_write(pass, {}) < 0) return {};
  return pass.stream.bytes();
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const u8* bytes, std::size_t size) {
  const INPUT_FILE file(bytes, size);
  POLY_LIST tree;
  FONTSTAT_TABLE fonts;
  if (load_outline_tree(file.path(), tree, &fonts) < 0) return 0;
  const std::vector<u8> first = written(tree);
  if (first.empty()) return 0;  // an old file may hold links that a new one has no room for

  const INPUT_FILE again(first.data(), first.size());
  POLY_LIST second_tree;
  if (load_outline_tree(again.path(), second_tree, nullptr) < 0) std::abort();
  if (written(second_tree) != first) std::abort();

  std::vector<POLY_REGN*> text, others;
  region_tree_regroup(tree, text, others, true);
  return 0;
}
