/*
 * Derives the limits of the line search from the resolution of the image, looks up the local skew,
 * and judges whole outlines by their shape. The two tests go from cheap checks of class and size
 * to counts over holes or rows of ink, and take from the record only the resolution. The centre
 * point needs no record: it comes from one walk along the chain.
 */
#include "Core/ocrclass/rule_edges/line_work_record.h"

#include <algorithm>
#include <cstdlib>

#include "Core/ocrclass/outlines/outline_profiles.h"
#include "Core/ocrclass/records/chain_outline.h"

namespace zenk {

f32 SKEW_TABLE::slope_at(f32 place) const {
  // There must be at least one band. Places beyond the last band use its slope, and a band without
  // votes counts as level.
  const i32 last = static_cast<i32>(bands.size()) - 1;
  const VOTES& votes = bands[std::clamp(static_cast<i32>(place) / BAND, 0, last)];
  return votes.weight > 0 ? votes.slopes / votes.weight : 0;
}

LINE_WORK_RECORD::LINE_WORK_RECORD(const PIXELS& work_image)
    : image(work_image), row_skew(work_image.y_size()), column_skew(work_image.x_size()) {
  constexpr i32 FINE = 200;  // dpi
  const bool is_fine = work_image.y_resolution() > FINE;
  row_tolerance = is_fine ? 2.25 : 2.5;
  cluster_tolerance = is_fine ? 3.0 : 3.5;
  long_run = work_image.x_resolution() / 10;
  constexpr i32 THICKEST = 25, PART = 11;  // pixels; an 11th of an inch
  // At 300 dpi this is 27 pixels, at 200 dpi the lower bound of 25 holds.
  thickest_line = static_cast<f32>(std::max(THICKEST, work_image.x_resolution() / PART));
}

bool hole_pattern_test(const LINE_WORK_RECORD& work, const POLY_STEP& outline, int sides) {
  constexpr i32 TINY = 5;             // pixels
  constexpr f64 RAGGED = 0.035;       // of a rectangle's sides
  constexpr i32 MOST_AREA = 20;       // for each straight step
  constexpr i32 AREA_OF_TINY = 1000;  // for each tiny hole
  constexpr f64 STRAIGHT = 0.94;      // share of the steps
  if (poly_shape_class(outline) != 2) return false;
  // A sixth of an inch, 50 pixels at 300 dpi; reaching it in one direction makes a hole large.
  const i32 x_large = work_image_resolution(work) / 6, y_large = work_image_y_resolution(work) / 6;
  const i32 area = std::abs(poly_area_with_children(outline));
  i64 steps = outline.count, straight = poly_second_measure(outline);
  i32 tiny = 0, large = 0, rectangular = 0, other = 0;
  for (const POLY_BASE* child : outline.children) {
    const POLY_STEP* hole = as_outline(child);
    if (!hole) continue;
    steps += hole->count;
    straight += poly_second_measure(*hole);
    const i32 w = hole->box.width(), h = hole->box.height();
    if (w < TINY && h < TINY) {
      ++tiny;
    } else if (w >= x_large || h >= y_large) {
      ++large;
      // The allowance grows with the side: 100 pixels give 4.5, cut to 4. The added 1 leaves even
      // short sides a pixel.
      rectangular +=
          outline_is_rectangular(*hole, {static_cast<i16>(h * RAGGED + 1), static_cast<i16>(w * RAGGED + 1)});
    } else {
      ++other;
    }
  }
  // The first check also guards the division. Below an area of 1000 the last quotient is 0, so
  // such an outline fails even without tiny holes.
  if (straight <= 0 || area / straight >= MOST_AREA || tiny >= area / AREA_OF_TINY) return false;
  // Rectangular holes count a third more: 6 large ones, all rectangular, outweigh up to 7 others.
  // Without any holes this fails, and the straightness below decides.
  if (other < large + rectangular / 3) return true;
  return sides >= 3 && static_cast<f64>(straight) > STRAIGHT * static_cast<f64>(steps);
}

bool touchchar_size_test(const LINE_WORK_RECORD& work, const POLY_STEP& outline) {
  const i32 r = work_image_resolution(work), w = outline.box.width(), h = outline.box.height();
  // The least height of 12 also gives the upper third at least four rows, so its maximum exists.
  if (poly_shape_class(outline) != 1 || w >= 2 * r || h >= r || 3 * w <= 5 * h || h < 12 || h > 255) return false;
  std::vector<i32> ink(static_cast<std::size_t>(h));
  outline_row_ink(outline, outline.box.y0, true, ink);
  if (outline.area < 0)
    for (i32& row : ink) row = -row;
  const auto lower = ink.begin() + h / 3;
  const auto fullest = std::max_element(ink.rbegin(), ink.rend());  // the lowest of equal ones
  // For a box of 160 by 30 the fullest row needs 110 pixels of ink and must lie below the top 10
  // rows, none of which may have more than 96. base() points one behind the row found, hence `<=`.
  if (16 * *fullest < 11 * w || fullest.base() <= lower) return false;
  return 10 * *std::max_element(ink.begin(), lower) <= 6 * w;
}

I2COORD outline_centre_point(const POLY_STEP& outline) {
  const I2BOX& box = outline.box;
  const i32 w = box.width(), h = box.height();
  const I2COORD centre{static_cast<i16>((box.x0 + box.x1) / 2), static_cast<i16>((box.y0 + box.y1) / 2)};
  if (w < 2 || h < 2 || (w < 3 && h < 3)) return centre;

  // Where the chain first comes to the row, it runs along it for a while. The ink lies on one side of that, up to the
  // nearest point that the chain has on the row besides.
  enum { BEFORE, ON_ROW, BEHIND } place = BEFORE;
  i32 left = 0, right = 0, nearest = 0;
  bool ink_is_left = false;
  for_each_step(outline, [&](i32 x, i32 y, int code) {
    const I2COORD step = step_vector(code);
    x += step.x, y += step.y;
    if (place == BEFORE && y == centre.y) {
      place = ON_ROW;
      left = right = x;
      ink_is_left = (code == 1 && outline.area > 0) || (code == 3 && outline.area < 0);
      // The side of the box stands in until the chain crosses the row again.
      nearest = ink_is_left ? box.x0 : box.x1;
    } else if (place == ON_ROW && y == centre.y) {
      left = std::min(left, x), right = std::max(right, x);
    } else if (place != BEFORE) {
      // Once the chain has left the row, later visits no longer widen the first run; they only
      // offer a nearer opposite edge.
      place = BEHIND;
      if (y != centre.y) return;
      if (ink_is_left ? x < left && x > nearest : x > right && x < nearest) nearest = x;
    }
  });
  const i32 edge = ink_is_left ? left : right;
  // Edges at 40 and 20 give 30. When they are at most 1 apart there is no point between them, and
  // the start of the chain serves instead.
  return std::abs(edge - nearest) > 1 ? I2COORD{static_cast<i16>((edge + nearest) / 2), centre.y} : outline.start;
}

}  // namespace zenk
