// Pictures of a scan between the steps that make it ready, to see which of them has spoilt a letter.
#pragma once

#include "host/image/image.h"

namespace zenk {

// Goes into the debug folder as "scan-NAME.png", or to the developer who watches; else nothing. Of a scan that is
// loaded several times the last pictures stay.
void show_scan(const char* name, const CImage& image);

}  // namespace zenk
