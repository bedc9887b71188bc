// Text files of the regions of a page, or of its whole outline tree, for people to read and tools to compare.
//
// Nodes are numbered from 1 in the order in which they stand in the file, and name each other by these numbers.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <unordered_map>
#include <vector>

#include "Core/ocrclass/records/outline_node.h"
#include "host/base/lists.h"
#include "host/base/types.h"

namespace zenk {

struct POLY_REGN;

struct NODE_TABLE {
  std::vector<const POLY_BASE*> nodes;
  std::unordered_map<const POLY_BASE*, i32> numbers;
};
// Adds the node with all that is below it: everything, or only regions below regions. What is in the table stays where
// it is.
void node_table_add(NODE_TABLE& table, const POLY_BASE& node, bool all_kinds);
i32 node_table_index(const NODE_TABLE& table, const POLY_BASE* node);  // 0 for null, one past the last for a stranger

// Each returns false on failure, which is logged under the file's name.
bool region_tree_dump_text(const char* path, std::span<POLY_REGN* const> first, std::span<POLY_REGN* const> second,
                           i32 resolution);
bool dump_outline_tree(const char* path, const DLIST<POLY_BASE>& nodes);
// Appends the regions of a file of the first kind.
bool region_tree_load_text(const char* path, DLIST<POLY_BASE>& regions, i32& resolution);

std::optional<std::string> text_file_open(const char* path);  // the text of a whole file

}  // namespace zenk
