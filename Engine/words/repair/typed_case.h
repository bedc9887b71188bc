// Case in typewriting, where letters stand off their line: capitals are told by their height, not by where their tops
// lie.
#pragma once

#include <array>
#include <cstddef>
#include <vector>

#include "host/base/types.h"

namespace zenk {

struct LETTER_REC;
struct POLY_REGN;
struct REGION_WORD;
struct WORD_CHOICE;

class TYPED_CASE {
 public:
  // Measures the letters of the region's lines of fixed pitch. Its words are chosen.
  explicit TYPED_CASE(const POLY_REGN& region);

  // The code of a letter of the word, in the case that its size shows when it is alike in both.
  u16 settle(const REGION_WORD& word, std::size_t at) const;

 private:
  void note_inner_tails(const WORD_CHOICE& reading);
  f64 size_of(const LETTER_REC& letter, u16 lower, f64 baseline) const;

  f64 small_ = 0, tall_ = 0;  // the usual heights, in pixels; 0 without enough letters
  f64 descent_ = 0;           // below the baseline
  bool has_only_capitals_ = false;
  std::array<std::vector<i32>, 2> tails_;  // of "p" and "y": top and bottom from the baseline, added
};

}  // namespace zenk
