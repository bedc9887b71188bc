// Tries the blocks of a set one after the other, and starts over from the first one after each join.
//
// A block that has failed is not tried again until something changes where its last try has looked, so starting over
// costs little.
#pragma once

#include <set>

#include "Engine/pparse/text_line_records.h"

namespace zenk {

class BlockSweep {
 public:
  explicit BlockSweep(const CL_SET& set) : set_(set) {
    looked_at_.assign(set.block_count(), [](i32) { return I2BOX(); });
    for (i32 i = 0; i < set.block_count(); ++i) open_.insert(open_.end(), i);
  }

  // The first block that is worth a try; null when there is none left.
  CL_BLOCK* next() {
    while (!open_.empty() && set_.block(*open_.begin()).merged()) open_.erase(open_.begin());
    return open_.empty() ? nullptr : &set_.block(*open_.begin());
  }
  // `area`: all that the try has looked at. An empty one settles the block for good.
  void failed(const CL_BLOCK& block, const I2BOX& area) {
    open_.erase(block.place);
    looked_at_.set(block.place, area);
  }
  // `area`: of the blocks that have been joined.
  void joined(const I2BOX& area) {
    for (i32 i = looked_at_.next(0, area); i < looked_at_.size(); i = looked_at_.next(i + 1, area)) {
      open_.insert(i);
      looked_at_.set(i, {});
    }
  }

 private:
  const CL_SET& set_;
  std::set<i32> open_;  // places
  BoxTree looked_at_;
};

}  // namespace zenk
