// Puts a recognised page beside its true text, whatever order both are in.
//
// Lines that share words, or at least runs of three letters, may be the same line. A beam search chooses the chain of
// pairs that holds together best, where a step back on the page costs a little. It is repeated with the lines that are
// left, until nothing more fits. Then the words inside the pairs are linked.
#pragma once

#include "Engine/truth/texts/diff_items.h"

namespace zenk {

struct DIFF_PAGE;

// Fills both lists with the words of the pages, and links those that belong together.
void diffall_align(DIFF_PAGE& gt_page, DIFF_PAGE& engine_page, DIFF_ITEMS& gt_items, DIFF_ITEMS& engine_items);

}  // namespace zenk
