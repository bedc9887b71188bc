// Photographs: they leave the background, and become pictures of their own.
#pragma once

#include <span>

#include "Orvel/mrc/layer_state.h"

namespace zenk {

using IMAGETTES = std::vector<std::vector<tagRECT>>;  // the rectangles of each

// Whether an area shows many tones, of which none has most of the pixels. Drawings, boxes and flat grounds do not:
// masks and the background keep them better. `paper` is the page without its text, of any size.
bool is_photograph(std::span<const tagRECT> rects, const CImage& page, const CImage& paper);

// The photographs among the page's blocks.
IMAGETTES mrc_find_imagettes(const LAYER_STATE& state, const CImage& paper);

// Adds those that no block holds: dense areas of the ink that the selector has left out.
void mrc_xor_imagettes(const LAYER_STATE& state, const CImage& paper, IMAGETTES& imagettes);

// Adds a picture for each, and paints them into `mask`, which is as large as the page's colours.
RECERR mrc_imagette_layers(LAYER_STATE& state, const IMAGETTES& imagettes, CImage& mask);

}  // namespace zenk
