// The order in which the layers of a page are made.
#pragma once

#include "Orvel/mrc/layer_state.h"
#include "Orvel/mrc/selector.h"

namespace zenk {

// Leaves the layers in the state: foreground, pictures, background.
RECERR mrc_make_layers(LAYER_STATE& state, SELECTOR_SOURCE source, u16 request);

}  // namespace zenk
