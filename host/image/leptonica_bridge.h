// The one place where our images meet Leptonica's. Only sources of this directory include it.
#pragma once

#include <leptonica/allheaders.h>

#include <memory>

#include "host/image/image.h"

namespace zenk {

struct PixDeleter {
  void operator()(PIX* pix) const { pixDestroy(&pix); }
};
using PixPtr = std::unique_ptr<PIX, PixDeleter>;
inline PixPtr checked(PIX* pix) {
  if (!pix) throw std::bad_alloc();
  return PixPtr(pix);
}

// A copy of the image's pixels (of an area): 1 and 8 bit as they are, 24 bit as 32-bit RGB, a palette as a colour map.
// Null without pixels or memory.
PixPtr to_pix(const CImage& image, const tagRECT* area = nullptr);
// Copies the pixels into `out`, with depth 1, 8 or 24: palettes become colour or grey pixels, transparent ones blend
// into white. The resolution is 0 where the source has none. False without pixels or memory, or for a side that is too
// long.
bool from_pix(PIX* pix, CImage& out);
// Blends transparent colour pixels into white, in their place: Leptonica's own way needs three more images, and crashes
// when there is no memory for them.
void put_on_white(PIX* pix);

}  // namespace zenk
