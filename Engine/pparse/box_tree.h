// Finds boxes that overlap an area, in the order in which they stand in an array.
//
// The boxes of a text-line step are sorted by their bottoms, and its rules ask for the first one, or all, that meet an
// area. Above the boxes stand the unions of each eight of them, above these those of each eight unions, and so on. A
// search passes over a union that does not overlap, so it costs the logarithm of the count for each box that it finds.
#pragma once

#include <vector>

#include "host/geometry.h"
#include "host/types.h"

namespace zenk {

class BoxTree {
 public:
  // `box_at(i)` gives the box of each place from 0 on.
  template <class BOX_AT>
  void assign(i32 count, BOX_AT&& box_at) {
    levels_.resize(1);
    levels_[0].resize(static_cast<u32>(count));
    for (i32 i = 0; i < count; ++i) levels_[0][static_cast<u32>(i)] = box_at(i);
    build();
  }
  void clear() { levels_.clear(); }

  i32 size() const { return levels_.empty() ? 0 : static_cast<i32>(levels_[0].size()); }
  const I2BOX& operator[](i32 i) const { return levels_[0][static_cast<u32>(i)]; }

  // The first place at or after `from` whose box overlaps the area; size() when there is none.
  i32 next(i32 from, const I2BOX& area) const;
  // The last place at or before `from`; -1 when there is none.
  i32 previous(i32 from, const I2BOX& area) const;

  // A box may grow. One that shrinks or leaves keeps its old area in the unions: searches stay right, but get slower.
  void set(i32 i, const I2BOX& box);

 private:
  void build();

  std::vector<std::vector<I2BOX>> levels_;  // the boxes, then the unions from below
};

}  // namespace zenk
