/*
 * Finds the smallest box that holds all the ink of an image and replaces the image with a copy of
 * that box.
 */
#include "Engine/classifiers/zlv/records/byte_image.h"

#include <algorithm>

namespace zenk {

bool zlv_image_crop_to_ink(ZLV_IMAGE& image, i32& top, i32& left) {
  // The box is half-open: ink in columns 3 to 5 gives 3 and 6, a width of 3.
  i32 x0 = image.width, y0 = image.height, x1 = 0, y1 = 0;
  for (i32 y = 0; y < image.height; ++y) {
    const u8* row = image.row(y);
    for (i32 x = 0; x < image.width; ++x)
      if (row[x]) x0 = std::min(x0, x), x1 = std::max(x1, x + 1), y0 = std::min(y0, y), y1 = y + 1;
  }
  if (y1 == 0) return false;
  top = y0, left = x0;
  ZLV_IMAGE ink(x1 - x0, y1 - y0);
  for (i32 y = 0; y < ink.height; ++y) std::copy_n(image.row(y0 + y) + x0, ink.width, ink.row(y));
  image = std::move(ink);
  return true;
}

}  // namespace zenk
