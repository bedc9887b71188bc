// Contours of the areas of one colour: the sides that stand between colours, linked from row to row.
//
// Every piece of a side has an area on either hand, so that it belongs to two contours: one runs up it, and the next
// record of the list is the one that runs down. Where sides and steps meet, the four pixels around the corner tell how
// each contour goes on.
#include <algorithm>
#include <array>
#include <cstring>

#include "host/image/contour_rings.h"
#include "host/image/image_ops.h"

namespace zenk {
namespace {

constexpr i32 ROWS_BETWEEN_STOPS = 64;  // between two questions whether to stop
constexpr int OUTSIDE = 256;            // the colour of what lies around the area

// Where a row changes its colour.
struct Changes {
  std::vector<u16> x;
  std::vector<u16> colour;  // from there on
  std::vector<u32> side;    // that stands there: the one that runs up, before the one that runs down

  std::size_t size() const { return x.size(); }
  void clear() { x.clear(), colour.clear(), side.clear(); }
  void add(i32 at, int c) { x.push_back(static_cast<u16>(at)), colour.push_back(static_cast<u16>(c)); }
  void read(const u8* row, i32 left, i32 right) {
    clear();
    add(left, row[left]);
    for (i32 i = left + 1; i < right; ++i) {
      for (u64 here, before; i + 8 <= right; i += 8) {
        std::memcpy(&here, row + i, 8), std::memcpy(&before, row + i - 1, 8);
        if (here != before) break;
      }
      if (i < right && row[i] != row[i - 1]) add(i, row[i]);
    }
    add(right, OUTSIDE);
    side.assign(size(), NO_SIDE);
  }
};

// The darker a colour, the higher its rank.
std::array<i32, OUTSIDE + 1> ranks_of(const PIXELS& image) {
  std::array<i32, OUTSIDE + 1> ranks{};
  const u8* palette = image.get_cimage() ? image.get_cimage()->GetPaletteAddress() : nullptr;
  for (int i = 0; i < OUTSIDE; ++i) {
    const u8* rgb = palette ? palette + 3 * i : nullptr;
    ranks[i] = OUTSIDE * (rgb ? -(77 * rgb[0] + 150 * rgb[1] + 29 * rgb[2]) : -256 * i) - i;
  }
  ranks[OUTSIDE] = INT32_MIN;
  return ranks;
}

class ColourSides {
 public:
  ColourSides(const PIXELS& image, const tagRECT& area, Rings& rings)
      : image_(image), area_(area), ranks_(ranks_of(image)), rings_(rings) {}

  // False when it was stopped.
  bool run(bool (*stopped)()) {
    for (i32 y = area_.top; y <= area_.bottom; ++y, std::swap(upper_, lower_)) {
      if (y < area_.bottom)
        lower_.read(image_.image_data(0, y), area_.left, area_.right);
      else
        lower_.clear();
      link_rows(y);
      if (stopped && y % ROWS_BETWEEN_STOPS == 0 && stopped()) return false;
    }
    return true;
  }

 private:
  // The corner between two rows at which something changes.
  struct Corner {
    int upper_left, upper_right, lower_left, lower_right;  // colours
    u32 up, down;                                          // sides of the upper and the lower row, or NO_SIDE
  };

  void link_rows(i32 y) {
    rings_.sides.make_room(rings_.side_count + 2 * lower_.size());
    rings_.beginnings.make_room(rings_.beginning_count + 2 * lower_.size());
    rightwards_ = leftwards_ = NO_SIDE;
    Corner at{OUTSIDE, OUTSIDE, OUTSIDE, OUTSIDE, NO_SIDE, NO_SIDE};
    for (std::size_t i = 0, j = 0; i < upper_.size() || j < lower_.size();) {
      const i32 upper_x = i < upper_.size() ? upper_.x[i] : INT32_MAX;
      const i32 lower_x = j < lower_.size() ? lower_.x[j] : INT32_MAX;
      const bool in_upper = upper_x <= lower_x, in_lower = lower_x <= upper_x;
      if (in_upper) at.upper_right = upper_.colour[i], at.up = upper_.side[i];
      if (in_lower) at.lower_right = lower_.colour[j];
      if (in_upper && in_lower && at.upper_left == at.lower_left && at.upper_right == at.lower_right) {
        lower_.side[j] = at.up;
      } else {
        if (in_upper) rings_.sides[at.up].bottom = rings_.sides[at.up + 1].bottom = static_cast<u16>(y);
        if (in_lower) at.down = lower_.side[j] = begin_sides(lower_x, y);
        link_corner(at, in_upper, in_lower, in_lower && j > 0 ? lower_.side[j - 1] : NO_SIDE);
      }
      at.upper_left = at.upper_right, at.lower_left = at.lower_right;
      i += in_upper, j += in_lower;
    }
  }

