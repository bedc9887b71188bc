#include "Orvel/finish/sign_shapes.h"

#include <algorithm>
#include <cmath>

#include "host/image/image.h"

namespace zenk {

namespace {

constexpr i32 SIDE = SIGN_PICTURE::SIDE;
using CELLS = std::array<bool, SIDE * SIDE>;

using namespace list_signs;

// The shapes in a square from -1 to 1, y downwards.
bool in_square(f32, f32) { return true; }
bool in_disc(f32 x, f32 y) { return x * x + y * y <= 1; }
bool in_diamond(f32 x, f32 y) { return std::abs(x) + std::abs(y) <= 1; }
bool in_triangle(f32 x, f32 y) { return 2 * std::abs(y) <= 1 - x; }
bool in_check_mark(f32 x, f32 y) {
  constexpr F4COORD LEFT{-0.9f, 0.2f}, FOOT{-0.55f, 0.9f}, TOP{0.9f, -0.9f};
  constexpr f32 HALF_WIDTH = 0.2f;
  const auto is_near = [x, y](F4COORD from, F4COORD to) {
    const F4COORD along = to - from, point = F4COORD{x, y} - from;
    const f64 place = std::clamp(dot(point, along) / dot(along, along), 0.0, 1.0);
    const F4COORD off = point - along * place;
    return dot(off, off) <= HALF_WIDTH * HALF_WIDTH;
  };
  return is_near(LEFT, FOOT) || is_near(FOOT, TOP);
}

// Cells that two pictures have in common, of all that either has.
template <class INSIDE>
f32 likeness(const CELLS& cells, INSIDE inside) {
  i32 common = 0, all = 0;
  for (i32 y = 0; y < SIDE; ++y)
    for (i32 x = 0; x < SIDE; ++x) {
      const auto centre = [](i32 i) { return (2 * static_cast<f32>(i) + 1) / SIDE - 1; };
      const bool a = cells[static_cast<u32>(y * SIDE + x)], b = inside(centre(x), centre(y));
      common += a && b, all += a || b;
    }
  return static_cast<f32>(common) / static_cast<f32>(std::max(all, 1));
}

// What the outer edges enclose: cells with ink on both sides in their row and in their column.
CELLS silhouette(const CELLS& ink) {
  struct SPAN {
    i32 from = SIDE, to = -1;
    void add(i32 i) { from = std::min(from, i), to = std::max(to, i); }
    bool holds(i32 i) const { return from <= i && i <= to; }
  };
  std::array<SPAN, SIDE> rows, columns;
  for (i32 y = 0; y < SIDE; ++y)
    for (i32 x = 0; x < SIDE; ++x)
      if (ink[static_cast<u32>(y * SIDE + x)]) rows[static_cast<u32>(y)].add(x), columns[static_cast<u32>(x)].add(y);
  CELLS cells{};
  for (i32 y = 0; y < SIDE; ++y)
    for (i32 x = 0; x < SIDE; ++x)
      cells[static_cast<u32>(y * SIDE + x)] =
          rows[static_cast<u32>(y)].holds(x) && columns[static_cast<u32>(x)].holds(y);
  return cells;
}

// The mean ink of the cells from x0 and y0 up to x1 and y1.
f32 mean_ink(const SIGN_PICTURE& picture, i32 x0, i32 y0, i32 x1, i32 y1) {
  f32 sum = 0;
  for (i32 y = y0; y < y1; ++y)
    for (i32 x = x0; x < x1; ++x) sum += picture.at(x, y);
  return sum / static_cast<f32>((x1 - x0) * (y1 - y0));
}

// Four sides that meet in the corners. A "D" has only two of these.
bool is_box(const SIGN_PICTURE& picture) {
  constexpr f32 LEAST_INK = 0.1f;
  for (i32 i = 0; i < SIDE; ++i) {
    const f32 sides[] = {
        std::max(picture.at(i, 0), picture.at(i, 1)), std::max(picture.at(i, SIDE - 1), picture.at(i, SIDE - 2)),
        std::max(picture.at(0, i), picture.at(1, i)), std::max(picture.at(SIDE - 1, i), picture.at(SIDE - 2, i))};
    if (std::ranges::min(sides) < LEAST_INK) return false;
  }
  return true;
}

// A point on the right, a notch on the left, and black below the middle: it is lit from above. A ">" is empty there.
bool is_arrowhead(const SIGN_PICTURE& picture) {
  constexpr f32 BLACK = 0.75f, WHITE = 0.2f;
  constexpr i32 THIRD = SIDE / 3, MIDDLE = SIDE / 2, CORNER = SIDE / 4;
  return mean_ink(picture, THIRD, MIDDLE, 2 * THIRD, MIDDLE + 2) >= BLACK &&
         mean_ink(picture, 0, THIRD, 2, 2 * THIRD) <= WHITE &&
         mean_ink(picture, SIDE - CORNER, 0, SIDE, CORNER) <= WHITE &&
         mean_ink(picture, SIDE - CORNER, SIDE - CORNER, SIDE, SIDE) <= WHITE &&
         mean_ink(picture, 0, 0, CORNER, CORNER) > WHITE && mean_ink(picture, 0, SIDE - CORNER, CORNER, SIDE) > WHITE;
}

}  // namespace

std::optional<SIGN_PICTURE> SIGN_PICTURE::take(const CImage& page, const I2BOX& area) {
  constexpr int AREA_MEAN = 3;
  const tagRECT rect = to_rect(area);
  const tagSIZE size{SIDE, SIDE};
  CImage grey;
  if (!page.RectValidate(rect) || !page.GetImageArea(grey, &rect, &size, AREA_MEAN)) return std::nullopt;
  SIGN_PICTURE picture;
  for (i32 y = 0; y < SIDE; ++y)
    for (i32 x = 0; x < SIDE; ++x)
      picture.cells_[static_cast<u32>(y * SIDE + x)] = static_cast<f32>(255 - grey.row(y)[x]) / 255;
  return picture;
}

f32 SIGN_PICTURE::difference(const SIGN_PICTURE& other) const {
  f32 sum = 0, ink = 0;
  for (std::size_t i = 0; i < cells_.size(); ++i) {
    sum += std::abs(cells_[i] - other.cells_[i]);
    ink += std::max(cells_[i], other.cells_[i]);
  }
  return ink > 0 ? sum / ink : 0;
}

SIGN_SHAPE shape_of_sign(const SIGN_PICTURE& picture, tagSIZE size, i32 line_height) {
  constexpr f32 HALF = 0.5f, SOLID = 0.85f, EMPTY = 0.1f, LIKE = 0.8f, VERY_LIKE = 0.88f;
  constexpr i32 CORE = SIDE / 3;
  CELLS ink;
  f32 all = 0;
  for (i32 i = 0; i < SIDE * SIDE; ++i) {
    const f32 cell = picture.at(i % SIDE, i / SIDE);
    ink[static_cast<u32>(i)] = cell >= HALF;
    all += cell;
  }
  const bool is_even = 4 * size.cx >= 3 * size.cy && 4 * size.cy >= 3 * size.cx;
  const bool is_large = 10 * size.cy >= 7 * line_height;
  const bool is_hollow = mean_ink(picture, CORE, CORE, SIDE - CORE, SIDE - CORE) < EMPTY;
  if (is_hollow && is_even && is_box(picture)) return {BOX};

  // The edges of thin strokes fall between the cells, so less ink makes one there.
  CELLS outline = ink;
  if (is_hollow)
    for (i32 i = 0; i < SIDE * SIDE; ++i) outline[static_cast<u32>(i)] = picture.at(i % SIDE, i / SIDE) >= HALF / 2;
  const CELLS whole = silhouette(outline);
  if (is_hollow) {
    const bool is_slim = 5 * size.cx >= 2 * size.cy && size.cx <= size.cy;  // as lozenges are in most faces
    if ((is_even || is_slim) && likeness(whole, in_diamond) >= LIKE) return {LOZENGE};
    if (!is_even) return {};
    const bool is_round = 10 * std::abs(size.cx - size.cy) <= std::max(size.cx, size.cy);
    return is_round && likeness(whole, in_disc) >= VERY_LIKE ? SIGN_SHAPE{CIRCLE, true} : SIGN_SHAPE{};
  }
  const f32 enclosed = static_cast<f32>(std::ranges::count(whole, true));
  if (all >= SOLID * enclosed) {
    if (is_even && likeness(whole, in_square) >= 0.95f) return {is_large ? SQUARE : SMALL_SQUARE};
    if (is_even && likeness(whole, in_disc) >= VERY_LIKE) return {is_large ? DISC : BULLET};
    if (is_even && likeness(whole, in_diamond) >= LIKE) return {DIAMOND};
    if (likeness(whole, in_triangle) >= LIKE) return {TRIANGLE};
  }
  const bool is_slim = 3 * size.cx < 2 * size.cy;  // an "I", whose serifs look like the corners
  if (!is_slim && is_arrowhead(picture)) return {ARROWHEAD};
  if (likeness(ink, in_check_mark) >= 0.5f) return {CHECK_MARK};
  return {};
}

}  // namespace zenk
