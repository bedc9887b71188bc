// What shines through is never as dark as the letters around it; nor are worn letters, but these have sharp edges,
// while paper blurs what lies behind it. So the pale marks of each part of the page are looked at together.
#include "host/scan/back_print.h"

#include <algorithm>
#include <vector>

#include "host/base/wide_code.h"
#include "host/scan/cell_maps.h"

namespace zenk {
namespace {

// How sharp the edges of ink are: which share of its depth is gone within the width of a stroke.
struct SHARPNESS {
  i32 pixels = 0;
  f32 sum = 0;

  void add(const SHARPNESS& other) { pixels += other.pixels, sum += other.sum; }
  f32 mean() const { return sum / static_cast<f32>(std::max(pixels, 1)); }
};

// Of the pixels of a cell that are darker than the limit.
SHARPNESS sharpness_in(const CImage& grey, i32 resolution, const tagRECT& cell, f32 paper, u8 limit) {
  constexpr i32 STROKE = 100;  // most strokes are as wide as a 100th of an inch
  constexpr f32 FLAT = 0.15f;  // inside wide strokes
  const i32 reach = std::max((resolution + STROKE / 2) / STROKE, 1);
  SHARPNESS result;
  for (i32 y = std::max(cell.top, reach); y < std::min(cell.bottom, grey.height - reach); ++y)
    for (i32 x = std::max(cell.left, reach); x < std::min(cell.right, grey.width - reach); ++x) {
      const u8* const pixel = grey.row(y) + x;
      if (*pixel >= limit) continue;
      const u8 beside = std::max({pixel[-reach], pixel[reach], grey.row(y - reach)[x], grey.row(y + reach)[x]});
      const f32 lost = static_cast<f32>(beside - *pixel) / std::max(paper - *pixel, 1.0f);
      if (lost > FLAT) ++result.pixels, result.sum += std::min(lost, 1.0f);
    }
  return result;
}

// The marks that are pale for what stands around them, by squares of an inch.
class PALE_MARKS {
 public:
  PALE_MARKS(const GREY_CELLS& cells, i32 resolution) {
    const auto squares_of = [&](i32 count) {
      std::vector<std::size_t> squares;
      for (i32 i = 0; i < count; ++i)
        squares.push_back(static_cast<std::size_t>(i * cells.size / std::max(resolution, 1)));
      return squares;
    };
    column_of_ = squares_of(cells.paper.width), row_of_ = squares_of(cells.paper.height);
    columns_ = column_of_.back() + 1;
    marks_.resize(columns_ * (row_of_.back() + 1));
  }

  // The square that holds a cell.
  std::size_t square(i32 x, i32 y) const { return row_of_[y] * columns_ + column_of_[x]; }
  void add(i32 x, i32 y, const SHARPNESS& marks) { marks_[square(x, y)].add(marks); }

  // Whether those in each square and around it are less sharp than this.
  std::vector<bool> are_softer(f32 than) const {
    constexpr i32 FEW = 100;  // pixels say nothing
    const std::size_t rows = marks_.size() / columns_;
    std::vector<bool> softer;
    for (std::size_t y = 0; y < rows; ++y)
      for (std::size_t x = 0; x < columns_; ++x) {
        SHARPNESS all;
        for (std::size_t row = y - (y > 0); row <= std::min(y + 1, rows - 1); ++row)
          for (std::size_t column = x - (x > 0); column <= std::min(x + 1, columns_ - 1); ++column)
            all.add(marks_[row * columns_ + column]);
        softer.push_back(all.pixels > FEW && all.mean() < than);
      }
    return softer;
  }

 private:
  std::vector<std::size_t> column_of_, row_of_;  // squares, by cell
  std::size_t columns_ = 0;
  std::vector<SHARPNESS> marks_;
};

// From the darkest greys around each cell the grey that ink has at most. `usual` is the depth of most letters.
ZENK_WIDE void find_palest(const u8* paper, i32 width, f32 usual, u8* __restrict greys) {
  constexpr f32 SHARE = 0.36f;    // of the depth of the darkest letters there
  constexpr f32 ANYWHERE = 0.8f;  // of the depth of most letters, where there are none
  const f32 least = ANYWHERE * usual;
  for (i32 x = 0; x < width; ++x) {
    const f32 white = paper[x], found = white - greys[x], expected = least * white;
    const f32 palest = white - SHARE * (found < expected ? expected : found);
    greys[x] = static_cast<u8>(static_cast<i32>(palest < 0 ? 0.0f : palest));
  }
}

// For each cell the grey that ink of this page has at most.
CImage find_palest_ink(const GREY_CELLS& cells, i32 resolution) {
  constexpr i32 AROUND = 10;  // a 10th of an inch
  CImage palest = cells.darkest;
  for (i32 i = 0; i < resolution / AROUND / cells.size; ++i) take_darkest_around(palest);
  for (i32 y = 0; y < palest.height; ++y) find_palest(cells.paper.row(y), palest.width, cells.print, palest.row(y));
  return palest;
}

}  // namespace

void leave_out_back_print(const CImage& grey, const GREY_CELLS& cells, i32 resolution, CImage& limits) {
  constexpr f32 BLACK = 0.6f;                  // print; carbon copies are pale and soft themselves
  constexpr f32 SOFT = 0.67f, SOFTER = 0.92f;  // than the letters: those of a coarse scan are soft, too
  constexpr i32 SAMPLE = 8;                    // one of so many cells with letters tells enough
  if (cells.print < BLACK) return;
  const CImage palest = find_palest_ink(cells, resolution);
  PALE_MARKS marks(cells, resolution);
  SHARPNESS letters;
  const i32 size = cells.size;
  const auto sharpness_of = [&](i32 x, i32 y, u8 limit) {
    const tagRECT cell{x * size, y * size, (x + 1) * size, (y + 1) * size};
    return sharpness_in(grey, resolution, cell, cells.paper.row(y)[x], limit);
  };
  for (i32 y = 0, inked = 0; y < limits.height; ++y)
    for (i32 x = 0; x < limits.width; ++x) {
      const u8 limit = limits.row(y)[x], darkest = cells.darkest.row(y)[x];
      if (darkest >= limit) continue;
      if (darkest >= palest.row(y)[x])
        marks.add(x, y, sharpness_of(x, y, limit));
      else if (++inked % SAMPLE == 0)
        letters.add(sharpness_of(x, y, limit));
    }
  const std::vector<bool> are_soft = marks.are_softer(std::min(SOFT, SOFTER * letters.mean()));
  for (i32 y = 0; y < limits.height; ++y)
    for (i32 x = 0; x < limits.width; ++x)
      if (palest.row(y)[x] < limits.row(y)[x] && are_soft[marks.square(x, y)]) limits.row(y)[x] = palest.row(y)[x];
}

}  // namespace zenk
