// Tells text that lies on its side from upright text, before a page has lines.
//
// Lines are made twice: of the letters as they stand, and turned by a quarter. Where the text runs, lines keep their
// distance, paper shows between them, and letters are somewhat higher than wide.
#pragma once

#include <span>

#include "Engine/blocking/records/region_blocking.h"
#include "host/base/types.h"

namespace zenk {

// Gives the regions their BK_REGN, and counts what looks like letters that tell which way is up (nj_frac). Text that a
// PDF drew consists of letters.
void setup_blocking_regions(std::span<POLY_REGN* const> regions, bool textual_pdf);

// True when the page lies on its side. The regions come back as they were, with their votes (portness); `skew` gets
// that of the better lines, dy / dx.
bool auto_orient(std::span<POLY_REGN* const> regions, i32 image_height, i32 x_resolution, f32& skew);

// Takes the burrs off the letters of regions where many are ragged, so that their boxes tell where lines run.
void repair_complex_clump_boxes(std::span<POLY_REGN* const> regions);

}  // namespace zenk
