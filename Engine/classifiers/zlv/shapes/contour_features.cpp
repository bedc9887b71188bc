#include "Engine/classifiers/zlv/shapes/contour_features.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <optional>

#include "Engine/classifiers/zlv/shapes/image_scaling.h"

namespace zenk {

namespace {

constexpr u8 TRACED = 254;  // a pixel that lies on an outline already followed

struct POINT {
  i32 x = 0, y = 0;
  bool operator==(const POINT&) const = default;
};

// All outlines of a letter, one behind the other.
struct CONTOURS {
  std::vector<POINT> points;
  std::vector<std::size_t> ends;
};

// Images so flat or so tall that their shares of width and height no longer fit a grid get margins.
std::optional<ZLV_IMAGE> zlv_pad_extreme_aspect(const ZLV_IMAGE& image, f32 aspect) {
  i32 width = image.width, height = image.height;
  if (aspect > 1000)
    height = static_cast<i32>(static_cast<f32>(width) / 0.8f);
  else if (aspect < 0.0001f)
    width = static_cast<i32>(static_cast<f32>(height) * 0.8f);
  else
    return std::nullopt;
  ZLV_IMAGE padded(width, height);
  const i32 left = (width - image.width) / 2, top = (height - image.height) / 2;
  for (i32 y = 0; y < image.height; ++y) std::copy_n(image.row(y), image.width, padded.row(top + y) + left);
  return padded;
}

// Fills the corners where ink touches by a corner alone, so that an outline runs on there.
void fill_diagonals(ZLV_IMAGE& image) {
  const i32 w = image.width, h = image.height;
  for (i32 y = 1; y < h; ++y) {
    const u8* above = image.row(y - 1);
    u8* row = image.row(y);
    for (i32 x = 1; x + 1 < w; ++x) {
      if (row[x] != 0 || above[x] == 0) continue;
      if ((above[x - 1] == 0 && row[x - 1] != 0) || (above[x + 1] == 0 && row[x + 1] != 0)) row[x] = above[x];
    }
  }
  for (const auto& [edge, inner] : {std::pair{0, 1}, std::pair{w - 1, w - 2}})
    for (i32 y = 0; y + 1 < h; ++y) {
      const u8 *row = image.row(y), *below = image.row(y + 1);
      if (below[edge] == 0 && row[edge] != 0 && row[inner] == 0 && below[inner] != 0)
        image.row(y + 1)[edge] = row[edge];
    }
}

// Follows the outline that begins at `start`, a pixel with paper on its left: to the left on ink, to the right on
// paper. Appends its points and marks them.
void zlv_trace_contour(ZLV_IMAGE& image, POINT start, std::size_t limit, std::vector<POINT>& points) {
  enum { RIGHT, DOWN, LEFT, UP };
  constexpr std::array<POINT, 4> STEPS{{{1, 0}, {0, 1}, {-1, 0}, {0, -1}}};
  const auto is_outside = [&](POINT at) { return at.x < 0 || at.y < 0 || at.x >= image.width || at.y >= image.height; };
  const std::size_t first = points.size();
  points.push_back(start);
  POINT at = start;
  u32 direction = RIGHT;
  for (std::size_t steps = 0; steps < 4 * limit && points.size() - first < limit; ++steps) {
    u8& pixel = image.row(at.y)[at.x];
    if (pixel != 0) {
      if (at != points.back()) points.push_back(at);
      pixel = TRACED;
      direction = (direction + 3) % 4;
    } else {
      direction = (direction + 1) % 4;
    }
    const auto next = [&] { return POINT{at.x + STEPS[direction].x, at.y + STEPS[direction].y}; };
    while (is_outside(next())) direction = (direction + 1) % 4;
    at = next();
    const bool is_single = points.size() - first == 1;
    if (at == start && (is_single ? direction == RIGHT : direction != LEFT)) return;
  }
}

// False when no outline is long enough, or when there are so many that this is no letter.
bool zlv_extract_contours(const ZLV_IMAGE& image, CONTOURS& contours) {
  constexpr std::size_t TOO_MANY = 25;
  const std::size_t shortest = static_cast<std::size_t>(std::max((image.width + image.height) / 7, 5));
  const std::size_t limit =
      static_cast<std::size_t>(std::max(image.width, 4)) * static_cast<std::size_t>(std::max(image.height, 4));
  ZLV_IMAGE work = image;
  fill_diagonals(work);
  contours.points.reserve(256);
  for (i32 y = 0; y < work.height; ++y) {
    const u8* row = work.row(y);
    for (i32 x = 0; x < work.width; ++x) {
      if (row[x] == 0 || row[x] == TRACED || (x > 0 && row[x - 1] != 0)) continue;
      const std::size_t begin = contours.points.size();
      zlv_trace_contour(work, {x, y}, limit, contours.points);
      if (contours.points.size() - begin <= shortest) {
        contours.points.resize(begin);
        continue;
      }
      contours.ends.push_back(contours.points.size());
      if (contours.ends.size() == TOO_MANY) return false;
    }
  }
  return !contours.ends.empty();
}

// The cell of the 3 x 3 grid in which an outline runs. It moves on by one cell at most, and only the way the outline
// goes.
class GRID_CELL {
 public:
  GRID_CELL(const ZLV_IMAGE& image, POINT at)
      : columns_{0, image.width / 3, 2 * image.width / 3}, rows_{0, image.height / 3, 2 * image.height / 3} {
    while (column_ < 2 && at.x >= columns_[column_ + 1]) ++column_;
    while (row_ < 2 && at.y >= rows_[row_ + 1]) ++row_;
  }
  std::size_t first_bin() const { return 24 * row_ + 8 * column_; }
  void follow(POINT at, i32 dx, i32 dy) {
    move(column_, columns_, at.x, dx);
    move(row_, rows_, at.y, dy);
  }

