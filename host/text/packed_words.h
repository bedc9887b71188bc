// Sorted words in little room: words that begin or end alike share their letters.
//
// A word is a way from the root over edges with a letter each. Each edge tells how many words come before those behind
// it, so that words have the numbers they have in the sorted list. Four million Polish words take two megabytes, and
// are ready as soon as they are read.
#pragma once

#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "host/base/types.h"

namespace zenk {

class PACKED_WORDS {
 public:
  // A place on a way: the place of its first edge, and whether a word ends here.
  using NODE = u32;
  static constexpr NODE WORD_ENDS = 1u << 30;
  struct STEP {
    NODE node = 0;
    u32 first = 0, last = 0;  // words behind the edge, counted from the node that it leaves
  };

  // `words` are sorted, each has `rarities` of its own below 4. Throws std::length_error for more than 16 million.
  static std::vector<u8> pack(std::span<const std::u16string_view> words, std::span<const u8> rarities);
  // Null for what pack() did not make.
  static std::unique_ptr<const PACKED_WORDS> read(std::span<const u8> bytes);

  u32 size() const { return size_; }
  NODE root() const { return root_; }
  u8 rarity(u32 i) const { return rarities_[i / 4] >> i % 4 * 2 & 3; }
  // Of `count` words behind the node, those that go on with the code.
  STEP next(NODE node, u32 count, u16 code) const;
  // Calls `visit(code, step)` for each way to go on.
  template <class F>
  void visit_next(NODE node, u32 count, F visit) const {
    for (u32 edge = node & PLACE; edge; ++edge) {
      const bool last = is_last(edge);
      visit(code_of(edge), STEP{nodes_[edge] & ~LAST, before(edge), last ? count : before(edge + 1)});
      if (last) break;
    }
  }
  std::u16string word(u32 i) const;

 private:
  static constexpr u32 LAST = 1u << 31, PLACE = WORD_ENDS - 1;  // of an edge: the last one of its node
  static constexpr u32 MOST_WORDS = 1u << 24;

  u32 before(u32 edge) const { return orders_[edge] >> 8; }
  u16 code_of(u32 edge) const { return codes_[orders_[edge] & 255]; }
  bool is_last(u32 edge) const { return nodes_[edge] & LAST; }

  u32 size_ = 0;
  NODE root_ = 0;
  std::u16string codes_;
  std::vector<u32> nodes_;    // of each edge: where it leads, and LAST
  std::vector<u32> orders_;   // of each edge: words before it in its node, and the number of its code
  std::vector<u8> rarities_;  // four in a byte
};

}  // namespace zenk
