/*
 * Measures how far apart two colours are, in integers throughout. The plain distance weighs
 * squared differences by the mean red and stresses blue between a grey and a colour. The
 * perceptual one first looks for kinship, such as two greys or the same component standing out,
 * and shrinks or stretches the weighted sum accordingly. Both rest on the test for neutral
 * colours, which in turn goes through hue, saturation and lightness for light tints.
 */
#include "Engine/cpparse/palettes/colour_distance.h"

#include <algorithm>
#include <cstdlib>

namespace zenk {

namespace {

constexpr i32 BRIGHT = 201;

// Hue, saturation and lightness, each from 0 to 252; a sixth of the hue circle is 42.
struct HSL {
  i32 h = 0, s = 0, l = 0;
};

HSL to_hsl(i32 r, i32 g, i32 b) {
  constexpr i32 FULL = 252, SIXTH = 42;
  const i32 most = std::max({r, g, b}), least = std::min({r, g, b}), range = most - least, sum = most + least;
  HSL hsl;
  hsl.l = (sum * FULL + 255) / 510;
  // A grey has no hue, and the divisions below need a range above 0, which also keeps `base` above
  // 0.
  if (range == 0) return hsl;
  const i32 base = hsl.l > FULL / 2 ? 510 - sum : sum;
  hsl.s = (range * FULL + base / 2) / base;
  const auto part = [&](i32 component) { return ((most - component) * SIXTH + range / 2) / range; };
  const i32 hue = r == most   ? part(b) - part(g)
                  : g == most ? 2 * SIXTH + part(r) - part(b)
                              : 4 * SIXTH + part(g) - part(r);
  // A red that leans to blue gives a negative hue, which the mask brings back to the top of the
  // circle: -14 becomes 242.
  hsl.h = hue & 0xff;
  if (hsl.h > FULL) hsl.h -= FULL;
  return hsl;
}

// Light tints that still show their colour.
bool is_tint(i32 r, i32 g, i32 b) {
  // Expects components of 201 or more. For (235, 205, 215) hue is 242, saturation 108 and
  // lightness 217, so `away` is 25; 217 - 50 is above 108, and the colour counts as a tint.
  const HSL c = to_hsl(r, g, b);
  if (c.h >= 91 && c.h <= 129 && r + 9 < std::min(g, b) && c.s >= 71 && c.s <= 109) return true;
  const i32 away = std::abs(c.h - c.l);
  return (r - 5 >= g && g < 235 && away < 30 && c.l - 2 * away > c.s) || away < 11;
}

// How far the components of one colour differ from each other.
struct Spread {
  i32 rg, rb, bg;
  explicit Spread(RGB8 c) : rg(std::abs(c.r - c.g)), rb(std::abs(c.r - c.b)), bg(std::abs(c.b - c.g)) {}

