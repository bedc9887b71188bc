/*
 * Measures the greatest shift of a bend and undoes the bend row by row. Each column's sink is
 * rounded to whole pixels, and neighbouring columns with equal sinks are copied together from that
 * many rows further down.
 */
#include "host/image/text_bend.h"

#include <cmath>

#include "host/image/leptonica_bridge.h"

namespace zenk {

f32 TEXT_BEND::largest_sink() const {
  f32 largest = 0;
  // The sink changes evenly between top and bottom and stays constant beyond, so its extremes lie
  // at these two rows.
  for (std::size_t x = 0; x < sinks.size(); ++x)
    for (const i32 y : {top, bottom}) largest = std::max(largest, std::abs(sinks[x] + growth[x] * rows_from_middle(y)));
  return largest;
}

PIX* straightened_lines(PIX* image, I2COORD margin, const TEXT_BEND& bend) {
  PIX* const straight = pixCreateTemplate(image);
  if (!straight) return nullptr;
  const i32 width = pixGetWidth(image), height = pixGetHeight(image);
  // Where the source row lies outside the image nothing is copied, and this white remains.
  pixSetBlackOrWhite(straight, L_SET_WHITE);
  std::vector<i32> sinks(static_cast<std::size_t>(width));
  for (i32 y = 0; y < height; ++y) {
    for (i32 x = 0; x < width; ++x)
      sinks[static_cast<std::size_t>(x)] =
          static_cast<i32>(std::floor(bend.sink_at(x - margin.x, y - margin.y) + 0.5f));
    // Sinks of 2 2 3 3 3 take two copies: two pixels from row y + 2, then three from y + 3.
    for (auto from = sinks.begin(), to = from; from != sinks.end(); from = to) {
      to = std::find_if(from, sinks.end(), [from](i32 sink) { return sink != *from; });
      const i32 x = static_cast<i32>(from - sinks.begin());
      pixRasterop(straight, x, y, static_cast<i32>(to - from), 1, PIX_SRC, image, x, y + *from);
    }
  }
  return straight;
}

}  // namespace zenk
