// Contours of ink: the sides that stand between ink and paper, linked from row to row.
//
// Going down the image, a comparison of neighbouring rows gives the places where they differ: those are the horizontal
// steps, and each links the sides at its two ends.
#include <algorithm>
#include <bit>
#include <memory>
#include <vector>

#include "host/base/bit_rows.h"
#include "host/image/contour_rings.h"
#include "host/image/image_ops.h"

namespace zenk {
namespace {

constexpr i32 ROWS_AT_ONCE = 64;  // between two questions whether to stop

// Pixel columns of a row, in ascending order. On the heap: a stack that has to grow while memory is short ends the
// process.
class Columns {
 public:
  explicit Columns(std::size_t most) : columns_(std::make_unique_for_overwrite<u16[]>(most)) {}
  void clear() { count_ = 0; }
  u32 size() const { return count_; }
  i32 operator[](u32 i) const { return columns_[i]; }
  void append(u64 bits, i32 first) {
    for (; bits; ++count_) {
      const int bit = std::countl_zero(bits);
      bits ^= u64{1} << 63 >> bit;
      columns_[count_] = static_cast<u16>(first + bit);
    }
  }

 private:
  u32 count_ = 0;
  std::unique_ptr<u16[]> columns_;
};

class SideLinker {
 public:
  SideLinker(const PIXELS& image, const tagRECT& area, Rings& rings)
      : image_(image),
        area_(area),
        words_(words_for(area.width() + 1)),
        crossing_(words_ * std::size_t{64}),
        starts_(crossing_.size()),
        ends_(crossing_.size()),
        begun_(std::make_unique_for_overwrite<u16[]>(crossing_.size())),
        rings_(rings) {}

  // False when it was stopped.
  bool run(bool (*stopped)()) {
    // A word of paper before each row spares the tests for its left end.
    u64 buffers[2][MAX_ROW_WORDS + 1] = {};
    u64 *upper = buffers[0] + 1, *lower = buffers[1] + 1;
    rings_.side_count = rings_.beginning_count = 0;
    for (i32 y = area_.top; y <= area_.bottom; ++y, std::swap(upper, lower)) {
      if (y < area_.bottom)
        read_bits(image_.image_data(0, y), area_.left, area_.width(), lower);
      else
        std::fill_n(lower, words_, 0);
      find_steps(upper, lower);
      link_sides(upper, lower, y);
      if (stopped && y % ROWS_AT_ONCE == 0 && stopped()) return false;
    }
    return true;
  }

 private:
  // The horizontal steps between two rows are the pixels where these differ. Where ink touches ink with a corner only,
  // one step ends and the next begins.
  void find_steps(const u64* upper, const u64* lower) {
    starts_.clear();
    ends_.clear();
    for (i32 i = 0; i < words_; ++i) {
      const u64 differs = upper[i] ^ lower[i];
      const u64 differs_before = differs >> 1 | (upper[i - 1] ^ lower[i - 1]) << 63;  // one pixel further left
      if (!(differs | differs_before)) continue;
      const u64 lower_edges = lower[i] ^ (lower[i] >> 1 | lower[i - 1] << 63);
      starts_.append(differs & (~differs_before | lower_edges), i * 64);
      ends_.append(differs_before & (~differs | lower_edges), i * 64);
    }
  }

  // Gives each step its two sides: at either end a side begins, or the one from above ends. None of the questions asked
  // here has a usual answer, so the loop computes instead of branching, and writes a side before it knows whether there
  // is one.
  void link_sides(const u64* upper, const u64* lower, i32 y) {
    const u32 steps = starts_.size();
    rings_.sides.make_room(rings_.side_count + 2 * std::size_t{steps} + 1);
    Side* const sides = rings_.sides.data();
    u32* const crossing = crossing_.data();
    u32 count = rings_.side_count, begun = 0;
    i32 last_end = -1;
    u32 above_last_end = 0;
    for (u32 i = 0; i < steps; ++i) {
      const i32 start = starts_[i], end = ends_[i];
      const u32 ink_above = pixel(upper, start);
      // Beyond the end of a step under ink, ink in the lower row begins a side; beyond one over ink, paper in both
      // rows.
      const auto begins = [&](i32 beyond) {
        const u32 above = pixel(upper, beyond), below = pixel(lower, beyond);
        return (ink_above & below) | ((ink_above | above | below) ^ 1);
      };
      const u32 left_begins = begins(start - 1), right_begins = begins(end);

      // Where the last step ended with a new side, the one from above has left its place already.
      const u32 left_above = choose(start == last_end, above_last_end, crossing[start]);
      const u32 left = choose(left_begins, count, left_above);
      crossing[start] = choose(left_begins, count, crossing[start]);
      begin_side(sides[count], start, y, ink_above);
      count += left_begins;

      last_end = end;
      above_last_end = crossing[end];
      const u32 right = choose(right_begins, count, above_last_end);
      crossing[end] = right;
      begin_side(sides[count], end, y, ink_above ^ 1);
      count += right_begins;

      sides[left].bottom = sides[right].bottom = static_cast<u16>(y);  // that of a new side changes when it ends
      sides[choose(ink_above, left, right)].next = choose(ink_above, right, left);
      begun_[begun] = static_cast<u16>(start);
      begun += left_begins & right_begins;
    }
    rings_.side_count = count;
    rings_.beginnings.make_room(rings_.beginning_count + std::size_t{begun});
    for (u32 i = 0; i < begun; ++i)
      rings_.beginnings[rings_.beginning_count++] = {crossing[begun_[i]], side_before(begun_[i], lower)};
  }

