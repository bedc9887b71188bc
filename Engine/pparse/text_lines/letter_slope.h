// How the rows of a page's letters slope, and where everything would stand if the page lay straight.
//
// On a page that was scanned askew, one end of a row stands as high as the next row's other end. Lines and blocks are
// found without that, on a page that is turned back.
#pragma once

#include <vector>

#include "host/base/geometry.h"
#include "host/page/letters.h"

namespace zenk {

// The direction in which a letter's row runs: MARK_DIRECTION of its marks.
enum LETTER_DIRECTION : u16 {
  ACROSS = 0,
  VERTICAL = 0x100,
  TURNED_LEFT = 0x200,
  TURNED_RIGHT = 0x300,
  RIGHT_TO_LEFT = 0x400
};

class Straightened {
 public:
  Straightened() = default;  // leaves all where it is
  // `letters` in the order of the text.
  explicit Straightened(const std::vector<LETTER>& letters);

  // Moves a box by its middle. Its size stays.
  I2BOX operator()(const I2BOX& box) const;
  f64 slope() const { return slope_; }  // dy / dx of the rows

 private:
  f64 slope_ = 0;
  i32 right_ = 0, down_ = 0;  // keep the coordinates positive
};

}  // namespace zenk
