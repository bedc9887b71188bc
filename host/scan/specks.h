// How much of a page's ink is dust.
#pragma once

#include "host/image/image.h"

namespace zenk {

struct INK_PIECES {
  i64 single = 0;  // pixels that touch no others
  i64 larger = 0;  // at least so many other pieces; each hole in one hides another
};
// One pass that labels nothing.
INK_PIECES count_ink_pieces(const CImage& bw);

}  // namespace zenk
