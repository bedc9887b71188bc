/*
 * Compares ink with the line records of the host page, within tolerances taken from the resolution
 * or fixed in pixels. The separator test measures a piece's box, then walks through the page's
 * lines for one along it and one across each end. The stub eraser sorts the horizontal lines by
 * their lower ends, matches each upright stroke found in one image to a line at its foot, and
 * clears it in the other image. The noise test samples a coarse map along a line. No state is kept
 * between calls.
 */
#include "Engine/pparse/rules/host_page_lines.h"

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "host/base/settings.h"
#include "host/image/image_ops.h"

namespace zenk {

namespace {

bool is_asked_for() {
  constexpr i32 CONFIRM_BY_PAGE_LINES = 0x4;
  return (sts_DecompTableFlags & CONFIRM_BY_PAGE_LINES) != 0;
}

bool runs(const RLINE& line, RLINE_FLAG direction) { return (line.flags & RLINE_DIRECTION) == direction; }

// A point between a and b, or on the way beyond them, as far as `at` lies from `from` to `to`.
i32 interpolate(i32 a, i32 b, i32 from, i32 to, i32 at) {
  // The product is widened to 64 bits, and a line without extent gives `a` instead of a division
  // by zero. With a = 100, b = 110 and `at` = 500 between 0 and 1000, the result is 105.
  return to == from ? a : a + static_cast<i32>(static_cast<i64>(b - a) * (at - from) / (to - from));
}
i32 y_at(const RLINE& line, i32 x) { return interpolate(line.y1, line.y2, line.x1, line.x2, x); }

// Whether a vertical line of the page runs along the box, and others reach across its upper and its lower end.
bool host_lines_frame_outline(const CPage& page, const I2BOX& box, i32 x_res, i32 y_res) {
  const i32 aside = x_res / 15, beyond = y_res / 15, reach = x_res / 3, near = y_res / 12;
  const i32 x = (box.x0 + box.x1) / 2, y = (box.y0 + box.y1) / 2;
  bool runs_along = false, at_top = false, at_bottom = false;
  for (int i = 0; i < page.LineCount(); ++i) {
    const RLINE& line = page.Line(i);
    if (runs(line, RLINE_VERTICAL)) {
      const i32 middle = interpolate(line.x1, line.x2, line.y1, line.y2, y);
      runs_along |= line.x1 >= box.x0 - aside && line.x1 <= box.x1 + aside && line.y1 <= box.y0 + beyond &&
                    line.y2 >= box.y1 - beyond && middle >= box.x0 - aside / 2 && middle <= box.x1 + aside / 2;
    } else if (runs(line, RLINE_HORIZONTAL)) {
      const i32 left = box.x0 - line.x1, right = line.x2 - box.x1;
      // At 300 dpi `reach` is 100: the line passes the box by 100 pixels on both sides, or by 200
      // on one if it at least gets to the box's edge on the other.
      const bool is_across =
          (left >= reach && right >= reach) || (left >= 0 && right >= 2 * reach) || (left >= 2 * reach && right >= 0);
      if (!is_across) continue;
      const i32 edge = y_at(line, x) + line.width / 2;
      if (std::abs(edge - box.y0) < near)
        at_top = true;
      else if (std::abs(edge - box.y1) < near)
        at_bottom = true;
    }
  }
  return runs_along && at_top && at_bottom;
}

// --- Stubs ---

// For sorting by the lower end.
i32 page_line_lower_end_order(const RLINE& a, const RLINE& b) { return std::max(a.y1, a.y2) - std::max(b.y1, b.y2); }

bool is_blank(const CImage& image, const tagRECT& strip) {
  constexpr u32 SPECKS = 5;  // pixels
  u32 counts[2] = {};
  return ImageHistogram(image, &strip, counts) != ERR_OK || counts[1] <= SPECKS;
}

}  // namespace

bool host_confirmed_separator(const POLY_BASE& piece, const CPage* page, i32 x_res, i32 y_res) {
  constexpr f64 MOST_BOX = 1.7;  // times the ink
  const i32 w = piece.box.width(), h = piece.box.height();
  // The null test has to come first, as the page is dereferenced last. A box of 20 by 200 needs an
  // area of at least 2353 to pass.
  return page && w <= x_res / 12 && h >= y_res / 4 && w * h <= MOST_BOX * std::abs(piece.area) && is_asked_for() &&
         host_lines_frame_outline(*page, piece.box, x_res, y_res);
}

void clear_line_stubs_on_page_lines(const CPage& page, const CImage& searched, CImage& target) {
  constexpr i32 THICKEST = 8, FILLED = 100, NEAR = 8, STRIP = 8;  // pixels; percent
  std::vector<RLINE> lines;
  i32 thickest = 0;
  for (int i = 0; i < page.LineCount(); ++i) {
    if (!runs(page.Line(i), RLINE_HORIZONTAL)) continue;
    lines.push_back(page.Line(i));
    thickest = std::max<i32>(thickest, lines.back().width);
  }
  std::vector<RECLINE> strokes;
  const i32 length = searched.y_res / 10;
  if (lines.empty() || ImgSearchLine(searched, 1, nullptr, strokes, length, 2 * length, THICKEST, FILLED) != ERR_OK)
    return;
  std::ranges::stable_sort(lines, [](const RLINE& a, const RLINE& b) { return page_line_lower_end_order(a, b) < 0; });

  for (const RECLINE& stroke : strokes) {
    const i32 left = std::min(stroke.x1, stroke.x2) - stroke.width,
              right = std::max(stroke.x1, stroke.x2) + stroke.width;
    const i32 overhang = searched.x_res / 10;
    // Starts early enough for the thickest line, since the tolerance below depends on each line's
    // own width. The search relies on the sorting by lower ends.
    auto line = std::ranges::lower_bound(lines, stroke.y2 - thickest / 2 - NEAR, {},
                                         [](const RLINE& l) { return std::max(l.y1, l.y2); });
    for (; line != lines.end() && std::min(line->y1, line->y2) <= stroke.y2 + NEAR + line->width / 2; ++line) {
      const i32 y = y_at(*line, (stroke.x1 + stroke.x2) / 2);
      if (line->x1 > stroke.x1 - overhang || line->x2 < stroke.x1 + overhang ||
          std::abs(y - stroke.y2) >= NEAR + line->width / 2)
        continue;
      // The strips end above the line, so that its own ink does not count as a neighbour. With
      // stroke.y2 = 200 and a width of 6 they end at 187, while the cleared stub ends at 195 and
      // spares the line.
      const i32 top = stroke.y1 - searched.y_res / 40, bottom = stroke.y2 - 2 * line->width - 1;
      if (bottom <= top) continue;
      if (is_blank(searched, {left - 1 - STRIP, top, left - 1, bottom}) &&
          is_blank(searched, {right + 1, top, right + 1 + STRIP, bottom})) {
        const tagRECT stub{left, stroke.y1 - 2, right, stroke.y2 - line->width / 2 - 2};
        target.ClearRect(&stub);
      }
      // The first line that fits decides, even if ink beside the stroke has kept it from being
      // cleared.
      break;
    }
  }
}

bool line_clear_of_noise(const RLINE& line, const CPage& page) {
  constexpr i32 CELL = 8;
  const CImage* map = page.GetNoiseMap();
  if (!map || map->empty()) return true;
  const bool is_row = runs(line, RLINE_HORIZONTAL);
  // Halves the sum and scales it to cells in one division: y1 = 160 and y2 = 168 give 328 / 16 =
  // 20. A slanted line is thus sampled only in the row or column of its middle.
  const i32 across = (is_row ? line.y1 + line.y2 : line.x1 + line.x2) / (2 * CELL);
  const i32 a = is_row ? line.x1 : line.y1, b = is_row ? line.x2 : line.y2;
  for (i32 along = std::min(a, b) / CELL; along < std::max(a, b) / CELL; ++along)
    if ((is_row ? map->GetPixel(along, across) : map->GetPixel(across, along)) != 0) return false;
  return true;
}

}  // namespace zenk
