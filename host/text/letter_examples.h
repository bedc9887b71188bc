// Letters from real pages that the trainer may learn from, as branches: the classifier gathers them, a file keeps them,
// and `script/train --letters FILE` reads that.
//
// A branch is a row of pieces of at most 255 bytes, so one letter takes several. It never ends within a letter.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "host/text/letter_network.h"

namespace zenk {

struct LETTER_EXAMPLE {
  static constexpr i32 LARGEST_SIDE = 255;  // pixels; no common print is larger

  std::u16string text;               // one or two characters
  i32 width = 0, height = 0;         // the image ends where its ink ends, on all four sides
  std::vector<u8> rows;              // whole bytes a row, as in LetterImage
  f32 baseline = 0;                  // pixels from the top
  f32 x_height = 0, cap_height = 0;  // pixels; 0: the line is not known

  i32 stride() const { return (width + 7) / 8; }
  LetterImage image() const { return {width, height, stride(), rows.data(), baseline, x_height, cap_height}; }
};

class LETTER_BRANCHES {
 public:
  static constexpr std::size_t MOST = 128;  // branches; a file numbers them with even bytes
  // A branch begins with 12 bytes, whose last two count its pieces. Before each piece stand 12 bytes more; it begins
  // with its length, and the next one at a multiple of 4 bytes.
  static constexpr std::size_t HEAD = 12, PIECE_HEAD = 12, COUNT_AT = 10;

  // False: too large a letter, no text that a file can hold, or no branch left.
  bool add(const LETTER_EXAMPLE& letter);
  std::size_t size() const { return branches_.size(); }
  const u8* branch(std::size_t number) const { return branches_[number].bytes.data(); }

 private:
  struct BRANCH {
    std::vector<u8> bytes;
    std::size_t payload = 2;  // bytes of it in a file
  };
  std::vector<BRANCH> branches_;
};

// The bytes of a file: for each branch "AF$", a number, a length of 16 bits, the count of its pieces and these.
struct LETTER_RECORD {
  static constexpr u8 SIGN[] = {'A', 'F', '$'};
  static constexpr std::size_t LONGEST = 65535, HEAD = sizeof SIGN + 1 + 2;
};
std::vector<LETTER_EXAMPLE> read_letter_examples(std::span<const u8> file);  // throws TextError when it is damaged

}  // namespace zenk
