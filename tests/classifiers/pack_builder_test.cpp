/*
 * Checks how tables of a language pack are built from counted cases. Right and wrong outcomes are
 * collected in LP_COUNTS for a tree and a key, build_tables turns them into answers in the pack,
 * and share() reads an answer back as a fraction. Keys that were not counted and classes with few
 * cases need care, and so do the tables that tell which later answers are kept.
 */
#include "Engine/classifiers/pack/pack_builder.h"

#include <gtest/gtest.h>

#include "Engine/analysis/confidence.h"
#include "Engine/classifiers/pack/table_keys.h"

namespace zenk {
namespace {

constexpr i32 E = 3, T = 4, RARE = 400;

// The other three parts of the key stay 0, so the cases differ in two votes alone.
u32 votes(i32 csel, i32 pcc) { return key_of(key::CONFIDENCE, {csel, 0, pcc, 0, 0}); }

class PackBuilder : public testing::Test {
 protected:
  PackBuilder() { lp_read(pack, ""); }

  void add_cases(i32 tree, u32 key, int right, int wrong) {
    // The first cases count as right and the rest as wrong: 300 and 100 make a share of 0.75.
    for (int i = 0; i < right + wrong; ++i) counts.count({.table = 7, .tree = tree, .key = key}, i < right);
  }
  f64 share(i32 tree, u32 key) { return share_of_confidence(lp_ask(pack, {.table = 7, .tree = tree, .key = key})); }

  LangPack pack;
  LP_COUNTS counts;
};

TEST_F(PackBuilder, GrowsWhereTheCountsDiffer) {
  // Taken before the build, which changes the answers of this same pack.
  const f64 unseen = share(E, votes(2, 1));
  for (const i32 tree : {E, T, RARE}) {
    add_cases(tree, votes(1, 1), 2000, 0);
    add_cases(tree, votes(3, 1), 300, 100);
    add_cases(tree, votes(1, 4), 100, 300);
  }
  counts.build_tables(pack);
  // Even 2000 right cases without a wrong one need not give exactly 1; the bound admits 0.999 and
  // above.
  EXPECT_NEAR(share(E, votes(1, 1)), 0.9995, 0.0005);
  EXPECT_NEAR(share(T, votes(3, 1)), 0.75, 0.01);
  EXPECT_NEAR(share(RARE, votes(1, 4)), 0.25, 0.01);
  EXPECT_NEAR(share(E, votes(2, 1)), unseen, 0.01) << "what was never seen answers as before";
}

TEST_F(PackBuilder, GivesClassesOfTheirOwnKindATree) {
  for (const i32 tree : {T, RARE}) add_cases(tree, votes(1, 1), 1000, 10);
  add_cases(E, votes(1, 1), 500, 500);
  counts.build_tables(pack);
  EXPECT_NEAR(share(E, votes(1, 1)), 0.5, 0.02);
  EXPECT_GT(share(T, votes(1, 1)), 0.98);
  // The bound is looser for the rare class and for no class at all. All cases taken together are
  // 2500 right of 3020, or 0.83, which would still pass.
  EXPECT_GT(share(RARE, votes(1, 1)), 0.8);
  EXPECT_GT(share(-1, votes(1, 1)), 0.8);
}

TEST_F(PackBuilder, KeepsRejectsApartThatWereSeldomCounted) {
  constexpr i32 REJECT = 0;
  add_cases(E, votes(1, 1), 3000, 0);
  add_cases(REJECT, votes(1, 1), 0, 10);
  counts.build_tables(pack);
  // Ten wrong cases stand against 3000 right ones of another class; pooled, they would give a
  // share of 0.997. The reject must stay near 0, even for votes that were not counted with it.
  EXPECT_LT(share(REJECT, votes(1, 1)), 0.001);
  EXPECT_LT(share(REJECT, votes(1, 2)), 0.001);
}

TEST_F(PackBuilder, TellsWhichLaterAnswersAreWorthKeeping) {
  std::array<LP_PRUNE_COUNTS, 16> by_source;
  by_source[CHOICE::PCC] = {{{E, T}, {.kept = 3, .lost = 200, .spread = 5}},
                            {{E, RARE}, {.kept = 1, .lost = 101}},
                            {{T, E}, {.kept = 9, .lost = 0, .spread = 100}}};
  lp_build_prune_tables(pack, by_source);
  const LP_PRUNE_TABLE& table = pack.prune_tables[CHOICE::PCC];
  ASSERT_EQ(std::ssize(table), pack.class_count);
  // T was kept 3 times against 200 losses and is listed after E; RARE, with 1 against 101, is not.
  EXPECT_EQ(table[E], (LP_PRUNE_ROW{8, {T}, {8}}));
  // Nothing was lost for this pair, and its allowance is 127, the largest value of a signed byte.
  EXPECT_EQ(table[T], (LP_PRUNE_ROW{127, {E}, {127}}));
  EXPECT_TRUE(pack.prune_tables[CHOICE::CSEL].empty());
}

}  // namespace
}  // namespace zenk
