// Finds the templates that a glyph looks like.
#pragma once

#include <vector>

#include "Engine/classifiers/zlv/records/file_streams.h"
#include "Engine/classifiers/zlv/records/template_set.h"
#include "host/base/types.h"

namespace zenk {

// Pixels that differ, and again each pair of them that touch inside a block of 4 x 4.
i32 zlv_template_distance(const ZLV_TEMPLATE_ENTRY& a, const ZLV_TEMPLATE_ENTRY& b);

// The tree of a set; its leaves name templates below 65536, which the caller checks when it knows how many there are.
// Throws ZLV_ERROR for a damaged one, or one deeper than any sound tree.
std::vector<ZLV_TREE_NODE> zlv_read_tree_node(CIoObj& stream);
void zlv_write_tree_node(ZLV_WRITER& out, const std::vector<ZLV_TREE_NODE>& tree);

}  // namespace zenk
