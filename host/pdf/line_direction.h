// Lines of Hebrew, Arabic and other scripts that run from right to left.
#pragma once

#include <string_view>
#include <vector>

#include "host/base/types.h"

namespace zenk {

bool runs_to_the_left(u32 code);

// Takes a line as it stands, from left to right, and tells in which order its characters are read: their places, or
// nothing when they are read as they stand.
std::vector<i32> order_as_read(std::u16string_view line);

}  // namespace zenk
