// The rows of text in a region, put together from its clumps.
//
// Page parse has told each letter where the body of its line runs: from the top of an "x" to the baseline. Letters that
// follow each other at one height are a row, also where the page lies askew. Dots, accents and commas go to the row
// that they stand in.
#pragma once

#include <utility>
#include <vector>

#include "Core/ocrclass/base/extender.h"
#include "host/base/geometry.h"
#include "host/base/types.h"

namespace zenk {

struct CLUMP;
struct POLY_REGN;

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

// From top to bottom. Every clump of the region stands in one of them; there are none without letters.
std::vector<TEXT_ROW> text_rows(const POLY_REGN& region);

// Words stand clearly further apart than the letters of the row do, entries of a table further than words.
i32 count_words(const TEXT_ROW& row);
i32 count_entries(const TEXT_ROW& row);

// What blocking knows of a text region, while it is at work.
struct RegionRows final : EXTENDER {
  std::vector<TEXT_ROW> rows;  // from top to bottom

  explicit RegionRows(std::vector<TEXT_ROW> text) : rows(std::move(text)) {}
  void add_rows(std::vector<TEXT_ROW> text);
  // The usual distance between baselines, of the first or the last rows; 0 for a single one.
  f32 first_spacing() const;
  f32 last_spacing() const;
};
i32 count_letters(const RegionRows& text);
RegionRows* rows_of(const POLY_REGN& region);  // null: blocking leaves the region alone

// From baseline to baseline, where both rows have letters or half-way between them.
f32 row_distance(const TEXT_ROW& upper, const TEXT_ROW& lower);

}  // namespace zenk
