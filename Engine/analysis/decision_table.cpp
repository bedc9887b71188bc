/*
 * Reads, checks, builds and queries decision tables. A look-up splits a point into its values by
 * multiplying with the inverses that set_strides prepared, and follows links from the tree's root
 * until it meets a leaf, which may lead into a nested table. The walk itself tests no links: it
 * relies on TREE_CHECK, which runs when a table is read and when a tree is added. Whoever changes
 * sizes must therefore run set_strides again, and whoever changes nodes must keep the trees sound.
 */
#include "Engine/analysis/decision_table.h"

#include <algorithm>
#include <cstddef>
#include <utility>

#include "host/base/bit_stream.h"
#include "host/image/debug_window.h"

namespace zenk {

namespace {

// Sizes and the numbers of dimensions, trees and children stay below 32768, and a table has fewer
// than 2^24 words.
constexpr int COUNT_BITS = 15, POOL_BITS = 24;
// Reading recurses once for each level, so this bounds the depth of the stack.
constexpr i32 MOST_NESTING = 16;
// What a table without any content takes: the parameter, the cells, three counts, the default tree
// and the count of children, 180 bits in all.
constexpr u64 LEAST_TABLE = 64 + 32 + 15 + 15 + 24 + 15 + 15;  // bits

constexpr u64 MOST_CELLS = 0xffffffff;

// divided(n, inverse_of(d)) is n / d for all numbers of 32 bits: the inverse is too small by less than a part in 2^32,
// and one more than `n` makes up for it. No point lies beyond MOST_CELLS.
u64 inverse_of(u64 divisor) { return divisor > 0 && divisor < MOST_CELLS ? ~u64{0} / divisor : 0; }
// With the inverse of 3, 9 times it falls just short of 3 and would be cut to 2; 10 times it gives
// 3.33 and is cut to 3. For n = 8, the 9 still gives 2, as it should. An inverse of 0 makes the
// quotient 0, which is right for a divisor beyond all points.
u32 divided(u32 n, u64 inverse) {
  __extension__ using u128 = unsigned __int128;
  return static_cast<u32>(u128{u64{n} + 1} * inverse >> 64);
}

// The steps of each dimension. False when the dimensions have fewer points than `cells`.
bool set_strides(DTABLE& table) {
  // Works from the last dimension up. Sizes {4, 3, 5} give strides 15, 5 and 1, and `before`
  // belongs to 60, 15 and 5.
  u64 stride = 1;
  table.strides.assign(table.sizes.size(), 0);
  table.inverses.resize(table.sizes.size());
  for (std::size_t i = table.sizes.size(); i-- > 0;) {
    table.strides[i] = static_cast<u32>(stride);
    table.inverses[i].own = inverse_of(stride);
    // Held at MOST_CELLS, so that a stride still fits 32 bits however large the space is.
    stride = std::min<u64>(stride * table.sizes[i], MOST_CELLS);
    table.inverses[i].before = inverse_of(stride);
  }
  // A dimension without values makes the stride 0 and is refused here too.
  return table.cells <= stride && stride > 0;
}

// Goes through all trees once. A node lies in one tree only, so that this costs no more than the table is long.
class TREE_CHECK {
 public:
  explicit TREE_CHECK(const DTABLE& table) : table_(table), state_(table.nodes.size()) {}

  bool all_are_sound() {
    // Aliased trees share a root, and a second visit would take its nodes for those of another
    // tree; so each root is checked once.
    std::vector<u32> roots = table_.roots;
    std::ranges::sort(roots);
    roots.erase(std::unique(roots.begin(), roots.end()), roots.end());
    return std::ranges::all_of(roots, [this](u32 root) { return is_sound(root); });
  }

