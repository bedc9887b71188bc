#include "Core/ocrclass/outlines/outline_slant.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "Core/ocrclass/records/chain_outline.h"
#include "host/base/statistics.h"

namespace zenk {

namespace {

constexpr int UP = 1, DOWN = 3;  // the codes of vertical steps

// Moments of the rows of one half, relative to the outline's start. Doubled where the sum of a row would need a half.
struct HALF {
  i64 area = 0, x2 = 0, y2 = 0;

  // `side` is 1 where the row's ink ends, -1 where it begins, 0 for a horizontal step.
  void add(i32 x, i32 row, i32 side) {
    const i64 width = side * x;
    area += width;
    x2 += width * x;
    y2 += width * (2 * row + 1);
  }
  // Twice the centre, the area not being 0.
  f32 centre_x2() const { return static_cast<f32>(x2) / static_cast<f32>(area); }
  f32 centre_y2() const { return static_cast<f32>(y2) / static_cast<f32>(area); }
};

// A stroke between two rows, from the point where it leaves the first one.
struct STROKE {
  int direction = 0;  // UP, DOWN, or 0: there is none
  i32 x = 0, y = 0;
};

class STROKE_MEASURE {
 public:
  STROKE_MEASURE(i32 upper, i32 lower, SLANT_SUM& sum) : upper_(upper), lower_(lower), sum_(&sum) {}

  // A point of the outline with the step that leaves it.
  void pass(i32 x, i32 y, int code) {
    const bool is_on_row = y == upper_ || y == lower_;
    if (is_on_row && code == (y == upper_ ? DOWN : UP))
      stroke_ = {code, x, y};
    else
      go_on(x, y, code);
  }
  // The same, but no other stroke begins. False when there is no stroke left.
  bool go_on(i32 x, i32 y, int code) {
    if (stroke_.direction == 0) return false;
    const bool turns_back = code == (stroke_.direction ^ 2);
    const bool arrives = y == (stroke_.direction == DOWN ? lower_ : upper_);
    if (arrives && !turns_back) add(x, y, code == stroke_.direction);
    if (arrives || turns_back) stroke_ = {};
    return stroke_.direction != 0;
  }

 private:
  void add(i32 x, i32 y, bool runs_through) {
    const i32 sign = stroke_.direction == UP ? 1 : -1;
    const SLANT_VECTOR v{sign * (x - stroke_.x), sign * (y - stroke_.y)};
    if (!is_steep_enough(v)) return;
    // A stroke that ends on the row, in a serif or a curve, tells less.
    const i64 weight = static_cast<i64>(runs_through ? 4 : 2) * 10 * (lower_ - upper_);
    sum_->dx += weight * v.dx;
    sum_->dy += weight * v.dy;
  }

  i32 upper_, lower_;
  SLANT_SUM* sum_;
  STROKE stroke_;
};

// Walks around a letter with its ink on the same side, be it dark or light.
class INK_WALKER {
 public:
  explicit INK_WALKER(const POLY_STEP& outline)
      : x(outline.start.x), y(outline.start.y), at_(outline), is_back_(poly_test_flag(outline, POLY_INVERSE)) {
    look();
  }

  i32 x, y;
  int code() const { return code_; }
  void next() {
    is_back_ ? at_.previous() : at_.next();
    look();
  }

 private:
  void look() {
    x = at_.x, y = at_.y;
    if (!is_back_) {
      code_ = at_.code();
      return;
    }
    OUTLINE_WALKER before = at_;
    before.previous();
    code_ = before.code() ^ 2;
  }

  OUTLINE_WALKER at_;
  bool is_back_;
  int code_ = 0;
};

// Where one kind of strokes, up or down, crosses the two rows. Index 0 is the row that such a stroke crosses first.
// Places grow to the right for strokes that go down and to the left for those that go up, so that both are looked at
// from the side of the ink that they bound.
struct BAND_CROSSINGS {
  static constexpr i32 NOWHERE = 9999999;
  i32 last[2] = {-NOWHERE, -NOWHERE};  // the outermost crossing of any stroke
  i32 first[2] = {NOWHERE, NOWHERE};   // the innermost one of a stroke that crossed both rows
  i32 pending = 0;                     // where the present stroke crossed the first row

  bool is_complete() const { return first[1] != NOWHERE; }
  i32 lean_of_first() const { return first[0] - first[1]; }
  i32 lean_of_last() const { return last[0] - last[1]; }
};

class BAND_MEASURE {
 public:
  BAND_MEASURE(const POLY_STEP& outline, const BAND_SLANT& how)
      : outline_(&outline), how_(&how), height_(how.bottom - how.top) {
    constexpr f64 ALMOST_ONE = 0.999;
    upper_ = static_cast<i32>(std::floor(how.bottom - static_cast<f64>(how.upper) * height_));
    lower_ = static_cast<i32>(std::floor(how.bottom - static_cast<f64>(how.lower) * height_ + ALMOST_ONE));
  }

