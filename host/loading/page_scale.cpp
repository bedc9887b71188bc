#include "host/loading/page_scale.h"

#include <algorithm>
#include <array>
#include <utility>
#include <vector>

#include "host/base/wide_code.h"

namespace zenk {
namespace {

// Each bit twice.
u64 doubled(u32 bits) {
  u64 x = bits;
  x = (x | x << 16) & 0x0000FFFF0000FFFF;
  x = (x | x << 8) & 0x00FF00FF00FF00FF;
  x = (x | x << 4) & 0x0F0F0F0F0F0F0F0F;
  x = (x | x << 2) & 0x3333333333333333;
  x = (x | x << 1) & 0x5555555555555555;
  return x;
}

// A 1-bit image twice as large. Strokes keep their width exactly; where an edge runs in steps, the corners of the steps
// are filled or cut, so that slanted strokes stay smooth.
PIX* enlarged_bits(PIX* source) {
  PIX* const result = pixCreate(2 * pixGetWidth(source), 2 * pixGetHeight(source), 1);
  if (!result) return nullptr;
  const i32 height = pixGetHeight(source), words = pixGetWpl(source), result_words = pixGetWpl(result);
  const std::vector<u32> paper(words);
  for (i32 y = 0; y < height; ++y) {
    const u32* row = pixGetData(source) + static_cast<std::ptrdiff_t>(y) * words;
    const u32* above = y > 0 ? row - words : paper.data();
    const u32* below = y + 1 < height ? row + words : paper.data();
    u32* out = pixGetData(result) + static_cast<std::ptrdiff_t>(y) * 2 * result_words;
    for (i32 i = 0; i < words; ++i) {
      const u32 p = row[i], a = above[i], b = below[i];
      const u32 l = p >> 1 | (i > 0 ? row[i - 1] << 31 : 0), r = p << 1 | (i + 1 < words ? row[i + 1] >> 31 : 0);
      // A corner takes the value of its two neighbours when they agree with each other and with neither of the others.
      const u32 upper_left = ~(l ^ a) & (a ^ r) & (l ^ b), upper_right = ~(a ^ r) & (a ^ l) & (r ^ b);
      const u32 lower_left = ~(l ^ b) & (l ^ a) & (b ^ r), lower_right = ~(b ^ r) & (b ^ l) & (a ^ r);
      const auto pair = [p](u32 left_corner, u32 left_value, u32 right_corner, u32 right_value) {
        return doubled((left_value & left_corner) | (p & ~left_corner)) << 1 |
               doubled((right_value & right_corner) | (p & ~right_corner));
      };
      const u64 upper = pair(upper_left, a, upper_right, a), lower = pair(lower_left, b, lower_right, b);
      out[2 * i] = static_cast<u32>(upper >> 32);
      out[result_words + 2 * i] = static_cast<u32>(lower >> 32);
      if (2 * i + 1 >= result_words) continue;
      out[2 * i + 1] = static_cast<u32>(upper);
      out[result_words + 2 * i + 1] = static_cast<u32>(lower);
    }
  }
  return result;
}

// Grey or colour pixels twice as large. The new pixels lie at the middles of the old ones' quarters, and a cubic curve
// through four neighbours gives their values: edges of letters stay in place and stay steep. SAMPLES is the bytes of a
// pixel.
template <int SAMPLES>
class Enlarger {
 public:
  Enlarger(const u8* source, i32 source_stride, i32 width, i32 height)
      : source_(source), stride_(source_stride), width_(width), height_(height) {
    for (std::vector<i16>& row : wide_) row.resize(static_cast<std::size_t>(2 * width) * SAMPLES);
    padded_.resize(static_cast<std::size_t>(width + 4) * SAMPLES);
  }

  // Rows 2 * y and 2 * y + 1 of the result, for rising y.
  void make_rows(i32 y, u8* upper, u8* lower) {
    while (made_ < std::min(y + 3, height_)) widen(made_++);
    const auto row = [&](i32 wanted) { return wide_[std::clamp(wanted, 0, height_ - 1) % ROWS].data(); };
    mix(row(y + 1), row(y), row(y - 1), row(y - 2), upper);
    mix(row(y - 1), row(y), row(y + 1), row(y + 2), lower);
  }

 private:
  static constexpr i32 ROWS = 5, FRACTION_BITS = 4;
  // In 128ths, for the pixel on the far side, the pixel itself, its neighbour on the near side, and the one beyond.
  static constexpr i32 FAR = -14, SELF = 113, NEAR = 33, BEYOND = -4, WEIGHT_BITS = 7;

