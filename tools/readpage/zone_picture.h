// A picture of what the engine found on a page.
#pragma once

#include <string>

#include "host/page/page.h"

namespace readpage {

// The page, paler, with its frames and rules in their styles, its zones in a colour for each type, their numbers, and
// arrows in reading order; as the bytes of a PNG file. Empty without an image or memory.
std::string zone_picture(const zenk::CPage& page);

}  // namespace readpage
