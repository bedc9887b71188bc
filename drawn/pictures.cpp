/*
 * Makes the pictures of drawn pages: a landscape computed pixel by pixel, and two line drawings
 * set down through cairo. The landscape first lays out the ridges of all chains, then colours each
 * pixel by the nearest chain that covers it, or as sky. Its random numbers come from one Dice in a
 * fixed order, so moving a draw changes the picture that a seed gives. The drawings scale with
 * their area and leave cairo's line width and join changed.
 */
#include "drawn/pictures.h"

#include <algorithm>
#include <cmath>

namespace zenk::drawn {
namespace {

struct Colour {
  f64 r = 0, g = 0, b = 0;
  // A share of 0 keeps this colour and 1 gives `c`. Larger shares overshoot, which bytes() cuts
  // off.
  Colour towards(const Colour& c, f64 t) const { return {r + (c.r - r) * t, g + (c.g - g) * t, b + (c.b - b) * t}; }
  RGB8 bytes() const {
    // Adding 0.5 rounds to the nearest value: 0.5 becomes 128.
    auto byte = [](f64 v) { return static_cast<u8>(std::clamp(v, 0.0, 1.0) * 255 + 0.5); };
    return {byte(r), byte(g), byte(b)};
  }
};

// Smooth noise between -1 and 1, made of octaves of random heights.
class Ridge {
 public:
  explicit Ridge(Dice& dice) {
    for (f64& h : heights_) h = 2 * dice.unit() - 1;
  }
  f64 operator()(f64 x, i32 octaves) const {
    f64 sum = 0, part = 0.5;
    // Each octave is twice as fine and half as strong, so six weights add up to 0.984 and the sum
    // stays within 1. The shift by 7.3 keeps the octaves from sharing their cell borders.
    for (i32 i = 0; i < octaves; ++i, x = x * 2 + 7.3, part /= 2) {
      const i64 cell = static_cast<i64>(std::floor(x));
      // The curve is flat at both ends of a cell, so neighbouring cells join without a kink.
      const f64 t = x - static_cast<f64>(cell), smooth = t * t * (3 - 2 * t);
      // The mask wraps the table, so the noise repeats after 64 cells; it also brings negative
      // cells into range, -1 to 63.
      const f64 a = heights_[cell & 63], b = heights_[(cell + 1) & 63];
      sum += part * (a + (b - a) * smooth);
    }
    return sum;
  }

