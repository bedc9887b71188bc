// The network that reads a piece of a line as a whole. It cuts nothing, so it reads letters that touch, that are broken
// or that lack their points as well as others: a second opinion on words that the letter network can only guess.
//
// It looks at greys, drawn out so that capitals are always as high. Windows go over the picture from left to right, and
// at each step the last layer tells which character begins there, or none. Trainer and engine share this source.
#pragma once

#include <algorithm>
#include <array>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "host/base/types.h"

namespace zenk {

// Columns from left to right, each from the top down: 0 for paper, 1 for ink.
struct WordPicture {
  static constexpr i32 HEIGHT = 32, BASELINE = 23, CAPITAL = 17;  // rows

  i32 width = 0;
  std::vector<f32> cells;
};

// Makes the ink 1 and the paper 0, whatever their greys are, and whichever of them is dark.
void even_out(WordPicture& picture);

// A window over columns of cells with some channels each; its answers are such columns again.
struct WordLayer {
  i32 rows = 0, channels = 0;          // of what it sees
  i32 wide = 1, high = 1;              // cells
  i32 step_across = 1, step_down = 1;  // from place to place
  i32 spread = 1;                      // columns from one of its columns to the next
  i32 margin_down = 0;                 // rows that it sees beyond the picture's edges
  i32 outputs = 0;                     // channels of what it answers
  bool adds_up = false;                // what it sees is added to what it answers

  constexpr i32 seen() const { return wide * high * channels; }
  constexpr i32 rows_out() const { return (rows + 2 * margin_down - high) / step_down + 1; }
  constexpr i32 columns_out(i32 columns) const { return (columns + step_across - 1) / step_across; }
};

// A row of the cells that the window sees at each place. `more` values behind them are 0.
template <class T>
void take_patches(const WordLayer& layer, const T* cells, i32 columns, i32 more, std::vector<T>& patches) {
  const i32 columns_out = layer.columns_out(columns), rows_out = layer.rows_out(), row = layer.seen() + more;
  const i32 run = layer.high * layer.channels, column = layer.rows * layer.channels;
  patches.assign(static_cast<size_t>(row * columns_out * rows_out), T{});
  T* patch = patches.data();
  const i32 left = layer.spread * (layer.wide - 1) / 2;
  for (i32 x = 0; x < columns_out; ++x)
    for (i32 y = 0; y < rows_out; ++y, patch += row) {
      const i32 top = y * layer.step_down - layer.margin_down;
      const i32 from = std::max(0, -top), to = std::min(layer.high, layer.rows - top);
      for (i32 k = 0; k < layer.wide; ++k) {
        const i32 at = x * layer.step_across + k * layer.spread - left;
        if (at < 0 || at >= columns) continue;
        std::copy_n(cells + at * column + (top + from) * layer.channels, (to - from) * layer.channels,
                    patch + k * run + from * layer.channels);
      }
    }
}

// The classes that the network tells.
class WordClasses {
 public:
  enum : i32 { NOTHING = 0, GAP = 1, FIRST_CHARACTER = 2 };

  explicit WordClasses(std::u16string characters) : characters_(std::move(characters)) {}

  const std::u16string& characters() const { return characters_; }
  i32 count() const { return FIRST_CHARACTER + static_cast<i32>(characters_.size()); }
  i32 of(char16_t c) const;  // -1: unknown
  char16_t character(i32 kind) const {
    return kind < FIRST_CHARACTER ? u' ' : characters_[static_cast<size_t>(kind - FIRST_CHARACTER)];
  }
  std::vector<u8> of_languages(std::span<const i32> languages) const;  // for each class whether their texts have it

 private:
  std::u16string characters_;
};

class NetworkFileReader;

class WordNetwork {
 public:
  static constexpr i32 LANE = 16;  // numbers of outputs are made a multiple of it
  static constexpr i32 LAYERS = 8;
  using Layers = std::array<WordLayer, LAYERS>;
  static Layers plan(i32 classes);
  // What training has found for a layer: a row of outputs for each thing seen, and one for a 1 behind them.
  using Weights = std::array<std::vector<f32>, LAYERS>;

  static std::vector<u8> to_bytes(const WordClasses& classes, const Weights& weights);
  explicit WordNetwork(std::span<const u8> bytes);  // throws TextError when it is damaged

  const WordClasses& classes() const { return classes_; }
  // What the last layer answers at each step, a value for each output. All is done in whole numbers: so processors
  // agree, and it is quick.
  std::vector<f32> read(const WordPicture& picture) const;
  i32 outputs() const { return layers_.back().outputs; }

 private:
  struct WholeWeights {
    i32 width = 0;            // outputs, with those that fill the last register
    std::vector<i8> weights;  // a row of outputs for each thing seen
    std::vector<i32> biases;  // in the unit of the sums
    std::vector<f32> scales;  // what 1 of a weight is worth, for each output
  };

  explicit WordNetwork(NetworkFileReader file);

  WordClasses classes_;
  Layers layers_;
  std::array<WholeWeights, LAYERS> weights_;
};

// What the network sees in a picture: for each step the logarithm of each class's share.
class WordView {
 public:
  // `wanted`: for each class whether it may come; empty: all.
  WordView(const WordNetwork& network, const WordPicture& picture, std::span<const u8> wanted = {});

  i32 steps() const { return steps_; }
  const WordClasses& classes() const { return network_.classes(); }
  f32 at(i32 step, i32 kind) const { return logs_[static_cast<size_t>(step * width_ + kind)]; }
  std::u16string likeliest() const;  // gaps are spaces
  bool knows(std::u16string_view text) const { return !states_of(text).empty(); }
  // The logarithm of how likely the picture shows this text; very low where it has unknown characters.
  f32 chance_of(std::u16string_view text) const;
  // Where each character of a text most likely begins and ends, in shares of the picture's width: one place more than
  // it has characters. Empty where the picture has no room for it.
  std::vector<f32> borders_of(std::u16string_view text) const;

 private:
  std::vector<i32> states_of(std::u16string_view text) const;  // empty where it has unknown characters

  const WordNetwork& network_;
  i32 steps_ = 0, width_ = 0;
  std::vector<f32> logs_;
};

}  // namespace zenk
