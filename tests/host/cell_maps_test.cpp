/*
 * Three filters that change a grey map in place are compared with slow definitions that compute a
 * cell directly from the untouched map. Each filter runs on random maps of several shapes, and
 * every cell must agree exactly, rounding included.
 */
#include "host/scan/cell_maps.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <functional>
#include <random>

namespace zenk {
namespace {

CImage random_map(i32 width, i32 height) {
  CImage map;
  map.Create(width, height, 8);
  std::mt19937 random(7);
  for (i32 y = 0; y < height; ++y)
    for (i32 x = 0; x < width; ++x) map.row(y)[x] = static_cast<u8>(random());
  return map;
}

// What each operation means, cell by cell.
using CELL = std::function<i32(const CImage&, i32 x, i32 y)>;

i32 near_cell(const CImage& map, i32 x, i32 y) {
  // Places outside the map take the nearest edge cell, so in a map one cell wide each cell counts
  // three times per row.
  return map.row(std::clamp(y, 0, map.height - 1))[std::clamp(x, 0, map.width - 1)];
}

TEST(CellMaps, TakeWhatLiesAround) {
  const CELL darkest = [](const CImage& map, i32 x, i32 y) {
    i32 found = 255;
    // i runs through the 3 by 3 square: i = 5 gives x + 1 and y + 0.
    for (i32 i = 0; i < 9; ++i) found = std::min(found, near_cell(map, x + i % 3 - 1, y + i / 3 - 1));
    return found;
  };
  const CELL mean = [](const CImage& map, i32 x, i32 y) {
    i32 sum = 0;
    for (i32 i = 0; i < 9; ++i) sum += near_cell(map, x + i % 3 - 1, y + i / 3 - 1);
    // Adding 4 rounds to the nearest: a sum of 13 gives 1, 14 gives 2.
    return (sum + 4) / 9;
  };
  const CELL brightest = [](const CImage& map, i32 x, i32 y) {
    i32 found = 0;
    for (i32 from_y = 0; from_y < map.height; ++from_y)
      for (i32 from_x = 0; from_x < map.width; ++from_x) {
        i32 grey = near_cell(map, from_x, from_y);
        // Each step away costs a 200th, rounded up: 255 falls to 253, 200 to 199, and 1 to 0,
        // where it stays.
        for (i32 steps = std::abs(from_x - x) + std::abs(from_y - y); steps > 0; --steps) grey -= (grey + 199) / 200;
        found = std::max(found, grey);
      }
    return found;
  };
  const struct {
    const char* name;
    void (*take)(CImage&);
    CELL expected;
  } OPERATIONS[] = {{"darkest", take_darkest_around, darkest},
                    {"mean", take_mean_around, mean},
                    {"brightest", take_brightest_around, brightest}};
  // One column and one row put edges on both sides of a cell at once.
  for (const tagSIZE size : {tagSIZE{37, 22}, tagSIZE{1, 3}, tagSIZE{40, 1}})
    for (const auto& operation : OPERATIONS) {
      const CImage map = random_map(size.cx, size.cy);
      CImage result = map;
      operation.take(result);
      for (i32 y = 0; y < map.height; ++y)
        for (i32 x = 0; x < map.width; ++x)
          ASSERT_EQ(result.row(y)[x], operation.expected(map, x, y)) << operation.name << ' ' << x << ' ' << y;
    }
}

}  // namespace
}  // namespace zenk
