// The grain of a scan: pixels that differ from each other where nothing is printed. Cameras leave it in dim light, and
// scans whose contrast was raised; paper that was printed in grey dots looks alike. Private to host/.
#pragma once

#include "host/image/leptonica_bridge.h"

namespace zenk {

// The 8 or 32-bit image without its grain; null when that is too fine to pass for print.
PixPtr without_grain(PIX* source);

}  // namespace zenk
