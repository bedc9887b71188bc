#include "Engine/classifiers/pack/pack_builder.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "Engine/analysis/confidence.h"
#include "Engine/classifiers/pack/table_keys.h"

namespace zenk {

namespace {

constexpr f64 MOST = 0.9995;  // however many cases were right
// However many were wrong, where a classifier has named the letter: old print has letters that no drawn page has, and
// what is impossible cannot be mended by a dictionary.
constexpr f64 LEAST_NAMED = 0.002;
constexpr f64 PRIOR_CASES = 4;  // what the tree before counts for
constexpr u32 LEAST_LEAF = 20;  // cases
constexpr f64 NODE_BITS = 8, BRANCH_BITS = 2;
constexpr u32 LEAST_CLASS = 500;  // cases for a tree of its own,
constexpr f64 LEAST_SAVED = 50;   // and bits that it must save

struct CELL {
  u32 key = 0;
  LP_CASES count;
  f64 before = 0;  // share that the tree before gave
};

f64 share_of(const LP_CASES& count, f64 before) {
  return std::min((count.right + PRIOR_CASES * before) / (count.cases + PRIOR_CASES), MOST);
}

// What it costs to say which of the cases were right, when each is taken for right with this probability.
f64 bits(const LP_CASES& count, f64 share) {
  share = std::clamp(share, 1e-6, 1 - 1e-6);
  return -(count.right * std::log2(share) + (count.cases - count.right) * std::log2(1 - share));
}

struct SUM {
  LP_CASES count;
  f64 before = 0;  // mean over the cases

  void add(const CELL& cell) {
    before = (before * count.cases + cell.before * cell.count.cases) / std::max(count.cases + cell.count.cases, 1u);
    count.add(cell.count);
  }
  f64 share() const { return share_of(count, before); }
  f64 cost() const { return bits(count, share()); }
};

// Grows the tree of some cells. `before(key)` is the share that the table gave for a key until now.
template <class BEFORE>
class GROWTH {
 public:
  GROWTH(const DTABLE& space, std::vector<CELL> cells, f64 least, const BEFORE& before)
      : space_(space), least_(least), before_(before), cells_(std::move(cells)) {
    const u32 link = grow(cells_, 0);
    if (link & DTABLE_LEAF) words = one_leaf(link);
  }
  std::vector<u32> words;

 private:
  using CELLS = std::span<CELL>;

  u32 digit(u32 key, std::size_t dimension) const { return key / space_.strides[dimension] % space_.sizes[dimension]; }
  u32 leaf(f64 share) const { return DTABLE_LEAF | static_cast<u32>(-confidence_of_share(std::max(share, least_))); }

  // A tree has at least one node.
  std::vector<u32> one_leaf(u32 link) const {
    std::vector<u32> node(space_.sizes[0] + 1, link);
    node[0] = 0;
    return node;
  }

  // The dimension that saves the most, or none when no split pays.
  int best_split(CELLS cells, u32 used, f64 cost) const {
    int best = -1;
    f64 best_saved = 0;
    for (std::size_t dimension = 0; dimension < space_.sizes.size(); ++dimension) {
      if (used >> dimension & 1) continue;
      std::vector<SUM> branches(space_.sizes[dimension]);
      for (const CELL& cell : cells) branches[digit(cell.key, dimension)].add(cell);
      f64 saved = cost - NODE_BITS;
      int filled = 0;
      for (const SUM& branch : branches) {
        if (branch.count.cases > 0) saved -= branch.cost() + BRANCH_BITS;
        filled += branch.count.cases >= LEAST_LEAF;
      }
      if (filled >= 2 && saved > best_saved) best = static_cast<int>(dimension), best_saved = saved;
    }
    return best;
  }

  u32 grow(CELLS cells, u32 used) {
    SUM all;
    for (const CELL& cell : cells) all.add(cell);
    const int split = all.count.cases < 2 * LEAST_LEAF ? -1 : best_split(cells, used, all.cost());
    if (split < 0) return leaf(all.share());
    const std::size_t dimension = static_cast<std::size_t>(split), node = words.size();
    words.resize(node + 1 + space_.sizes[dimension]);
    words[node] = static_cast<u32>(dimension);
    // Values that were never seen answer as before, for the most frequent key with them.
    const u32 typical = std::ranges::max_element(cells, {}, [](const CELL& cell) { return cell.count.cases; })->key;
    std::ranges::stable_sort(cells, {}, [&](const CELL& cell) { return digit(cell.key, dimension); });
    auto begin = cells.begin();
    for (u32 value = 0; value < space_.sizes[dimension]; ++value) {
      const auto end =
          std::find_if(begin, cells.end(), [&](const CELL& cell) { return digit(cell.key, dimension) != value; });
      const u32 unseen = typical + (value - digit(typical, dimension)) * space_.strides[dimension];
      const u32 link = begin == end ? leaf(before_(unseen)) : grow(CELLS(begin, end), used | 1u << dimension);
      words[node + 1 + value] = link;
      begin = end;
    }
    return static_cast<u32>(node);
  }

