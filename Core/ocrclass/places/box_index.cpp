#include "Core/ocrclass/places/box_index.h"

#include <cmath>
#include <span>

namespace zenk {

namespace {

constexpr std::size_t FAN = BoxIndex::FAN;
constexpr i16 LOW = -32768, HIGH = 32767;
constexpr I2BOX NOTHING{HIGH, HIGH, LOW, LOW};  // overlaps no area

struct PLACE {
  i16 x, y;
  u32 item;
};

// Orders places so that each `size` of them lie before all that follow, and visits these runs.
template <class VISIT>
void part(std::span<PLACE> places, std::size_t size, i16 PLACE::*by, const VISIT& visit) {
  const std::size_t runs = (places.size() + size - 1) / size;
  if (runs < 2) return visit(places);
  const std::size_t middle = runs / 2 * size;
  std::ranges::nth_element(places, places.begin() + static_cast<std::ptrdiff_t>(middle), {}, by);
  part(places.first(middle), size, by, visit);
  part(places.subspan(middle), size, by, visit);
}

// Orders boxes so that each run of 16, 256 and so on fills a tile of the plane: columns of tiles, and tiles in them.
// `tile` is how many boxes one holds.
void arrange(std::span<PLACE> places, std::size_t tile) {
  if (places.size() <= FAN) return;
  while (tile >= places.size()) tile /= FAN;
  const std::size_t tiles = (places.size() + tile - 1) / tile;
  // As many columns as make the tiles square.
  const auto [left, right] = std::ranges::minmax(places, {}, &PLACE::x);
  const auto [top, bottom] = std::ranges::minmax(places, {}, &PLACE::y);
  const f64 columns = std::sqrt(static_cast<f64>(tiles) * (right.x - left.x + 1) / (bottom.y - top.y + 1));
  const f64 rows = std::ceil(static_cast<f64>(tiles) / std::max(std::round(columns), 1.0));
  part(places, static_cast<std::size_t>(rows) * tile, &PLACE::x, [tile](std::span<PLACE> column) {
    part(column, tile, &PLACE::y, [tile](std::span<PLACE> in_tile) { arrange(in_tile, tile); });
  });
}

}  // namespace

BoxIndex::NODE::NODE() {
  for (u32 lane = 0; lane < FAN; ++lane) set(lane, NOTHING);
}

I2BOX BoxIndex::NODE::all() const {
  const EDGES left = x0[0] < x0[1] ? x0[0] : x0[1], top = y0[0] < y0[1] ? y0[0] : y0[1];
  const EDGES right = x1[0] > x1[1] ? x1[0] : x1[1], bottom = y1[0] > y1[1] ? y1[0] : y1[1];
  I2BOX all = NOTHING;
  for (u32 i = 0; i < FAN / 2; ++i) all |= I2BOX(left[i], top[i], right[i], bottom[i]);
  return all;
}

void BoxIndex::build(const std::vector<I2BOX>& boxes) {
  std::vector<PLACE> order;
  order.reserve(boxes.size());
  for (u32 i = 0; i < boxes.size(); ++i) order.push_back({boxes[i].x0, boxes[i].y0, i});
  std::size_t all = FAN;
  while (all < boxes.size()) all *= FAN;
  arrange(order, all);
  items_.resize(boxes.size());
  slots_.resize(boxes.size());
  levels_.clear();
  if (boxes.empty()) return;
  levels_.emplace_back((boxes.size() + FAN - 1) / FAN);
  for (u32 slot = 0; slot < order.size(); ++slot) {
    const u32 item = order[slot].item;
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

void BoxIndex::empty_all() {
  for (std::vector<NODE>& level : levels_) std::ranges::fill(level, NODE());
}

void BoxIndex::set(i32 item, const I2BOX& box) {
  u32 at = slots_[static_cast<u32>(item)];
  I2BOX before = levels_[0][at / FAN].box(at % FAN), now = box.is_empty() ? NOTHING : box;
  for (std::size_t level = 0; now != before; ++level) {
    levels_[level][at / FAN].set(at % FAN, now);
    if (level + 1 == levels_.size()) break;
    at /= FAN;
    // A union grows with its boxes, and shrinks when one leaves that has reached its edge.
    const I2BOX all = levels_[level + 1][at / FAN].box(at % FAN);
    const bool was_at_edge = before.x0 == all.x0 || before.y0 == all.y0 || before.x1 == all.x1 || before.y1 == all.y1;
    if (was_at_edge && !now.contains(before)) {
      now = levels_[level][at].all();
    } else {
      now |= all;
    }
    before = all;
  }
}

}  // namespace zenk
