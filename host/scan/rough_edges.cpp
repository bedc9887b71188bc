/*
 * Slides three rows down a 1-bit page and compares each pixel with its four neighbours, a word at
 * a time. The counts of the rows are summed first and divided once at the end.
 */
#include "host/scan/rough_edges.h"

#include <algorithm>
#include <bit>
#include <utility>
#include <vector>

#include "host/base/bit_rows.h"
#include "host/base/wide_code.h"

namespace zenk {
namespace {

struct EDGES {
  i64 all = 0, rough = 0;
};

// The rows as words.
ZENK_WIDE EDGES count_edges(const u64* above, const u64* row, const u64* below, i32 words) {
  EDGES edges;
  u64 before = 0;
  for (i32 i = 0; i < words; ++i) {
    const u64 own = row[i], next = i + 1 < words ? row[i + 1] : 0;
    const u64 left = own ^ (own >> 1 | before << 63), right = own ^ (own << 1 | next >> 63);
    const u64 upper = own ^ above[i], lower = own ^ below[i];
    // Left and upper sides alone, since the neighbour would count the same edge again. A lone
    // pixel well inside blank paper gives four edges and one rough pixel: 0.25.
    edges.all += std::popcount(left) + std::popcount(upper);
    // It stands out on three sides.
    edges.rough += std::popcount((upper & lower & (left | right)) | (left & right & (upper | lower)));
    before = own;
  }
  return edges;
}

}  // namespace

f64 edge_roughness(const CImage& bits) {
  if (bits.empty() || bits.bpp != 1) return 0;
  const i32 words = words_for(bits.width);
  std::vector<u64> above(static_cast<std::size_t>(words)), row = above, below = above;
  read_bits(bits.row(0), 0, bits.width, row.data());
  EDGES all;
  for (i32 y = 0; y < bits.height; ++y) {
    if (y + 1 < bits.height)
      read_bits(bits.row(y + 1), 0, bits.width, below.data());
    else
      std::ranges::fill(below, 0);
    const EDGES edges = count_edges(above.data(), row.data(), below.data(), words);
    all.all += edges.all, all.rough += edges.rough;
    // After both swaps `below` holds the oldest row, which the next turn overwrites.
    std::swap(above, row);
    std::swap(row, below);
  }
  return all.all > 0 ? static_cast<f64>(all.rough) / static_cast<f64>(all.all) : 0;
}

}  // namespace zenk
