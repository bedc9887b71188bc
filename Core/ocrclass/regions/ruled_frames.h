// Frames that rule lines draw around a part of the page, such as an advertisement, also where they are worn or lean.
#pragma once

#include <span>
#include <vector>

#include "host/base/geometry.h"

namespace zenk {

// The outermost ones, largest first. `rules` are the boxes of the lines and their pieces; corners may miss each other
// by `slack`. Lines that go on past a corner part columns and stories: they make no frame.
std::vector<I2BOX> ruled_frames(std::span<const I2BOX> rules, i32 slack);
// The upright rules among them, each with its pieces joined, but for those too short for a side.
std::vector<I2BOX> whole_upright_rules(std::span<const I2BOX> rules, i32 slack);

}  // namespace zenk
