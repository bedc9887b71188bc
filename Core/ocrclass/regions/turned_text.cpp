// Letters stand on one line and reach up to different heights; few hang below it. So when one letter of a line is
// compared with the next, the edges on the side of their feet differ much less often.
#include "Core/ocrclass/regions/turned_text.h"

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/region.h"

namespace zenk {

bool vertical_text_runs_up(const POLY_REGN& region) {
  constexpr i32 STRIP = 8;  // pixels
  std::vector<const CLUMP*> clumps(region.clumps.begin(), region.clumps.end());
  std::ranges::stable_sort(clumps, {}, [](const CLUMP* clump) { return clump->box.y0; });
  const auto strip_of = [&region](i32 x) {
    return static_cast<std::size_t>(std::clamp(x - region.box.x0, 0, region.box.width()) / STRIP);
  };
  std::vector<const CLUMP*> above(strip_of(region.box.x1) + 1);  // what was last seen in each strip
  i32 only_left = 0, only_right = 0, pairs = 0;                  // of their edges differ
  for (const CLUMP* clump : clumps) {
    const I2BOX& box = clump->box;
    const i32 width = box.width(), slack = std::max(width / 8, 1);
    if (const CLUMP* last = above[strip_of((box.x0 + box.x1) / 2)]; last && box.y0 - last->box.y1 < width) {
      const bool left = std::abs(box.x0 - last->box.x0) > slack, right = std::abs(box.x1 - last->box.x1) > slack;
      ++pairs;
      only_left += left && !right;
      only_right += right && !left;
    }
    std::fill(above.begin() + static_cast<std::ptrdiff_t>(strip_of(box.x0)),
              above.begin() + static_cast<std::ptrdiff_t>(strip_of(box.x1)) + 1, clump);
  }
  return only_left > 2 * only_right && 4 * only_left > pairs;
}

}  // namespace zenk
