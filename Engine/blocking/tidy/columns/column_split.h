// Cuts text lines into pieces where words stand far apart, and parts the pieces of a region into columns.
//
// Pieces are parted across the page at gutters and down the page where they stand far apart, in turn, until each group
// is a column of its own.
#pragma once

#include <span>

#include "Engine/blocking/tidy/columns/column_merge.h"
#include "host/base/types.h"

namespace zenk {

struct POLY_REGN;

// Appends the region's pieces, straightened by the skew; none for text in a table.
void region_line_pieces(const POLY_REGN& region, i32 dpi, f64 skew, COLUMN_LIST& pieces);

struct COLUMN_SPLIT {
  std::span<const COLUMN> obstacles;  // large texts, by their bottoms: a column ends where one does that stands near
  i32 dpi = 0;
  f64 least_gutter = 0;       // line heights
  bool even_spacing = false;  // typewriting, most of it: letters line up, and leave gaps that are no gutters
  bool textual_pdf = false;
};
// Appends a column for each group.
void split_into_columns(COLUMN_LIST pieces, const COLUMN_SPLIT& how, COLUMN_LIST& columns);

// The number of pieces, sorted from left to right, that stand left of a gutter through many rows; 0 without one. A
// piece that reaches over the gutter is taken out.
std::size_t find_column_gutter(COLUMN_LIST& pieces, i32 rows, i32 dpi);

}  // namespace zenk
