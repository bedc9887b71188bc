// Lines that run across columns whose letters do not stand at one height.
//
// In the cells of a table texts are often centred: a line of the one stands between two of the other. Taken for one
// line they look as if it leaned, or bent.
#pragma once

#include <span>

#include "host/base/geometry.h"
#include "host/base/types.h"

namespace zenk {

// The first letter behind a wide gap whose two sides stand at different heights; 0 when there is none. The letters run
// from left to right; `letter_height` is the usual one.
i32 find_column_step(std::span<const I2BOX> letters, f64 letter_height);

// By how much the feet of the letters from number `cut` on lie below those before it. Both sides have one slope, which
// is that of the page, or of a line that bends. 0 where one of them is too short to tell.
f64 step_at(std::span<const I2BOX> letters, std::size_t cut, f64 letter_height);

}  // namespace zenk
