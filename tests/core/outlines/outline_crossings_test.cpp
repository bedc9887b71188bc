/*
 * Compares the crossings that a table collects from outline chains with the changes between paper
 * and ink read straight from the bitmap, along rows and along columns. The last test builds a row
 * table from a region, first without and then with a chain of its own.
 */
#include "Core/ocrclass/outlines/outline_crossings.h"

#include <gtest/gtest.h>

#include "tests/core/traced_bitmap.h"

namespace zenk {
namespace {

// Where pixels (x, line) or (line, y) turn from paper to ink and back.
std::vector<i16> changes(const PIXELS& bitmap, CROSSING_AXIS axis, i32 line) {
  std::vector<i16> at;
  bool ink = false;
  // Runs past the end of the bitmap, where is_ink has to answer no, so that ink at the far edge
  // gets its closing change too.
  for (i32 i = 0; i <= 200; ++i) {
    const bool now = axis == CROSSING_AXIS::ROWS ? is_ink(bitmap, i, line) : is_ink(bitmap, line, i);
    if (now != ink) at.push_back(static_cast<i16>(i));
    ink = now;
  }
  return at;
}

template <CROSSING_AXIS AXIS>
void expect_the_runs_of(const PIXELS& bitmap) {
  const TRACED traced(bitmap);
  std::vector<POLY_STEP*> top;
  for (POLY_BASE* node : traced.root.children) top.push_back(as_outline(node));
  CROSSINGS<AXIS> table;
  table.build(top, 10, 80);
  EXPECT_EQ(table.first(), 10);
  EXPECT_EQ(table.end(), 80);
  std::size_t total = 0;
  for (i32 line = 0; line < 100; ++line) {
    const std::span<const i16> found = table.line(line);
    const std::vector<i16> expected = line < 10 || line >= 80 ? std::vector<i16>() : changes(bitmap, AXIS, line);
    EXPECT_EQ(std::vector<i16>(found.begin(), found.end()), expected) << line;
    // Two changes make one run.
    total += expected.size() / 2;
  }
  EXPECT_EQ(table.run_total(), static_cast<i32>(total));
}

TEST(OutlineCrossings, AreTheRunsOfTheInk) {
  const PIXELS noise = draw_noise(110, 95, 5, 45, 1);
  expect_the_runs_of<CROSSING_AXIS::ROWS>(noise);
  expect_the_runs_of<CROSSING_AXIS::COLUMNS>(noise);
}

TEST(OutlineCrossings, ARegionCountsWithItsChain) {
  ROW_CROSSINGS table;
  POLY_REGN region;
  row_crossings_build(table, region);
  EXPECT_EQ(table.end(), 0);
  PIXELS bitmap = empty_bitmap(20, 20);
  toggle_pixel(bitmap, 7, 9);
  TRACED traced(bitmap);
  region.step_copy = outline_copy(*traced.outlines.at(0));
  row_crossings_build(table, region);
  EXPECT_EQ(table.first(), 9);
  EXPECT_EQ(table.end(), 10);
  // One pixel at x = 7 gives a change to ink and one back.
  EXPECT_EQ(row_crossings_row(table, 9).size(), 2u);
}

}  // namespace
}  // namespace zenk