  // Walks the tree depth first with a path of its own instead of recursion, so that a long chain
  // of nodes cannot exhaust the stack.
  bool is_sound(std::size_t root) {
    // Steps of 2 leave the lowest bit free for DONE: the first tree's nodes are 2 while on the
    // path and 3 when finished.
    tree_ += 2;
    if (root >= table_.nodes.size() || state_[root] != UNSEEN || !enter(root)) return false;
    while (!path_.empty()) {
      PLACE& at = path_.back();
      if (at.value == table_.sizes[table_.nodes[at.node]]) {
        state_[at.node] = tree_ | DONE;
        path_.pop_back();
        continue;
      }
      // The value is moved on before enter() is called, as that may move the path and leave `at`
      // dangling. The word of value 0 stands behind the dimension's number, hence the increment
      // first.
      const u32 word = table_.nodes[at.node + ++at.value];
      if (word & DTABLE_LEAF) {
        if (word & DTABLE_NESTED && (word & DTABLE_VALUE) >= table_.children.size()) return false;
        continue;
      }
      const std::size_t next = root + (word & DTABLE_VALUE);
      if (next >= table_.nodes.size()) return false;
      // Links count from the root, so that a node of another tree would lead anywhere.
      const bool may_join = state_[next] == (tree_ | DONE);
      // Within a tree, branches may meet in a finished node. One that is still on the path would
      // close a loop, in which a look-up would never end, and is refused.
      if (!may_join && (state_[next] != UNSEEN || !enter(next))) return false;
    }
    return true;
  }

 private:
  enum STATE : u32 { UNSEEN = 0, DONE = 1 };  // a node that was seen has its tree's number besides
  struct PLACE {
    std::size_t node;
    u32 value = 0;  // the next one to look at
  };

  // False for a node that reaches beyond the table, or that shares its words with others.
  bool enter(std::size_t node) {
    if (node >= table_.nodes.size() || table_.nodes[node] >= table_.sizes.size()) return false;
    // The sum over all nodes entered cannot pass the length of the table, which bounds the work
    // even where nodes overlap.
    words_ += 1 + table_.sizes[table_.nodes[node]];
    if (words_ > table_.nodes.size() || node + table_.sizes[table_.nodes[node]] >= table_.nodes.size()) return false;
    state_[node] = tree_;
    path_.push_back({node});
    return true;
  }