  u32 begin_sides(i32 x, i32 y) {
    const u32 first = rings_.side_count;
    for (u32 i = 0; i < 2; ++i)
      rings_.sides[first + i] = {.next = NO_SIDE,
                                 .x = static_cast<u16>(x),
                                 .top = static_cast<u16>(y),
                                 .bottom = static_cast<u16>(y),
                                 .upwards = static_cast<u16>(i == 0)};
    rings_.side_count += 2;
    return first;
  }

  // Whether an area holds together over a corner where two others meet it.
  bool joins(int colour, int one, int other) const { return one != other || ranks_[colour] > ranks_[one]; }

  // Each contour that comes to the corner has its area on the left hand. It turns right where that goes on, ahead or
  // over the corner; else it goes straight on, or turns left.
  void link_corner(const Corner& at, bool in_upper, bool in_lower, u32 side_before) {
    const auto [ul, ur, ll, lr, up, down] = at;
    List<Side>& sides = rings_.sides;
    u32 rightwards = NO_SIDE, leftwards = NO_SIDE;
    if (in_upper) {  // down along the upper row's side
      u32& next = sides[up + 1].next;
      if (ll == ur && (lr == ur || joins(ur, ul, lr)))
        next = leftwards_;
      else if (lr == ur)
        next = down + 1;
      else
        rightwards = up + 1;
    }
    if (in_lower) {  // up along the lower row's
      u32& next = sides[down].next;
      if (ur == ll && (ul == ll || joins(ll, lr, ul))) {
        rightwards = down;
        if (ll != OUTSIDE) begin_contour(down, side_before + 1);
      } else {
        next = ul == ll ? up : leftwards_;
      }
    }
    if (ul != ll) {  // from the left, below the upper row
      if (lr == ul && (ur == ul || joins(ul, ll, ur)))
        sides[rightwards_].next = down + 1;
      else if (ur == ul)
        rightwards = rightwards_;
      else
        sides[rightwards_].next = up;
    }
    if (ur != lr) {  // from the right, above the lower row
      if (ul == lr && (ll == lr || joins(lr, ur, ll))) {
        leftwards = up;
      } else if (ll == lr) {
        leftwards = leftwards_;
      } else {
        leftwards = down + 1;
        if (lr != OUTSIDE) begin_contour(down + 1, ll == OUTSIDE ? NO_SIDE : down);
      }
    }
    rightwards_ = rightwards, leftwards_ = leftwards;
  }

  void begin_contour(u32 side, u32 neighbour) { rings_.beginnings[rings_.beginning_count++] = {side, neighbour}; }

  const PIXELS& image_;
  const tagRECT area_;
  const std::array<i32, OUTSIDE + 1> ranks_;
  Rings& rings_;
  Changes upper_, lower_;
  u32 rightwards_ = NO_SIDE;  // the side from which a contour runs to the right between the rows
  u32 leftwards_ = NO_SIDE;   // the side to which one runs to the left
};

}  // namespace

ContourTree ImageSegmentColor(const PIXELS& image, const I2BOX* area, bool (*stopped)()) {
  const tagRECT whole{0, 0, image.x_size(), image.y_size()};
  const tagRECT cut = area ? intersection(to_rect(*area), whole) : whole;
  if (image.empty() || image.bits_per_pixel() != 8 || cut.is_empty()) return {};
  Rings rings;
  if (!ColourSides(image, cut, rings).run(stopped)) rings.beginning_count = 0;
  return trace_rings(rings, stopped);
}

}  // namespace zenk
