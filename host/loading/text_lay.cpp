#include "host/loading/text_lay.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <span>

#include "host/image/ink_labels.h"

namespace zenk {
namespace {

// The near and the far side of a box along an axis.
struct SIDES {
  i32 tagRECT::*near, tagRECT::*far;
  i32 length(const tagRECT& box) const { return box.*far - box.*near; }
};
constexpr SIDES ACROSS{&tagRECT::left, &tagRECT::right}, DOWN{&tagRECT::top, &tagRECT::bottom};

i32 larger_side(const tagRECT& box) { return std::max(ACROSS.length(box), DOWN.length(box)); }

// For each box the last one before it along an axis that stands at the height of its middle. `extent` is the image's
// size across the axis.
std::vector<i32> boxes_before(std::span<const tagRECT> boxes, SIDES along, SIDES beside, i32 extent, i32 none) {
  constexpr i32 STEP = 4;  // pixels
  std::vector<i32> order(boxes.size()), before(boxes.size());
  std::vector<i32> last(static_cast<std::size_t>(extent / STEP + 1), none);
  std::iota(order.begin(), order.end(), 0);
  std::ranges::sort(order, {}, [&](i32 i) { return std::pair(boxes[i].*along.near, i); });
  for (const i32 i : order) {
    const i32 from = boxes[i].*beside.near, to = boxes[i].*beside.far;
    before[i] = last[(from + to) / 2 / STEP];
    std::fill(last.begin() + from / STEP, last.begin() + (to - 1) / STEP + 1, i);
  }
  return before;
}

// Letters as their lines see them: `before` is the neighbour in the line, `beside` the one next to that.
struct LINES {
  std::span<const tagRECT> letters;
  std::span<const i32> before, beside;
  SIDES along, across;
};

// How much more speaks for letters whose far side stands on the line than for the near one, in standard deviations.
//
// Letters that rise above their neighbours are more frequent than those that hang below them; this tells a page of
// prose. What has only capitals and figures, as a receipt, has stops.
f64 stand_on_far_side(const LINES& lines) {
  constexpr f64 MOST_FOR_DOTS = 3;  // in worn print specks and dots of letters pass for stops
  const std::span letters = lines.letters;
  const auto gap = [&letters](i32 i, i32 before, SIDES sides) {
    return letters[i].*sides.near - letters[before].*sides.far;
  };
  std::vector<bool> has_next(letters.size());  // close to it, across the line: dots of letters have
  for (std::size_t i = 0; i < letters.size(); ++i)
    if (const i32 next = lines.beside[i];
        next >= 0 && gap(static_cast<i32>(i), next, lines.across) < larger_side(letters[i]))
      has_next[next] = true;

  i32 rise = 0, hang = 0, low_dots = 0, high_dots = 0;
  for (std::size_t i = 0; i < letters.size(); ++i) {
    const i32 before = lines.before[i], self = static_cast<i32>(i);
    if (before < 0) continue;
    const tagRECT &a = letters[before], &b = letters[i];
    const i32 size = std::max(lines.across.length(a), lines.across.length(b));
    if (gap(self, before, lines.along) > size) continue;
    const i32 near = a.*lines.across.near - b.*lines.across.near, far = a.*lines.across.far - b.*lines.across.far;
    const auto differ = [size](i32 distance) { return 5 * std::abs(distance) > size; };
    const auto agree = [size](i32 distance) { return 10 * std::abs(distance) <= size; };
    if (3 * std::min(lines.across.length(a), lines.across.length(b)) >= size) {
      rise += differ(near) && agree(far);
      hang += differ(far) && agree(near);
    } else if (3 * larger_side(b) <= size && !has_next[i]) {
      const i32 next = lines.beside[i];
      if (next >= 0 && 2 * gap(self, next, lines.across) < size) continue;
      low_dots += 5 * std::abs(far) < size;
      high_dots += 5 * std::abs(near) < size;
    }
  }
  const auto surplus = [](i32 more, i32 less) { return (more - less) / std::sqrt(more + less + 1.0); };
  return surplus(rise, hang) + std::clamp(surplus(low_dots, high_dots), -MOST_FOR_DOTS, MOST_FOR_DOTS);
}

}  // namespace

TEXT_LAY::TEXT_LAY(const CImage& bw, f64 dpi) {
  const f64 smallest = dpi / 120, largest = dpi / 3;
  for (const tagRECT& box : INK_LABELS(bw).boxes())
    if (larger_side(box) > smallest && larger_side(box) < largest) letters_.push_back(box);
  before_ = boxes_before(letters_, ACROSS, DOWN, bw.height, NONE);
  above_ = boxes_before(letters_, DOWN, ACROSS, bw.width, NONE);
}

i32 TEXT_LAY::quarters_to_upright() const {
  constexpr f64 SURE = 3.5;
  constexpr i32 FEWEST = 50;
  i32 lines_across = 0, lines_down = 0;  // letters that stand closer to their neighbour in that direction
  for (std::size_t i = 0; i < letters_.size(); ++i) {
    if (before_[i] == NONE || above_[i] == NONE) continue;
    const i32 left = letters_[i].left - letters_[before_[i]].right, up = letters_[i].top - letters_[above_[i]].bottom;
    lines_across += left < up, lines_down += up < left;
  }
  const bool run_down = lines_down >= FEWEST && 2 * lines_down > 3 * lines_across;
  const f64 on_far_side = run_down ? stand_on_far_side({letters_, above_, before_, DOWN, ACROSS})
                                   : stand_on_far_side({letters_, before_, above_, ACROSS, DOWN});
  if (run_down) return on_far_side < 0 ? 3 : 1;
  return on_far_side < -SURE ? 2 : 0;
}

}  // namespace zenk
