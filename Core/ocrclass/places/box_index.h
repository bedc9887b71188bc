// Finds boxes by where they lie.
//
// Sixteen boxes that lie close together share a node, sixteen such nodes the next one, and a search goes down wherever
// what lies below meets its area. One comparison looks at eight of them. So a search costs the logarithm of the boxes'
// number, and something for each one that it finds; they come in any order. A box may change: searches stay right, and
// become slower only where boxes outgrow their neighbours by far.
#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <type_traits>
#include <vector>

#include "host/base/geometry.h"
#include "host/base/types.h"

namespace zenk {

enum class Side : u8 { left, above, right, below };

class BoxIndex {
 public:
  static constexpr u32 FAN = 16;  // boxes in a node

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
  void empty_all();  // for boxes that are still to come, at the places of those that were assigned

  // Calls visit(item) for all boxes that overlap an area. A visitor that returns bool ends the walk with false. It may
  // change the area: the walk goes on with what it is then.
  template <class VISIT>
  void for_each(const I2BOX& area, VISIT&& visit) const {
    if (!levels_.empty() && !area.is_empty()) walk<&NODE::overlapping>(levels_.size() - 1, 0, area, visit);
  }
  // The same without those that lie inside the area.
  template <class VISIT>
  void for_each_cut(const I2BOX& area, VISIT&& visit) const {
    if (!levels_.empty() && !area.is_empty()) walk<&NODE::cut>(levels_.size() - 1, 0, area, visit);
  }
  // Calls it for those that hold the whole area.
  template <class VISIT>
  void for_each_around(const I2BOX& area, VISIT&& visit) const {
    if (!levels_.empty() && !area.is_empty()) walk<&NODE::holding>(levels_.size() - 1, 0, area, visit);
  }
  // The same as for_each, but it begins at one side of the area. A visitor that is content with what it has found cuts
  // the rest of the area off, and the walk soon ends.
  template <Side FROM, class VISIT>
  void for_each_from(const I2BOX& area, VISIT&& visit) const {
    if (!levels_.empty() && !area.is_empty()) walk_from<FROM>(levels_.size() - 1, 0, area, visit);
  }

 private:
  using EDGES [[gnu::vector_size(16)]] = i16;  // of eight boxes

  // Those of sixteen boxes for which something holds: a byte for each.
  class Lanes {
   public:
    Lanes(EDGES low, EDGES high) : words_{bytes(low), bytes(high)} {}
    bool empty() const { return (words_[0] | words_[1]) == 0; }
    u32 first() const {
      return static_cast<u32>(words_[0] ? std::countr_zero(words_[0]) / 8 : 8 + std::countr_zero(words_[1]) / 8);
    }
    void remove(u32 lane) { words_[lane / 8] &= ~(u64{0xff} << 8 * (lane % 8)); }

   private:
    using BYTES [[gnu::vector_size(8)]] = i8;
    static u64 bytes(EDGES mask) { return std::bit_cast<u64>(__builtin_convertvector(mask, BYTES)); }
    std::array<u64, 2> words_;
  };

  // One after the other for each edge, so that a comparison takes eight of them.
  struct alignas(64) NODE {
    EDGES x0[2], y0[2], x1[2], y1[2];

    NODE();
    I2BOX box(u32 i) const {
      const u32 half = i / 8, lane = i % 8;
      return {x0[half][lane], y0[half][lane], x1[half][lane], y1[half][lane]};
    }
    void set(u32 i, const I2BOX& box) {
      const u32 half = i / 8, lane = i % 8;
      x0[half][lane] = box.x0, y0[half][lane] = box.y0, x1[half][lane] = box.x1, y1[half][lane] = box.y1;
    }
    I2BOX all() const;

    // What holds for a box also holds for a union with it.
    Lanes overlapping(const I2BOX& b) const { return {overlaps(0, b), overlaps(1, b)}; }
    Lanes cut(const I2BOX& b) const { return {overlaps(0, b) & leaves(0, b), overlaps(1, b) & leaves(1, b)}; }
    Lanes holding(const I2BOX& b) const { return {holds(0, b), holds(1, b)}; }

   private:
    EDGES holds(u32 half, const I2BOX& b) const {
      return (x0[half] <= b.x0) & (y0[half] <= b.y0) & (x1[half] >= b.x1) & (y1[half] >= b.y1);
    }
    EDGES overlaps(u32 half, const I2BOX& b) const {
      return (x0[half] < b.x1) & (y0[half] < b.y1) & (x1[half] > b.x0) & (y1[half] > b.y0);
    }
    EDGES leaves(u32 half, const I2BOX& b) const {
      return (x0[half] < b.x0) | (y0[half] < b.y0) | (x1[half] > b.x1) | (y1[half] > b.y1);
    }
  };

  void build(const std::vector<I2BOX>& boxes);

  template <auto TEST, class VISIT>
  bool walk(std::size_t level, u32 at, const I2BOX& area, VISIT& visit) const {
    const NODE& node = levels_[level][at];
    for (Lanes lanes = (node.*TEST)(area); !lanes.empty();) {
      const u32 lane = lanes.first();
      lanes.remove(lane);
      if (level > 0) {
        if (!walk<TEST>(level - 1, FAN * at + lane, area, visit)) return false;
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
      if constexpr (FROM == Side::left) return node.box(lane).x0;
      if constexpr (FROM == Side::above) return node.box(lane).y0;
      if constexpr (FROM == Side::right) return -node.box(lane).x1;
      if constexpr (FROM == Side::below) return -node.box(lane).y1;
    };
    for (Lanes lanes = node.overlapping(area); !lanes.empty();) {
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
