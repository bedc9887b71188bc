// Measures by which page parse tells letters from drawings: how long an outline is for its ink, how thick its strokes.
#pragma once

#include <vector>

#include "Core/ocrclass/letters/clump_measures.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/outline_node.h"

namespace zenk {

struct POLY_STEP;

// Squared perimeter by area, as outline_compactness, less 17: -16 for a square, negative for all letters, 0 for a
// stroke 68 times as long as it is thick, high for drawings made of lines and for ragged shapes, infinite without ink.
inline constexpr i32 COMPACTNESS_OF_A_LINE = 17;
f64 clump_compactness(const POLY_BASE& node);
f64 clump_compactness_at(const POLY_BASE& node, i32 limit);  // counts holes of more area than the limit
f64 clump_stroke_width(const POLY_BASE& node);               // pixels
inline f64 clump_mean_compactness(const CLUMP& clump) { return clump_shape_factor(clump) - COMPACTNESS_OF_A_LINE; }

// The largest distance of a pixel of ink from the outline's edge, counted in pixels along rows, columns and diagonals,
// up to 255. The buffer holds two rows; it grows as needed and is left cleared, so that one serves many outlines.
i32 outline_max_inner_distance(const POLY_STEP& outline, std::vector<u16>& buffer);
inline i32 outline_max_inner_distance_alloc(const POLY_STEP& outline) {
  std::vector<u16> buffer;
  return outline_max_inner_distance(outline, buffer);
}
// How often the number of crossings changes from row to row; a change back to the number before does not count. `rows`
// receives the crossings of each row of the box.
i32 outline_row_changes(const POLY_STEP& outline, std::vector<i32>& rows);

// Sets or clears POLY_LINE_GRAPHIC on an outline and on those below it: a drawing made of lines, such as a map, has
// more ink than the simple shapes inside it. Returns the balance of the two. The heights of the nodes must be set.
i32 mark_line_graphics(POLY_BASE& node, i32 x_res);

inline int outline_shape_class(const POLY_BASE& node) { return node.shape_class; }
inline i32 clump_outline_hole_count(const CLUMP& clump) { return clump_hole_count(clump); }
inline int clump_class_of(const CLUMP& clump) { return clump_class(clump); }
inline i32 clump_nhood_value_1(const CLUMP& clump) { return clump.quarter_height; }
inline i32 clump_nhood_value_2(const CLUMP& clump) { return clump.line_score; }
inline i32 clump_nhood_value_3(const CLUMP& clump) { return clump.line_vote; }

}  // namespace zenk
