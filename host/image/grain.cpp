#include "host/image/grain.h"

#include <algorithm>
#include <array>
#include <new>
#include <vector>

#include "host/base/wide_code.h"
#include "host/image/grey_smoothing.h"

namespace zenk {
namespace {

// Across and down. A row of one is a word of the image.
constexpr i32 CELL = 4;

// How often each value from 0 to 255 occurs.
class GREY_COUNTS {
 public:
  void add(i32 value) { ++counts_[static_cast<std::size_t>(value)], ++total_; }
  // The value that has this share of the others below it.
  i32 at(f64 share) const {
    i64 left = static_cast<i64>(share * static_cast<f64>(total_));
    for (i32 value = 0; value < 255; ++value)
      if ((left -= counts_[static_cast<std::size_t>(value)]) < 0) return value;
    return 255;
  }

 private:
  std::array<i64, 256> counts_{};
  i64 total_ = 0;
};

ZENK_WIDE void soften_row(const u8* above, const u8* own, const u8* below, i32 bytes, i32 step, u16* __restrict sums,
                          u8* __restrict out) {
  for (i32 i = 0; i < bytes; ++i) sums[i + step] = static_cast<u16>(above[i] + 2 * own[i] + below[i]);
  for (i32 i = 0; i < step; ++i) sums[i] = sums[i + step], sums[bytes + step + i] = sums[bytes + i];
  for (i32 i = 0; i < bytes; ++i)
    out[i] = static_cast<u8>((sums[i] + 2 * sums[i + step] + sums[i + 2 * step] + 8) / 16);
}

// By how much the darkest pixel of a cell is darker than their mean where there is no ink, as a share of the paper's
// grey.
f32 grain_of(PIX* source) {
  constexpr i32 ROWS = 64;           // of cells, spread over the page
  constexpr f64 EMPTY_CELLS = 0.25;  // there are so many between the lines of the densest page
  const PixPtr grey(pixGetDepth(source) == 8 ? pixClone(source) : pixConvertTo8(source, 0));
  if (!grey) throw std::bad_alloc();
  GREY_COUNTS means, depths;
  const i32 columns = pixGetWidth(grey.get()) / CELL, words = pixGetWpl(grey.get());
  const i32 height = pixGetHeight(grey.get()), step = std::max(height / (ROWS * CELL), 1) * CELL;
  for (i32 top = 0; top + CELL <= height; top += step) {
    const u32* const rows = pixGetData(grey.get()) + std::ptrdiff_t{top} * words;
    for (i32 column = 0; column < columns; ++column) {
      i32 sum = 0, darkest = 255;
      for (i32 y = 0; y < CELL; ++y)
        for (u32 word = rows[std::ptrdiff_t{y} * words + column], i = 0; i < CELL; ++i, word >>= 8)
          sum += static_cast<i32>(word & 255), darkest = std::min(darkest, static_cast<i32>(word & 255));
      const i32 mean = sum / (CELL * CELL);
      means.add(mean), depths.add(mean - darkest);
    }
  }
  const i32 paper = means.at(0.5), negative = 255 - paper;  // which is the paper of light print on dark
  return static_cast<f32>(depths.at(EMPTY_CELLS)) / static_cast<f32>(std::max(paper, negative));
}

PixPtr smoothed(PIX* source, f32 noise) {
  CImage grey;
  return from_pix(source, grey) && smooth_grey(grey, noise, grey) ? to_pix(grey) : nullptr;
}

// Gives each pixel a quarter of its neighbours on both sides, across and down.
PixPtr softened(PIX* source) {
  const i32 step = pixGetDepth(source) / 8, bytes = pixGetWidth(source) * step, height = pixGetHeight(source);
  const i32 stride = 4 * pixGetWpl(source);
  PixPtr result(pixCreateTemplate(source));
  if (!result) return result;
  // Grey bytes stand in the order of big-endian words; the four of a colour pixel keep to themselves in any order.
  if (step == 1) pixEndianByteSwap(source);
  const u8* const from = reinterpret_cast<const u8*>(pixGetData(source));
  u8* const to = reinterpret_cast<u8*>(pixGetData(result.get()));
  const auto row = [&](i32 y) { return from + std::ptrdiff_t{std::clamp(y, 0, height - 1)} * stride; };
  std::vector<u16> sums(static_cast<std::size_t>(bytes + 2 * step));
  for (i32 y = 0; y < height; ++y)
    soften_row(row(y - 1), row(y), row(y + 1), bytes, step, sums.data(), to + std::ptrdiff_t{y} * stride);
  if (step == 1) pixEndianByteSwap(source), pixEndianByteSwap(result.get());
  return result;
}

}  // namespace

PixPtr without_grain(PIX* source) {
  constexpr f32 STRONG = 0.065f;  // what is finer, the thresholds for ink leave out
  constexpr f32 DOTS = 0.25f;     // such grain is printed, and as dark as letters
  constexpr f32 GREYS = 1000;     // by which pixels may differ from their neighbours, for a grain of 1
  constexpr f32 LEFT = 0.48f;     // of grain after one pass: small print stays
  constexpr int MOST_PASSES = 4;
  PixPtr even;
  f32 grain = grain_of(source);
  for (int pass = 0; pass < MOST_PASSES && grain >= STRONG; ++pass) {
    PIX* const from = even ? even.get() : source;
    const bool keeps_edges = grain < DOTS && pixGetDepth(from) == 8;
    PixPtr next = keeps_edges ? smoothed(from, GREYS * grain) : softened(from);
    if (!next) throw std::bad_alloc();
    const f32 left = grain_of(next.get());
    if (pass == 0 && left > LEFT * grain) return nullptr;
    even = std::move(next), grain = left;
  }
  return even;
}

}  // namespace zenk
