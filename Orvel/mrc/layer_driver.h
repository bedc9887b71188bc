// The order in which the layers of a parsed page are made.
#pragma once

#include "Orvel/mrc/layer_state.h"

namespace zenk {

// Leaves the layers in the state: foreground, pictures, background.
RECERR mrc_make_layers(MrcClass& state, u16 request);

}  // namespace zenk
