// What shines through is never as dark as the letters around it; nor are worn letters, but these have sharp edges,
// while paper blurs what lies behind it. So the pale marks of each part of the page are looked at together.
#include "host/page/back_print.h"

#include <algorithm>
#include <vector>

#include "host/page/cell_maps.h"

namespace zenk {
namespace {

// The marks that are pale for what stands around them, by squares of an inch.
class PALE_MARKS {
 public:
  PALE_MARKS(const CImage& grey, i32 resolution)
      : grey_(grey),
        reach_(std::max((resolution + STROKE / 2) / STROKE, 1)),
        square_(std::max(resolution, 1)),
        columns_(grey.width / square_ + 1),
        rows_(grey.height / square_ + 1),
        marks_(static_cast<std::size_t>(columns_) * rows_) {}

  // Takes the pixels of a cell that are darker than the limit.
  void add(const tagRECT& cell, f32 paper, u8 limit) {
    constexpr f32 FLAT = 0.15f;  // inside wide strokes
    MARKS& marks = marks_[static_cast<std::size_t>(cell.top / square_ * columns_ + cell.left / square_)];
    for (i32 y = std::max(cell.top, reach_); y < std::min(cell.bottom, grey_.height - reach_); ++y)
      for (i32 x = std::max(cell.left, reach_); x < std::min(cell.right, grey_.width - reach_); ++x) {
        const u8* const pixel = grey_.row(y) + x;
        if (*pixel >= limit) continue;
        const u8 beside = std::max({pixel[-reach_], pixel[reach_], grey_.row(y - reach_)[x], grey_.row(y + reach_)[x]});
        const f32 lost = static_cast<f32>(beside - *pixel) / std::max(paper - *pixel, 1.0f);
        if (lost > FLAT) ++marks.pixels, marks.sharpness += std::min(lost, 1.0f);
      }
  }

  // Whether those around the pixel are soft.
  bool are_soft(i32 x, i32 y) const {
    constexpr i32 FEW = 100;  // pixels say nothing
    constexpr f32 SOFT = 0.67f;
    MARKS all;
    for (i32 row = std::max(y / square_ - 1, 0); row <= std::min(y / square_ + 1, rows_ - 1); ++row)
      for (i32 column = std::max(x / square_ - 1, 0); column <= std::min(x / square_ + 1, columns_ - 1); ++column) {
        const MARKS& marks = marks_[static_cast<std::size_t>(row * columns_ + column)];
        all.pixels += marks.pixels, all.sharpness += marks.sharpness;
      }
    return all.pixels > FEW && all.sharpness < SOFT * static_cast<f32>(all.pixels);
  }

 private:
  static constexpr i32 STROKE = 100;  // most strokes are as wide as a 100th of an inch
  struct MARKS {
    i32 pixels = 0;
    f32 sharpness = 0;  // which share of its depth is gone within the width of a stroke, for all pixels together
  };
  const CImage& grey_;
  i32 reach_, square_, columns_, rows_;
  std::vector<MARKS> marks_;
};

// For each cell the grey that ink of this page has at most.
CImage find_palest_ink(const GREY_CELLS& cells, i32 resolution) {
  constexpr i32 AROUND = 10;      // a 10th of an inch
  constexpr f32 SHARE = 0.36f;    // of the depth of the darkest letters there
  constexpr f32 ANYWHERE = 0.8f;  // of the depth of most letters, where there are none
  CImage palest = cells.darkest;
  for (i32 i = 0; i < resolution / AROUND / cells.size; ++i) take_darkest_around(palest);
  for (i32 y = 0; y < palest.height; ++y)
    for (i32 x = 0; x < palest.width; ++x) {
      const f32 paper = cells.paper.row(y)[x], darkest = palest.row(y)[x];
      const f32 depth = std::max(paper - darkest, ANYWHERE * cells.print * paper);
      palest.row(y)[x] = static_cast<u8>(std::max(paper - SHARE * depth, 0.0f));
    }
  return palest;
}

}  // namespace

void leave_out_back_print(const CImage& grey, const GREY_CELLS& cells, i32 resolution, CImage& limits) {
  constexpr f32 BLACK = 0.6f;  // print; carbon copies are pale and soft themselves
  if (cells.print < BLACK) return;
  const CImage palest = find_palest_ink(cells, resolution);
  PALE_MARKS marks(grey, resolution);
  const i32 size = cells.size;
  for (i32 y = 0; y < limits.height; ++y)
    for (i32 x = 0; x < limits.width; ++x) {
      const u8 limit = limits.row(y)[x], darkest = cells.darkest.row(y)[x];
      if (darkest < limit && darkest >= palest.row(y)[x])
        marks.add({x * size, y * size, (x + 1) * size, (y + 1) * size}, cells.paper.row(y)[x], limit);
    }
  for (i32 y = 0; y < limits.height; ++y)
    for (i32 x = 0; x < limits.width; ++x)
      if (palest.row(y)[x] < limits.row(y)[x] && marks.are_soft(x * size, y * size))
        limits.row(y)[x] = palest.row(y)[x];
}

}  // namespace zenk
