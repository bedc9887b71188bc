// Dust: specks all over the paper. They would join columns and pass for pictures with text inside.
#pragma once

#include "Core/ocrclass/records/outline_node.h"

namespace zenk {

// Deletes the specks of a dusty page that stand alone. Those near a letter stay, as they may be its dot; and so do all
// when some of the paper is clean: they belong to a picture then. Where text may run downwards, dots stand beside their
// letters, too. Returns whether any went.
bool remove_dust(POLY_LIST& tree, i32 width, i32 height, i32 resolution, bool runs_both_ways = false);

}  // namespace zenk
