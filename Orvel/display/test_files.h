// Files of test runs: the boxes that a page is compared with come in, outlines, boxes and baselines go out.
//
// Each is off unless a setting names it.
#pragma once

#include "Orvel/records/page_context.h"

namespace zenk {

class ARRAY_THRESHOLD;
class INT_THRESHOLD;

// Reads the boxes of the file that `arg_p` names, in pixels of the scan, and moves them as the page was. The reference
// grid finds them as long as the context keeps them.
void load_reference_boxes(LocateOrvelCtx& context);

void save_page_tree(const ARRAY_THRESHOLD& file, const LocateOrvelCtx& context);
// The letters of the text blocks as a box file beside the one that `arg_o` names; `suffix` tells the stage.
void save_letter_boxes(const INT_THRESHOLD& wanted, const char* suffix, const LocateOrvelCtx& context);
void save_region_text(const LocateOrvelCtx& context);
void dump_baselines(const LocateOrvelCtx& context);

}  // namespace zenk
