// Filters that decide about each pixel of a 1-bit image by its 3 x 3 neighbourhood.
//
// 64 pixels are decided at once: a neighbour to the left or right is the row's word shifted by one pixel. Pixels
// outside the image are paper, so erosion also takes ink away from the image's edges.
#include <algorithm>
#include <array>
#include <vector>

#include "host/base/bit_rows.h"
#include "host/image/image_ops.h"

namespace zenk {
namespace {

// The words of the nine neighbours, by 3 * row + column.
using Neighbours = std::array<u64, 9>;

// Replaces each word by decide(neighbours, y, first pixel).
template <class F>
RECERR filter(CImage& image, F decide) {
  if (image.empty() || image.bpp != 1) return SetImgErrorCode(ERR_NO_IMAGE);
  const i32 words = words_for(image.width);
  // Three rows as they were, with a word of paper on either side.
  u64 buffers[3][MAX_ROW_WORDS + 2] = {};
  u64 *above = buffers[0] + 1, *here = buffers[1] + 1, *below = buffers[2] + 1;
  u64 result[MAX_ROW_WORDS];
  read_bits(image.row(0), 0, image.width, here);
  for (i32 y = 0; y < image.height; ++y) {
    if (y + 1 < image.height)
      read_bits(image.row(y + 1), 0, image.width, below);
    else
      std::fill_n(below, words, 0);
    for (i32 i = 0; i < words; ++i) {
      Neighbours n;
      int place = 0;
      for (const u64* row : {above, here, below}) {
        n[place++] = row[i] >> 1 | row[i - 1] << 63;
        n[place++] = row[i];
        n[place++] = row[i] << 1 | row[i + 1] >> 63;
      }
      result[i] = decide(n, y, i * 64);
    }
    write_bits(image.row(y), 0, image.width, result);
    u64* const free_row = above;
    above = here, here = below, below = free_row;
  }
  return ERR_OK;
}

// Adds three bits in each of the 64 places.
struct Sum {
  u64 ones, twos;
};
constexpr Sum add(u64 a, u64 b, u64 c) { return {a ^ b ^ c, (a & b) | (c & (a ^ b))}; }

// Looks each pixel's code up; the codes of neighbours share two of their three columns.
u64 look_up(const Neighbours& n, const u8* table) {
  u64 any = 0;
  for (const u64 word : n) any |= word;
  if (!any) return table[0] ? ~u64{0} : 0;
  const auto column = [&](std::size_t c, int shift) {
    return static_cast<u32>((n[c] >> shift & 1) | (n[c + 3] >> shift & 1) << 3 | (n[c + 6] >> shift & 1) << 6);
  };
  u64 result = 0;
  u32 code = column(0, 63) << 1 | column(1, 63) << 2;  // as if of the pixel before the first
  for (int shift = 63; shift >= 0; --shift) {
    code = (code >> 1 & 0b011011011) | column(2, shift) << 2;
    result = result << 1 | static_cast<u64>(table[code] != 0);
  }
  return result;
}

}  // namespace

RECERR ImgDilatation8(CImage& image) {
  return filter(image, [](const Neighbours& n, i32, i32) {
    return n[0] | n[1] | n[2] | n[3] | n[4] | n[5] | n[6] | n[7] | n[8];
  });
}
RECERR ImgErosion8(CImage& image) {
  return filter(image, [](const Neighbours& n, i32, i32) {
    return n[0] & n[1] & n[2] & n[3] & n[4] & n[5] & n[6] & n[7] & n[8];
  });
}
RECERR ImgDilatation4(CImage& image) {
  return filter(image, [](const Neighbours& n, i32, i32) { return n[1] | n[3] | n[4] | n[5] | n[7]; });
}
RECERR ImgErosion4(CImage& image) {
  return filter(image, [](const Neighbours& n, i32, i32) { return n[1] & n[3] & n[4] & n[5] & n[7]; });
}

RECERR Median(CImage& image) {
  return filter(image, [](const Neighbours& n, i32, i32) {
    const Sum a = add(n[0], n[1], n[2]), b = add(n[3], n[4], n[5]), c = add(n[6], n[7], n[8]);
    const Sum ones =
        add(a.ones, b.ones, c.ones);  // the count is ones.ones + 2 * (ones.twos + a.twos + b.twos + c.twos)
    const Sum twos = add(a.twos, b.twos, c.twos);
    const u64 bit1 = twos.ones ^ ones.twos, carry = twos.ones & ones.twos;
    const u64 bit2 = twos.twos ^ carry, bit3 = twos.twos & carry;
    return bit3 | (bit2 & (bit1 | ones.ones));  // 5 or more
  });
}

RECERR CustomFilt9(CImage& image, const CImage* second, const u8 table[512]) {
  if (second && (second->empty() || second->bpp != 8)) return SetImgErrorCode(ERR_NO_IMAGE);
  if (!second) return filter(image, [&](const Neighbours& n, i32, i32) { return look_up(n, table); });
  // Which pixels of a row lie in cells that are not 0; the same for all rows of a cell.
  std::vector<u64> covered(static_cast<std::size_t>(words_for(image.width)));
  i32 covered_row = -1;
  return filter(image, [&](const Neighbours& n, i32 y, i32 first) {
    const i32 cell_row = static_cast<i32>(i64{y} * second->height / image.height);
    if (cell_row != covered_row) {
      covered_row = cell_row;
      std::fill(covered.begin(), covered.end(), 0);
      for (i32 x = 0; x < image.width; ++x)
        if (second->row(cell_row)[i64{x} * second->width / image.width]) covered[x / 64] |= u64{1} << 63 >> x % 64;
    }
    const u64 inside = covered[first / 64];
    return inside ? (look_up(n, table) & inside) | (n[4] & ~inside) : n[4];
  });
}

}  // namespace zenk
