// The selector: which pixels of a page are text and rules. They make the foreground, all others the background.
#pragma once

#include "Orvel/mrc/layer_state.h"

namespace zenk {

// Takes it from the blocks and outlines of the parsed page; letters of light text on dark ground are ink, too.
RECERR mrc_make_selector(MrcClass& state);

}  // namespace zenk
