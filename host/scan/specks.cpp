// Removing specks: ink and holes that are no larger than a few pixels either way.
//
// Noise has millions of them, so nothing is traced. Each speck is found at its first pixel, in raster order, and grows
// from there inside a small window until it is whole or known to be too large.
#include "host/scan/specks.h"

#include <algorithm>
#include <array>
#include <bit>
#include <vector>

#include "host/base/bit_rows.h"
#include "host/base/wide_code.h"
#include "host/image/image_ops.h"

namespace zenk {
namespace {

enum SpeckKind { INK_SPECKS = 1, PAPER_SPECKS = 2 };
constexpr i32 LARGEST_SPECK = 15;  // pixels; the rows of a window are words of 32

// What stands left and right of each pixel of a row; nothing beyond its ends.
u64 left_of(const u64* row, i32 i) { return row[i] >> 1 | (i > 0 ? row[i - 1] << 63 : 0); }
u64 right_of(const u64* row, i32 i, i32 words) { return row[i] << 1 | (i + 1 < words ? row[i + 1] >> 63 : 0); }

// Pixels of one kind in a part of an image. Ink holds together over corners, paper only over edges.
class SpeckSearch {
 public:
  SpeckSearch(CImage& image, const tagRECT& area, bool paper, i32 size)
      : image_(image), area_(area), paper_(paper), size_(size) {}

  void run(bool (*stopped)()) {
    constexpr i32 ROWS_AT_ONCE = 64;
    const i32 words = words_for(area_.width());
    std::vector<u64> above(static_cast<std::size_t>(words)), row = above;
    for (i32 y = area_.top; y < area_.bottom; ++y) {
      if (stopped && y % ROWS_AT_ONCE == 0 && stopped()) return;
      read(y, area_.left, area_.width(), row.data());
      for (i32 i = 0; i < words; ++i) {
        u64 around = left_of(row.data(), i) | above[i];
        if (!paper_) around |= left_of(above.data(), i) | right_of(above.data(), i, words);
        for (u64 first = row[i] & ~around; first;) {
          const int bit = std::countl_zero(first);
          first ^= u64{1} << 63 >> bit;
          remove_speck(area_.left + i * 64 + bit, y);
        }
      }
      read(y, area_.left, area_.width(), above.data());
    }
  }

 private:
  using Window = std::array<u32, LARGEST_SPECK + 1>;

  // Pixels of the kind that is looked for, as ones.
  void read(i32 y, i32 x, i32 count, u64* words) const {
    read_bits(image_.row(y), x, count, words);
    if (!paper_) return;
    const i32 last = words_for(count) - 1;
    for (i32 i = 0; i <= last; ++i) words[i] = ~words[i];
    words[last] &= leading_ones(count - last * 64);
  }
  // The same for a row of the window around a speck; nothing outside the area.
  u32 window_row(i32 y, i32 left) const {
    const i32 from = std::max(left, area_.left), to = std::min(left + 2 * size_ + 1, area_.right);
    if (y < area_.top || y >= area_.bottom) return 0;
    u64 word = 0;
    read(y, from, to - from, &word);
    return static_cast<u32>(word >> 32) >> (from - left);
  }
  u32 reach(u32 row) const { return paper_ ? row : row | row << 1 | row >> 1; }

  // Removes what begins at a pixel, if it is small enough and does begin there.
  void remove_speck(i32 x, i32 y) {
    const i32 left = x - size_;
    Window rows{}, speck{};
    for (i32 i = 0; i <= size_; ++i) rows[i] = window_row(y + i, left);
    speck[0] = rows[0] & u32{1} << 31 >> size_;
    if (!speck[0]) return;  // gone with another beginning of the same speck
    u32 columns = 0;
    for (bool grows = true; grows;) {
      grows = false;
      columns = 0;
      for (i32 i = 0; i <= size_; ++i) {
        const u32 beside = speck[i] << 1 | speck[i] >> 1;
        const u32 near = (i > 0 ? reach(speck[i - 1]) : 0) | (i < size_ ? reach(speck[i + 1]) : 0);
        const u32 grown = speck[i] | ((beside | near) & rows[i]);
        grows |= grown != speck[i];
        speck[i] = grown;
        columns |= grown;
      }
      const i32 width = 32 - std::countl_zero(columns) - std::countr_zero(columns);
      if (speck[size_] || width > size_) return;
    }
    if (reach(speck[0]) & window_row(y - 1, left)) return;
    i32 height = 1;
    while (speck[height]) ++height;
    const tagRECT box{left + std::countl_zero(columns), y, left + 32 - std::countr_zero(columns), y + height};
    if (is_cut(box)) return;
    for (i32 i = 0; i < height; ++i) {
      u64 bits = u64{speck[i]} << 32 << (box.left - left), old;
      read_bits(image_.row(y + i), box.left, box.width(), &old);
      bits ^= old;
      write_bits(image_.row(y + i), box.left, box.width(), &bits);
    }
  }

