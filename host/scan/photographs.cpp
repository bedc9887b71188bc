#include "host/scan/photographs.h"

#include <algorithm>
#include <array>
#include <functional>
#include <numeric>

#include "host/base/wide_code.h"
#include "host/image/image_depth.h"
#include "host/image/ink_bricks.h"
#include "host/image/leptonica_bridge.h"
#include "host/scan/cell_maps.h"

namespace zenk {
namespace {

constexpr i32 SMALL_DPI = 100;  // of a copy without grain, and without the dots of a screen
constexpr i32 SIDE = 4;         // of a cell, in its pixels: between letters there is paper in each

ZENK_WIDE void sum_row(const u8* __restrict row, i32 width, u16* __restrict sums) {
  for (i32 x = 0; x < width; ++x) sums[x] = static_cast<u16>(sums[x] + row[x]);
}

template <i32 FACTOR>
void mean_row(const u16* sums, i32 width, u8* __restrict means) {
  for (i32 x = 0; x < width; ++x) {
    i32 sum = 0;
    for (i32 k = 0; k < FACTOR; ++k) sum += sums[FACTOR * x + k];
    means[x] = static_cast<u8>(sum / (FACTOR * FACTOR));
  }
}

// The means of `factor` x `factor` pixels.
CImage reduced(const CImage& grey, i32 factor) {
  CImage result;
  if (!result.Create(grey.width / factor, grey.height / factor, 8)) throw std::bad_alloc();
  std::vector<u16> sums(static_cast<std::size_t>(grey.width));
  for (i32 y = 0; y < result.height; ++y) {
    std::ranges::fill(sums, u16{0});
    for (i32 k = 0; k < factor; ++k) sum_row(grey.row(y * factor + k), grey.width, sums.data());
    u8* const row = result.row(y);
    // Pages of 300 and 400 dpi.
    if (factor == 3 || factor == 4) {
      (factor == 3 ? mean_row<3> : mean_row<4>)(sums.data(), result.width, row);
      continue;
    }
    for (i32 x = 0; x < result.width; ++x) {
      const auto first = sums.begin() + x * factor;
      row[x] = static_cast<u8>(std::accumulate(first, first + factor, 0) / (factor * factor));
    }
  }
  return result;
}

using GREYS = std::array<i32, 256>;

GREYS count_greys(const CImage& image, const tagRECT& area) {
  GREYS counts{};
  for (i32 y = area.top; y < area.bottom; ++y)
    for (i32 x = area.left; x < area.right; ++x) ++counts[image.row(y)[x]];
  return counts;
}

// How many pixels have one of `width` greys from `first` on.
i32 count_from(const GREYS& counts, i32 first, i32 width) {
  return std::accumulate(counts.begin() + first, counts.begin() + first + width, 0);
}

// The brightest grey that many cells have.
i32 paper_grey(const CImage& cells) {
  constexpr i32 ALIKE = 8, LEAST_SHARE = 10;  // a 10th
  const GREYS counts = count_greys(cells, cells.bounds());
  i32 first = 256 - ALIKE;
  while (first > 0 && count_from(counts, first, ALIKE) * LEAST_SHARE < cells.width * cells.height) --first;
  return first + ALIKE / 2;
}

// The largest share of like greys, in percent.
i32 share_of_like_greys(const GREYS& counts) {
  constexpr i32 ALIKE = 20;
  i32 most = 0;
  for (i32 first = 0; first <= 256 - ALIKE; ++first) most = std::max(most, count_from(counts, first, ALIKE));
  return 100 * most / std::max(count_from(counts, 0, 256), 1);
}

// The ground of letters is even, and there is more of it than of them.
bool has_many_greys(const CImage& small, const tagRECT& area) {
  return share_of_like_greys(count_greys(small, area)) < 60;
}

// Titles on a dark ground may fill most of it, but leave its margin free. In the means of cells no screen shows.
bool has_even_margin(const CImage& means, const tagRECT& area) {
  constexpr i32 LEAST_ALIKE = 85;  // percent
  const i32 left = area.left + 1, top = area.top + 1, right = area.right - 1, bottom = area.bottom - 1;
  GREYS counts{};
  for (const tagRECT& side : {tagRECT{left, top, right, top + 1}, tagRECT{left, bottom - 1, right, bottom},
                              tagRECT{left, top, left + 1, bottom}, tagRECT{right - 1, top, right, bottom}})
    std::ranges::transform(counts, count_greys(means, side), counts.begin(), std::plus());
  return share_of_like_greys(counts) >= LEAST_ALIKE;
}

// Whether the greys end at once along most of its edge. Shadows and stains fade.
bool has_sharp_edge(const CImage& cells, const tagRECT& area, i32 paper) {
  const i32 least = paper / 12;
  i32 sharp = 0, all = 0;
  const auto compare = [&](i32 x, i32 y, i32 beyond_x, i32 beyond_y) {
    if (beyond_x < 0 || beyond_y < 0 || beyond_x >= cells.width || beyond_y >= cells.height) return;
    ++all, sharp += cells.row(beyond_y)[beyond_x] - cells.row(y)[x] >= least;
  };
  for (i32 x = area.left; x < area.right; ++x)
    compare(x, area.top + 1, x, area.top - 2), compare(x, area.bottom - 2, x, area.bottom + 1);
  for (i32 y = area.top; y < area.bottom; ++y)
    compare(area.left + 1, y, area.left - 2, y), compare(area.right - 2, y, area.right + 1, y);
  return 2 * sharp > all;
}

// How many cells of a map are set in its rows, or columns.
template <bool ROWS>
std::vector<i32> set_cells(PIX* map, const tagRECT& area) {
  std::vector<i32> counts(static_cast<std::size_t>(ROWS ? area.height() : area.width()));
  for (i32 y = area.top; y < area.bottom; ++y)
    for (i32 x = area.left; x < area.right; ++x) {
      l_uint32 is_set = 0;
      pixGetPixel(map, x, y, &is_set);
      counts[static_cast<std::size_t>(ROWS ? y - area.top : x - area.left)] += static_cast<i32>(is_set);
    }
  return counts;
}

// The parts of an area between bands of paper that run from side to side. Photographs may stand close together.
template <bool ROWS>
std::vector<tagRECT> parted(PIX* covered, const tagRECT& area) {
  constexpr i32 MOST_COVERED = 5;  // percent
  const std::vector<i32> counts = set_cells<ROWS>(covered, area);
  const i32 length = static_cast<i32>(counts.size()), across = ROWS ? area.width() : area.height();
  std::vector<tagRECT> parts;
  for (i32 i = 0, first = -1; i <= length; ++i) {
    const bool is_paper = i == length || 100 * counts[static_cast<std::size_t>(i)] <= MOST_COVERED * across;
    if (!is_paper && first < 0) first = i;
    if (!is_paper || first < 0) continue;
    tagRECT part = area;
    (ROWS ? part.top : part.left) = (ROWS ? area.top : area.left) + first;
    (ROWS ? part.bottom : part.right) = (ROWS ? area.top : area.left) + i;
    parts.push_back(part);
    first = -1;
  }
  return parts;
}

// The boxes of areas that paper shows in at few places.
std::vector<tagRECT> covered_areas(const CImage& cells, i32 paper) {
  constexpr i32 DARKER = 7, LEAST_COVERED = 75;  // percent
  constexpr i32 STROKE = 3, GAP = 5;             // cells
  CImage covered;
  if (!cut_grey(cells, paper * (100 - DARKER) / 100, covered)) throw std::bad_alloc();
  const PixPtr solid = open_ink(to_pix(covered).get(), STROKE, STROKE);
  BOXA* boxes = pixConnComp(close_ink(solid.get(), GAP, GAP).get(), nullptr, 4);
  if (!boxes) throw std::bad_alloc();
  std::vector<tagRECT> areas;
  for (i32 i = 0; i < boxaGetCount(boxes); ++i) {
    i32 x = 0, y = 0, width = 0, height = 0;
    boxaGetBoxGeometry(boxes, i, &x, &y, &width, &height);
    for (const tagRECT& band : parted<true>(solid.get(), {x, y, x + width, y + height}))
      for (const tagRECT& part : parted<false>(solid.get(), band))
        for (const tagRECT& area : parted<true>(solid.get(), part)) {
          const std::vector<i32> rows = set_cells<true>(solid.get(), area);
          const i32 count = std::accumulate(rows.begin(), rows.end(), 0);
          if (100 * count >= LEAST_COVERED * area.width() * area.height()) areas.push_back(area);
        }
  }
  boxaDestroy(&boxes);
  return areas;
}

tagRECT scaled(const tagRECT& r, i32 by) { return {r.left * by, r.top * by, r.right * by, r.bottom * by}; }

}  // namespace

std::vector<tagRECT> find_photographs(const CImage& page) {
  constexpr i32 LEAST = 15, MOST_OF_PAGE = 60;  // cells, percent
  const i32 factor = std::max(page.x_res / SMALL_DPI, 1);
  if (std::min(page.width, page.height) < 2 * LEAST * SIDE * factor) return {};
  CImage made, cells;
  const CImage* const grey = grey_pixels(page, made);
  if (!grey) throw std::bad_alloc();
  const CImage small = reduced(*grey, factor), means = reduced(small, SIDE);
  if (!halve_to_brightest(small, cells) || !halve_to_brightest(cells, cells)) throw std::bad_alloc();
  const i32 paper = paper_grey(cells);
  std::vector<tagRECT> found = covered_areas(cells, paper);
  std::erase_if(found, [&](const tagRECT& area) {
    return std::min(area.width(), area.height()) < LEAST ||
           100 * area.width() * area.height() > MOST_OF_PAGE * cells.width * cells.height ||
           !has_many_greys(small, scaled(area, SIDE)) || has_even_margin(means, area) ||
           !has_sharp_edge(cells, area, paper);
  });
  for (tagRECT& area : found) area = scaled(area, SIDE * factor);
  return found;
}

}  // namespace zenk
