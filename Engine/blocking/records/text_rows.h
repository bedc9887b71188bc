// The rows of a text as a reader sees them, put together from its clumps: lines that stand side by side are one.
//
// Page parse has told each letter where the body of its line runs: from the top of an "x" to the baseline. Letters that
// follow each other at one height are a row, also where the page lies askew. Dots, accents and commas go to the row
// that they stand in.
#pragma once

#include <span>
#include <vector>

#include "host/base/geometry.h"
#include "host/base/types.h"

namespace zenk {

struct CLUMP;

struct TEXT_ROW {
  I2BOX box;                   // of all its clumps
  std::vector<CLUMP*> clumps;  // from left to right
  i32 letters = 0;             // clumps with a body
  i32 body = 0;                // height of an "x": the middle one of the bodies
  i32 capitals = 0;            // height of capitals and letters like "b"; that of an "x" where there are none
  bool is_spaced = false;      // its letters stand apart, as in a field of a form
  F4COORD from, to;            // baseline at its first and last letters
  i32 piece = -1;              // of RegionPlaces

  f32 baseline_at(i32 x) const;  // goes on beyond the ends
};

// From top to bottom. Every clump stands in one of them; there are none without letters.
std::vector<TEXT_ROW> text_rows(std::span<CLUMP* const> clumps);

// Whether two rows lie at one height, and their letters are of one size. Where a page is bent they go on as they slope;
// but a few letters that reach below the line make up a slope, too, and that leads far off in a wide space.
bool are_level(const TEXT_ROW& left, const TEXT_ROW& right);

// Words stand clearly further apart than the letters of the row do, entries of a table further than words.
i32 count_words(const TEXT_ROW& row);
i32 first_word_width(const TEXT_ROW& row);
// From the middle of a letter to that of the next one in a typewriter face; 0 in any other.
i32 typed_pitch(std::span<const CLUMP* const> clumps);
i32 count_entries(const TEXT_ROW& row);
i32 count_letters(std::span<const TEXT_ROW> rows);

}  // namespace zenk
