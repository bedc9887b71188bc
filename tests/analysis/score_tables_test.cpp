/*
 * Tests decision tables, sets of them, tables of logarithms and the split of values into two
 * groups. A decision table takes the number of a point apart into one coordinate per dimension and
 * walks a tree of words to a leaf with the score. The tables go through copied, which writes them
 * to a bit stream and reads them back, so lookups also run on what was read.
 */
#include "Engine/analysis/score_tables.h"

#include <gtest/gtest.h>

#include <random>

#include "Engine/analysis/split_statistics.h"
#include "host/base/bit_stream.h"

namespace zenk {
namespace {

// A leaf stores the magnitude, and a lookup gives it back negative: score(10) is found as -10.
constexpr u32 score(u32 magnitude) { return DTABLE_LEAF | magnitude; }

// Dimensions of 3 and 4 values. Tree 0 asks for the second one, then, when it is 3, for the first.
DTABLE two_dimensions() {
  DTABLE table;
  dtable_init(table, {3, 4}, 0.25);
  // Word 0 names dimension 1, and words 1 to 4 answer its values 0 to 3, the last by a link to
  // word 5. The last dimension has stride 1, so point 7 has the coordinates 7 / 4 = 1 and 7 % 4 =
  // 3: word 4 leads to word 5, and value 1 there to score(21).
  dtable_add_tree(table, std::vector<u32>{1, score(10), score(11), score(12), 5, 0, score(20), score(21), score(22)});
  dtable_add_tree(table, std::vector<u32>{0, score(30), score(31), score(32)});
  table.default_tree = 1;
  return table;
}

template <class TABLE, class SERIALIZE, class DESERIALIZE>
TABLE copied(const TABLE& table, SERIALIZE serialize, DESERIALIZE deserialize) {
  BIT_SERIAL out, in;
  out.create_array();
  // ASSERT cannot be used here, as it needs a function that returns nothing.
  EXPECT_EQ(serialize(table, out), 0);
  in.open_array(out.bytes().data(), out.bytes().size());
  TABLE copy;
  EXPECT_EQ(deserialize(copy, in), 0);
  // Less than a byte may remain, the padding of the last one, so the reader took all that was
  // written.
  EXPECT_LT(in.bits_left(), 8u);
  return copy;
}

TEST(DecisionTable, FindsTheLeafOfAPoint) {
  DTABLE table = two_dimensions();
  DTABLE nested;
  dtable_init(nested, {12}, 0);
  std::vector<u32> words{0};
  for (u32 i = 0; i < 12; ++i) words.push_back(score(100 + i));
  dtable_add_tree(nested, words);
  // Word 2 is the leaf score(11), whose score the child keeps. The nested table is asked for the
  // same point, so point 5 ends at -105.
  dtable_attach_child(table, 0, 2, nested);
  EXPECT_EQ(table.children[0].score, -11);

  // A point past the end counts as the last one, 11, and a tree that does not exist falls back to
  // default tree 1.
  const struct {
    i32 tree;
    u32 point;
    i32 score;
  } rows[] = {
      {0, 0, -10}, {0, 2, -12},  {0, 7, -21}, {0, 11, -22}, {0, 4000000000, -22},
      {1, 7, -31}, {-1, 7, -31}, {2, 0, -30}, {0, 5, -105},  // coordinates 1 and 1: on into the nested table
  };
  table.nodes[4] |= DTABLE_NESTED;  // says nothing in a link
  const DTABLE read = copied(table, dtable_serialize, dtable_deserialize);
  for (const auto& row : rows) {
    EXPECT_EQ(dtable_lookup(table, row.tree, row.point), row.score) << row.tree << ' ' << row.point;
    EXPECT_EQ(dtable_lookup(read, row.tree, row.point), row.score) << row.tree << ' ' << row.point;
  }
  EXPECT_EQ(read.parameter, 0.25);
  EXPECT_EQ(dtable_leaf_child(read, 0, 5), 0);
  EXPECT_EQ(dtable_leaf_child(read, 0, 0), -1);
  EXPECT_EQ(dtable_lookup(DTABLE{}, 3, 3), 0);
}

TEST(DecisionTable, FindsTheValuesOfPointsInTheLargestSpaces) {
  const std::vector<u32> sizes{3999, 1073, 1, 997};  // nearly 2^32 points
  DTABLE table;
  dtable_init(table, sizes, 0);
  for (u32 dimension = 0; dimension < sizes.size(); ++dimension) {  // tree by tree the value in one dimension
    std::vector<u32> words{dimension};
    for (u32 value = 0; value < sizes[dimension]; ++value) words.push_back(score(value));
    ASSERT_EQ(dtable_add_tree(table, words), static_cast<i32>(dimension));
  }
  // Tries points at and beside multiples of each stride, where a quotient changes. The strides are
  // 1069781, 997, 997 and 1, so point 3998 * 1069781 - 1 has the coordinates 3997, 1072, 0 and
  // 996.
  for (const u32 multiple : {0u, 1u, 996u, 1072u, 1073u, 3998u})
    for (const u32 stride : table.strides)
      for (const u32 point : {multiple * stride, multiple * stride - 1, table.cells - 1 - multiple * stride}) {
        // Drops only 0 - 1, which wraps round to 4294967295; the largest product, 4276984438,
        // still fits.
        if (point >= table.cells) continue;
        for (u32 i = 0; i < sizes.size(); ++i)
          EXPECT_EQ(dtable_lookup(table, static_cast<i32>(i), point),
                    -static_cast<i32>(point / table.strides[i] % sizes[i]))
              << i << ' ' << point;
      }
}

TEST(DecisionTable, TablesThatLeadNowhereAreRefused) {
  // Tree 0 takes words 0 to 8 and tree 1 words 9 to 12. Writing does not check a table, so each
  // fault reaches the reader, which has to refuse it.
  const struct {
    const char* what;
    void (*spoil)(DTABLE&);
  } rows[] = {
      {"a circle", [](DTABLE& t) { t.nodes[4] = 0; }},
      {"beyond the end", [](DTABLE& t) { t.nodes[4] = 12; }},
      {"an unknown dimension", [](DTABLE& t) { t.nodes[5] = 2; }},
      {"a nested table that is not there", [](DTABLE& t) { t.nodes[1] = DTABLE_LEAF | DTABLE_NESTED; }},
      {"a root outside", [](DTABLE& t) { t.roots[1] = 13; }},
      {"a link into another tree", [](DTABLE& t) { t.nodes[8] = 9; }},
      {"trees that share words", [](DTABLE& t) { t.roots[1] = 5; }},
      {"no such default", [](DTABLE& t) { t.default_tree = 2; }},
      {"a dimension without values", [](DTABLE& t) { t.sizes[0] = 0; }},
      {"more points than the dimensions have", [](DTABLE& t) { t.cells = 13; }},
  };
  for (const auto& row : rows) {
    DTABLE table = two_dimensions(), read;
    row.spoil(table);
    BIT_SERIAL out, in;
    out.create_array();
    ASSERT_EQ(dtable_serialize(table, out), 0);
    in.open_array(out.bytes().data(), out.bytes().size());
    EXPECT_EQ(dtable_deserialize(read, in), -1) << row.what;
    EXPECT_TRUE(read.nodes.empty());
  }
}

TEST(ScoreTables, SelectorsAndDefaults) {
  DTABLE_SET set;
  dtable_set_init(set, 5, 1);
  EXPECT_TRUE(dtable_set_add(set, 2, two_dimensions()));
  EXPECT_FALSE(dtable_set_add(set, 3, two_dimensions())) << "it is full";
  EXPECT_TRUE(dtable_set_alias(set, 4, 2));
  const DTABLE_SET read = copied(set, dtable_set_serialize, dtable_set_deserialize);
  for (const i32 selector : {2, 4, -1, 99}) EXPECT_EQ(dtable_set_lookup(read, selector, 0, 7), -21);
}

TEST(ScoreTables, LogarithmsByValue) {
  LOG_SCORE_TABLE table;
  ASSERT_TRUE(log_table_init(table, 3, 2, 10, 1, 0.2));
  const f64 numbers[] = {1, 0.5, 0.1, 0, 0.3, 0.4, 0.6, 0.7, 0.8, 0.9};
  EXPECT_TRUE(log_table_set_cell(table, 1, 1, numbers));
  EXPECT_FALSE(log_table_set_cell(table, 2, 1, numbers)) << "it is full";
  EXPECT_TRUE(log_table_alias_cell(table, 2, 1, 1));
  const LOG_SCORE_TABLE read = copied(table, log_table_serialize, log_table_deserialize);
  // Values from 0 to 7 have a word each, 8 and 99 share word 7, and 125 and 126 take the last two.
  // Negative values count as 0.
  const struct { i32 value, word; } rows[] = {{-5, 0}, {0, 0}, {1, 1}, {7, 7}, {8, 7}, {99, 7}, {125, 8}, {126, 9}};
  for (const auto& row : rows) EXPECT_EQ(log_table_lookup(read, 1, row.value, 5), table.pool[row.word]) << row.value;
  EXPECT_EQ(log_table_lookup(read, 1, 127, 1), -262144);
  EXPECT_EQ(log_table_lookup(read, 70, 1, 1), -24660) << "the row's default column";
  EXPECT_EQ(table.pool[0], 0);
  EXPECT_EQ(table.pool[2], table.pool[3]) << "both lie below the floor";
}

TEST(SplitStatistics, FindsTheGapBetweenTwoGroups) {
  // The score is the distance between the means of the two groups, and behind is the largest value
  // of the lower one: 11 and 10 against 2 and 1 give 10.5 - 1.5 = 9, behind 2. One or two values,
  // or equal ones, give the largest value and a score of 0.
  const struct {
    std::vector<f32> values;
    f32 behind, score;
  } rows[] = {
      {{10, 1, 11, 2}, 2, 9}, {{-10, -2, -9, -1, -9}, -9, 7.8333335f}, {{5}, 5, 0}, {{7, 3}, 7, 0}, {{4, 4, 4}, 4, 0},
  };
  for (const auto& row : rows) {
    std::vector<f32> values = row.values;
    const std::optional<STAT_PAIR> split = stat_pair_best_split(values);
    ASSERT_TRUE(split);
    EXPECT_EQ(split->value, row.behind);
    EXPECT_FLOAT_EQ(split->score, row.score);
  }
  std::vector<f32> none;
  EXPECT_FALSE(stat_pair_best_split(none));
}

}  // namespace
}  // namespace zenk
