// Photographs: they leave the background, and become pictures of their own.
#pragma once

#include "Orvel/mrc/layer_state.h"

namespace zenk {

// The rectangles of each photograph among the page's blocks, without the text blocks that lie in it. Drawings, boxes
// and flat grounds are none: masks and the background keep them better. `paper` is the page without its text.
std::vector<std::vector<tagRECT>> mrc_find_imagettes(const MrcClass& state, const CImage& paper);

// Adds a picture for each, and paints them into `mask`, which is as large as the page's colours.
RECERR mrc_imagette_layers(MrcClass& state, const std::vector<std::vector<tagRECT>>& imagettes, CImage& mask);

}  // namespace zenk
