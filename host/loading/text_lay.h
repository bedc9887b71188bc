// How the text of a scan lies, told from the boxes of its letters: which way is up.
//
// A letter is compared with the one before it in its line, and with the one above it. Nothing here needs straight lines
// or sharp letters, and a page takes one or two milliseconds.
#pragma once

#include <vector>

#include "host/image/image.h"

namespace zenk {

class TEXT_LAY {
 public:
  TEXT_LAY(const CImage& bw, f64 dpi);

  // Quarter turns, clockwise, that set the letters upright. 0 also when there are too few to tell.
  i32 quarters_to_upright() const;

 private:
  static constexpr i32 NONE = -1;

  std::vector<tagRECT> letters_;     // and dots
  std::vector<i32> before_, above_;  // for each of them, which one lies next to its left and above it, or NONE
};

}  // namespace zenk
