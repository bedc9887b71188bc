/*
 * Decides from a stroke's box and the ink near it whether it is a dash or a slash. Both tests
 * first reject boxes of the wrong size or shape, by limits that scale with the resolution, then
 * search small areas beside the stroke.
 */
#include "host/scan/dashes.h"

#include <algorithm>

namespace zenk {
namespace {

// The right and bottom bounds are excluded, and what lies outside the image counts as paper.
bool has_ink(const CImage& bw, i32 left, i32 right, i32 top, i32 bottom) {
  for (i32 y = std::max(top, 0); y < std::min(bottom, bw.height); ++y)
    for (i32 x = std::max(left, 0); x < std::min(right, bw.width); ++x)
      if (bw.GetPixel(x, y)) return true;
  return false;
}

}  // namespace

bool is_dash_between_letters(const tagRECT& stroke, const CImage& bw, i32 resolution) {
  const i32 width = stroke.width(), height = stroke.height();
  if (width < resolution / 40 || width > resolution / 6 || height > resolution / 50 || width < 3 * height) return false;
  const bool is_long = width >= resolution / 20;  // an en dash at least, which may have a blank on each side
  const i32 reach = resolution / (is_long ? 8 : 15), beyond = resolution / 60;
  // Ink is needed both above and below, at 300 dpi in two rows 5 pixels off the stroke; a piece of
  // a rule level with it has none there.
  const auto has_letter = [&](i32 left, i32 right) {
    return has_ink(bw, left, right, stroke.top - beyond - 2, stroke.top - beyond) &&
           has_ink(bw, left, right, stroke.bottom + beyond, stroke.bottom + beyond + 2);
  };
  const i32 middle = (stroke.top + stroke.bottom) / 2;  // one that opens a line has letters on its right alone
  const bool opens_line =
      is_long && !has_ink(bw, stroke.left - resolution / 2, stroke.left - 1, middle - beyond, middle + beyond);
  return (opens_line || has_letter(stroke.left - reach, stroke.left)) && has_letter(stroke.right, stroke.right + reach);
}

bool is_slash_between_letters(const tagRECT& stroke, const CImage& bw, i32 resolution) {
  const i32 width = stroke.width(), height = stroke.height(), middle = (stroke.top + stroke.bottom) / 2;
  if (height < resolution / 12 || height > resolution / 5 || 4 * width < height || 4 * width > 3 * height) return false;
  const i32 reach = resolution / 30, part = height / 6;
  // At middle height a thin slanted stroke stays clear of its box's outer quarters, so a neighbour
  // may reach in there.
  return has_ink(bw, stroke.left - reach, stroke.left + width / 4, middle - part, middle + part) &&
         has_ink(bw, stroke.right - width / 4, stroke.right + reach, middle - part, middle + part);
}

}  // namespace zenk