 private:
  static void move(std::size_t& cell, const std::array<i32, 3>& bounds, i32 at, i32 way) {
    if (way < 0 && at < bounds[cell])
      --cell;
    else if (way > 0 && cell < 2 && at >= bounds[cell + 1])
      ++cell;
  }

  std::array<i32, 3> columns_, rows_;
  std::size_t column_ = 0, row_ = 0;
};

using DIRECTION_BINS = std::array<i32, ZLV_BASE_FEATURES - 1>;

void count_chord(DIRECTION_BINS& bins, const GRID_CELL& cell, i32 dx, i32 dy) {
  // Right is 0, then counterclockwise, by the signs of dy and dx.
  constexpr i32 NONE = -1;
  constexpr i32 DIRECTIONS[3][3] = {{3, 2, 1}, {4, NONE, 0}, {5, 6, 7}};
  const auto sign = [](i32 value) { return (value > 0) - (value < 0); };
  const i32 direction = DIRECTIONS[sign(dy) + 1][sign(dx) + 1];
  if (direction != NONE) ++bins[cell.first_bin() + static_cast<std::size_t>(direction)];
}

void count_contour(DIRECTION_BINS& bins, const ZLV_IMAGE& image, std::span<const POINT> points) {
  if (points.size() < 2) return;
  const std::size_t stride = points.size() >= 3 ? 2 : 1;
  GRID_CELL cell(image, points[0]);
  for (std::size_t i = 0; i + stride < points.size(); ++i) {
    const i32 dx = points[i + stride].x - points[i].x, dy = points[i + stride].y - points[i].y;
    count_chord(bins, cell, dx, dy);
    cell.follow(points[i], dx, dy);
  }
  // Back to the start. Where the outline was left before it closed, the gap is no part of it.
  for (std::size_t i = points.size() - stride; i < points.size(); ++i) {
    const POINT from = points[i], to = points[i + stride - points.size()];
    const i32 dx = to.x - from.x, dy = to.y - from.y;
    if (std::abs(dx) <= 2 && std::abs(dy) <= 2) count_chord(bins, cell, dx, dy);
    cell.follow(from, dx, dy);
  }
}

bool zlv_direction_histogram(const ZLV_IMAGE& image, std::span<u8, ZLV_BASE_FEATURES> features) {
  CONTOURS contours;
  if (!zlv_extract_contours(image, contours)) return false;
  DIRECTION_BINS bins{};
  std::size_t begin = 0;
  for (const std::size_t end : contours.ends) {
    count_contour(bins, image, std::span(contours.points).subspan(begin, end - begin));
    begin = end;
  }
  const f32 length = static_cast<f32>(contours.points.size()) / static_cast<f32>(2 * image.height);
  features.back() = length >= 5 ? 255 : static_cast<u8>(51 * length + 0.5f);
  if (const i32 most = std::ranges::max(bins); most > 0) {
    const f32 unit = 255 / static_cast<f32>(most);
    std::ranges::transform(bins, features.begin(),
                           [&](i32 count) { return static_cast<u8>(static_cast<f32>(count) * unit); });
  }
  return true;
}

// Stretches a rubber band from row `first` to row `last`, which may lie above: between the rows that it touches, edges
// move out to it. The band leaves each row towards the one that lies farthest outwards.
template <bool IS_RIGHT>
void stretch_band(std::vector<i32>& edge, std::vector<f32>& slopes, i32 first, i32 last) {
  const i32 way = last > first ? 1 : -1;
  for (i32 i = first; i != last;) {
    f32 steepest = 0;
    i32 next = i;
    for (i32 j = i + way; j != last + way; j += way) {
      const f32 slope = static_cast<f32>(edge[j] - edge[i]) / static_cast<f32>(std::abs(j - i));
      if (next != i && (IS_RIGHT ? slope <= steepest : slope >= steepest)) continue;
      steepest = slope;
      next = j;
    }
    slopes[i] = steepest;
    for (i32 m = i + way; m != next; m += way) {
      edge[m] = static_cast<i32>(static_cast<f32>(edge[i]) + static_cast<f32>(std::abs(m - i)) * steepest + 0.5f);
      slopes[m] = steepest;
    }
    i = next;
  }
}

void zlv_right_envelope(OUTLINE_PROFILE& band, i32 first, i32 last) {
  stretch_band<true>(band.right, band.right_slope, first, last);
}
void zlv_left_envelope(OUTLINE_PROFILE& band, i32 first, i32 last) {
  stretch_band<false>(band.left, band.left_slope, first, last);
}

}  // namespace

bool zlv_base_features(const ZLV_IMAGE& image, std::span<u8, ZLV_BASE_FEATURES> features) {
  constexpr i32 SMALLEST = 3;  // a ninth of the letter has at least a pixel
  const i32 side = std::min(image.width, image.height);
  if (side < 1) return false;
  if (side < SMALLEST) {
    const i32 factor = std::max(2, (SMALLEST + side - 1) / side);
    ZLV_IMAGE larger(factor * image.width, factor * image.height);
    return zlv_scale_image(image, larger) && zlv_base_features(larger, features);
  }
  const f32 aspect = static_cast<f32>(image.width) / static_cast<f32>(image.height);
  const auto padded = zlv_pad_extreme_aspect(image, aspect);
  return zlv_direction_histogram(padded ? *padded : image, features);
}

OUTLINE_PROFILE zlv_outline_profile(const ZLV_IMAGE& image) {
  const i32 w = image.width, h = image.height;
  const auto rows = static_cast<std::size_t>(h);
  OUTLINE_PROFILE band{std::vector<i32>(rows, w - 1), std::vector<i32>(rows), std::vector<f32>(rows),
                       std::vector<f32>(rows)};
  const auto is_ink = [](u8 pixel) { return pixel != 0; };
  for (i32 y = 0; y < h; ++y) {
    const std::span row(image.row(y), static_cast<std::size_t>(w));
    const auto first = std::ranges::find_if(row, is_ink);
    if (first == row.end()) continue;
    band.left[y] = static_cast<i32>(first - row.begin());
    i32 last = w - 1;
    while (row[last] == 0) --last;
    band.right[y] = last;
  }

  // The first and the last row that touch the image's edge hold the band; between them it lies on the edge.
  const auto fill_between_touching = [&](std::vector<i32>& edge, i32 side) {
    const auto first = std::ranges::find(edge, side);
    if (first == edge.end()) return std::pair{h - 1, 0};
    const auto end = std::find(edge.rbegin(), edge.rend(), side).base();
    std::fill(first, end, side);
    return std::pair{static_cast<i32>(first - edge.begin()), static_cast<i32>(end - edge.begin()) - 1};
  };
  const auto [first_right, last_right] = fill_between_touching(band.right, w - 1);
  zlv_right_envelope(band, 0, first_right);
  zlv_right_envelope(band, last_right, h - 1);
  const auto [first_left, last_left] = fill_between_touching(band.left, 0);
  zlv_left_envelope(band, h - 1, last_left);
  zlv_left_envelope(band, first_left, 0);
  return band;
}

}  // namespace zenk
