// The pixels of a colour image as indices into a palette, which is made of what matters: print and what lies around it.
#pragma once

#include <span>
#include <vector>

#include "Engine/cpparse/palettes/colour_distance.h"
#include "host/image/image.h"

namespace zenk {

class ColourPixels {
 public:
  // An image with 8 bits keeps its palette, or has the grey ramp. For one with 24 bits the colours are chosen from the
  // given areas. The image must outlive this.
  ColourPixels(const CImage& image, std::span<const tagRECT> areas);

  bool empty() const { return palette_is_missing_; }
  i32 width() const { return image_.width; }
  i32 height() const { return image_.height; }
  const PALETTE& palette() const { return palette_; }
  RGB8 colour_at(i32 x, i32 y) const {
    const u8* rgb = image_.row(y) + 3 * x;
    return nearest_.empty() ? palette_[image_.row(y)[x]] : RGB8{rgb[0], rgb[1], rgb[2]};
  }
  u8 index_at(i32 x, i32 y) const {
    const u8* row = image_.row(y);
    if (nearest_.empty()) return row[x];
    const u8* rgb = row + 3 * x;
    return nearest_[place(rgb[0], rgb[1], rgb[2])];
  }

 private:
  // Five bits of each component choose an entry.
  static constexpr std::size_t PLACES = 1 << 15;
  static constexpr std::size_t place(int r, int g, int b) {
    return static_cast<std::size_t>((r >> 3) << 10 | (g >> 3) << 5 | b >> 3);
  }

  const CImage& image_;
  PALETTE palette_{};
  std::vector<u8> nearest_;  // entry for each place; empty: the pixels are indices
  bool palette_is_missing_ = false;
};

}  // namespace zenk
