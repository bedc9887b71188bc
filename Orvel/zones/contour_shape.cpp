/*
 * Judges a large component by its outline. The outline is followed in single steps, its stairs are
 * smoothed, it is reduced to corners, and the edges between these are summed up by direction,
 * together with how often they turn or run back. Shapes that pass the test are stored. Each
 * outline followed also counts as an overlap for the neighbours it touches, so neighbours have to
 * be registered before the components are added.
 */
#include "Orvel/zones/contour_shape.h"

#include <algorithm>
#include <array>
#include <cstdlib>

#include "host/image/image_ops.h"

namespace zenk {

namespace {

constexpr int LONGEST = 49152;  // steps of an outline

i64 cross(i64 ax, i64 ay, i64 bx, i64 by) { return ax * by - ay * bx; }
i64 dot(i64 ax, i64 ay, i64 bx, i64 by) { return ax * bx + ay * by; }
i32 sign(i32 v) { return (v > 0) - (v < 0); }

// Steps of four directions as steps of eight: a turn to the left is cut short, one to the right left out.
std::vector<u8> eight_directions(const std::vector<u8>& codes) {
  std::vector<u8> kept;
  const std::size_t n = codes.size();
  // Clockwise from up; the outline's own codes go the other way, from right.
  const auto clockwise = [&codes](std::size_t i) { return (1 - codes[i]) & 3; };
  for (std::size_t i = 0; i < n; ++i) {
    const int code = clockwise(i), turn = (code - clockwise(i == 0 ? n - 1 : i - 1)) & 3;
    if (turn == 0 || n <= 4)
      kept.push_back(static_cast<u8>(2 * code));
    else if (turn == 3)
      kept.push_back(static_cast<u8>(2 * code + 1));
  }
  return kept;
}

// 0 upright, 1 rising, 2 level, 3 falling.
u32 direction_of(i32 dx, i32 dy, i32 steep) {
  if (dx == 0 || std::abs(dx) * steep < std::abs(dy)) return 0;
  if (dy == 0 || std::abs(dy) * steep < std::abs(dx)) return 2;
  return (dx < 0) != (dy < 0) ? 1 : 3;
}

}  // namespace

// At 300 dpi the limit is 300 * 300 * 49 / 100 = 44100 pixels.
CONTOUR_ANALYSER::CONTOUR_ANALYSER(const PIXELS& image, bool closing)
    : image_(image), closing_(closing), area_limit_(i64{image.x_resolution()} * image.y_resolution() * 49 / 100) {}

bool CONTOUR_ANALYSER::add_component_contour(const tagRECT& rect, I2COORD start) {
  // At 300 dpi this passes over what is less than 30 pixels both wide and high. It is no failure,
  // but such a component is not counted as an overlap either.
  if (rect.width() < image_.x_resolution() / 10 && rect.height() < image_.y_resolution() / 10) return true;
  std::vector<u8> codes(LONGEST);
  const int n = ImageContur(image_, start, codes.data(), LONGEST, nullptr);
  if (n < 1) return false;
  codes.resize(static_cast<std::size_t>(n));
  const std::vector<u8> steps = eight_directions(codes);
  const std::size_t count = steps.size();
  if (count == 0) return false;

  // Tangents over four steps smooth the stairs of slanted edges; their sum is the outline, four times as large.
  std::vector<POINT> points;
  i32 x = start.x, y = start.y;
  for (const u8 step : steps) {
    points.push_back({x, y});
    x += (step >= 1 && step <= 3) - (step >= 5);
    y += (step >= 3 && step <= 5) - (step <= 1 || step == 7);
  }
  std::vector<POINT> smooth;
  POINT at{4 * start.x, 4 * start.y};
  for (std::size_t i = 0; i < count; ++i) {
    smooth.push_back(at);
    // Adding 2 * count before taking off 2 keeps the unsigned index from wrapping below zero even
    // when count is 1. On a straight edge the two points lie four steps apart, hence the scale of
    // 4.
    const POINT &ahead = points[(i + 2) % count], &behind = points[(i + 2 * count - 2) % count];
    at.x += ahead.x - behind.x, at.y += ahead.y - behind.y;
  }

  CONTOUR_SHAPE shape{.rect = rect, .codes = static_cast<u32>(n)};
  // Below 200 dpi the fan of directions may be wider. A shape that is turned down is not stored,
  // yet the call succeeds and the overlaps are still counted.
  if (classify_contour(simplify_contour(smooth, image_.x_resolution() < 200 ? 8 : 4), shape)) shapes_.push_back(shape);
  for (CONTOUR_SHAPE& other : neighbours_)
    if (other.rect != rect && !intersection(other.rect, rect).is_empty()) ++other.overlaps;
  return true;
}

// Keeps the corners: from each, edges go on as one while their directions stay within a narrow fan.
std::vector<CONTOUR_ANALYSER::POINT> CONTOUR_ANALYSER::simplify_contour(const std::vector<POINT>& points,
                                                                        i32 tolerance) {
  const std::size_t n = points.size();
  const auto edge = [&](std::size_t i) {
    const POINT &a = points[i % n], &b = points[(i + 1) % n];
    return POINT{b.x - a.x, b.y - a.y};
  };
  // Compares the squared sine of the angle with tolerance / 16: a tolerance of 4 allows 30
  // degrees, 8 allows 45.
  const auto too_wide = [tolerance](const POINT& a, const POINT& b) {
    const f64 turn = static_cast<f64>(cross(a.x, a.y, b.x, b.y));
    return 16 * turn * turn >
           static_cast<f64>(dot(a.x, a.y, a.x, a.y)) * static_cast<f64>(dot(b.x, b.y, b.x, b.y)) * tolerance;
  };
  std::vector<POINT> corners;
  // The inner loop moves `i` on by at least one. After a break it stands on the edge that left the
  // fan, whose first point becomes the next corner.
  for (std::size_t i = 0; i < n;) {
    corners.push_back(points[i]);
    POINT right = edge(i), left = right;
    for (++i; i < n; ++i) {
      const POINT q = edge(i);
      if (q.x == 0 && q.y == 0) continue;
      // The fan has to start from an edge with a length, as a zero edge has no direction.
      if (left.x == 0 && left.y == 0) left = right = q;
      // Beyond 90 degrees the sine falls again, so a turn straight back would pass too_wide; the
      // sign of the dot product catches it.
      if (dot(q.x, q.y, right.x, right.y) < 0 || dot(q.x, q.y, left.x, left.y) < 0) break;
      if (cross(right.x, right.y, q.x, q.y) < 0) {
        right = q;
        if (too_wide(left, q)) break;
      } else if (cross(left.x, left.y, q.x, q.y) > 0) {
        left = q;
        if (too_wide(right, q)) break;
      }
    }
  }
  return corners;
}

bool CONTOUR_ANALYSER::classify_contour(const std::vector<POINT>& corners, CONTOUR_SHAPE& shape) const {
  struct DIRECTION {
    i64 sum = 0;                    // lengths of its edges
    i64 longest = 0, x = 0, y = 0;  // the longest run of them
  };
  const std::size_t n = corners.size();
  const i32 steep = image_.x_resolution() <= 300 ? 32 : 42, w = shape.rect.width(), h = shape.rect.height();
  std::array<DIRECTION, 4> directions;
  DIRECTION run;  // the present one
  u32 last = 4;
  i64 total = 0, last_length = 0;
  i32 turns = 0, streak = 0, streaks = 0;
  bool long_streak = false;
  POINT before{0, 0}, before_wide{0, 0};
  const auto end_run = [&] {
    if (last < 4 && run.longest > directions[last].longest)
      directions[last].longest = run.longest, directions[last].x = run.x, directions[last].y = run.y;
  };
  for (std::size_t i = 1; i <= n; ++i) {
    const POINT &a = corners[i % n], &b = corners[(i + 1) % n];
    // Each coordinate is brought back to pixels before subtracting, so the rounded edges still add
    // up to a closed outline.
    const i32 dx = b.x / 4 - a.x / 4, dy = b.y / 4 - a.y / 4;
    const i64 length = std::abs(dx) + std::abs(dy);
    if (length == 0) continue;
    total += length;
    // The first edge is compared with (0, 0) and so always counts as a turn.
    turns += sign(dx) != sign(before.x) || sign(dy) != sign(before.y);
    before = {dx, dy};
    const u32 direction = direction_of(dx, dy, steep);
    directions[direction].sum += length;
    // A run is entered only when the direction changes, so the last one is still open after the
    // loop.
    if (direction != last) end_run(), run = {}, last = direction;
    run.longest += length, run.x += std::abs(dx), run.y += std::abs(dy);
    last_length = length;

    // Only edges longer than a fifth of the box in width or height count for the to and fro.
    if (5 * std::abs(dx) <= w && 5 * std::abs(dy) <= h) continue;
    const i32 larger = std::max(std::abs(before_wide.x), std::abs(before_wide.y));
    // The edge must run the opposite way with nearly the same length: after (100, 0), an edge of
    // (-90, 0) goes back, one of (-80, 0) does not.
    const bool goes_back = sign(dx) == -sign(before_wide.x) && sign(dy) == -sign(before_wide.y) &&
                           5 * std::abs(std::abs(dx) - std::abs(before_wide.x)) < larger &&
                           5 * std::abs(std::abs(dy) - std::abs(before_wide.y)) < larger;
    streak = goes_back ? streak + 1 : 0;
    // Counts a streak once, when it reaches 8. Two of these, or a single one of 16, make a zigzag.
    streaks += streak == 8;
    long_streak |= streak > 15;
    before_wide = {dx, dy};
  }
  if (total == 0) return false;
  if (closing_) end_run();
  shape.zigzag = streaks > 1 || long_streak;

  const auto most = [&](auto&& of) {
    return static_cast<u32>(std::ranges::max_element(directions, {}, of) - directions.begin());
  };
  u32 main = most(&DIRECTION::sum);
  if (last < 4) {
    std::array<DIRECTION, 4> without = directions;
    without[last].sum -= last_length;
    const auto other = static_cast<u32>(std::ranges::max_element(without, {}, &DIRECTION::sum) - without.begin());
    // The last edge may not decide the main direction. With 100 upright, 90 level and a last
    // upright edge of 20, upright falls to 80, so level wins and the 20 leaves the total.
    if (other != main) directions = without, total -= last_length, main = other;
  }
  // Here the longest single run decides, not the sum of all edges in a direction.
  if (closing_) main = most(&DIRECTION::longest);
  const DIRECTION& chosen = directions[main];
  shape.direction = main;
  shape.run_x = static_cast<u32>(chosen.x), shape.run_y = static_cast<u32>(chosen.y);

  constexpr i32 MANY_TURNS = 150;
  const i64 area = i64{w} * h;
  if (!shape.zigzag && turns > MANY_TURNS) {
    shape.dominant = shape.dominant && area >= area_limit_;
    // For a box of 100 by 40 the chosen direction must add up to more than 800 pixels.
    shape.zigzag = chosen.sum > 20 * i64{std::min(w, h)};
  } else {
    shape.dominant = area >= area_limit_ && !shape.zigzag && 2 * chosen.sum >= total;
  }
  const auto share = [&](i64 percent) { return 100 * chosen.sum >= percent * total; };
  shape.shape = 1;
  // Plain is either an outline with few turns, three quarters of it in one direction, or one more
  // than six times as high as wide.
  const bool is_plain = (turns < 15 && share(75) && area < 2 * area_limit_) || (turns < 50 && h > 6 * w);
  if (is_plain) shape.shape = 0;
  // Without `closing_` only plain shapes are kept.
  if (is_plain || !closing_) return is_plain;
  const i64 codes = shape.codes;
  // The fewer the turns, the longer the run must be: for 1400 codes, above 100 with 61 to 200
  // turns, but above 200 with 46 to 60.
  if (turns > 200 || (turns > 60 && chosen.longest > codes / 14) ||
      (turns > 45 && turns <= 60 && chosen.longest > codes / 7)) {
    shape.shape = 2;
    return true;
  }
  if (turns < 15) return share(60) && 2 * h > 5 * w;
  // More than 45 turns without such a long run ends here as false, and the shape is not stored.
  return turns <= 45 && share(75) && area < area_limit_ && chosen.sum > codes / 13;
}

}  // namespace zenk