  void begin_side(Side& side, i32 column, i32 y, u32 upwards) const {
    side.x = static_cast<u16>(area_.left + column);
    side.top = static_cast<u16>(y);
    side.upwards = static_cast<u16>(upwards);
  }

  static u32 pixel(const u64* row, i32 x) { return row[x >> 6] << (x & 63) >> 63; }
  static u32 choose(u32 condition, u32 yes, u32 no) { return no ^ ((yes ^ no) & (0 - condition)); }

  // The side that crosses a row next to the left of a pixel edge.
  u32 side_before(i32 column, const u64* row) const {
    if (column == 0) return NO_SIDE;
    const i32 last = column - 1;
    const u64 flip = pixel(row, last) ? ~u64{0} : 0;  // looks for the last pixel of the other kind
    i32 i = last / 64;
    u64 word = (row[i] ^ flip) & leading_ones(last % 64);
    while (!word && i >= 0) word = row[--i] ^ flip;
    return word ? crossing_[i * 64 + 64 - std::countr_zero(word)] : NO_SIDE;
  }

  const PIXELS& image_;
  const tagRECT area_;
  const i32 words_;
  std::vector<u32> crossing_;  // the side that crosses the row at each pixel edge
  Columns starts_, ends_;      // of the steps between two rows
  std::unique_ptr<u16[]> begun_;
  Rings& rings_;
};

}  // namespace

ContourTree ImageSegmentContour(const PIXELS& image, const I2BOX* area, bool (*stopped)()) {
  const tagRECT whole{0, 0, image.x_size(), image.y_size()};
  const tagRECT cut = area ? intersection(to_rect(*area), whole) : whole;
  if (image.empty() || image.bits_per_pixel() != 1 || cut.is_empty()) return {};

  // The thread keeps this memory for its next image: there are many small ones.
  static thread_local Rings rings;
  if (!SideLinker(image, cut, rings).run(stopped)) rings.beginning_count = 0;
  return trace_rings(rings, stopped);
}

int ImageContur(const PIXELS& image, I2COORD start, u8* codes, int capacity, const I2BOX* clip) {
  const tagRECT whole{0, 0, image.x_size(), image.y_size()};
  const tagRECT cut = clip ? intersection(to_rect(*clip), whole) : whole;
  if (image.empty() || image.bits_per_pixel() != 1) return 0;
  i32 x = start.x, y = start.y;
  // The pixels before the corner (x, y) on either hand of someone who looks into a direction.
  const auto is_ink = [&](int direction, bool right_hand) {
    const i32 px = x - (direction == 2 || direction == (right_hand ? 3 : 1));
    const i32 py = y - (direction == 1 || direction == (right_hand ? 2 : 0));
    const bool inside = px >= cut.left && px < cut.right && py >= cut.top && py < cut.bottom;
    return inside && *image.image_data(px, py) >> (7 - px % 8) & 1;
  };
  int first = 0;
  while (first < 4 && !(is_ink(first, false) && !is_ink(first, true))) ++first;
  if (first == 4) return 0;
  int direction = first, steps = 0;
  do {
    if (steps < capacity) codes[steps] = static_cast<u8>(direction);
    ++steps;
    x += (direction == 0) - (direction == 2);
    y += (direction == 3) - (direction == 1);
    if (is_ink(direction, true))
      direction = (direction + 3) % 4;  // ink holds together over corners
    else if (!is_ink(direction, false))
      direction = (direction + 1) % 4;
  } while (x != start.x || y != start.y || direction != first);
  return steps <= capacity ? steps : capacity - steps;
}

std::vector<tagRECT> ImageSegmentation(const CImage& image, const tagRECT* area, bool (*stopped)()) {
  PIXELS view;
  view.assign(image.width, image.height, image.stride, image.bpp, const_cast<u8*>(image.data), false, 0, 0);
  const tagRECT cut = area ? intersection(*area, image.bounds()) : image.bounds();
  const I2BOX box = to_box(cut);
  std::vector<tagRECT> boxes;
  for (const Contour& c : ImageSegmentContour(view, &box, stopped).contours)
    if (!c.hole) boxes.push_back(to_rect(c.box));
  return boxes;
}

}  // namespace zenk
