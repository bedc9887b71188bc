// Finds the gutters between columns of running text by the text alone: lanes that it keeps free over many lines, while
// the lines behind them begin at one edge. In a text that is read across, no place is free in line after line.
//
// A gutter may hold the numbers of lines, or what is left of its rule.
#pragma once

#include <vector>

#include "Core/ocrclass/records/outline_node.h"
#include "Engine/blocking/records/blocking_job.h"
#include "Engine/blocking/tidy/regions/boxup.h"
#include "Engine/blocking/tidy/regions/region_split.h"
#include "host/base/geometry.h"
#include "host/base/types.h"

namespace zenk {

struct TEXT_GUTTER {
  const POLY_BASE* frame = nullptr;  // that its texts stand in
  I2BOX lane;                        // free of text but for what stands alone in it; x is that at the top of the page
  i32 left = 0;                      // where the lines before it usually end
  bool needs_numbers = false;        // too narrow for a gutter unless there is one at each line
};
// The lines know their sizes. `skew` is dx / dy.
std::vector<TEXT_GUTTER> find_text_gutters(const REGION_LIST& texts, f64 skew);

// Cuts the texts that reach over a gutter, and moves the numbers in it to a list of their own: those of each gutter are
// one text. Texts that have changed get new lines, and need their sublines anew. Whether there are any.
bool split_at_gutters(REGION_LIST& texts, REGION_LIST& numbers, const LETTER_GLIMPSE& glimpse, const SPLIT_PASS& pass,
                      i32 dpi);

}  // namespace zenk
