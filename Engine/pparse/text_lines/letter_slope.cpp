#include "Engine/pparse/text_lines/letter_slope.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "host/base/statistics.h"

namespace zenk {

namespace {

// A letter by its place along its row, and by the edge that stands on the row.
struct STEP {
  i32 along, across;
};

// Follows letters while each stands right behind the one before, and measures how their rows slope.
class RowSlopes {
 public:
  void add(const LETTER& letter) {
    const u16 direction = letter.marks & MARK_DIRECTION;
    const bool goes_on = !row_.empty() && direction == direction_ && follows(letter);
    if (!goes_on) finish();
    direction_ = direction;
    last_ = letter;
    row_.push_back(step(letter));
  }

  f64 slope() {
    finish();
    // Most letters stand on their row. What hangs below, or floats above, lies at both ends of all slopes.
    return slopes_.Get(35, 0);
  }

 private:
  bool is_upright() const { return direction_ == ACROSS || direction_ == RIGHT_TO_LEFT; }

  STEP step(const LETTER& letter) const {
    const i32 x = letter.left + letter.width / 2, y = letter.top + letter.height / 2;
    switch (direction_) {
      case VERTICAL:
        return {y, x};
      case TURNED_LEFT:
        return {y, letter.left + letter.width};
      case TURNED_RIGHT:
        return {y, letter.left};
      default:
        return {x, letter.top + letter.height};
    }
  }

  // No further away than a wide space, and in the same row.
  bool follows(const LETTER& letter) const {
    const I2BOX a = box(last_), b = box(letter);
    const i32 height = std::max(a.height(), b.height()), width = std::max(a.width(), b.width());
    return is_upright() ? a.v_overlap(b) > 0 && -a.h_overlap(b) < 2 * height
                        : a.h_overlap(b) > 0 && -a.v_overlap(b) < 2 * width;
  }
  static I2BOX box(const LETTER& letter) {
    return {letter.left, letter.top, letter.left + letter.width, letter.top + letter.height};
  }

  // Each letter with the one half a row further on.
  void finish() {
    constexpr std::size_t MIN_LETTERS = 16;
    const std::size_t half = row_.size() / 2;
    for (std::size_t i = 0; row_.size() >= MIN_LETTERS && i + half < row_.size(); ++i) {
      const i32 along = row_[i + half].along - row_[i].along, across = row_[i + half].across - row_[i].across;
      if (along == 0) continue;
      const f32 slope = static_cast<f32>(across) / static_cast<f32>(along);
      slopes_.Add(is_upright() ? slope : -slope);
    }
    row_.clear();
  }

  u16 direction_ = ACROSS;
  LETTER last_;
  std::vector<STEP> row_;
  CMeanf slopes_;
};

}  // namespace

Straightened::Straightened(const std::vector<LETTER>& letters) {
  constexpr f64 STRAIGHT = 0.002, MAX_SLOPE = 0.2;  // a tenth of a degree; more than any scanner's
  RowSlopes slopes;
  i32 width = 0, height = 0;
  for (const LETTER& letter : letters) {
    if (letter.code == ' ' || letter.width == 0) continue;
    slopes.add(letter);
    width = std::max(width, letter.left + letter.width);
    height = std::max(height, letter.top + letter.height);
  }
  const f64 slope = slopes.slope();
  if (std::abs(slope) < STRAIGHT || std::abs(slope) > MAX_SLOPE) return;
  slope_ = slope;
  right_ = static_cast<i32>(std::max(0.0, -slope * height));
  down_ = static_cast<i32>(std::max(0.0, slope * width));
}

I2BOX Straightened::operator()(const I2BOX& box) const {
  if (slope_ == 0) return box;
  const f64 x = (box.x0 + box.x1) / 2.0, y = (box.y0 + box.y1) / 2.0;
  I2BOX moved = box;
  moved.shift(static_cast<i32>(std::lround(slope_ * y)) + right_, static_cast<i32>(std::lround(-slope_ * x)) + down_);
  return moved;
}

}  // namespace zenk