  static constexpr i32 ALIKE = 20, APART = 41;
  bool is_grey() const { return rg < ALIKE && rb < ALIKE && bg < ALIKE; }
  // Two components alike and the third one apart, by which two they are.
  std::array<bool, 3> patterns() const {
    const auto shows = [](i32 alike, i32 one, i32 other) {
      return alike < ALIKE && std::abs(one - other) < ALIKE && std::max(one, other) >= APART;
    };
    // At most one of the three holds, as the pair alike in one pattern is apart in the others.
    // (200, 60, 70) has spreads of 140, 130 and 10 and shows the last: red stands out.
    return {shows(rb, rg, bg), shows(rg, rb, bg), shows(bg, rg, rb)};
  }
};

}  // namespace

bool is_neutral_color(RGB8 c, i32 tolerance) {
  constexpr i32 DARK = 60;
  const i32 r = c.r, g = c.g, b = c.b;
  if (std::max({r, g, b}) < DARK) return true;
  // Has to come before the test of spreads: (235, 205, 215) differs by 30 at most and would pass
  // as grey at a tolerance of 35.
  if (std::min({r, g, b}) >= BRIGHT && is_tint(r, g, b)) return false;

  const Spread spread(c);
  if (std::max({spread.rg, spread.rb, spread.bg}) < tolerance) return true;
  // From here on some spread reaches the tolerance, and a colour is still neutral if its odd
  // component lies near the mean of the others. At 35, (100, 120, 135) passes, since blue and
  // green differ by 15 and their mean is 27 from red; (100, 100, 140) does not.
  const i32 near = tolerance - 5;
  const bool reds_alike = spread.rg < near, blue_off_red = spread.rb >= near, blue_off_green = spread.bg >= near;
  const bool others_off_red = blue_off_green || std::abs((g + b) / 2 - r) >= tolerance;
  if (reds_alike && blue_off_red) return !others_off_red;
  if (reds_alike && std::abs((r + g) / 2 - b) < tolerance) return true;
  if (!reds_alike && blue_off_red) return false;
  if (!blue_off_green && std::abs((r + b) / 2 - g) < tolerance) return true;
  return reds_alike && !others_off_red;
}

i32 color_distance(RGB8 a, RGB8 b) {
  constexpr i32 TOLERANCE = 35;
  const i32 red = (a.r + b.r) / 2, dr = a.r - b.r, dg = a.g - b.g;
  i32 db = a.b - b.b;
  // Tripling makes the blue term nine times as large. At most it is 767 * 765 * 765 before the
  // shift, about 449 million, which still fits an i32.
  if (db != 0 && is_neutral_color(a, TOLERANCE) != is_neutral_color(b, TOLERANCE)) db *= 3;
  return ((red + 512) * dr * dr >> 8) + ((767 - red) * db * db >> 8) + 4 * dg * dg;
}

i32 color_distance_perceptual(RGB8 a, RGB8 b) {
  constexpr i32 TOLERANCE = 25, DARKEST = 60, SAME_GREY = 31, DIFFERS = 25;
  // Raising the maxima to 60 makes all darker tones equal in brightness.
  const i32 most_a = std::max<i32>({a.r, a.g, a.b, DARKEST}), most_b = std::max<i32>({b.r, b.g, b.b, DARKEST});
  i32 kinship = 0;
  if (std::max(most_a, most_b) < BRIGHT && is_neutral_color(a, TOLERANCE) && is_neutral_color(b, TOLERANCE)) {
    // Zero does not mean equal, nor does it carry over: greys of 100 and 120 are 0 apart, as are
    // 120 and 140, but 100 and 140 are not.
    if (std::abs(most_a - most_b) < SAME_GREY) return 0;
    kinship = 2;
  }
  // Still needed for dark colours that are not neutral, such as (60, 0, 0), whose maximum is
  // exactly 60.
  if (std::max(most_a, most_b) == DARKEST) return 0;

  const Spread in_a(a), in_b(b);
  const std::array<bool, 3> shown_by_a = in_a.patterns(), shown_by_b = in_b.patterns();
  for (int i = 0; i < 3; ++i)
    if (shown_by_a[i]) kinship = shown_by_b[i] ? 2 : 1;
  if (kinship == 0 && (shown_by_b[0] || shown_by_b[1] || shown_by_b[2])) kinship = 1;

  const i32 red = (a.r + b.r) / 2, dr = std::abs(a.r - b.r), dg = std::abs(a.g - b.g), db = std::abs(a.b - b.b);
  const auto weighed = [red](i32 by_red, i32 by_green, i32 by_blue) {
    return ((red + 512) * by_red * by_red >> 8) + ((767 - red) * by_blue * by_blue >> 8) + 4 * by_green * by_green;
  };
  // Kinship 2 means two greys or the same component standing out, and counts a third; 1 means that
  // a pattern was found without its match.
  if (kinship >= 2) return weighed(dr, dg, db) / 3;
  if (!in_a.is_grey() && !in_b.is_grey()) {
    const bool differs_in_two = std::max(dr, dg) >= DIFFERS && (std::min(dr, dg) >= DIFFERS || db >= DIFFERS);
    if (kinship == 1 || (differs_in_two && dr + dg + db >= 2 * DIFFERS)) return weighed(dr, dg, db);
  }
  // The one component that sets them apart counts three times.
  return weighed(dr > std::max(dg, db) ? 3 * dr : dr, dg > std::max(dr, db) ? 3 * dg : dg,
                 db > std::max(dr, dg) ? 3 * db : db);
}

// An entry is close to itself even at a limit of 0, where the comparison alone would say no.
bool palette_colors_close(const PALETTE& palette, int i, int j, i32 limit) {
  return i == j || color_distance(palette[i], palette[j]) < limit;
}

bool palette_colors_close_perceptual(std::span<const RGB8> palette, std::size_t i, std::size_t j, i32 limit) {
  return i == j || color_distance_perceptual(palette[i], palette[j]) < limit;
}

// (13, 14, 12) becomes black, but stays as it is when `strict`, because 12 is not below 11.
// Components that differ by `chroma` or more are left alone at any brightness.
RGB8 snap_gray_color(RGB8 c, bool strict) {
  const i32 margin = strict ? 11 : 15, chroma = strict ? 7 : 10;
  const i32 least = std::min({c.r, c.g, c.b}), most = std::max({c.r, c.g, c.b});
  if (most - least >= chroma) return c;
  if (least < margin) return {0, 0, 0};
  return most > 255 - margin ? RGB8{255, 255, 255} : c;
}

}  // namespace zenk
