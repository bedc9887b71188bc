/*
 * Keeps the entry point callable while leaving the graph exactly as passed.
 */
#include "Engine/pparse/repeat_bands.h"

namespace zenk {

void nhood_repeats(NHOOD_GRAPH&) {}

}  // namespace zenk