  const DTABLE& table_;
  std::vector<u32> state_;
  u32 tree_ = 0;  // even numbers
  std::vector<PLACE> path_;
  u64 words_ = 0;
};

bool is_sound(const DTABLE& table) {
  const std::size_t trees = table.roots.size();
  const bool children_fit = std::ranges::all_of(table.children, [&](const DTABLE_CHILD& child) {
    const std::size_t tree = static_cast<std::size_t>(child.tree);
    return tree < trees && table.roots[tree] + u64{child.offset} < table.nodes.size();
  });
  // A table without trees passes with default tree 0; walk() then answers 0.
  return children_fit && static_cast<std::size_t>(table.default_tree) < std::max<std::size_t>(trees, 1) &&
         TREE_CHECK(table).all_are_sound();
}

// Compares the count with what the file still holds before anything is allocated for it. After a
// failure it returns 0, so that the caller's loops do nothing.
u32 read_count(BIT_SERIAL& stream, int width, u64 least_bits) {
  const u32 count = stream.read_bits(width);
  if (count * least_bits > stream.bits_left()) stream.fail("a decision table is longer than its file");
  return stream.failed() ? 0 : count;
}

void dtable_child_deserialize(DTABLE_CHILD& child, BIT_SERIAL& stream, i32 nesting);

// The order of the fields is that of dtable_serialize, with the default tree between nodes and
// roots.
void read_table(DTABLE& table, BIT_SERIAL& stream, i32 nesting) {
  stream.read_bytes(&table.parameter, 64);
  table.cells = stream.read_bits(32);
  table.sizes.resize(read_count(stream, COUNT_BITS, COUNT_BITS));
  for (u32& size : table.sizes) size = stream.read_bits(COUNT_BITS);
  table.roots.resize(read_count(stream, COUNT_BITS, 32));
  table.nodes.resize(read_count(stream, POOL_BITS, 32));
  stream.read_bytes(table.nodes.data(), static_cast<u32>(32 * table.nodes.size()));
  table.default_tree = static_cast<i32>(stream.read_bits(COUNT_BITS));
  stream.read_bytes(table.roots.data(), static_cast<u32>(32 * table.roots.size()));
  const u32 children = read_count(stream, COUNT_BITS, LEAST_TABLE);
  if (children > 0 && nesting == MOST_NESTING) stream.fail("decision tables are nested too deeply");
  for (u32 i = 0; i < children && !stream.failed(); ++i)
    dtable_child_deserialize(table.children.emplace_back(), stream, nesting + 1);
  table.tree_count = static_cast<i32>(table.roots.size());
  // Comes last, because the check of nested leaves needs the children. Strides, inverses and the
  // tree count are not in the file and are set here.
  if (!stream.failed() && !(set_strides(table) && is_sound(table))) stream.fail("a decision table leads nowhere");
}

void dtable_child_deserialize(DTABLE_CHILD& child, BIT_SERIAL& stream, i32 nesting) {
  child.tree = static_cast<i32>(stream.read_bits(COUNT_BITS));
  child.score = static_cast<i32>(stream.read_bits(32));
  child.offset = stream.read_bits(POOL_BITS);
  read_table(child.table, stream, nesting);
}

}  // namespace

namespace {

// `show` is told each step.
template <class SHOW>
u32 walk(const DTABLE& table, i32 tree, u32 point, SHOW show) {
  if (tree < 0 || tree >= table.tree_count) tree = table.default_tree;
  if (static_cast<std::size_t>(tree) >= table.roots.size()) return 0;
  // A space of 0 cells is treated as one point, as 0 - 1 would wrap around.
  point = std::min(point, std::max(table.cells, 1u) - 1);
  const u32* words = table.nodes.data() + table.roots[tree];
  u32 word = 0;
  // `word` starts as 0, which is the offset of the root.
  do {
    const u32* node = words + (word & DTABLE_VALUE);
    const u32 dimension = *node;
    const DTABLE::INVERSES& by = table.inverses[dimension];
    // With sizes {4, 3, 5}, point 37 has in the middle dimension 37 / 5 - 37 / 15 * 3 = 7 - 6 = 1.
    const u32 value = divided(point, by.own) - divided(point, by.before) * table.sizes[dimension];
    word = node[value + 1];
    show(dimension, value, word);
  } while (!(word & DTABLE_LEAF));
  return word;
}

}  // namespace

u32 dtable_walk(const DTABLE& table, i32 tree, u32 point, MANWIN* window) {
  // The empty function leaves the common case without a test for the window at each step.
  if (!window) return walk(table, tree, point, [](u32, u32, u32) {});
  return walk(table, tree, point, [&](u32 dimension, u32 value, u32 word) {
    window->textf("with Dim %d=%d tree=%d+%d\n", static_cast<i32>(dimension), static_cast<i32>(value),
                  static_cast<i32>(word >> 31), static_cast<i32>(word & DTABLE_VALUE));
    window->update();
  });
}

i32 dtable_lookup(const DTABLE& table, i32 tree, u32 point, i32 first_nested) {
  u32 leaf = dtable_walk(table, tree, point);
  // The same point is asked of each nested table. Reading the leaf's magnitude as negative gives
  // the score: 0x80000720 is -1824.
  for (const DTABLE* at = &table; leaf & DTABLE_NESTED; first_nested = 0) {
    at = &at->children[leaf & DTABLE_VALUE].table;
    leaf = dtable_walk(*at, first_nested, point);
  }
  return -static_cast<i32>(leaf & DTABLE_VALUE);
}

i32 dtable_leaf_child(const DTABLE& table, i32 tree, u32 point) {
  const u32 leaf = dtable_walk(table, tree, point);
  return leaf & DTABLE_NESTED ? static_cast<i32>(leaf & DTABLE_VALUE) : -1;
}

int dtable_serialize(const DTABLE& table, BIT_SERIAL& stream) {
  const auto write_count = [&](std::size_t count, int width) {
    // Node words are written whole, but a count or size that needs more bits than its field would
    // be cut, so it fails instead: 32768 in 15 bits, for example.
    if (count >> width) stream.fail("a decision table is too large");
    stream.write_bits(static_cast<u32>(count), width);
  };
  stream.write_bytes(&table.parameter, 64);
  stream.write_bits(table.cells, 32);
  write_count(table.sizes.size(), COUNT_BITS);
  for (const u32 size : table.sizes) write_count(size, COUNT_BITS);
  write_count(table.roots.size(), COUNT_BITS);
  write_count(table.nodes.size(), POOL_BITS);
  stream.write_bytes(table.nodes.data(), static_cast<u32>(32 * table.nodes.size()));
  stream.write_bits(static_cast<u32>(table.default_tree), COUNT_BITS);
  stream.write_bytes(table.roots.data(), static_cast<u32>(32 * table.roots.size()));
  write_count(table.children.size(), COUNT_BITS);
  for (const DTABLE_CHILD& child : table.children) dtable_child_serialize(child, stream);
  return stream.failed() ? -1 : 0;
}

int dtable_child_serialize(const DTABLE_CHILD& child, BIT_SERIAL& stream) {
  stream.write_bits(static_cast<u32>(child.tree), COUNT_BITS);
  stream.write_bits(static_cast<u32>(child.score), 32);
  stream.write_bits(child.offset, POOL_BITS);
  return dtable_serialize(child.table, stream);
}

int dtable_deserialize(DTABLE& table, BIT_SERIAL& stream) {
  dtable_clear(table);
  read_table(table, stream, 0);
  if (stream.failed()) dtable_clear(table);
  return stream.failed() ? -1 : 0;
}

void dtable_init(DTABLE& table, std::vector<u32> sizes, f64 parameter) {
  dtable_clear(table);
  table.parameter = parameter;
  table.sizes = std::move(sizes);
  u64 cells = 1;
  // Limited as in set_strides, so that cells and points agree for huge spaces as well.
  for (const u32 size : table.sizes) cells = std::min<u64>(cells * size, 0xffffffff);
  table.cells = static_cast<u32>(cells);
  set_strides(table);
}

// Offsets count from the tree's own root, so the words can be appended unchanged. They must not
// lie in table.nodes itself, and nested leaves need their children attached already. A tree that
// fails the check is taken off again.
i32 dtable_add_tree(DTABLE& table, std::span<const u32> words) {
  const std::size_t before = table.nodes.size();
  table.roots.push_back(static_cast<u32>(before));
  table.nodes.insert(table.nodes.end(), words.begin(), words.end());
  if (TREE_CHECK(table).is_sound(before)) return table.tree_count++;
  table.roots.pop_back();
  table.nodes.resize(before);
  return -1;
}

void dtable_alias_tree(DTABLE& table, i32 tree, i32 other) {
  // Both numbers must exist, or at() throws. The trees share their words from now on, so a leaf
  // changed in one changes in the other.
  table.roots.at(static_cast<std::size_t>(tree)) = table.roots.at(static_cast<std::size_t>(other));
  table.default_tree = other;
}

void dtable_attach_child(DTABLE& table, i32 tree, u32 offset, DTABLE child) {
  // `offset` has to name a leaf's word, as it is overwritten. Adding to `children` does not move
  // `nodes`, so the reference holds. A leaf of score -500 becomes 0xc0000000 for the first child,
  // which keeps the -500.
  u32& leaf = table.nodes.at(table.roots.at(static_cast<std::size_t>(tree)) + offset);
  table.children.push_back({tree, -static_cast<i32>(leaf & DTABLE_VALUE), offset, std::move(child)});
  leaf = DTABLE_LEAF | DTABLE_NESTED | static_cast<u32>(table.children.size() - 1);
}

}  // namespace zenk
