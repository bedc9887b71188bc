// Rules that are printed as two lines side by side, and the rules of the engine's regions as plain lists.
#pragma once

#include <vector>

#include "Core/ocrclass/records/outline_node.h"
#include "host/page/page.h"

namespace zenk {

// Makes one double line of each two simple ones that run side by side from end to end. Lines of frames, and those that
// have a kind, stay as they are.
void merge_double_lines(CPage& page);
// Deletes the sides of boxes and frames.
void delete_styled_lines(CPage& page);

// A rule of a region in the page's pixels; its further fields are those of a plain line.
struct TREE_SEGMENTS {
  std::vector<RLINE> horizontal, vertical;
};
TREE_SEGMENTS collect_segments(const POLY_BASE& node);  // of all regions from there down
std::vector<RLINE> collect_horizontal_segments(const POLY_BASE& node);
void count_tree_segments(const POLY_BASE& node, i32& horizontal, i32& vertical);  // adds to both

}  // namespace zenk
