// Specks of dirt that are dark enough to be cut as ink, but paler than any letter around them. Private to host/.
#pragma once

#include "host/image/image.h"

namespace zenk {

// Takes them out of `bw`, which was made of `grey`. Pieces of broken letters lie beside others, and stay.
bool remove_pale_specks(const CImage& grey, i32 resolution, CImage& bw);

}  // namespace zenk
