#include "Engine/words/repair/check_boxes.h"

#include <algorithm>

#include "host/image/image.h"

namespace zenk {

namespace {

// Of a square's rows, or columns, how many have ink between two distances from a side, in percent.
template <class PIXEL>
i32 share_with_ink(i32 length, i32 from, i32 to, PIXEL is_ink) {
  i32 inked = 0;
  for (i32 along = 0; along < length; ++along) {
    i32 depth = from;
    while (depth < to && !is_ink(along, depth)) ++depth;
    inked += depth < to;
  }
  return 100 * inked / length;
}

}  // namespace

bool is_check_box(const CImage& page, const I2BOX& box) {
  constexpr i32 SMALLEST = 10;          // pixels
  constexpr i32 WHOLE = 95, FREE = 50;  // percent of a side; round letters miss their corners, a tick crosses the frame
  const i32 width = box.width(), height = box.height();
  const bool is_square =
      std::min(width, height) >= SMALLEST && 5 * std::max(width, height) <= 6 * std::min(width, height);
  if (!is_square || intersection(to_rect(box), page.bounds()) != to_rect(box)) return false;
  const i32 frame = std::max(width, height) / 6;
  const auto ink = [&page](i32 x, i32 y) { return page.GetPixel(x, y) != 0; };
  const auto is_side = [frame](i32 length, auto is_ink) {
    return share_with_ink(length, 0, frame, is_ink) >= WHOLE &&
           share_with_ink(length, frame, frame + 2, is_ink) <= FREE;
  };
  return is_side(width, [&](i32 x, i32 depth) { return ink(box.x0 + x, box.y0 + depth); }) &&
         is_side(width, [&](i32 x, i32 depth) { return ink(box.x0 + x, box.y1 - 1 - depth); }) &&
         is_side(height, [&](i32 y, i32 depth) { return ink(box.x0 + depth, box.y0 + y); }) &&
         is_side(height, [&](i32 y, i32 depth) { return ink(box.x1 - 1 - depth, box.y0 + y); });
}

}  // namespace zenk
