#include "host/scan/grain.h"

#include <algorithm>
#include <array>
#include <bit>
#include <new>
#include <span>
#include <vector>

#include "host/base/wide_code.h"
#include "host/image/grey_smoothing.h"

namespace zenk {
namespace {

// Across and down. A row of one is a word of the image.
constexpr i32 GRAIN_CELL = 4;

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
  const i32 columns = pixGetWidth(grey.get()) / GRAIN_CELL, words = pixGetWpl(grey.get());
  const i32 height = pixGetHeight(grey.get()), step = std::max(height / (ROWS * GRAIN_CELL), 1) * GRAIN_CELL;
  for (i32 top = 0; top + GRAIN_CELL <= height; top += step) {
    const u32* const rows = pixGetData(grey.get()) + std::ptrdiff_t{top} * words;
    for (i32 column = 0; column < columns; ++column) {
      i32 sum = 0, darkest = 255;
      for (i32 y = 0; y < GRAIN_CELL; ++y)
        for (u32 word = rows[std::ptrdiff_t{y} * words + column], i = 0; i < GRAIN_CELL; ++i, word >>= 8)
          sum += static_cast<i32>(word & 255), darkest = std::min(darkest, static_cast<i32>(word & 255));
      const i32 mean = sum / (GRAIN_CELL * GRAIN_CELL);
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

// Brings each pixel of a row into the range of the eight around it. The rows begin a pixel before the first one.
ZENK_WIDE void limit_row(const u8* above, const u8* own, const u8* below, i32 width, u8* __restrict out) {
  const auto lower = [](u8 a, u8 b) { return a < b ? a : b; };
  const auto higher = [](u8 a, u8 b) { return a < b ? b : a; };
  for (i32 i = 0; i < width; ++i) {
    u8 low = lower(own[i], own[i + 2]), high = higher(own[i], own[i + 2]);
    for (i32 x = i; x < i + 3; ++x) {
      low = lower(low, lower(above[x], below[x]));
      high = higher(high, higher(above[x], below[x]));
    }
    out[i] = lower(higher(own[i + 1], low), high);
  }
}

// A row of a grey image, and what it would be without its lone pixels.
class LIMITED_ROW {
 public:
  explicit LIMITED_ROW(PIX* grey) : grey_(grey), limited_(static_cast<std::size_t>(pixGetWidth(grey))) {
    for (std::vector<u8>& row : rows_) row.resize(limited_.size() + 2);
  }
  void go_to(i32 y) {
    for (i32 i = 0; i < 3; ++i) fetch(std::clamp(y + i - 1, 0, pixGetHeight(grey_) - 1), rows_[i]);
    limit_row(rows_[0].data(), rows_[1].data(), rows_[2].data(), pixGetWidth(grey_), limited_.data());
  }
  std::span<const u8> own() const { return std::span(rows_[1]).subspan(1, limited_.size()); }
  std::span<const u8> limited() const { return limited_; }

 private:
  void fetch(i32 y, std::vector<u8>& row) const {
    constexpr std::size_t IN_WORD = 3;  // the first of four pixels is the highest byte of its word
    const u8* const from = reinterpret_cast<const u8*>(pixGetData(grey_) + std::ptrdiff_t{y} * pixGetWpl(grey_));
    for (std::size_t i = 0; i < limited_.size(); ++i) row[i + 1] = from[i ^ IN_WORD];
    row.front() = row[1], row.back() = row[limited_.size()];  // the last pixel once more
  }

  PIX* grey_;
  std::array<std::vector<u8>, 3> rows_;
  std::vector<u8> limited_;
};

}  // namespace

bool is_peppered(PIX* grey) {
  constexpr i32 ROWS = 64;        // spread over the page
  constexpr i32 STANDS_OUT = 40;  // greys
  constexpr f64 MANY = 0.003;     // of the pixels; small print of coarse scans has a third of that
  const i32 height = pixGetHeight(grey), step = std::max(height / ROWS, 1);
  LIMITED_ROW row(grey);
  i64 lone = 0, all = 0;
  for (i32 y = 0; y < height; y += step) {
    row.go_to(y);
    for (std::size_t x = 0; x < row.own().size(); ++x, ++all)
      lone += std::abs(row.own()[x] - row.limited()[x]) > STANDS_OUT;
  }
  return static_cast<f64>(lone) > MANY * static_cast<f64>(all);
}

PixPtr without_pepper(PIX* grey) {
  PixPtr result(pixCreateTemplate(grey));
  if (!result) return result;
  LIMITED_ROW row(grey);
  for (i32 y = 0; y < pixGetHeight(grey); ++y) {
    row.go_to(y);
    std::ranges::copy(row.limited(),
                      reinterpret_cast<u8*>(pixGetData(result.get()) + std::ptrdiff_t{y} * pixGetWpl(result.get())));
  }
  pixEndianByteSwap(result.get());
  return result;
}

f32 share_of_plain_cells(PIX* bits) {
  constexpr i32 ROWS = 64;           // of cells, spread over the page
  constexpr u32 CELLS = 0x11111111;  // the last pixel of each in a word
  const i32 height = pixGetHeight(bits), words = pixGetWidth(bits) / 32, step = std::max(height / ROWS, GRAIN_CELL);
  i64 plain = 0, all = 0;
  for (i32 top = 0; top + GRAIN_CELL <= height; top += step)
    for (i32 i = 0; i < words; ++i) {
      u32 ink = 0, paper = 0;
      for (i32 y = top; y < top + GRAIN_CELL; ++y) {
        const u32 row = pixGetData(bits)[std::ptrdiff_t{y} * pixGetWpl(bits) + i];
        ink |= row, paper |= ~row;
      }
      const auto has_any = [](u32 pixels) { return (pixels | pixels >> 1 | pixels >> 2 | pixels >> 3) & CELLS; };
      plain += std::popcount(CELLS & ~(has_any(ink) & has_any(paper))), all += std::popcount(CELLS);
    }
  return static_cast<f32>(plain) / static_cast<f32>(std::max<i64>(all, 1));
}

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
