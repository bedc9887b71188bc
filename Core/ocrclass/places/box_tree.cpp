/*
 * Finds the next or previous box in an array that meets an area, by climbing and descending a tree
 * of unions with one array per level. Building first lays the strips over the extent of all boxes,
 * then stacks unions until at most one node is left. Searches and later changes turn their boxes
 * into strip masks by that same division.
 */
#include "Core/ocrclass/places/box_tree.h"

#include <algorithm>

namespace zenk {

namespace {

constexpr i32 RUN = 8;      // boxes under one union
constexpr i32 STRIPS = 64;  // as many as there are bits

}  // namespace

BoxTree::NODE BoxTree::node(const I2BOX& box) const {
  if (box.is_empty()) return {box};
  // Clamping puts what lies beyond the strips into the first or last one, so boxes that overlap
  // still share a bit after a change has moved one outside.
  const auto strip = [this](i32 x) { return std::clamp((x - left_) / strip_, 0, STRIPS - 1); };
  const i32 first = strip(box.x0), last = strip(box.x1 - 1);
  // Strips 2 to 4 give ~0 >> 61 << 2, which sets bits 2, 3 and 4.
  return {box, ~u64{0} >> (STRIPS - 1 - last + first) << first};
}

void BoxTree::build() {
  I2BOX all;
  for (const NODE& leaf : levels_[0]) all |= leaf.box;
  left_ = all.x0;
  strip_ = std::max(all.width() / STRIPS, 0) + 1;
  for (NODE& leaf : levels_[0]) leaf = node(leaf.box);
  while (levels_.back().size() > 1) {
    const std::vector<NODE>& below = levels_.back();
    std::vector<NODE> unions((below.size() + RUN - 1) / RUN);
    for (std::size_t i = 0; i < below.size(); ++i) unions[i / RUN].unite(below[i]);
    levels_.push_back(std::move(unions));
  }
}

i32 BoxTree::next(i32 from, const I2BOX& box) const {
  return next_that(from, [area = node(box)](const NODE& other) { return other.overlaps(area); });
}

i32 BoxTree::next_around(i32 from, const I2BOX& box) const {
  return next_that(from, [&box](const NODE& other) { return other.box.contains(box); });
}

// `fits` must hold for a union when it holds for a box in it.
template <class FITS>
i32 BoxTree::next_that(i32 from, FITS&& fits) const {
  std::size_t level = 0;
  i32 at = std::max(from, 0);
  // Only the first node of a run may climb, since its union covers nothing before `from`: 16
  // starts at union 2, boxes 16 to 23.
  for (; at % RUN == 0 && level + 1 < levels_.size(); at /= RUN) ++level;  // begin as high up as possible
  while (level < levels_.size() && at < static_cast<i32>(levels_[level].size())) {
    if (fits(levels_[level][static_cast<u32>(at)])) {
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

i32 BoxTree::previous(i32 from, const I2BOX& box) const {
  const NODE area = node(box);
  std::size_t level = 0;
  i32 at = std::min(from, size() - 1);
  while (at >= 0) {
    if (levels_[level][static_cast<u32>(at)].overlaps(area)) {
      if (level == 0) return at;
      --level;
      // Enters the run from its last node; the final run of a level may be short.
      at = std::min(at * RUN + RUN, static_cast<i32>(levels_[level].size())) - 1;
      continue;
    }
    // After a miss at box 16 this climbs to union 2 and steps back to union 1, boxes 8 to 15.
    // Place 0 climbs to the top and ends at -1.
    for (; at % RUN == 0 && level + 1 < levels_.size(); at /= RUN) ++level;
    --at;
  }
  return -1;
}

void BoxTree::set(i32 i, const I2BOX& box) {
  auto at = static_cast<std::size_t>(i);
  levels_[0][at] = node(box);
  for (std::size_t level = 1; level < levels_.size(); ++level) {
    const std::vector<NODE>& below = levels_[level - 1];
    at /= RUN;
    NODE all;
    // United anew from the whole run, because a box that shrinks must be able to shrink its union.
    for (std::size_t k = at * RUN; k < std::min((at + 1) * RUN, below.size()); ++k) all.unite(below[k]);
    if (levels_[level][at] == all) break;
    levels_[level][at] = all;
  }
}

}  // namespace zenk
