// The slant of a clump: how far its letter leans, by the feature that leans most reliably in that letter's shape.
//
// A slant pair is a direction of the letter's axis on the page: (1, -s) for a rise of s pixels to one to the right,
// (0, -1) upright, (-1, 0) not measured.
#pragma once

#include "host/base/geometry.h"
#include "host/base/types.h"

namespace zenk {

struct CLUMP;

// Measures the slant when it is not known yet, or anew.
I2COORD clump_slant(CLUMP& clump, bool recompute = false);
I2COORD clump_cached_slant(const CLUMP& clump);

struct SHAPE_SLANT {
  int method = 0;  // 0: no method fits the letter's shape
  i32 dx = 0, dy = 0;
  i32 extra = 0;  // how much steeper than usual a slant may be
};
SHAPE_SLANT clump_slant_by_shape(const CLUMP& clump);

}  // namespace zenk
