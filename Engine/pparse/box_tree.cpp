/*
 * Keeps boxes in array order under levels of unions, which both searches climb to skip whole runs
 * and descend to find a single box. Changing a box only widens the unions, so each still covers
 * what lies below.
 */
#include "Engine/pparse/box_tree.h"

#include <algorithm>

namespace zenk {

namespace {

constexpr i32 RUN = 8;  // boxes under one union: as many as a cache line holds

}  // namespace

void BoxTree::build() {
  while (levels_.back().size() > 1) {
    const std::vector<I2BOX>& below = levels_.back();
    std::vector<I2BOX> unions((below.size() + RUN - 1) / RUN);
    for (std::size_t i = 0; i < below.size(); ++i) unions[i / RUN] |= below[i];
    levels_.push_back(std::move(unions));
  }
}

i32 BoxTree::next(i32 from, const I2BOX& area) const {
  std::size_t level = 0;
  i32 at = std::max(from, 0);
  while (level < levels_.size() && at < static_cast<i32>(levels_[level].size())) {
    if (levels_[level][static_cast<u32>(at)].overlaps(area)) {
      if (level == 0) return at;
      --level;
      at *= RUN;
      continue;
    }
    // At the end of a run, go on with the union behind it.
    for (++at; at % RUN == 0 && level + 1 < levels_.size(); at /= RUN) ++level;
  }
  return size();
}

i32 BoxTree::previous(i32 from, const I2BOX& area) const {
  std::size_t level = 0;
  i32 at = std::min(from, size() - 1);
  while (at >= 0) {
    if (levels_[level][static_cast<u32>(at)].overlaps(area)) {
      if (level == 0) return at;
      --level;
      // The last run may be short: with 10 boxes, union 1 ends at place 9, not 15.
      at = std::min(at * RUN + RUN, static_cast<i32>(levels_[level].size())) - 1;
      continue;
    }
    for (; at % RUN == 0 && level + 1 < levels_.size(); at /= RUN) ++level;
    --at;
  }
  return -1;
}

void BoxTree::set(i32 i, const I2BOX& box) {
  levels_[0][static_cast<u32>(i)] = box;
  for (std::size_t level = 1; level < levels_.size(); ++level) {
    i /= RUN;
    I2BOX& above = levels_[level][static_cast<u32>(i)];
    // The higher unions hold this one, so they hold the box too.
    if (above.contains(box)) break;
    above |= box;
  }
}

}  // namespace zenk
