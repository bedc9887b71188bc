// The first map of a region: what its outlines, sub-regions and clumps are, each taken by itself.
#pragma once

#include "Engine/pparse/records/parse_job.h"

namespace zenk {

struct CLUMP;
struct POLY_STEP;

// Gives every clump its map kind and paints it.
void compute_maps(StageContext& stage);

// Whether the clump lies in a field of dots (find_dot_screens).
bool in_dot_screen(const CLUMP& clump, const ParseJob& job);

// The text size that a clump of text paints (TTBK_INFO::levels), 0 when it tells none.
i32 clump_text_level(const CLUMP& clump);

// Mean noise under an outline, by a noise map: 0 clean, 1 weak, 2 strong. Of small outlines all of the box
// counts, of larger ones their edge.
f64 outline_noise_level(const POLY_STEP& outline, const CImage& noise_map, i32 noise_scale);

}  // namespace zenk