  // Walks once around the outline. False when all of it lies on the two rows.
  bool run() {
    INK_WALKER at(*outline_);
    if (!find_start(at)) return false;
    for (i32 i = 0; i < outline_->count; ++i, at.next()) {
      if (how_->long_runs && ends_long_run(at.y, at.code())) is_long_run_ = true;
      if (is_long_run_) break;
      if (is_on_row(at.y))
        pass_row(at.x, at.y, at.code());
      else if (is_between(at.y))
        pass_between(at.code());
      if (at.code() & 1) arrived_ = at.code();
    }
    return true;
  }

  bool has_flat_part() const { return has_flat_part_; }
  bool is_usable() const { return down_.is_complete() || how_->mode == 3; }
  SLANT_VECTOR result() const {
    constexpr f64 STEEPEST_OF_NONE = 0.001, LEAST_RISE = 1.5;
    const i32 rise = 10 * (lower_ - upper_);
    SLANT_VECTOR v{0, -rise};
    const f64 lean = 10 * lean_of_mode();
    if (is_long_run_ || std::abs(lean) < STEEPEST_OF_NONE) return v;
    v.dx = static_cast<i32>(std::floor(lean + (rise / lean <= how_->ratio_limit ? 0.9 : 0.1)));
    if (rise < LEAST_RISE * v.dx) v.dx = 0;
    return v;
  }

 private:
  static constexpr i32 LONGEST_FLAT = 3;  // pixels

  // A walk that begins outside the band cuts no stroke in two.
  bool find_start(INK_WALKER& at) const {
    bool found = false;
    INK_WALKER start = at;
    for (i32 i = 0; i < outline_->count; ++i) {
      at.next();
      if (at.y < upper_ || at.y > lower_) return true;
      if (!found && is_between(at.y)) start = at, found = true;
    }
    at = start;
    return found;
  }

  bool is_on_row(i32 y) const { return y == upper_ || y == lower_; }
  bool is_between(i32 y) const { return upper_ < y && y < lower_; }

  bool ends_long_run(i32 y, int code) {
    constexpr f64 LONG_SHARE = 0.38, LONG_LEAST = 3;  // of the height; pixels
    if (code & 1 && is_between(y)) {
      ++run_;
      return false;
    }
    return std::exchange(run_, 0) > std::max(LONG_SHARE * height_, LONG_LEAST);
  }

  void pass_row(i32 x, i32 y, int code) {
    if ((code & 1) == 0) {
      if (!is_flat_) is_flat_ = true, flat_start_ = x;
      return;
    }
    if (!is_flat_) {
      record(x, y, code);
    } else if (code == arrived_) {
      if (std::abs(x - flat_start_) > LONGEST_FLAT)
        give_up_stroke();
      else
        record((flat_start_ + x) / 2, y, code);
    } else if (stroke_ == code && is_first_row(y, code)) {
      record(x, y, code);  // back at the row that the stroke came from
    }
    is_flat_ = false;
  }

  void pass_between(int code) {
    if ((code & 1) == 0) {
      ++flat_steps_;
      return;
    }
    if (flat_steps_ > LONGEST_FLAT) give_up_stroke();
    flat_steps_ = 0;
  }

  void give_up_stroke() {
    has_flat_part_ = true;
    stroke_ = 0;
  }

  bool is_first_row(i32 y, int code) const { return y == (code == DOWN ? upper_ : lower_); }

  void record(i32 x, i32 y, int code) {
    BAND_CROSSINGS& crossings = code == DOWN ? down_ : up_;
    const i32 place = code == DOWN ? x : -x;
    if (is_first_row(y, code)) {
      crossings.last[0] = std::max(crossings.last[0], place);
      crossings.pending = place;
      stroke_ = code;
      return;
    }
    crossings.last[1] = std::max(crossings.last[1], place);
    if (stroke_ == code) {
      crossings.first[0] = std::min(crossings.first[0], crossings.pending);
      crossings.first[1] = std::min(crossings.first[1], place);
    }
    stroke_ = 0;
  }

  f64 lean_of_mode() const {
    switch (how_->mode) {
      case 1:
        // Strokes down are complete here; without complete ones up there is no right side to lean on.
        if (!up_.is_complete()) return 0;
        return (up_.lean_of_last() + down_.lean_of_first() + down_.lean_of_last() + up_.lean_of_first()) * 0.25;
      case 2:
        return down_.lean_of_first();
      case 3:
        return up_.lean_of_first();
      default:
        return (down_.lean_of_first() + up_.lean_of_first()) * 0.5;
    }
  }

