// Where two letters meet: a small network looks at the ink around a place and tells how likely a letter ends there.
//
// It sees shares of ink in a frame of the line's height, so print of any size and resolution looks alike. Its weights
// are learned from drawn letters that touch, and lie in the data folder as cuts.bin; those for whole words, whose
// letters touch or stand apart, as wordcuts.bin.
#pragma once

#include <array>
#include <span>
#include <vector>

#include "Engine/chop/upright_ink.h"
#include "host/base/types.h"

namespace zenk {

class CUT_VIEW {
 public:
  static constexpr i32 ROWS = 21, COLUMNS = 20, INPUTS = ROWS * COLUMNS;

  // `baseline`: its row in the ink. `unit`: the height of the small letters.
  CUT_VIEW(const UPRIGHT_INK& ink, i32 baseline, i32 unit);
  // What the network sees around the left edges of some columns, from u on: an input after the other.
  static constexpr i32 STRIP_WIDTH = 32;
  struct STRIP {
    i32 first = 0, end = 0;  // inputs that see ink; all others are 0, and not written
    std::array<std::array<f32, STRIP_WIDTH>, INPUTS> shares;

    f32 at(i32 input, i32 column) const { return input >= first && input < end ? shares[input][column] : 0; }
  };
  void look(i32 u, STRIP& strip) const;
  // The same along a seam, which has a column for each row of the ink: becomes one column of the strip.
  void look_along(std::span<const i32> seam, i32 column, STRIP& strip) const;

 private:
  std::array<i32, COLUMNS + 1> edges_;  // columns from the place
  std::array<f32, INPUTS> shares_;      // of a cell, for a pixel
  std::array<i32, ROWS + 1> bounds_;    // rows of the ink between rows of cells, from the bottom up
  i32 margin_, length_;
  i32 first_row_ = ROWS, end_row_ = 0;  // of cells, from the lowest one up: those that the ink reaches
  std::vector<i32> sums_;               // for each row of cells the ink left of a column
};

struct CUT_NETWORK {
  static constexpr i32 HIDDEN = 48, AT_ONCE = 4;
  using LAYER = std::array<f32, HIDDEN>;
  using PLACES = std::array<i32, AT_ONCE>;  // columns of a strip

  bool loaded = false;
  std::array<f32, CUT_VIEW::INPUTS * HIDDEN> weights{};  // those of the first input first
  LAYER biases{}, last_weights{};
  f32 last_bias = 0;

  // False when the bytes are no such network.
  bool read(std::span<const u8> bytes);
  std::vector<u8> write() const;
  // The logarithms of the odds that letters meet at the places.
  std::array<f32, AT_ONCE> judge(const CUT_VIEW::STRIP& strip, const PLACES& places) const;
};
// Those of the data folder; not loaded when there is none. The first sees a single outline; the second all ink of a
// word, and tells also which gaps part letters.
const CUT_NETWORK& cut_network();
const CUT_NETWORK& word_cut_network();
// The name of the file that is missing or damaged, null when both are there. The next call tries again.
const char* cut_networks_load();

}  // namespace zenk
