// The order in which a reader takes the text zones of a page.
//
// Text flows past pictures, and a table reads row by row. Nobody tells where these are, so pictures are taken from the
// ink between the zones, and tables from single lines that stand in rows.
#pragma once

#include <span>
#include <vector>

#include "Engine/pparse/text_lines/letter_slope.h"
#include "host/base/geometry.h"
#include "host/base/types.h"
#include "host/image/image.h"

namespace zenk {

struct ZONE_PLACE {
  I2BOX box;                 // on a straight page
  std::vector<I2BOX> lines;  // on the image
  i32 line_height = 0;
  bool runs_down = false;  // its lines do, the next one on the left
};

// The zones' numbers in reading order. `image` may be empty. `from_right`: columns follow each other from right to
// left, as in scripts that are written that way.
std::vector<i32> zones_reading_order(std::span<const ZONE_PLACE> zones, const PIXELS& image, bool from_right,
                                     const Straightened& straightened = {});

}  // namespace zenk
