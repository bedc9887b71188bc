// Takes the roughness out of a traced outline.
#pragma once

namespace zenk {

struct POLY_STEP;

// Flattens one-pixel bumps and drops loops around a single pixel, if that shortens the chain noticeably but keeps more
// than half of it; drops children whose ink is no larger than a sixth of the height. Keeps flags, height and parent.
void outline_remove_spurs(POLY_STEP& outline);

}  // namespace zenk
