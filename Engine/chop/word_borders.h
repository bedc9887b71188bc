// The ink of a word as a whole, and the places where one of its letters may end.
//
// Print that is thin and print that runs together look alike once they are cut: an "m" has fallen apart, and its last
// stem hangs on the next letter. Here it makes no difference whether two letters touch or stand apart. A small network
// tells how likely each column is a border, and the way with the least ink leads through it.
#pragma once

#include <span>
#include <vector>

#include "Engine/chop/upright_ink.h"
#include "host/base/geometry.h"
#include "host/base/types.h"

namespace zenk {

struct WORD_LEVELS {
  i32 baseline = 0;  // its row on the page
  i32 unit = 0;      // height of the small letters
  I2COORD slant{0, -1};
};

// A 1-bit image and its place on the page. There may be paper around the ink.
struct WORD_PIECE {
  i32 x = 0, y = 0, width = 0, height = 0, stride = 0;
  std::vector<u8> rows;
};

class WORD_BORDERS {
 public:
  struct BORDER {
    i32 column = 0;         // of the upright ink
    f32 odds = 0;           // logarithm; that letters part here
    std::vector<i32> seam;  // its column in each row of the word's box
  };

  // `rims`: the word's outlines with their holes, that lie in the box. `known`: columns of the page where its letters
  // part so far, in the middle of the small letters.
  WORD_BORDERS(std::span<POLY_STEP* const> rims, const I2BOX& box, const WORD_LEVELS& levels,
               std::span<const i32> known);

  // From left to right; the first one stands before the word, the last one behind it.
  std::span<const BORDER> borders() const { return borders_; }
  // The ink between two of them.
  WORD_PIECE piece(std::size_t from, std::size_t to) const;
  // Where a border crosses the middle of the small letters, as a column of the page.
  i32 x_of(std::size_t border) const;
  // The border next to such a column.
  std::size_t nearest(i32 x) const;

 private:
  void lay_out_ink();
  void add_border(i32 column, f32 odds, std::vector<i32> seam);

  UPRIGHT_INK ink_;
  I2BOX box_;
  i32 middle_;            // row of the ink
  i32 stride_;            // bytes
  std::vector<u8> rows_;  // the box as a 1-bit image, so that pieces take whole bytes of it
  std::vector<BORDER> borders_;
};

}  // namespace zenk