  const DTABLE& space_;
  f64 least_;
  const BEFORE& before_;
  std::vector<CELL> cells_;
};

i32 answer(const DTABLE& table, i32 tree, u32 key) { return dtable_lookup(table, tree, key); }

template <class BEFORE>
std::vector<CELL> cells_of(const std::map<u32, LP_CASES>& counted, const BEFORE& before) {
  std::vector<CELL> cells;
  for (const auto& [key, count] : counted) cells.push_back({key, count, before(key)});
  return cells;
}

constexpr i32 ANY_TREE = -1;  // no class has it: the default tree answers

// Rejects and their like, or one of two strokes: never like the other classes, however seldom they were counted.
constexpr i32 APART = 3;

// A tree of its own words.
std::vector<u32> copy_tree(const DTABLE& table, i32 tree) {
  const bool is_there = tree >= 0 && tree < table.tree_count;
  const u32* words = table.nodes.data() + table.roots[is_there ? tree : table.default_tree];
  std::vector<u32> copy;
  const auto copy_node = [&](const auto& self, u32 from) -> u32 {
    const std::size_t node = copy.size(), size = table.sizes[words[from]];
    copy.insert(copy.end(), words + from, words + from + 1 + size);
    for (std::size_t i = 1; i <= size; ++i)
      if (!(words[from + i] & DTABLE_LEAF)) {
        const u32 link = self(self, words[from + i] & DTABLE_VALUE);
        copy[node + i] = link;
      }
    return static_cast<u32>(node);
  };
  copy_node(copy_node, 0);
  return copy;
}

DTABLE table_of(const DTABLE& space, std::span<const u32> words) {
  DTABLE table;
  dtable_init(table, space.sizes, space.parameter);
  dtable_add_tree(table, words);
  return table;
}

class TABLE_GROWTH {
 public:
  // `least`: the smallest share that a letter gets.
  TABLE_GROWTH(const DTABLE& before, const LP_COUNTED_TABLE& counted, f64 least)
      : before_(before), counted_(counted), least_(least) {}

  DTABLE grow() {
    common_ = common_tree();
    std::map<i32, std::vector<u32>> trees;
    for (i32 tree = 0; tree < APART; ++tree) trees[tree] = tree_apart(tree);
    const DTABLE common = table_of(before_, common_);
    for (const auto& [tree, keys] : counted_)
      if (tree >= APART)
        if (std::vector<u32> words = tree_of_class(keys, common); !words.empty()) trees[tree] = std::move(words);
    return put_together(trees);
  }

 private:
  using KEYS = std::map<u32, LP_CASES>;

  // What the classes have in common. Their answers differed before: each case brings that of its own class.
  std::vector<u32> common_tree() const {
    std::map<u32, CELL> pooled;
    for (const auto& [tree, keys] : counted_)
      for (const auto& [key, count] : keys) {
        if (tree >= 0 && tree < APART) continue;
        CELL& cell = pooled[key];
        const f64 own = share_of_confidence(answer(before_, tree, key));
        cell.key = key;
        cell.before = (cell.before * cell.count.cases + own * count.cases) / (cell.count.cases + count.cases);
        cell.count.add(count);
      }
    if (pooled.empty()) return copy_tree(before_, ANY_TREE);
    std::vector<CELL> cells;
    for (const auto& [key, cell] : pooled) cells.push_back(cell);
    return GROWTH(before_, cells, least_, [&](u32 key) { return share_of_confidence(answer(before_, ANY_TREE, key)); })
        .words;
  }

  std::vector<u32> tree_apart(i32 tree) const {
    const auto counted = counted_.find(tree);
    if (counted == counted_.end()) return copy_tree(before_, tree);
    const auto by_itself = [&](u32 key) { return share_of_confidence(answer(before_, tree, key)); };
    const std::vector<CELL> cells = cells_of(counted->second, by_itself);
    u32 cases = 0;
    for (const CELL& cell : cells) cases += cell.count.cases;
    return cases < LEAST_CLASS ? copy_tree(before_, tree) : GROWTH(before_, cells, 0, by_itself).words;
  }

  // Empty when the class does as well with the common tree.
  std::vector<u32> tree_of_class(const KEYS& keys, const DTABLE& common) const {
    const auto by_all = [&](u32 key) { return share_of_confidence(answer(common, 0, key)); };
    const std::vector<CELL> cells = cells_of(keys, by_all);
    u32 cases = 0;
    for (const CELL& cell : cells) cases += cell.count.cases;
    if (cases < LEAST_CLASS) return {};
    std::vector<u32> words = GROWTH(before_, cells, least_, by_all).words;
    const DTABLE own = table_of(before_, words);
    f64 saved = 0;
    for (const CELL& cell : cells)
      saved += bits(cell.count, cell.before) - bits(cell.count, share_of_confidence(answer(own, 0, cell.key)));
    return saved < LEAST_SAVED ? std::vector<u32>() : words;
  }

