#include "Core/ocrclass/letters/clump_shape.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <span>

#include "Core/ocrclass/letters/clump_measures.h"
#include "Core/ocrclass/outlines/outline_profiles.h"
#include "Core/ocrclass/records/clump.h"

namespace zenk {

namespace {

constexpr i32 SPECK = 12;  // pixels; smaller shapes are dots or strokes without features
constexpr i32 TALLEST = 255;

// The clump's rows by their ink. Rows count from its top.
struct ROW_PROFILE {
  CLUMP& clump;
  i32 width, height;
  std::array<i32, TALLEST> ink{};
  i32 full = 0;      // last row of the stretch that is as full as the fullest
  i32 full_ink = 0;  // ink of the fullest

  explicit ROW_PROFILE(CLUMP& c) : clump(c), width(c.box.width()), height(c.box.height()) {
    constexpr i32 STRETCH_TOLERANCE = 2;  // pixels
    const std::span rows = std::span(ink).first(static_cast<std::size_t>(height));
    for (const POLY_STEP* outline : clump.outlines) outline_row_ink(*outline, clump.box.y0, true, rows);
    for (i32 y = 0; y < height; ++y) {
      at(y) = std::abs(at(y));
      if (at(y) >= full_ink) full = y, full_ink = at(y);
    }
    while (full + 1 < height && std::abs(at(full + 1) - full_ink) <= STRETCH_TOLERANCE) ++full;
    at(full) = full_ink;
  }

  i32& at(i32 row) { return ink[row]; }

  // The first row below the fullest ones with less ink than one part in `divisor` of theirs, or the height.
  i32 end_of_body(i32 divisor) {
    i32 row = full + 1;
    while (row < height && at(row) >= full_ink / divisor) ++row;
    return row;
  }

  // A letter with a descender: its body ends at the row, and is taken as all that the line's levels enclose.
  u16 with_descender(i32 last_row) {
    clump.x_line = clump.baseline = static_cast<i16>(clump.box.y0 + last_row);
    clump.slant = SLANT_NOT_MADE;
    return 'q';
  }
  u16 on_baseline() {
    clump.baseline = clump.box.y1;
    clump.slant = SLANT_NOT_MADE;
    return '~';
  }
};

bool is_dot(const CLUMP& clump, i32 width, i32 height) {
  constexpr i32 WIDEST = 20, HIGHEST = 50;
  constexpr f32 COMPACT = 3;
  if (width < SPECK && height < SPECK) return true;
  return width < WIDEST && height < HIGHEST && height <= 3 * width && clump.outlines.size() == 1 &&
         clump_hole_count(clump) < 2 && clump_shape_factor(clump) < COMPACT;
}

u16 narrow_shape(ROW_PROFILE& rows) {
  if (std::abs(clump_area(rows.clump)) <= rows.width * rows.height / 2) return rows.on_baseline();
  i32 end = 0;  // of the part that hangs together from the top
  while (end < rows.height && rows.at(end) > 0) ++end;
  return end == rows.height || end <= rows.height / 2 ? 'X' : rows.with_descender(end - 1);
}

u16 squarish_shape(ROW_PROFILE& rows) {
  const f64 dense = 0.6 * rows.width;
  i32 row = 0;
  while (row < rows.height / 3 && rows.at(row) < dense) ++row;
  if (rows.at(row) < dense) {
    const i32 end = rows.end_of_body(3);
    if (rows.height - end >= rows.height / 6 && end > rows.height / 2) return rows.with_descender(end - 1);
  }
  return rows.on_baseline();
}

// Fullest near the bottom: several letters over a common stroke, or an underline.
u16 wide_shape_on_stroke(ROW_PROFILE& rows) {
  const i32 end = rows.end_of_body(4);
  if (rows.height - end > 3 && end > rows.height / 2) return rows.with_descender(end - 1);

  const i32 third = rows.height / 3, dense = static_cast<i32>(0.55 * rows.width);
  i32 gap = rows.full, gap_ink = rows.width;  // the emptiest row above the stroke
  for (i32 row = rows.full - 1; row >= third; --row)
    if (rows.at(row) < gap_ink) gap = row, gap_ink = rows.at(row);
  i32 body = gap - 1;  // last dense row above the gap
  while (body >= third && rows.at(body) < dense) --body;
  return rows.at(body) >= dense && gap_ink < rows.width / 4 ? rows.with_descender(body) : 'X';
}

u16 wide_shape(ROW_PROFILE& rows) {
  constexpr i32 LEAST_WIDTH = 20;
  if (rows.width < LEAST_WIDTH) return '~';
  const f64 fullness = static_cast<f64>(rows.full_ink) / rows.width;
  const f64 place = static_cast<f64>(rows.full) / rows.height;
  if (fullness > 0.7 && place > 0.8) return wide_shape_on_stroke(rows);
  if (fullness > 0.6 && place > 0.45) {
    const i32 end = rows.end_of_body(3);
    if (rows.height - end >= rows.height / 6) return rows.with_descender(end - 1);
  }
  return '~';
}

}  // namespace

u16 clump_shape_code(CLUMP& clump) {
  const i32 width = clump.box.width(), height = clump.box.height();
  if (is_dot(clump, width, height)) return '.';
  if (height < SPECK || height > TALLEST) return '~';

  ROW_PROFILE rows(clump);
  const f64 ratio = static_cast<f64>(width) / height;
  if (ratio < 0.35) return narrow_shape(rows);
  if (ratio <= 1.1) return rows.on_baseline();
  return ratio < 1.25 ? squarish_shape(rows) : wide_shape(rows);
}

}  // namespace zenk
