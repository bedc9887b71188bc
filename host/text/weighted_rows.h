// The sum that a layer of the letter network makes: rows of small weights, each times one value.
#pragma once

#include <span>
#include <vector>

#include "host/base/types.h"

namespace zenk {

inline constexpr i32 WEIGHTS_AT_ONCE = 64;  // the width of the rows is a multiple of this
inline constexpr size_t MOST_WEIGHTED_ROWS = 2048;

// Adds values[i] * rows[i * width + j], for all i, to sums[j]. Rows whose value is 0 are never fetched, which pays when
// most are. The sums must fit: then they are the same on every processor.
void add_weighted_rows(std::span<const i16> values, const i8* rows, i32 width, i32* sums);

// What this processor can do it with, the quickest first.
using ADD_WEIGHTED_ROWS = void (*)(std::span<const i16> values, const i8* rows, i32 width, i32* sums);
std::vector<ADD_WEIGHTED_ROWS> ways_to_add_weighted_rows();

}  // namespace zenk