  static i32 weighted(i32 far, i32 self, i32 near, i32 beyond) {
    return FAR * far + SELF * self + NEAR * near + BEYOND * beyond;
  }

  void widen(i32 y) {
    const u8* from = source_ + static_cast<std::ptrdiff_t>(y) * stride_;
    u8* row = padded_.data() + 2 * SAMPLES;
    std::copy_n(from, width_ * SAMPLES, row);
    for (i32 i = 0; i < 2 * SAMPLES; ++i) {
      row[i - 2 * SAMPLES] = from[i % SAMPLES];
      row[width_ * SAMPLES + i] = from[(width_ - 1) * SAMPLES + i % SAMPLES];
    }
    widen_samples(row, width_, wide_[y % ROWS].data());
  }
  ZENK_WIDE static void widen_samples(const u8* row, i32 width, i16* __restrict out) {
    constexpr i32 SHIFT = WEIGHT_BITS - FRACTION_BITS;
    for (i32 x = 0; x < width; ++x)
      for (i32 i = 0; i < SAMPLES; ++i) {
        const u8* const at = row + x * SAMPLES + i;
        const i32 left = at[-SAMPLES], self = at[0], right = at[SAMPLES];
        i16* const to = out + 2 * x * SAMPLES + i;
        to[0] = static_cast<i16>(weighted(right, self, left, at[-2 * SAMPLES]) >> SHIFT);
        to[SAMPLES] = static_cast<i16>(weighted(left, self, right, at[2 * SAMPLES]) >> SHIFT);
      }
  }

  void mix(const i16* far, const i16* self, const i16* near, const i16* beyond, u8* out) const {
    mix_samples(far, self, near, beyond, 2 * width_ * SAMPLES, out);
  }
  ZENK_WIDE static void mix_samples(const i16* far, const i16* self, const i16* near, const i16* beyond, i32 count,
                                    u8* __restrict out) {
    constexpr i32 SHIFT = WEIGHT_BITS + FRACTION_BITS, HALF = 1 << (SHIFT - 1);
    for (i32 i = 0; i < count; ++i)
      out[i] = static_cast<u8>(std::clamp((weighted(far[i], self[i], near[i], beyond[i]) + HALF) >> SHIFT, 0, 255));
  }

  const u8* source_;
  i32 stride_, width_, height_, made_ = 0;
  std::array<std::vector<i16>, ROWS> wide_;  // the last rows, already twice as wide, in 16ths
  std::vector<u8> padded_;
};

// The four bytes of a colour pixel keep to themselves, in any order.
PIX* enlarged_colour(PIX* source) {
  const i32 width = pixGetWidth(source), height = pixGetHeight(source);
  PIX* const result = pixCreateNoInit(2 * width, 2 * height, 32);
  if (!result) return nullptr;
  const i32 stride = 4 * pixGetWpl(result);
  u8* out = reinterpret_cast<u8*>(pixGetData(result));
  Enlarger<4> enlarger(reinterpret_cast<const u8*>(pixGetData(source)), 4 * pixGetWpl(source), width, height);
  for (i32 y = 0; y < height; ++y, out += 2 * stride) enlarger.make_rows(y, out, out + stride);
  return result;
}

}  // namespace

PixPtr enlarged_twice(PIX* source) {
  switch (pixGetDepth(source)) {
    case 1:
      return PixPtr(enlarged_bits(source));
    case 32:
      return PixPtr(enlarged_colour(source));
  }
  return nullptr;
}

bool enlarge_grey(const CImage& source, CImage& out) {
  CImage result;
  if (!result.Create(2 * source.width, 2 * source.height, source.x_res, source.y_res, 8)) return false;
  Enlarger<1> enlarger(source.data, source.stride, source.width, source.height);
  for (i32 y = 0; y < source.height; ++y) enlarger.make_rows(y, result.row(2 * y), result.row(2 * y + 1));
  out = std::move(result);
  return true;
}

// A 1-bit image half as large: ink where more than half of the four pixels are. Of two and two the upper left one
// decides; a fixed answer would make every stroke half a pixel thicker or thinner.
PixPtr reduced_bits(PIX* source) {
  const PixPtr most(pixReduceRankBinary2(source, 3, nullptr)), half(pixReduceRankBinary2(source, 2, nullptr));
  const PixPtr first(pixReduceBinary2(source, nullptr));
  if (!most || !half || !first) return nullptr;
  pixAnd(half.get(), half.get(), first.get());
  return PixPtr(pixOr(nullptr, most.get(), half.get()));
}

}  // namespace zenk
