/*
 * Compares outlines made straight from the words of a strip with those that tracing finds on the
 * whole page. Each case draws a rough rule, reads the strip around it, and turns both sets of
 * outlines into sorted text. At the end the strip is toggled back into the page, which must leave
 * it empty.
 */
#include "Engine/pparse/rules/strip_outlines.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "tests/core/traced_bitmap.h"

namespace zenk {
namespace {

// In one line: all that is traced, too.
std::string told(const POLY_STEP& outline) {
  std::string codes;
  for_each_step(outline, [&](i32, i32, int code) { codes += static_cast<char>('0' + code); });
  std::string text;
  for (const i32 value : {i32{outline.start.x}, i32{outline.start.y}, i32{outline.box.x0}, i32{outline.box.y0},
                          i32{outline.box.x1}, i32{outline.box.y1}, outline.area, outline.count, outline.measure,
                          i32{outline.shape_class}, i32{outline.flags}})
    text += std::to_string(value) + ' ';
  return text + codes;
}

// The two ways may find the outlines in different orders, so only the sets are compared.
std::vector<std::string> sorted(std::vector<std::string> lines) {
  std::ranges::sort(lines);
  return lines;
}

// A slanted rule with gaps and rough edges gives the outlines that are traced from its pixels.
TEST(StripOutlines, AreThoseThatTracingFinds) {
  std::mt19937 random(7);
  for (const bool is_row : {true, false})
    for (const f64 slope : {0.0, 0.013, -0.021, 0.3, -1.0})
      for (const i32 thickness : {1, 4, 90}) {
        SCOPED_TRACE(std::to_string(is_row) + " " + std::to_string(slope) + " " + std::to_string(thickness));
        constexpr i32 LENGTH = 300, WIDTH = 420;
        // A falling line starts low enough to stay on the page: with a slope of -1 it is still
        // near 16 at the last place.
        const PIXEL_LINE line(slope < 0 ? 310.3 : 5.6, slope);
        PIXELS page = empty_bitmap(is_row ? LENGTH : WIDTH, is_row ? WIDTH : LENGTH);
        for (i32 place = 3; place < LENGTH - 5; ++place) {
          // Three places in 97 stay white. The last gap, 291 to 293, leaves place 294 as a piece
          // of a single pixel column.
          if (place % 97 < 3) continue;
          const i32 top = line.pixel(place) + 1 + static_cast<i32>(random() % 2);
          for (i32 i = 0; i < thickness; ++i) toggle_pixel(page, is_row ? place : top + i, is_row ? top + i : place);
        }
        RULE_STRIP strip;
        const i32 drift = static_cast<i32>(std::abs(slope) * PLACES / 2) + 1;
        // Ink lies 1 to thickness + 1 pixels below the line, so thickness + 3 rows leave one white
        // row at each side. The drift is added on both sides for the slope.
        strip.read(page, is_row, 0, LENGTH, line.shifted(-drift), thickness + 3 + 2 * drift);
        const std::vector<u64> pixels(strip.word(0), strip.word(0) + strip.size());
        POLY_LIST list;
        STRIP_OUTLINES().append(strip, pixels, list);
        std::vector<std::string> found, traced;
        for (const POLY_BASE* node : list) found.push_back(told(*as_outline(node)));
        for (const POLY_STEP* outline : TRACED(page).outlines) traced.push_back(told(*outline));
        EXPECT_EQ(sorted(found), sorted(traced));

        // Has to come after tracing, as it clears the page. A pixel that was missed or read at a
        // wrong place would remain as ink.
        strip.toggle(page, pixels);
        EXPECT_EQ(rows_of(page), rows_of(empty_bitmap(page.x_size(), page.y_size())));
      }
}

}  // namespace
}  // namespace zenk
