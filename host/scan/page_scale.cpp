#include "host/scan/page_scale.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>
#include <vector>

#include "host/base/wide_code.h"

namespace zenk {
namespace {

// What a pixel takes of four neighbours in the source. Beyond an edge its last pixel repeats.
struct MIX {
  i32 first;
  std::array<i32, 4> shares;  // in 128ths
};
constexpr i32 SHARE_BITS = 7, FRACTION_BITS = 4;
constexpr i32 REACH = 2;  // the farthest neighbour beyond an edge

// A cubic curve through the neighbours gives the values between them: edges of letters stay in place and stay steep.
std::vector<MIX> mixes(i32 source, i32 target) {
  constexpr f64 STEEPNESS = 0.75;
  const auto share = [](f64 distance) {
    const f64 d = std::abs(distance), k = STEEPNESS;
    return d < 1 ? ((2 - k) * d - (3 - k)) * d * d + 1 : -k * (((d - 5) * d + 8) * d - 4);
  };
  std::vector<MIX> result(static_cast<std::size_t>(target));
  for (i32 i = 0; i < target; ++i) {
    const f64 place = (i + 0.5) * source / target - 0.5;
    const i32 before = static_cast<i32>(std::floor(place));
    MIX& mix = result[static_cast<std::size_t>(i)];
    mix.first = before - 1;
    i32 rest = 1 << SHARE_BITS;
    for (i32 k = 0; k < 4; ++k) {
      mix.shares[k] = static_cast<i32>(std::lround(share(place - mix.first - k) * (1 << SHARE_BITS)));
      rest -= mix.shares[k];
    }
    mix.shares[place - before < 0.5 ? 1 : 2] += rest;
  }
  return result;
}

ZENK_WIDE void mix_rows(const std::array<const i16*, 4> rows, const std::array<i32, 4> shares, i32 width,
                        u8* __restrict out) {
  constexpr i32 SHIFT = SHARE_BITS + FRACTION_BITS, HALF = 1 << (SHIFT - 1);
  const i16 *a = rows[0], *b = rows[1], *c = rows[2], *d = rows[3];
  for (i32 x = 0; x < width; ++x) {
    const i32 sum = shares[0] * a[x] + shares[1] * b[x] + shares[2] * c[x] + shares[3] * d[x];
    out[x] = static_cast<u8>(std::clamp((sum + HALF) >> SHIFT, 0, 255));
  }
}

// The rows of a grey image, as wide as the result.
class WIDE_ROWS {
 public:
  WIDE_ROWS(const CImage& source, i32 width)
      : source_(source),
        columns_(mixes(source.width, width)),
        padded_(static_cast<std::size_t>(source.width) + 2 * REACH) {
    for (std::vector<i16>& row : rows_) row.resize(columns_.size());
  }

  // Four rows from `first` on, which never falls.
  std::array<const i16*, 4> from(i32 first) {
    while (made_ < std::min(first + 4, source_.height)) widen(made_++);
    std::array<const i16*, 4> rows;
    for (i32 k = 0; k < 4; ++k) rows[k] = rows_[std::clamp(first + k, 0, source_.height - 1) % 4].data();
    return rows;
  }

 private:
  void widen(i32 y) {
    const u8* const row = source_.row(y);
    std::fill_n(padded_.begin(), REACH, row[0]);
    std::copy_n(row, source_.width, padded_.begin() + REACH);
    std::fill_n(padded_.end() - REACH, REACH, row[source_.width - 1]);
    i16* out = rows_[y % 4].data();
    for (const MIX& mix : columns_) {
      const u8* const at = padded_.data() + REACH + mix.first;
      const i32 sum = mix.shares[0] * at[0] + mix.shares[1] * at[1] + mix.shares[2] * at[2] + mix.shares[3] * at[3];
      *out++ = static_cast<i16>(sum >> (SHARE_BITS - FRACTION_BITS));
    }
  }

  const CImage& source_;
  std::vector<MIX> columns_;
  std::vector<u8> padded_;
  std::array<std::vector<i16>, 4> rows_;  // the last ones, in 16ths
  i32 made_ = 0;
};

}  // namespace

bool enlarge_grey(const CImage& source, tagSIZE size, CImage& out) {
  CImage result;
  if (!result.Create(size.cx, size.cy, source.x_res, source.y_res, 8)) return false;
  const std::vector<MIX> rows = mixes(source.height, size.cy);
  WIDE_ROWS wide(source, size.cx);
  for (i32 y = 0; y < size.cy; ++y) {
    const MIX& mix = rows[static_cast<std::size_t>(y)];
    mix_rows(wide.from(mix.first), mix.shares, size.cx, result.row(y));
  }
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
