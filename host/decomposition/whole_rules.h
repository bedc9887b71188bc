// The rules of a 1-bit image, each as one line from end to end.
#pragma once

#include <vector>

#include "host/base/geometry.h"
#include "host/image/image.h"

namespace zenk {

struct WholeRule {
  F4COORD from, to;   // along the middle of its ink, the left or upper end first
  f32 thickness = 0;  // pixels
  bool is_row = true;
};

// Finds them in one pass over the image, horizontal and vertical ones, also where letters stand on them and where the
// ink is broken. Rows of letters, stems and pictures are none. `stopped` is asked on the way; after a yes some are
// missing.
std::vector<WholeRule> FindWholeRules(const CImage& bw, bool (*stopped)() = nullptr);
// The same, but an image that comes again is not searched again: line detection and page parse ask for the same one.
std::vector<WholeRule> WholeRulesOf(const CImage& bw, bool (*stopped)() = nullptr);

}  // namespace zenk
