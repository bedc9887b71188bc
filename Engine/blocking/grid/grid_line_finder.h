// Studies all clumps of a page on a grid before any text line is made.
//
// It finds where columns begin and end, and takes away what would mislead the lines: heaps of overlapping clumps, dots
// of leaders, thin bars.
#pragma once

#include <span>

#include "Core/ocrclass/records/region.h"
#include "Engine/blocking/grid/line_grid.h"
#include "Engine/blocking/records/grid_result.h"
#include "Engine/pparse/records/parse_views.h"

namespace zenk {

// The regions keep their clumps, in another order. Draws the grid into the view when there is one.
void GridLineFinder(std::span<POLY_REGN* const> regions, GRID_RESULT_LISTS& found, i32 x_resolution,
                    ParseView* view = nullptr);

// Clumps in frames by their height, and where they may not belong to text; rules, margins and gaps with their lines.
void line_grid_display(const LINE_GRID& grid, const GRID_RESULT_LISTS& found, ParseView& view);

// Measures the letters of each region (med_size, min_size), and gives dots and accents the band of their letters.
void grid_filter_clumps(std::span<POLY_REGN* const> regions, i32 x_resolution);

// Makes the lines of the regions on the grid, in place of MakeLines. The page's skew, dy / dx.
f64 grid_make_lines(std::span<POLY_REGN* const> regions, i32 x_resolution);
// Lines while they are being made, each in a colour of its own, and what no line has taken yet.
void display_line_grid(const LINE_GRID& grid, ParseView& view);

}  // namespace zenk