  const POLY_STEP* outline_;
  const BAND_SLANT* how_;
  i32 height_, upper_, lower_;
  BAND_CROSSINGS down_, up_;
  int stroke_ = 0;        // direction of a stroke that has crossed its first row
  int arrived_ = 0;       // the last vertical step
  bool is_flat_ = false;  // on a flat run along one of the rows, which began at `flat_start_`
  i32 flat_start_ = 0;
  i32 flat_steps_ = 0;  // in a row, between the rows
  i32 run_ = 0;         // vertical steps in a row, between the rows
  bool is_long_run_ = false;
  bool has_flat_part_ = false;
};

}  // namespace

bool is_steep_enough(SLANT_VECTOR v) {
  constexpr f64 LEAST_RISE = 2.25;  // for one to the side
  const f32 rise = static_cast<f32>(-v.dy);
  return rise >= dblmuldbl(LEAST_RISE, v.dx) && rise >= dblmuldbl(LEAST_RISE, -v.dx);
}

SLANT_VECTOR outline_halves_slant(const POLY_STEP& outline) {
  const i32 middle = (outline.box.y0 + outline.box.y1) / 2;
  HALF upper, lower;
  for_each_step(outline, [&](i32 x, i32 y, int code) {
    const i32 row = y - (code == UP);
    (row < middle ? upper : lower).add(x - outline.start.x, row - outline.start.y, -step_vector(code).y);
  });
  if (upper.area == 0 || lower.area == 0) return {};
  // An outline that crosses itself can have its centre anywhere.
  const auto tenfold = [](f32 twice) { return static_cast<i32>(std::clamp(5 * twice, -32767.0f, 32767.0f)); };
  const SLANT_VECTOR v{tenfold(upper.centre_x2() - lower.centre_x2()), tenfold(upper.centre_y2() - lower.centre_y2())};
  return is_steep_enough(v) ? v : SLANT_VECTOR{};
}

void outline_stroke_slant(const POLY_STEP& outline, i32 a, i32 b, i32 divisor, SLANT_SUM& sum) {
  const i32 upper = ((divisor - 1) * a + b + divisor / 2) / divisor;
  const i32 lower = ((divisor - 1) * b + a + divisor / 2) / divisor;
  if (upper >= lower) return;
  STROKE_MEASURE measure(upper, lower, sum);
  for_each_step(outline, [&](i32 x, i32 y, int code) { measure.pass(x, y, code); });
  // A stroke may run on past the start.
  OUTLINE_WALKER at(outline);
  for (i32 i = 0; i < outline.count && measure.go_on(at.x, at.y, at.code()); ++i) at.next();
}

void outline_curved_side_slant(const POLY_STEP& outline, i32 top, i32 bottom, bool left, SLANT_SUM& sum) {
  constexpr f64 STEEP = 4.5;  // rise for one to the side from which a pair leans less than it seems
  const i32 middle = (top + bottom) / 2;
  const i32 three_eighths = (5 * top + 3 * bottom + 4) / 8, five_eighths = (3 * top + 5 * bottom + 4) / 8;
  const i32 one_eighth = (7 * top + bottom + 3) / 8, seven_eighths = (top + 7 * bottom + 4) / 8;
  const i32 weight = seven_eighths - one_eighth;

  OUTLINE_WALKER at(outline), upper(outline), lower(outline);
  bool found = false;
  for (i32 i = 0; i < outline.count; ++i, at.next())
    if (at.y == middle && (!found || (left ? at.x < upper.x : at.x > upper.x))) upper = at, found = true;
  if (!found) return;
  lower = upper;

  const bool up_is_back = poly_test_flag(outline, POLY_INVERSE) != left;
  // Both stop for good when they meet.
  const auto climb = [&](i32 row) {
    while (upper.y > row) {
      up_is_back ? upper.previous() : upper.next();
      if (upper.index == lower.index) return false;
    }
    return true;
  };
  const auto descend = [&](i32 row) {
    while (lower.y < row) {
      up_is_back ? lower.next() : lower.previous();
      if (upper.index == lower.index) return false;
    }
    return true;
  };
  if (!climb(three_eighths) || !descend(five_eighths)) return;
  while (upper.y > one_eighth && lower.y < seven_eighths) {
    if (!climb(upper.y - 1) || !descend(lower.y + 1)) return;
    SLANT_VECTOR v{upper.x - lower.x, upper.y - lower.y + 2};
    if (static_cast<f32>(-v.dy) >= dblmuldbl(STEEP, v.dx)) v.dy = (2 * v.dy - 1) / 3;
    if (!is_steep_enough(v)) continue;
    sum.dx += static_cast<i64>(10) * weight * v.dx;
    sum.dy += static_cast<i64>(10) * weight * v.dy;
  }
}

std::optional<SLANT_VECTOR> outline_band_slant(const POLY_STEP& outline, const BAND_SLANT& how) {
  constexpr f32 LOWEST_FIRST_TRY = 0.3f;
  if (how.mode == 0 || how.top >= how.bottom || outline.count == 0) return {};
  BAND_MEASURE measure(outline, how);
  if (!measure.run()) return {};
  if (measure.is_usable()) return measure.result();
  if (!measure.has_flat_part() || how.lower > LOWEST_FIRST_TRY) return SLANT_VECTOR{0, 1};
  // Serifs reach into the band: try again between narrower rows.
  BAND_SLANT narrower = how;
  narrower.upper = 0.6875f;
  narrower.lower = 0.3125f;
  return outline_band_slant(outline, narrower);
}

}  // namespace zenk
