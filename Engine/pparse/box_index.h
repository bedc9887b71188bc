// Finds boxes by where they lie.
//
// Eight boxes that lie close together share a node, eight such nodes the next one, and a search goes down wherever what
// lies below meets its area. One comparison looks at all eight. So a search costs the logarithm of the boxes' number,
// and something for each one that it finds; they come in any order. A box may change: searches stay right, and become
// slower only where boxes outgrow their neighbours by far.
#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <type_traits>
#include <vector>

#include "host/geometry.h"
#include "host/types.h"

namespace zenk {

enum class Side : u8 { left, above, right, below };

class BoxIndex {
 public:
  // `box_at(i)` gives the box of each item from 0 on. An empty one is never found.
  template <class BOX_AT>
  void assign(i32 count, BOX_AT&& box_at) {
    std::vector<I2BOX> boxes(static_cast<u32>(count));
    for (i32 i = 0; i < count; ++i) boxes[static_cast<u32>(i)] = box_at(i);
    build(boxes);
  }
  i32 size() const { return static_cast<i32>(slots_.size()); }
  I2BOX operator[](i32 item) const;
  void set(i32 item, const I2BOX& box);

  // Calls visit(item) for all boxes that overlap an area. A visitor that returns bool ends the walk with false. It may
  // change the area: the walk goes on with what it is then.
  template <class VISIT>
  void for_each(const I2BOX& area, VISIT&& visit) const {
    if (!levels_.empty() && !area.is_empty())
      walk(
          levels_.size() - 1, 0, [&area](const NODE& node) { return node.overlaps(area); }, visit);
  }
  // The same without those that lie inside the area.
  template <class VISIT>
  void for_each_cut(const I2BOX& area, VISIT&& visit) const {
    if (!levels_.empty() && !area.is_empty())
      walk(
          levels_.size() - 1, 0, [&area](const NODE& node) { return node.overlaps(area) & node.leaves(area); }, visit);
  }
  // The same as for_each, but it begins at one side of the area. A visitor that is content with what it has found cuts
  // the rest of the area off, and the walk soon ends.
  template <Side FROM, class VISIT>
  void for_each_from(const I2BOX& area, VISIT&& visit) const {
    if (!levels_.empty() && !area.is_empty()) walk_from<FROM>(levels_.size() - 1, 0, area, visit);
  }

 private:
  static constexpr u32 FAN = 8;
  using EDGES [[gnu::vector_size(2 * FAN)]] = i16;

  // Those of eight items or nodes for which something holds.
  class Lanes {
   public:
    explicit Lanes(EDGES mask) : words_(std::bit_cast<std::array<u64, 2>>(mask)) {}
    bool empty() const { return (words_[0] | words_[1]) == 0; }
    u32 first() const {
      return static_cast<u32>(words_[0] ? std::countr_zero(words_[0]) / 16 : 4 + std::countr_zero(words_[1]) / 16);
    }
    void remove(u32 lane) { words_[lane / 4] &= ~(u64{0xffff} << 16 * (lane % 4)); }

   private:
    std::array<u64, 2> words_;
  };

  // One after the other for each edge, so that a comparison takes them all.
  struct alignas(64) NODE {
    EDGES x0, y0, x1, y1;

    NODE();
    I2BOX box(u32 lane) const { return {x0[lane], y0[lane], x1[lane], y1[lane]}; }
    void set(u32 lane, const I2BOX& box) { x0[lane] = box.x0, y0[lane] = box.y0, x1[lane] = box.x1, y1[lane] = box.y1; }
    I2BOX all() const;
    EDGES overlaps(const I2BOX& b) const { return (x0 < b.x1) & (y0 < b.y1) & (x1 > b.x0) & (y1 > b.y0); }
    EDGES leaves(const I2BOX& b) const { return (x0 < b.x0) | (y0 < b.y0) | (x1 > b.x1) | (y1 > b.y1); }
  };

  void build(const std::vector<I2BOX>& boxes);

  template <class TEST, class VISIT>
  bool walk(std::size_t level, u32 at, const TEST& test, VISIT& visit) const {
    const NODE& node = levels_[level][at];
    for (Lanes lanes(test(node)); !lanes.empty();) {
      const u32 lane = lanes.first();
      lanes.remove(lane);
      if (level > 0) {
        if (!walk(level - 1, FAN * at + lane, test, visit)) return false;
      } else if constexpr (std::is_same_v<decltype(visit(0)), bool>) {
        if (!visit(items_[FAN * at + lane])) return false;
      } else {
        visit(items_[FAN * at + lane]);
      }
    }
    return true;
  }

  template <Side FROM, class VISIT>
  void walk_from(std::size_t level, u32 at, const I2BOX& area, VISIT& visit) const {
    const NODE& node = levels_[level][at];
    const auto distance = [&node](u32 lane) -> i32 {
      if constexpr (FROM == Side::left) return node.x0[lane];
      if constexpr (FROM == Side::above) return node.y0[lane];
      if constexpr (FROM == Side::right) return -node.x1[lane];
      if constexpr (FROM == Side::below) return -node.y1[lane];
    };
    for (Lanes lanes(node.overlaps(area)); !lanes.empty();) {
      u32 next = lanes.first();
      if (level == 0) {
        lanes.remove(next);
        visit(items_[FAN * at + next]);
        continue;
      }
      for (Lanes others = lanes; !others.empty();) {
        const u32 lane = others.first();
        others.remove(lane);
        if (distance(lane) < distance(next)) next = lane;
      }
      lanes.remove(next);
      if (node.box(next).overlaps(area)) walk_from<FROM>(level - 1, FAN * at + next, area, visit);
    }
  }

  std::vector<std::vector<NODE>> levels_;  // the boxes, then the unions from below
  std::vector<i32> items_;                 // in each slot of the lowest level
  std::vector<u32> slots_;                 // of each item
};

}  // namespace zenk
