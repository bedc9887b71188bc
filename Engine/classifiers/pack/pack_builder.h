// Makes a language pack out of counts.
//
// Whoever counts hears the questions that recognition puts to the pack (LangPack::observer) and says of each whether
// "sure" would have been the right answer. From these cases the decision tables grow: digits of the key that tell more
// than they cost become branches, and classes that are unlike the others get trees of their own.
#pragma once

#include <array>
#include <map>
#include <span>
#include <vector>

#include "Engine/classifiers/pack/language_pack.h"
#include "host/base/types.h"

namespace zenk {

// Cases that one table was asked about.
struct LP_CASES {
  u32 cases = 0, right = 0;

  void add(const LP_CASES& other) { cases += other.cases, right += other.right; }
};
using LP_COUNTED_TABLE = std::map<i32, std::map<u32, LP_CASES>>;  // by tree and key

// All cases of one question.
struct LP_COUNT {
  LP_QUESTION::KIND kind = LP_QUESTION::CONFIDENCE;
  i32 table = 0, tree = 0;
  u32 key = 0;
  LP_CASES count;
};

class LP_COUNTS {
 public:
  void count(const LP_QUESTION& question, bool right);
  // For counts that are made in parts; in any order, since the sums are the same.
  void add(const LP_COUNT& part);
  std::vector<LP_COUNT> all() const;

  // Replaces the tables that have been asked. What was counted too seldom keeps to the answers that they gave before.
  void build_tables(LP_TABLES& pack) const;

 private:
  std::map<std::pair<LP_QUESTION::KIND, i32>, LP_COUNTED_TABLE> tables_;
};

// --- Statistics by dense class ---

// A class without samples (deviation 0) has the values of the first, which stands for all classes.
void lp_set_width_stats(LP_TABLES& pack, std::span<const LP_WIDTH> all_and_classes);
// Each set has a model for every class, or none at all.
void lp_set_class_models(LP_TABLES& pack, i32 classes, std::array<std::vector<LP_CLASS_MODEL>, 4> sets);
void lp_rank_top_classes(LP_TABLES& pack, std::span<const i32> counts);

// How often a later answer was right (kept) or wrong (lost) behind a first one, and the widest gap between the raw
// scores of a right one and the first.
struct LP_PRUNE_COUNT {
  i32 kept = 0, lost = 0, spread = 0;
};
using LP_PRUNE_COUNTS = std::map<std::pair<u16, u16>, LP_PRUNE_COUNT>;  // by classes of the first and the later one
void lp_build_prune_tables(LP_TABLES& pack, const std::array<LP_PRUNE_COUNTS, 16>& by_source);

}  // namespace zenk
