// The network that reads a piece of a line as a whole. It cuts nothing, so it reads letters that touch, that are broken
// or that lack their points as well as others: a second opinion on words that the letter network can only guess.
//
// It looks at greys, drawn out so that capitals are always as high. Windows go over the picture from left to right, and
// at each step the last layer tells which character begins there, or none. Trainer and engine share this source.
#pragma once

#include <array>
#include <span>
#include <string>
#include <string_view>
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

class WordNetwork {
 public:
  static constexpr i32 LANE = 16;  // numbers of outputs are made a multiple of it
  static constexpr i32 LAYERS = 8;
  enum : i32 { NOTHING = 0, GAP = 1, FIRST_CHARACTER = 2 };  // classes

  struct Weights {
    std::vector<f32> values;  // a row of outputs for each thing seen, and one for a 1 behind them
  };
  struct Values {  // of one picture, for who learns from them
    struct OfLayer {
      i32 columns = 0;           // that it answers
      std::vector<f32> patches;  // what the window saw at each place, and a 1
      std::vector<f32> answers;
    };
    std::array<OfLayer, LAYERS> layers;
  };

  WordNetwork(std::u16string characters, std::array<Weights, LAYERS> weights);
  static std::array<WordLayer, LAYERS> plan(i32 classes);

  const std::u16string& characters() const { return characters_; }
  i32 class_of(char16_t c) const;                                    // -1: unknown
  std::vector<u8> classes_of(std::span<const i32> languages) const;  // for each class whether their texts have it
  const std::array<WordLayer, LAYERS>& layers() const { return layers_; }
  std::array<Weights, LAYERS>& weights() { return weights_; }
  i32 classes() const { return FIRST_CHARACTER + static_cast<i32>(characters_.size()); }

  // Fills in all values; the last layer's answers are not yet shares.
  void look(const WordPicture& picture, Values& values) const;
  // The last layer's answers alone, in whole numbers: several times as quick. Only of a network from a file.
  std::vector<f32> read(const WordPicture& picture) const;

  std::vector<u8> to_bytes() const;
  static WordNetwork from_bytes(std::span<const u8> bytes);  // throws TextError when they are damaged

 private:
  struct WholeWeights {
    i32 width = 0;            // outputs, with those that fill the last register
    std::vector<i8> weights;  // a row of outputs for each thing seen
    std::vector<i32> biases;  // in the unit of the sums
    std::vector<f32> scales;  // what 1 of a weight is worth, for each output
  };
  void add_whole_weights(const WordLayer& layer, std::span<const i8> weights, std::span<const f32> scales,
                         std::span<const f32> biases);

  std::u16string characters_;
  std::array<WordLayer, LAYERS> layers_;
  std::array<Weights, LAYERS> weights_;
  std::vector<WholeWeights> whole_;  // of the layers
};

// What the network sees in a picture: for each step the logarithm of each class's share.
class WordView {
 public:
  // `wanted`: for each class whether it may come; empty: all.
  WordView(const WordNetwork& network, const WordPicture& picture, std::span<const u8> wanted = {});

  i32 steps() const { return steps_; }
  i32 classes() const { return network_.classes(); }
  char16_t character(i32 kind) const {
    return kind < WordNetwork::FIRST_CHARACTER
               ? u' '
               : network_.characters()[static_cast<size_t>(kind - WordNetwork::FIRST_CHARACTER)];
  }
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
