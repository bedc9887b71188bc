// Products of matrices, quick on any machine and the same bits on all: sums run in one order.
#pragma once

#include <cstddef>

#include "host/base/types.h"

namespace zenk::train {

struct Factor {  // element (i, k) is data[i * row + k * column]
  const f32* data;
  std::ptrdiff_t row, column;
};

inline constexpr i32 PRODUCT_LANE = 16;

// result[i][j] = sum over k of a(i, k) * b[k][j], with k from 0 on. `columns` is a multiple of PRODUCT_LANE.
void multiply(Factor a, const f32* b, std::ptrdiff_t b_row, i32 rows, i32 inner, i32 columns, f32* result,
              std::ptrdiff_t result_row);

}  // namespace zenk::train
