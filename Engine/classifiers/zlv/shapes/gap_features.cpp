#include "Engine/classifiers/zlv/shapes/gap_features.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <span>
#include <vector>

#include "Engine/classifiers/zlv/shapes/contour_features.h"

namespace zenk {

namespace {

constexpr std::size_t HALF_BINS = 9;
using GAP_FEATURES = std::array<f32, 2 * HALF_BINS>;

// Walks once around the rubber band of a glyph and looks inwards from every pixel of it: how far away is the ink?
class OUTLINE_GAPS {
 public:
  explicit OUTLINE_GAPS(const ZLV_IMAGE& image) : image_(image), band_(zlv_outline_profile(image)) {}

  // The walk is cut in two near the top right and the bottom left corner, so that bays keep their bins when a glyph is
  // wider or narrower. Clockwise, from the top right on.
  GAP_FEATURES zlv_outline_gap_scan() {
    const i32 last = image_.height - 1, top_right = top_right_row(), bottom_left = bottom_left_row();
    for (i32 y = top_right; y < last; ++y) right_side(y);
    if (const i32 width = measured_edge(last)) zlv_gap_ray(band_.right[last], last, -width, 0, width);
    for (i32 y = last; y > bottom_left; --y) left_side(y);
    const std::size_t half = distances_.size();
    for (i32 y = bottom_left; y > 0; --y) left_side(y);
    if (const i32 width = measured_edge(0)) zlv_gap_ray(band_.left[0], 0, width, 0, width);
    for (i32 y = 0; y < top_right; ++y) right_side(y);

    GAP_FEATURES features{};
    const std::span all(distances_);
    add_to_bins(all.first(half), std::span(features).first<HALF_BINS>());
    add_to_bins(all.subspan(half), std::span(features).last<HALF_BINS>());
    if (all.empty()) return features;
    const f32 w = static_cast<f32>(image_.width), h = static_cast<f32>(image_.height);
    const f32 radius = std::sqrt(h * h + w * w + 0.00001f) / 2;
    const f32 unit = static_cast<f32>(features.size()) / (radius * static_cast<f32>(all.size()));
    for (f32& feature : features) feature *= unit;
    return features;
  }

 private:
  bool is_ink(i32 x, i32 y) const { return image_.row(y)[x] != 0; }

  // The rows in which the band turns the corner: nearest to it, with widths counting less than heights.
  i32 top_right_row() const {
    i32 row = 0;
    i64 nearest = i64{16} * image_.height * image_.height;
    for (i32 y = 0; y < image_.height / 3; ++y) {
      const i64 across = image_.width - 1 - band_.right[y];
      const i64 distance = i64{16} * y * y + 9 * across * across;
      if (distance < nearest) nearest = distance, row = y;
    }
    return row;
  }
  i32 bottom_left_row() const {
    i32 row = image_.height - 1;
    i64 nearest = i64{4} * image_.height * image_.height;
    for (i32 above = 0; above < image_.height; ++above) {
      const i32 y = image_.height - 1 - above;
      const i64 distance = i64{4} * above * above + i64{band_.left[y]} * band_.left[y];
      if (distance < nearest) nearest = distance, row = y;
    }
    return row;
  }

  void right_side(i32 y) { side(band_.right[y], y, band_.right[y + 1], band_.right_slope[y], 1); }
  void left_side(i32 y) { side(band_.left[y], y, band_.left[y - 1], band_.left_slope[y], -1); }
  void side(i32 x, i32 y, i32 next_x, f32 slope, f32 way) {
    const i32 points = std::max(std::abs(x - next_x), 1);
    if (points == 1 && is_ink(x, y))
      distances_.push_back(0);
    else
      zlv_gap_ray(x, y, slope, way, points);
  }
  // The pixels between the corners of the first or last row; 0 when these touch.
  i32 measured_edge(i32 y) const {
    const i32 width = band_.right[y] - band_.left[y];
    return width > 1 || (width == 1 && !is_ink(band_.right[y], y)) ? width : 0;
  }

  // Looks inwards from `points` points between a pixel and the one a step further along the band.
  void zlv_gap_ray(i32 x, i32 y, f32 step_x, f32 step_y, i32 points) {
    const f32 count = static_cast<f32>(points);
    for (i32 i = 0; i < points; ++i) {
      const f32 along = static_cast<f32>(i);
      distances_.push_back(distance_to_ink(static_cast<f32>(x) + along * step_x / count,
                                           static_cast<f32>(y) + along * step_y / count, -step_y / count,
                                           step_x / count));
    }
  }
  // In steps. A ray that leaves the band without meeting ink has seen a bay from its side: half of its way counts.
  i32 distance_to_ink(f32 x, f32 y, f32 step_x, f32 step_y) const {
    i32 pixel_x = static_cast<i32>(x), pixel_y = static_cast<i32>(y);
    if (is_ink(pixel_x, pixel_y)) return 0;
    for (i32 steps = 1;; ++steps) {
      const i32 next_x = static_cast<i32>(x + static_cast<f32>(steps) * step_x);
      const i32 next_y = static_cast<i32>(y + static_cast<f32>(steps) * step_y);
      if (next_x == pixel_x && next_y == pixel_y) continue;
      pixel_x = next_x, pixel_y = next_y;
      const bool is_inside =
          pixel_y >= 0 && pixel_y < image_.height && pixel_x > band_.left[pixel_y] && pixel_x < band_.right[pixel_y];
      if (!is_inside) return (steps - 1) / 2;
      if (is_ink(pixel_x, pixel_y)) return steps - 1;
    }
  }

  static void add_to_bins(std::span<const i32> distances, std::span<f32, HALF_BINS> bins) {
    const f32 share = static_cast<f32>(HALF_BINS) / static_cast<f32>(distances.size());
    f32 place = 0;
    for (const i32 distance : distances) {
      // Thousands of small shares can add up to a little more than the whole.
      bins[std::min(static_cast<std::size_t>(place), HALF_BINS - 1)] += static_cast<f32>(distance);
      place += share;
    }
  }

  const ZLV_IMAGE& image_;
  const OUTLINE_PROFILE band_;
  std::vector<i32> distances_;
};

GAP_FEATURES zlv_outline_gap_features(const ZLV_IMAGE& image) { return OUTLINE_GAPS(image).zlv_outline_gap_scan(); }

}  // namespace

bool zlv_make_feature_vector(const ZLV_IMAGE& image, std::array<u8, ZLV_FEATURES>& features) {
  features.fill(0);
  if (!zlv_base_features(image, std::span(features).first<ZLV_BASE_FEATURES>())) return false;
  std::ranges::transform(zlv_outline_gap_features(image), features.begin() + ZLV_BASE_FEATURES,
                         [](f32 depth) { return depth >= 1 ? u8{255} : static_cast<u8>(depth * 255 + 0.5f); });
  return true;
}

}  // namespace zenk
