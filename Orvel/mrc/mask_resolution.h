// Masks that are finer or coarser than the scan.
#pragma once

#include "Orvel/mrc/layer_state.h"

namespace zenk {

// How many pixels a mask has for each of the scan: more than one only where the host wants a big selector.
i32 mask_magnification(i32 pageDpi);

// Draws the foreground's masks again: a pixel of the scan that lies half on a stroke tells where its edge runs. `paper`
// is the page without its text.
RECERR mrc_big_selector(LAYER_STATE& state, const CImage& paper, i32 magnification);

RECERR reduce_masks(LAYER_STATE& state, i32 pageDpi, i32 selectorDpi);

}  // namespace zenk