 private:
  f64 heights_[64];
};

void circle(cairo_t* cairo, f64 x, f64 y, f64 radius) {
  // Without a new sub-path cairo would join the current point to the start of the arc with a line.
  cairo_new_sub_path(cairo);
  cairo_arc(cairo, x, y, radius, 0, 2 * M_PI);
}

}  // namespace

Raster landscape(f64 width, f64 height, u32 seed) {
  constexpr f64 kPixelsPerPoint = 2;
  constexpr i32 kChains = 6;
  Dice dice(seed);
  Raster picture{std::max(2, static_cast<i32>(width * kPixelsPerPoint)),
                 std::max(2, static_cast<i32>(height * kPixelsPerPoint)),
                 {}};
  // Both axes are measured in picture heights: y runs from 0 to 1 and x from 0 to `shape`. That
  // keeps the sun round on a picture of any shape.
  const f64 w = picture.width, h = picture.height, shape = w / h;
  const f64 sun_x = shape * (0.2 + 0.6 * dice.unit()), sun_y = 0.22 + 0.1 * dice.unit();
  const Colour zenith{0.35, 0.52, 0.74}, horizon{0.97, 0.91, 0.80}, near{0.08, 0.16, 0.12}, far{0.62, 0.70, 0.78};

  // Where each chain's ridge runs, in every column; the nearest chain is the last.
  std::vector<std::vector<f64>> ridges;
  for (i32 chain = 0; chain < kChains; ++chain) {
    const Ridge noise(dice);
    std::vector<f64> ridge;
    // 0 is the farthest chain and 1 the nearest. The middle of the ridge sinks from 0.42 to 0.90
    // of the height, and its swing shrinks from 0.24 to 0.14.
    const f64 depth = static_cast<f64>(chain) / (kChains - 1);
    for (i32 x = 0; x < picture.width; ++x)
      ridge.push_back(0.42 + 0.48 * depth - (0.24 - 0.1 * depth) * noise(x / h * (2.2 - depth), 6));
    ridges.push_back(std::move(ridge));
  }
  const Ridge clouds(dice), cloud_rows(dice);
  picture.pixels.reserve(static_cast<size_t>(picture.width) * static_cast<size_t>(picture.height));
  for (i32 py = 0; py < picture.height; ++py) {
    const f64 y = py / h;
    for (i32 px = 0; px < picture.width; ++px) {
      const f64 x = px / h;
      // Rows count downwards, so a chain covers a pixel when its ridge is no lower than y.
      // Searching from the nearest backwards lets near hills hide far ones; -1 means sky.
      i32 chain = kChains - 1;
      while (chain >= 0 && y < ridges[chain][px]) --chain;
      Colour c;
      if (chain < 0) {
        c = zenith.towards(horizon, std::min(1.0, y * 1.9));
        const f64 away = std::hypot(x - sun_x, y - sun_y);
        // The glow fades with distance, to about 0.55 at the rim of the disc. Inside the disc the
        // share passes 1 and the excess is cut by bytes().
        c = c.towards({1, 1, 0.95}, std::exp(-away * 9) * 0.9 + (away < 0.055 ? 1 : 0));
        const f64 cloud = clouds(x * 1.5 + 9, 4) + cloud_rows(y * 14, 2);
        c = c.towards({1, 1, 1}, std::clamp(cloud * 0.9, 0.0, 0.6));
      } else {
        const f64 depth = static_cast<f64>(chain) / (kChains - 1);
        // Mist lies in the valley below each ridge.
        const f64 below = (y - ridges[chain][px]) * 5;
        // Mist is absent on the ridge itself, full at 0.2 below it, and weaker the nearer the
        // chain; the nearest has none.
        c = far.towards(near, depth).towards(horizon, std::clamp(below, 0.0, 1.0) * 0.45 * (1 - depth));
      }
      picture.pixels.push_back(c.bytes());
    }
  }
  return picture;
}

// A cogwheel with its hatched axle, a belt to a smaller wheel, and lines of measure.
void draw_machine(cairo_t* cairo, const Area& area, f64 thinnest) {
  // The drawing is 1.7 units wide and one high. In an area of 340 by 150 the height decides and a
  // unit is 150.
  const f64 unit = std::min(area.width / 1.7, area.height);
  const f64 x = area.x + (area.width - 1.7 * unit) / 2 + 0.5 * unit, y = area.y + area.height / 2;
  const f64 thick = std::max(thinnest, 1.2), thin = std::max(thinnest, 0.5);
  constexpr i32 kTeeth = 18;
  cairo_set_line_join(cairo, CAIRO_LINE_JOIN_ROUND);
  cairo_set_line_width(cairo, thick);
  for (i32 i = 0; i < kTeeth; ++i) {
    // Four corners for each tooth, as shares of its pitch: foot, tip, tip, foot. From 0.54 to the
    // next tooth runs the valley. The first line_to starts the path, so cairo must have no current
    // point here.
    for (const auto& [part, radius] : {std::pair{0.0, 0.37}, {0.12, 0.43}, {0.42, 0.43}, {0.54, 0.37}}) {
      const f64 angle = 2 * M_PI * (i + part) / kTeeth;
      cairo_line_to(cairo, x + radius * unit * std::cos(angle), y + radius * unit * std::sin(angle));
    }
  }
  cairo_close_path(cairo);
  circle(cairo, x, y, 0.3 * unit), circle(cairo, x, y, 0.12 * unit);
  // 1.2566 is a fifth of a full turn, in radians.
  for (i32 i = 0; i < 5; ++i)
    circle(cairo, x + 0.21 * unit * std::cos(1.2566 * i), y + 0.21 * unit * std::sin(1.2566 * i), 0.055 * unit);
  const f64 x2 = x + 0.92 * unit, y2 = y + 0.12 * unit;
  circle(cairo, x2, y2, 0.17 * unit), circle(cairo, x2, y2, 0.06 * unit);
  cairo_move_to(cairo, x + 0.02 * unit, y - 0.3 * unit), cairo_line_to(cairo, x2 + 0.03 * unit, y2 - 0.17 * unit);
  cairo_move_to(cairo, x - 0.02 * unit, y + 0.3 * unit), cairo_line_to(cairo, x2 - 0.02 * unit, y2 + 0.17 * unit);
  // cairo reads the width when it strokes, so all thick lines must be stroked before the thin
  // width is set.
  cairo_stroke(cairo);

  cairo_set_line_width(cairo, thin);
  for (const auto& [cx, cy, r] : {std::tuple{x, y, 0.5}, {x2, y2, 0.23}}) {
    cairo_move_to(cairo, cx - r * unit, cy), cairo_line_to(cairo, cx + r * unit, cy);
    cairo_move_to(cairo, cx, cy - r * unit), cairo_line_to(cairo, cx, cy + r * unit);
  }
  cairo_stroke(cairo);
  // The clip keeps the hatching inside the axle and has to be undone, or later drawing would be
  // cut to it too.
  cairo_save(cairo);
  circle(cairo, x, y, 0.12 * unit);
  cairo_clip(cairo);
  for (f64 at = -0.24; at < 0.24; at += 0.03) {
    cairo_move_to(cairo, x + at * unit, y - 0.12 * unit);
    cairo_line_to(cairo, x + (at + 0.24) * unit, y + 0.12 * unit);
  }
  cairo_stroke(cairo);
  cairo_restore(cairo);
}

// Bars on an axis with a curve over them.
void draw_chart(cairo_t* cairo, const Area& area, f64 thinnest, u32 seed) {
  Dice dice(seed);
  constexpr i32 kBars = 9;
  const f64 left = area.x + 0.04 * area.width, base = area.y + 0.95 * area.height;
  const f64 step = 0.94 * area.width / kBars, top = 0.85 * area.height;
  cairo_set_line_width(cairo, std::max(thinnest, 0.7));
  std::vector<Point> curve;
  for (i32 i = 0; i < kBars; ++i) {
    // The first bar reaches 0.25 to 0.37 of `top` and the last 0.73 to 0.85. The random part is
    // worth up to two steps, so a bar may be lower than the one before it.
    const f64 height = top * (0.25 + 0.6 * (i + dice.unit() * 2) / (kBars + 1));
    cairo_rectangle(cairo, left + (i + 0.2) * step, base - height, 0.6 * step, height);
    if (i % 2) {
      cairo_fill(cairo);
    } else {
      cairo_stroke(cairo);
    }
    curve.push_back({left + (i + 0.5) * step, base - height - 0.08 * area.height});
  }
  // The last fill or stroke emptied the path, so the first line_to only sets the starting point.
  for (const Point& p : curve) cairo_line_to(cairo, p.x, p.y);
  cairo_stroke(cairo);
  for (const Point& p : curve) circle(cairo, p.x, p.y, std::max(1.5, thinnest));
  cairo_fill(cairo);
  cairo_set_line_width(cairo, std::max(thinnest, 1.0));
  cairo_move_to(cairo, left, area.y + 0.02 * area.height), cairo_line_to(cairo, left, base);
  cairo_line_to(cairo, left + kBars * step, base);
  for (i32 i = 1; i < 5; ++i)
    cairo_move_to(cairo, left - 0.02 * area.width, base - i * top / 4), cairo_line_to(cairo, left, base - i * top / 4);
  cairo_stroke(cairo);
}

}  // namespace zenk::drawn
