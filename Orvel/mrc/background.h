// The background: the page without its text and pictures, as a small picture.
#pragma once

#include "Orvel/mrc/imagettes.h"
#include "Orvel/mrc/layer_state.h"

namespace zenk {

// The page without the text, as the ink's surroundings. `covered` is left out, too.
RECERR paper_of(const LAYER_STATE& state, tagSIZE size, CImage& paper, const CImage* covered = nullptr);

// Adds the layer, and one for each picture before it.
RECERR mrc_make_background(LAYER_STATE& state, const IMAGETTES& imagettes, tagSIZE size);

}  // namespace zenk
