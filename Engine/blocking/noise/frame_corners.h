// Corners of frames beside headings that are set into their upper side, as coupons and forms have them.
#pragma once

#include <span>

namespace zenk {

struct POLY_REGN;

// Page parse has taken the long sides away. What is left of the short one looks like a hyphen, and goes.
void remove_frame_corners(std::span<POLY_REGN* const> texts);

}  // namespace zenk
