/*
 * Packs boxes into a tree with eight lanes to a node, so that searches can discard whole groups.
 * Building sorts the items along a curve, gives each a slot, and stacks unions until one node is
 * left. A later change keeps the slot and corrects the unions above it.
 */
#include "Engine/pparse/box_index.h"

namespace zenk {

namespace {

constexpr i16 LOW = -32768, HIGH = 32767;
constexpr I2BOX NOTHING{HIGH, HIGH, LOW, LOW};  // overlaps no area

// Puts a zero between each two bits.
constexpr u32 spread(u32 bits) {
  bits = (bits | bits << 8) & 0x00ff00ff;
  bits = (bits | bits << 4) & 0x0f0f0f0f;
  bits = (bits | bits << 2) & 0x33333333;
  return (bits | bits << 1) & 0x55555555;
}

// Boxes whose places follow each other lie close together: a curve that goes through the quarters of the plane, and in
// each through its quarters.
u32 place_on_curve(const I2BOX& box) {
  // The sum of two edges plus 65536 lies in 0 to 131070, so half of it fits the 16 bits that
  // spread takes. x gets the even bits, y the odd ones.
  return spread(static_cast<u32>(box.x0 + box.x1 + 65536) / 2) | spread(static_cast<u32>(box.y0 + box.y1 + 65536) / 2)
                                                                     << 1;
}

}  // namespace

// Nine boxes need two nodes, and the seven lanes left over must never match.
BoxIndex::NODE::NODE() {
  for (u32 lane = 0; lane < FAN; ++lane) set(lane, NOTHING);
}

I2BOX BoxIndex::NODE::all() const {
  I2BOX all = NOTHING;
  for (u32 lane = 0; lane < FAN; ++lane) all |= box(lane);
  return all;
}

void BoxIndex::build(const std::vector<I2BOX>& boxes) {
  std::vector<u64> order;
  // The item number in the low half breaks ties and is read back after sorting.
  for (u32 i = 0; i < boxes.size(); ++i) order.push_back(static_cast<u64>(place_on_curve(boxes[i])) << 32 | i);
  std::ranges::sort(order);
  items_.resize(boxes.size());
  slots_.resize(boxes.size());
  levels_.clear();
  if (boxes.empty()) return;
  levels_.emplace_back((boxes.size() + FAN - 1) / FAN);
  for (u32 slot = 0; slot < order.size(); ++slot) {
    const auto item = static_cast<u32>(order[slot]);
    items_[slot] = static_cast<i32>(item);
    slots_[item] = slot;
    if (!boxes[item].is_empty()) levels_[0][slot / FAN].set(slot % FAN, boxes[item]);
  }
  while (levels_.back().size() > 1) {
    const std::vector<NODE>& below = levels_.back();
    std::vector<NODE> unions((below.size() + FAN - 1) / FAN);
    for (u32 i = 0; i < below.size(); ++i) unions[i / FAN].set(i % FAN, below[i].all());
    levels_.push_back(std::move(unions));
  }
}

I2BOX BoxIndex::operator[](i32 item) const {
  const u32 slot = slots_[static_cast<u32>(item)];
  return levels_[0][slot / FAN].box(slot % FAN);
}

void BoxIndex::set(i32 item, const I2BOX& box) {
  u32 at = slots_[static_cast<u32>(item)];
  I2BOX changed = box.is_empty() ? NOTHING : box;
  for (std::vector<NODE>& level : levels_) {
    NODE& node = level[at / FAN];
    // An unchanged lane means that all unions above are right already.
    if (node.box(at % FAN) == changed) break;
    node.set(at % FAN, changed);
    changed = node.all();
    at /= FAN;
  }
}

}  // namespace zenk
