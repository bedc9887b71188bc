// An image of one byte a pixel: 0 is paper, everything else ink. The byte may say to which part the ink belongs.
#pragma once

#include <vector>

#include "host/base/types.h"

namespace zenk {

struct ZLV_IMAGE {
  i32 width = 0, height = 0;
  std::vector<u8> pixels;  // rows from the top, without padding

  ZLV_IMAGE() = default;
  ZLV_IMAGE(i32 w, i32 h) : width(w), height(h), pixels(static_cast<std::size_t>(w) * static_cast<std::size_t>(h)) {}
  bool empty() const { return pixels.empty(); }
  u8* row(i32 y) { return pixels.data() + static_cast<std::ptrdiff_t>(y) * width; }
  const u8* row(i32 y) const { return pixels.data() + static_cast<std::ptrdiff_t>(y) * width; }
};

// Cuts the paper around the ink off. False, and nothing changes, without ink; else where the ink began.
bool zlv_image_crop_to_ink(ZLV_IMAGE& image, i32& top, i32& left);

}  // namespace zenk
