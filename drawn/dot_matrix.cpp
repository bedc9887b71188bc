/*
 * Draws the page with one pixel to a needle, then enlarges its ink into round dots at the wanted
 * resolution.
 */
#include "drawn/dot_matrix.h"

#include <algorithm>

namespace zenk::drawn {

CImage dot_matrix(const Page& page, f64 dot, i32 dpi) {
  constexpr i32 NEEDLES = 72;  // to the inch
  const Drawing coarse = draw(page, {.dpi = NEEDLES});
  CImage image;
  image.Create(coarse.bw.width * dpi / NEEDLES, coarse.bw.height * dpi / NEEDLES, 1);
  image.x_res = image.y_res = dpi;
  for (i32 y = 0; y < image.height; ++y)
    for (i32 x = 0; x < image.width; ++x) {
      // The middle of the pixel, measured in needles: at 300 dpi pixel 0 lies at 0.12.
      const f64 at_x = (x + 0.5) * NEEDLES / dpi, at_y = (y + 0.5) * NEEDLES / dpi;
      const i32 column = std::min(static_cast<i32>(at_x), coarse.bw.width - 1);
      const i32 row = std::min(static_cast<i32>(at_y), coarse.bw.height - 1);
      const f64 off_x = at_x - column - 0.5, off_y = at_y - row - 0.5;
      const bool has_dot = coarse.bw.row(row)[column / 8] << column % 8 & 0x80;
      // Both sides are squares of diameters, which spares the root.
      if (has_dot && 4 * (off_x * off_x + off_y * off_y) <= dot * dot)
        image.row(y)[x / 8] |= static_cast<u8>(0x80 >> x % 8);
    }
  return image;
}

}  // namespace zenk::drawn
