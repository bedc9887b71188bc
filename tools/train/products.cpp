/*
 * Cuts the result into blocks of one or two lanes of columns by eight rows or one, and sums each
 * block in local vectors before storing it. Each cell adds its products with k rising from 0 in
 * whatever block it falls, so the cut changes the speed and not the order of additions.
 */
#include "tools/train/products.h"

#include "host/base/wide_code.h"

namespace zenk::train {
namespace {

constexpr i32 LANE = PRODUCT_LANE, TILE = 8;
using Lane = f32 __attribute__((vector_size(LANE * sizeof(f32)), aligned(4)));

// ROWS rows of a product, and in them LANES lanes of columns, which share what is fetched of `a`.
template <i32 ROWS, i32 LANES>
[[gnu::always_inline]] inline void multiply_tile(const f32* a, std::ptrdiff_t a_row, std::ptrdiff_t a_column,
                                                 const f32* b, std::ptrdiff_t b_row, i32 inner, f32* result,
                                                 std::ptrdiff_t result_row) {
  // The sums start at 0 and then replace what is in `result`; with `inner` 0 the cells become 0.
  Lane sums[ROWS][LANES] = {};
  for (i32 k = 0; k < inner; ++k, a += a_column, b += b_row)
    for (i32 i = 0; i < ROWS; ++i)
      for (i32 j = 0; j < LANES; ++j) sums[i][j] += a[i * a_row] * reinterpret_cast<const Lane*>(b)[j];
  for (i32 i = 0; i < ROWS; ++i)
    for (i32 j = 0; j < LANES; ++j) reinterpret_cast<Lane*>(result + i * result_row)[j] = sums[i][j];
}

}  // namespace

ZENK_WIDE void multiply(Factor a, const f32* b, std::ptrdiff_t b_row, i32 rows, i32 inner, i32 columns, f32* result,
                        std::ptrdiff_t result_row) {
  for (i32 j = 0; j < columns;) {
    // 48 columns go as 32 and then 16. The last block stores a full lane, so 40 columns would
    // write 48.
    const bool two = j + 2 * LANE <= columns;
    for (i32 i = 0; i < rows;) {
      // Of 19 rows, 16 go in two tiles and three singly.
      const bool tile = i + TILE <= rows;
      const f32* from = a.data + i * a.row;
      f32* to = result + i * result_row + j;
      if (tile && two)
        multiply_tile<TILE, 2>(from, a.row, a.column, b + j, b_row, inner, to, result_row);
      else if (tile)
        multiply_tile<TILE, 1>(from, a.row, a.column, b + j, b_row, inner, to, result_row);
      else if (two)
        multiply_tile<1, 2>(from, a.row, a.column, b + j, b_row, inner, to, result_row);
      else
        multiply_tile<1, 1>(from, a.row, a.column, b + j, b_row, inner, to, result_row);
      i += tile ? TILE : 1;
    }
    j += two ? 2 * LANE : LANE;
  }
}

}  // namespace zenk::train
