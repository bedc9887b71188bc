/*
 * Checks straight-line fits to points gathered along a row. The first two tests add points one by
 * one, compare the running fit with one made from scratch and split the row; the later ones judge,
 * trim and match rows whose state is partly set by hand. A point's b runs along the row and its a
 * is fitted over it, but in the cross rows the two change places.
 */
#include "Core/ocrclass/letters/fitted_row.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "Core/ocrclass/base/owned_list.h"
#include "Core/ocrclass/records/clump.h"

namespace zenk {
namespace {

std::vector<i32> keys(const LSQ_ROW& row) {
  std::vector<i32> result;
  for (const LSQ_POINT& point : row.points) result.push_back(point.key);
  return result;
}

TEST(FittedRow, KeepsOnePointForEachCell) {
  LSQ_ROW row;
  EXPECT_TRUE(lsq_row_add_point(row, {100, 0, 0, 1}));
  EXPECT_EQ(row.offset, 100);
  EXPECT_FALSE(lsq_row_add_point(row, {90, 4, 0, 1}));  // the only point stays
  row.pending = 2;
  // The pending count moves to accepted once a later point gets in. An rms of 5 is that of a level
  // line at 105, with 100 and 110 to either side.
  EXPECT_TRUE(lsq_row_add_point(row, {110, 32, 2, 1}));
  EXPECT_EQ(row.accepted, 2);
  EXPECT_EQ(row.rms, 5);
  EXPECT_FALSE(lsq_row_add_point(row, {120, 48, 3, 1}));  // fits worse
  EXPECT_TRUE(lsq_row_add_point(row, {100, 50, 3, 1}));   // now it is a cell of its own
  // False does not mean that nothing changed: key 4 takes the place of key 3, so the answer tells
  // whether the number of points grew. The end is then 70 + 16 = 86.
  EXPECT_FALSE(lsq_row_add_point(row, {103, 70, 4, 1}));  // fits better
  EXPECT_EQ(keys(row), (std::vector<i32>{0, 2, 4}));
  EXPECT_EQ(row.end, 86);
}

// Whatever comes in whatever order, the running sums are those of the points that are left.
TEST(FittedRow, RunningFitIsThatOfItsPoints) {
  std::mt19937 random(1);
  for (int round = 0; round < 200; ++round) {
    LSQ_ROW row;
    const f64 slope = static_cast<f64>(random() % 100) / 1000;
    for (int i = 0; i < 60; ++i) {
      const auto b = static_cast<i32>(random() % 1000);
      lsq_row_add_point(row, {static_cast<i32>(slope * b) + static_cast<i32>(random() % 9), b, b / 16, 1});
      ASSERT_TRUE(std::ranges::is_sorted(keys(row)));
      ASSERT_EQ(row.count, static_cast<i32>(row.points.size()));
    }
    lsq_row_refit(row);
    LINLSQ plain;
    for (const LSQ_POINT& point : row.points) plain.add(point.b, point.a);
    EXPECT_NEAR(row.slope, plain.m(), 1e-9);
    EXPECT_NEAR(row.rms, plain.rms(row.slope, row.offset), 1e-6);

    const i32 count = row.count;
    // Points with b up to 499 stay, and the last one covers 16, so the row ends at 515 at most.
    const std::unique_ptr<LSQ_ROW> rest = lsq_row_split(row, 500);
    EXPECT_EQ(row.count + rest->count, count);
    EXPECT_LE(row.end, 499 + 16);
    EXPECT_GE(rest->start, 500);
    EXPECT_EQ(rest->slope, row.slope);
  }
}

TEST(FittedRow, StandsOutWithEnoughPointsAndFewMisses) {
  LSQ_ROW row;
  row.rms = 1;
  row.count = 4;
  EXPECT_FALSE(lsq_row_is_outlier(row, 2));
  row.count = 8;
  EXPECT_TRUE(lsq_row_is_outlier(row, 2));
  EXPECT_FALSE(lsq_row_is_outlier(row, 1));
  row.accepted = 2;
  EXPECT_FALSE(lsq_row_is_outlier(row, 2));
}

TEST(FittedRow, TrimsSparseEndsOfCrossRows) {
  struct Row {
    std::vector<i32> given, left;
    bool enough;
  };
  // Ends are cut where neighbours lie far apart, while a gap inside stays if both ends are dense.
  // Thus 0 goes before 9, 10, 11, and 9 and 15 go after 3. Two points are left alone, but are not
  // enough.
  const Row table[] = {
      {{0, 1, 2, 10, 11, 12}, {0, 1, 2, 10, 11, 12}, true},
      {{0, 9, 10, 11}, {9, 10, 11}, true},
      {{0, 1, 2, 3, 9, 15}, {0, 1, 2, 3}, true},
      {{0, 9, 18, 27}, {18, 27}, false},
      {{0, 1}, {0, 1}, false},
      {{}, {}, false},
  };
  for (const Row& expected : table) {
    LSQ_ROW row;
    for (const i32 key : expected.given) lsq_row_insert_sample(row, {key * 16, 40 + key, key, 1}, key);
    EXPECT_EQ(lsq_row_trim_ends(row), expected.enough);
    EXPECT_EQ(keys(row), expected.left);
    if (!expected.enough) continue;
    EXPECT_EQ(row.start, expected.left.front() * 16);
    EXPECT_EQ(row.end, expected.left.back() * 16 + 16);
    EXPECT_EQ(row.weight_count, 1);
    lsq_row_fit_cross(row);
    EXPECT_NEAR(row.slope, 1.0 / 16, 1e-9);
    EXPECT_NEAR(row.offset, 40, 1e-9);
    EXPECT_EQ(row.band, 2);  // no sample is smaller
  }
}

TEST(FittedRow, ClaimsTheClumpsThatLieOnIt) {
  LSQ_ROW row;
  row.slope = 0.1;
  row.offset = 100;
  row.rms = row.band = 3;
  row.weight_sum = 20;
  OWNED_DLIST<CLUMP> clumps;
  const auto add = [&](const I2BOX& box, u32 flags = 0) {
    auto* clump = new CLUMP;
    clump->box = box;
    clump->flags = flags;
    clumps.append_at_end(clump);
  };
  // The line is at 100 + 0.1 * x: 100 for x = 0, 110 for x = 100 and 120 for x = 200.
  add({0, 98, 4, 103});
  add({100, 98, 104, 103});  // the row has gone down by then
  add({100, 108, 104, 112}, CLUMP::ROW_RUN);
  add({100, 100, 104, 120});  // too tall
  add({200, 118, 204, 122});
  const ROW_CLUMPS count = lsq_row_count_clumps(row, clumps);
  EXPECT_EQ(count.plain, 2);
  EXPECT_EQ(count.marked, 1);
  EXPECT_EQ(lsq_row_count_in_span(row, clumps, 120, 180), 2);
  EXPECT_EQ(lsq_row_claim_clumps(row, clumps), 3);
  // Claimed clumps leave the list; the one above the line and the tall one stay.
  EXPECT_EQ(clumps.size(), 2);
}

}  // namespace
}  // namespace zenk
