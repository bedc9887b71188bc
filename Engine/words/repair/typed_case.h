// Case in typewriting, where letters stand off their line: capitals are told by their height, not by where their tops
// lie.
#pragma once

#include <array>
#include <cstddef>
#include <optional>
#include <span>
#include <vector>

#include "host/base/geometry.h"
#include "host/base/types.h"

namespace zenk {

struct CHOSEN_WORD;
struct LETTER_REC;
struct POLY_REGN;
struct WORD_CHOICE;
struct WORD_ENTRY;

// What the text lets expect of a word's first letter.
enum class FIRST_LETTER { SMALL, EITHER, CAPITAL };

class TYPED_CASE {
 public:
  // Measures the letters in lines of fixed pitch. The words of the regions are chosen.
  explicit TYPED_CASE(std::span<POLY_REGN* const> regions);

  // The code of a letter of the word, in the case that its size shows when it is alike in both.
  u16 settle(const CHOSEN_WORD& word, std::size_t at, FIRST_LETTER expected) const;

 private:
  // What prints at one pitch, wherever on the page.
  struct MACHINE {
    i32 pitch = 0;
    std::vector<i32> small, tall, below;    // heights, and how far tails reach below the baseline, in pixels
    std::array<std::vector<i32>, 2> tails;  // of "p" and "y": top and bottom from the baseline, added
    f64 small_height = 0, tall_height = 0;  // the usual ones; 0 without enough letters
    f64 descent = 0;
    std::array<f64, 2> tail{};
    std::size_t capitals = 0;
    bool has_only_capitals = false;

    void note(const WORD_CHOICE& reading);
    void note_inner_tails(const std::vector<WORD_ENTRY>& entries);
    void settle();
    std::optional<f64> size_of(const I2BOX& box, u16 lower, f64 baseline) const;
  };
  MACHINE& machine_for(i32 pitch);

  std::vector<MACHINE> machines_;
};

}  // namespace zenk
