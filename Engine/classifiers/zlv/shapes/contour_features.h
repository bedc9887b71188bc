// What the networks see of a letter's outline: which way it runs, in each ninth of the letter.
//
// The outline of every piece of ink and of every hole in one is followed pixel by pixel. Chords over two steps, so that
// a single bump does not count, are counted by their direction in a grid of 3 x 3 cells.
#pragma once

#include <span>
#include <vector>

#include "Engine/classifiers/zlv/records/byte_image.h"

namespace zenk {

// 9 cells of 8 directions each, then one for the length of all outlines.
inline constexpr std::size_t ZLV_BASE_FEATURES = 73;

// False when the letter has no outline that is long enough, or far too many: `features` is not changed then.
bool zlv_base_features(const ZLV_IMAGE& image, std::span<u8, ZLV_BASE_FEATURES> features);

// The edges of a letter as a rubber band around it would lie, row by row.
struct OUTLINE_PROFILE {
  std::vector<i32> left, right;              // columns
  std::vector<f32> left_slope, right_slope;  // columns a row, on the way on: down on the right side, up on the left
};
OUTLINE_PROFILE zlv_outline_profile(const ZLV_IMAGE& image);

}  // namespace zenk