  // Classes between those with trees of their own share the last one, which is the default.
  DTABLE put_together(const std::map<i32, std::vector<u32>>& trees) const {
    DTABLE table;
    dtable_init(table, before_.sizes, before_.parameter);
    std::vector<u32> roots(static_cast<std::size_t>(trees.rbegin()->first) + 2);
    std::vector<bool> is_own(roots.size());
    for (const auto& [tree, words] : trees) {
      const i32 number = dtable_add_tree(table, words);
      roots[tree] = table.roots[number];
      is_own[tree] = true;
    }
    const u32 last = table.roots[dtable_add_tree(table, common_)];
    for (std::size_t i = 0; i < roots.size(); ++i)
      if (!is_own[i]) roots[i] = last;
    table.roots = std::move(roots);
    table.tree_count = static_cast<i32>(table.roots.size());
    table.default_tree = table.tree_count - 1;
    return table;
  }

  const DTABLE& before_;
  const LP_COUNTED_TABLE& counted_;
  f64 least_;
  std::vector<u32> common_;
};

}  // namespace

void LP_COUNTS::count(const LP_QUESTION& question, bool right) {
  add({question.kind, question.table, question.tree, question.key, {1, right}});
}

void LP_COUNTS::add(const LP_COUNT& part) { tables_[{part.kind, part.table}][part.tree][part.key].add(part.count); }

std::vector<LP_COUNT> LP_COUNTS::all() const {
  std::vector<LP_COUNT> parts;
  for (const auto& [which, table] : tables_)
    for (const auto& [tree, keys] : table)
      for (const auto& [key, count] : keys) parts.push_back({which.first, which.second, tree, key, count});
  return parts;
}

void LP_COUNTS::build_tables(LP_TABLES& pack) const {
  for (const auto& [which, counted] : tables_) {
    DTABLE& table = lp_table(pack, which.first, which.second);
    table = TABLE_GROWTH(table, counted, which.first == LP_QUESTION::CONFIDENCE ? LEAST_NAMED : 0).grow();
  }
}

void lp_set_width_stats(LP_TABLES& pack, std::span<const LP_WIDTH> all_and_classes) {
  pack.widths.assign(static_cast<std::size_t>(pack.class_count) + 1, {1, 0});
  for (std::size_t i = 0; i < std::min(pack.widths.size(), all_and_classes.size()); ++i)
    pack.widths[i] = all_and_classes[i].deviation != 0 ? all_and_classes[i] : all_and_classes[0];
}

void lp_set_class_models(LP_TABLES& pack, i32 classes, std::array<std::vector<LP_CLASS_MODEL>, 4> sets) {
  pack.class_count = classes;
  pack.class_models = std::move(sets);
  for (std::vector<LP_CLASS_MODEL>& models : pack.class_models) models.resize(static_cast<std::size_t>(classes));
}

void lp_rank_top_classes(LP_TABLES& pack, std::span<const i32> counts) {
  std::vector<i32> order(std::min(counts.size(), static_cast<std::size_t>(pack.class_count)));
  for (std::size_t i = 0; i < order.size(); ++i) order[i] = static_cast<i32>(i);
  const auto count_of = [&](i32 number) { return counts[number]; };
  std::ranges::stable_sort(order, std::ranges::greater(), count_of);
  pack.top_classes.fill(-1);
  for (std::size_t i = 0; i < std::min(order.size(), pack.top_classes.size()) && count_of(order[i]) > 0; ++i)
    pack.top_classes[i] = order[i];
}

void lp_build_prune_tables(LP_TABLES& pack, const std::array<LP_PRUNE_COUNTS, 16>& by_source) {
  constexpr i32 HOPELESS = 100;  // so many wrong ones for each right one
  for (std::size_t source = 0; source < by_source.size(); ++source) {
    LP_PRUNE_TABLE& table = pack.prune_tables[source];
    table.clear();
    for (const auto& [classes, count] : by_source[source]) {
      const auto [first, later] = classes;
      if (count.kept <= 0 || count.lost > count.kept * HOPELESS || first >= pack.class_count) continue;
      table.resize(static_cast<std::size_t>(pack.class_count));
      LP_PRUNE_ROW& row = table[first];
      row.listed.push_back(later);
      row.allowances.push_back(static_cast<i8>(std::min((3 * count.spread + 1) / 2, 127)));
    }
    for (LP_PRUNE_ROW& row : table)
      if (!row.allowances.empty()) row.allowance = static_cast<u8>(std::max<i8>(std::ranges::min(row.allowances), 0));
  }
}

}  // namespace zenk
