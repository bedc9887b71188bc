/*
 * Answers 0 for each measure and count, whatever the shape, and leaves the clump, the outline and
 * the caller's buffers untouched.
 */
#include "Engine/pparse/shape_measures.h"

namespace zenk {

f64 clump_compactness(const POLY_BASE&) { return 0; }
f64 clump_compactness_at(const POLY_BASE&, i32) { return 0; }
f64 clump_stroke_width(const POLY_BASE&) { return 0; }

i32 outline_max_inner_distance(const POLY_STEP&, std::vector<u8>&) { return 0; }
i32 outline_row_changes(const POLY_STEP&, std::vector<i32>&) { return 0; }

i32 mark_line_graphics(POLY_BASE&, i32) { return 0; }

}  // namespace zenk
