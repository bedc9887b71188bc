// The network that tells letters: what it sees of a glyph, how it answers, and the file that holds it.
//
// A glyph becomes 452 numbers: 20 x 20 cells with their shares of ink, its measures against the text lines, and the
// three most telling of these once more as bins. A small window moves over the cells and tells what strokes, ends and
// gaps there are at each place. Two hidden layers follow in whole numbers. No sum hangs on the width of registers, so
// that a glyph gets the same answers on every machine. Trainer and engine share this source: what one has learned is
// what the other sees.
#pragma once

#include <array>
#include <span>
#include <string>
#include <vector>

#include "host/base/types.h"

namespace zenk {

struct LetterImage {
  i32 width = 0, height = 0;         // pixels; the image ends where its ink ends, on all four sides
  i32 stride = 0;                    // bytes a row
  const u8* rows = nullptr;          // a bit a pixel, 1 for ink, the first in the highest bit; spare bits are 0
  f32 baseline = 0;                  // pixels from the image's top down to the baseline
  f32 x_height = 0, cap_height = 0;  // pixels; x_height 0: the lines are not known
};

inline constexpr i32 LETTER_INPUTS = 452;
inline constexpr f32 LETTER_INPUT_UNIT = 255;                          // stands for 1
using LetterInputs = std::array<i16, (LETTER_INPUTS + 31) / 32 * 32>;  // zeros behind the last

LetterInputs letter_inputs(const LetterImage& image);

struct LetterWindow {
  static constexpr i32 PICTURE = 20;                    // cells a side: the first inputs
  static constexpr i32 SIDE = 5, STEP = 2, MARGIN = 2;  // cells; at the edges the margin is paper
  static constexpr i32 PLACES = 10;                     // a side
  static constexpr i32 KINDS = 16;                      // of what it tells at each place
  static constexpr i32 CELLS = SIDE * SIDE, SEEN = PLACES * PLACES * KINDS;
};

// The trained network, as the file holds it.
struct LetterModel {
  static constexpr i32 LAYERS = 3;
  // Classes that are no text: their texts are empty. All others stand behind them.
  enum REJECT : i32 { MORE_THAN_A_LETTER = 0, PIECE_OF_A_LETTER = 1, FIRST_TEXT = 2 };

  struct Layer {
    i32 inputs = 0, outputs = 0;
    std::vector<f32> scales, biases;  // of each output
    std::vector<i8> weights;          // all inputs of output 0 first
  };
  std::vector<std::u16string> classes;  // what each output stands for
  std::vector<f32> window;              // all kinds of its first cell first; behind the last cell the biases
  std::array<Layer, LAYERS> layers;

  std::vector<u8> to_bytes() const;
  static LetterModel from_bytes(std::span<const u8> bytes);  // throws TextError when they are damaged
};

class LetterNetwork {
 public:
  explicit LetterNetwork(const LetterModel& model);

  i32 classes() const { return static_cast<i32>(layers_.back().scales.size()); }
  // How likely each class is; together 1. `shares` has a place for each class.
  void answer(const LetterInputs& inputs, std::span<f32> shares) const;

 private:
  struct Layer {
    i32 width = 0;            // outputs, with those that fill the last register
    std::vector<i8> weights;  // a row of outputs for each input
    std::vector<i32> biases;  // in the unit of the sums
    std::vector<f32> scales;  // what 1 of a sum is worth, for each output
  };
  std::vector<f32> window_;
  std::array<Layer, LetterModel::LAYERS> layers_;
};

}  // namespace zenk