  // What the area cuts may be large outside, and paper at its edge is no hole.
  bool is_cut(const tagRECT& box) const {
    return (box.left == area_.left && (paper_ || area_.left > 0)) ||
           (box.top == area_.top && (paper_ || area_.top > 0)) ||
           (box.right == area_.right && (paper_ || area_.right < image_.width)) ||
           (box.bottom == area_.bottom && (paper_ || area_.bottom < image_.height));
  }

  CImage& image_;
  const tagRECT area_;
  const bool paper_;
  const i32 size_;
};

}  // namespace

RECERR DespecklePepperSalt(CImage& image, const tagRECT* area, int kind, int n, bool (*stopped)()) {
  const tagRECT cut = area ? intersection(*area, image.bounds()) : image.bounds();
  if (image.empty() || image.bpp != 1 || cut.is_empty()) return SetImgErrorCode(ERR_NO_IMAGE);
  const i32 size = std::min(n, LARGEST_SPECK);
  if (size > 0 && kind & INK_SPECKS) SpeckSearch(image, cut, false, size).run(stopped);
  if (size > 0 && kind & PAPER_SPECKS) SpeckSearch(image, cut, true, size).run(stopped);
  return ERR_OK;
}

i64 CountLonePixels(const PIXELS& image) {
  if (image.empty() || image.bits_per_pixel() != 1) return 0;
  const i32 words = words_for(image.x_size());
  std::vector<u64> rows[3];
  for (std::vector<u64>& row : rows) row.resize(static_cast<std::size_t>(words));
  u64 *above = rows[0].data(), *row = rows[1].data(), *below = rows[2].data();
  read_bits(image.image_data(0, 0), 0, image.x_size(), row);
  i64 count = 0;
  for (i32 y = 0; y < image.y_size(); ++y) {
    if (y + 1 < image.y_size())
      read_bits(image.image_data(0, y + 1), 0, image.x_size(), below);
    else
      std::fill_n(below, words, 0);
    for (i32 i = 0; i < words; ++i) {
      const u64 left = left_of(row, i), right = right_of(row, i, words);
      const u64 corners = left_of(above, i) | right_of(above, i, words) | left_of(below, i) | right_of(below, i, words);
      const u64 ink = row[i] & ~(left | right | above[i] | below[i] | corners);
      const u64 hole = ~row[i] & left & right & above[i] & below[i];
      count += count_ink(ink | hole);
    }
    u64* const free = above;
    above = row, row = below, below = free;
  }
  return count;
}

namespace {

struct PIXEL_COUNTS {
  i64 single = 0;
  i64 euler = 0;  // of the corners, edges and pixels that a row adds
};
// The rows as words, with a free pixel at their ends.
ZENK_WIDE PIXEL_COUNTS count_row(const u64* above, const u64* row, const u64* below, i32 words) {
  PIXEL_COUNTS counts;
  u64 reach_before = 0;  // of the word on the left, in all three rows
  for (i32 i = 0; i < words; ++i) {
    const u64 ink = row[i], touched = ink | above[i], others = above[i] | below[i];
    const u64 left = left_of(row, i), corners = touched | left | left_of(above, i);
    counts.euler += std::popcount(corners) - std::popcount(touched) - std::popcount(ink | left) + std::popcount(ink);
    const u64 column = ink | others;
    const u64 next = i + 1 < words ? (row[i + 1] | above[i + 1] | below[i + 1]) >> 63 : 0;
    const u64 beside = column >> 1 | reach_before << 63 | column << 1 | next;
    counts.single += std::popcount(ink & ~(others | beside));
    reach_before = column;
  }
  return counts;
}

}  // namespace

// The Euler number of an area, its corners less its edges plus its pixels, is the number of its pieces less that of
// their holes.
INK_PIECES count_ink_pieces(const CImage& bw) {
  if (bw.empty() || bw.bpp != 1) return {};
  const i32 words = words_for(bw.width + 1);  // a column more: the last pixels have corners on their right
  std::vector<u64> above(static_cast<std::size_t>(words)), row = above, below = above;
  read_bits(bw.row(0), 0, bw.width, row.data());
  PIXEL_COUNTS all;
  for (i32 y = 0; y <= bw.height; ++y) {
    if (y + 1 < bw.height)
      read_bits(bw.row(y + 1), 0, bw.width, below.data());
    else
      std::ranges::fill(below, 0);
    const PIXEL_COUNTS counts = count_row(above.data(), row.data(), below.data(), words);
    all.single += counts.single, all.euler += counts.euler;
    std::swap(above, row);
    std::swap(row, below);
  }
  return {all.single, all.euler - all.single};
}

}  // namespace zenk
