// Decision tables: the score of a class at a point of a small feature space.
//
// The space has a few dimensions with a fixed number of values each; a point of it is one number, in which the last
// dimension counts fastest. Each class has a tree that asks for one dimension after the other. A leaf holds a score, 0
// or below, or leads on into a nested table. Classes without a tree of their own share the default tree.
//
// A tree is a run of words. A node is the number of a dimension, followed by a word for each of its values: the offset
// of the next node in the run, or a leaf.
#pragma once

#include <span>
#include <vector>

#include "host/base/types.h"

namespace zenk {

class BIT_SERIAL;
class MANWIN;
struct DTABLE_CHILD;

inline constexpr u32 DTABLE_LEAF = 0x80000000;
inline constexpr u32 DTABLE_NESTED = 0x40000000;  // of a leaf: the rest is the index of a nested table, else a score
inline constexpr u32 DTABLE_VALUE = 0x3fffffff;

struct DTABLE {
  f64 parameter = 0;         // goes with the table; nothing here reads it
  u32 cells = 0;             // points of the space
  std::vector<u32> sizes;    // values of each dimension
  std::vector<u32> strides;  // what one step in each dimension adds to a point
  // What divides a point by the stride of each dimension, and by that of the one before it. Look-ups are many, and a
  // division costs as much as the rest of a step.
  struct INVERSES {
    u64 own, before;
  };
  std::vector<INVERSES> inverses;
  std::vector<u32> roots;  // where each tree begins in `nodes`
  std::vector<u32> nodes;
  i32 tree_count = 0;    // trees that can be asked for; any other number means the default tree
  i32 default_tree = 0;  // may be one beyond that count
  std::vector<DTABLE_CHILD> children;
};

// A nested table, and the leaf of its parent that leads to it.
struct DTABLE_CHILD {
  i32 tree = 0;
  i32 score = 0;  // that the leaf gave before
  u32 offset = 0;
  DTABLE table;
};

// The score. Points beyond the space mean its last one. Nested tables are asked for tree `first_nested`, and those
// below them for tree 0.
i32 dtable_lookup(const DTABLE& table, i32 tree, u32 point, i32 first_nested = 0);
// The leaf of this table alone; 0 for a table without trees. A window (or null) shows the way there.
u32 dtable_walk(const DTABLE& table, i32 tree, u32 point, MANWIN* window = nullptr);
// The index of the nested table that the point leads to, or -1.
i32 dtable_leaf_child(const DTABLE& table, i32 tree, u32 point);

inline void dtable_clear(DTABLE& table) { table = {}; }

// 0, or -1 on failure. What is read has been checked: a look-up ends, and inside the table.
int dtable_serialize(const DTABLE& table, BIT_SERIAL& stream);
int dtable_deserialize(DTABLE& table, BIT_SERIAL& stream);
int dtable_child_serialize(const DTABLE_CHILD& child, BIT_SERIAL& stream);

// --- Building ---

void dtable_init(DTABLE& table, std::vector<u32> sizes, f64 parameter);
i32 dtable_add_tree(DTABLE& table, std::span<const u32> words);  // its number; -1 when it is no tree
void dtable_alias_tree(DTABLE& table, i32 tree, i32 other);      // shares the other one, which becomes the default
// Makes the leaf at that word of the tree lead into the nested table.
void dtable_attach_child(DTABLE& table, i32 tree, u32 offset, DTABLE child);

}  // namespace zenk
