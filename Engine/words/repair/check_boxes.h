// The boxes of forms that are to be ticked: frames as large as capitals, which no classifier knows.
#pragma once

#include "host/base/geometry.h"

namespace zenk {

class CImage;

// Whether the ink in `box`, which it fills from side to side, is a square frame. What stands in it does not matter.
bool is_check_box(const CImage& page, const I2BOX& box);

}  // namespace zenk
