/*
 * Checks that each way of adding weighted rows, as listed by ways_to_add_weighted_rows, gives
 * exactly the sums of a plain loop, for no values, few and many, at three widths.
 */
#include "host/text/weighted_rows.h"

#include <gtest/gtest.h>

#include <random>

namespace zenk {
namespace {

// The letter network's answers must not hang on the processor.
TEST(WeightedRows, AreTheSameSumsOnAllWays) {
  std::mt19937 random(7);
  for (const size_t count : {0, 1, 31, 32, 33, 190, 1652})
    for (const i32 width : {64, 192, 576}) {
      std::vector<i16> values(count);
      for (i16& value : values) value = static_cast<i16>(random() % 3 ? 0 : random() % 16384 - 700);
      std::vector<i8> rows(count * static_cast<size_t>(width));
      for (i8& weight : rows) weight = static_cast<i8>(random());
      std::vector<i32> wanted(static_cast<size_t>(width));
      for (i32& sum : wanted) sum = static_cast<i32>(random() >> 4);
      const std::vector<i32> biases = wanted;
      // Each value has a row of width weights: at width 64, rows[200] is multiplied by values[3]
      // and goes into sum 8.
      for (size_t i = 0; i < rows.size(); ++i) wanted[i % wanted.size()] += values[i / wanted.size()] * rows[i];
      for (const ADD_WEIGHTED_ROWS add : ways_to_add_weighted_rows()) {
        std::vector<i32> sums = biases;
        add(values, rows.data(), width, sums.data());
        EXPECT_EQ(sums, wanted) << count << ' ' << width;
      }
    }
}

}  // namespace
}  // namespace zenk
