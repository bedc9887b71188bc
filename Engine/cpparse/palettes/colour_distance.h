// How far two colours lie apart.
//
// Both distances weigh the squares of the differences as the eye sees them: equal colours are 0 apart, black and white
// about 585,000. Below 1500 nobody tells two areas apart, from 6000 on everybody does.
#pragma once

#include <array>
#include <span>

#include "host/base/geometry.h"
#include "host/base/types.h"

namespace zenk {

using PALETTE = std::array<RGB8, 256>;

// Colours as the host knows them: 0x00BBGGRR.
constexpr u32 packed_colour(RGB8 c) { return c.r | c.g << 8 | static_cast<u32>(c.b) << 16; }
constexpr RGB8 unpacked_colour(u32 c) {
  return {static_cast<u8>(c), static_cast<u8>(c >> 8), static_cast<u8>(c >> 16)};
}
constexpr i32 luminance(RGB8 c) { return (77 * c.r + 150 * c.g + 29 * c.b) >> 8; }

// Differences weighed by the mean red alone.
constexpr i32 red_mean_distance(RGB8 a, RGB8 b) {
  const i32 red = (a.r + b.r) / 2, dr = a.r - b.r, dg = a.g - b.g, db = a.b - b.b;
  return ((red + 512) * dr * dr >> 8) + 4 * dg * dg + ((767 - red) * db * db >> 8);
}
// The same, with blue counting three times between a colour and a grey.
i32 color_distance(RGB8 a, RGB8 b);
// Closer to what a reader calls one colour: dark tones are one, shades of a hue lie nearer than hues.
i32 color_distance_perceptual(RGB8 a, RGB8 b);
enum class DISTANCE { PLAIN, PERCEPTUAL };

// Grey, dark, or with components that differ by less than about `tolerance`.
bool is_neutral_color(RGB8 c, i32 tolerance);

// Whether two entries are the same or less than `limit` apart.
bool palette_colors_close(const PALETTE& palette, int i, int j, i32 limit);
bool palette_colors_close_perceptual(std::span<const RGB8> palette, std::size_t i, std::size_t j, i32 limit);

// Greys that are nearly black or white become so; other colours stay. `strict` takes fewer.
RGB8 snap_gray_color(RGB8 c, bool strict = false);

}  // namespace zenk
