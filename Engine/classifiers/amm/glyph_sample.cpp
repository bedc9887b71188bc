/*
 * Turns a letter's 1-bit image into the samples that amm compares. The anchor comes from the ink's
 * moments or the image's box, depending on two thresholds, and the image is then laid out around
 * the anchor's pixel and again around its right neighbour, so that a comparison can take the one
 * that fits better. A bitmap starts as all paper, and ink is then cleared out of it. Both kinds of
 * sample are cut out the same way; they differ in their anchor and in what width and height
 * measure.
 */
#include "Engine/classifiers/amm/glyph_sample.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>

#include "thresholds/amm_thresholds.h"

namespace zenk {

namespace {

// For each byte the sums of the places of its set bits, the leftmost one at 0, and of their squares.
struct PLACE_SUMS {
  // A byte is enough for either sum: 0xFF gives 28 and 140.
  u8 places = 0, squares = 0;
};
constexpr auto PLACES = [] {
  std::array<PLACE_SUMS, 256> sums{};
  for (std::size_t byte = 0; byte < sums.size(); ++byte)
    for (std::size_t place = 0; place < 8; ++place)
      if (byte & (0x80u >> place))
        sums[byte] = {static_cast<u8>(sums[byte].places + place), static_cast<u8>(sums[byte].squares + place * place)};
  return sums;
}();

// Root of the mean square less the squared mean, so the count must not be 0. Rounding may bring
// the difference just below 0, which the maximum catches.
f32 deviation(i64 count, i64 sum, i64 squares) {
  const f64 n = static_cast<f64>(count), total = static_cast<f64>(sum);
  return static_cast<f32>(std::sqrt(std::max((static_cast<f64>(squares) - total * total / n) / n, 0.0)));
}

// Takes out what is ink in a row of the image, which begins at bit `at` of the bitmap's row.
void put_ink(const u8* bytes, i32 count, i32 at, i32 row, AMM_BITMAP& bitmap) {
  for (i32 i = 0; i < count; ++i, at += 8) {
    if (bytes[i] == 0) continue;
    // Spans two neighbouring words. At bit 28 a byte 0xFF leaves 0x0000000F for this word and
    // 0xF0000000 for the next column's, which lies `height` words further on.
    const u64 ink = u64{bytes[i]} << (56 - at % 32);
    u32* const word = &bitmap.words[static_cast<std::size_t>(at / 32 * bitmap.height + row)];
    *word &= ~static_cast<u32>(ink >> 32);
    if (const u32 rest = static_cast<u32>(ink)) word[bitmap.height] &= ~rest;
  }
}

// Cut out around the pixel that holds the anchor, and around the one to its right.
AMM_SAMPLE anchored_at(const AMM_GLYPH& glyph, f32 column, f32 row) {
  const i32 x = static_cast<i32>(column), y = static_cast<i32>(row);
  AMM_SAMPLE sample;
  sample.box = glyph.box;
  sample.font = glyph.font;
  sample.x_phase = column - static_cast<f32>(x);
  sample.y_fraction = row - static_cast<f32>(y);
  sample.first = amm_bitmap_from_pixels(glyph.image, x, y);
  sample.second = x + 1 < glyph.image.x_size() ? amm_bitmap_from_pixels(glyph.image, x + 1, y) : sample.first;
  return sample;
}

}  // namespace

INK_MOMENTS amm_ink_moments(const PIXELS& image) {
  i64 ink = 0, x_sum = 0, y_sum = 0, x_squares = 0, y_squares = 0;
  const i32 bytes = (image.x_size() + 7) / 8;
  for (i32 y = 0; y < image.y_size(); ++y) {
    const u8* row = image.image_data(0, y);
    i64 in_row = 0;
    for (i32 i = 0; i < bytes; ++i) {
      if (row[i] == 0) continue;
      const int count = std::popcount(row[i]);
      const PLACE_SUMS& sums = PLACES[row[i]];
      const i64 first = i64{8} * i;
      in_row += count;
      // Shifts the table's sums to the byte's place. Byte 1 with 0x81 has pixels 8 and 15: 7 + 8 *
      // 2 = 23, and for the squares 49 + 2 * 8 * 7 + 64 * 2 = 289.
      x_sum += sums.places + first * count;
      x_squares += sums.squares + 2 * first * sums.places + first * first * count;
    }
    ink += in_row;
    y_sum += in_row * y;
    y_squares += in_row * y * y;
  }
  if (ink == 0) return {};
  const f32 count = static_cast<f32>(ink);
  return {static_cast<i32>(ink), static_cast<f32>(x_sum) / count, static_cast<f32>(y_sum) / count,
          deviation(ink, x_sum, x_squares), deviation(ink, y_sum, y_squares)};
}

AMM_BITMAP amm_bitmap_from_pixels(const PIXELS& image, i32 x, i32 y) {
  const i32 w = image.x_size(), h = image.y_size();
  const bool more_on_right = 2 * x + 2 <= w, more_above = 2 * y + 2 > h;
  AMM_BITMAP bitmap;
  // Doubling the longer side puts pixel x at width / 2 - 1. With w = 10 and x = 3 the width is 12
  // and the image moves right by 2, so that the pixel lands on 5.
  bitmap.width = more_on_right ? 2 * (w - x - 1) : 2 * (x + 1);
  bitmap.height = more_above ? 2 * (y + 1) : 2 * (h - y - 1);
  const i32 words = AMM_BITMAP::row_words(bitmap.width);
  bitmap.words.assign(static_cast<std::size_t>(words) * static_cast<std::size_t>(bitmap.height), ~0u);
  const i32 left = (words * 32 - bitmap.width) / 2 + (more_on_right ? bitmap.width - w : 0);
  const i32 top = more_above ? 0 : bitmap.height - h;
  bitmap.ink = {top, top + h, left / 32, (left + w - 1) / 32 + 1};
  for (i32 row = 0; row < h; ++row) put_ink(image.image_data(0, row), (w + 7) / 8, left, top + row, bitmap);
  return bitmap;
}

AMM_SAMPLE amm_make_bl_sample(const AMM_GLYPH& glyph) {
  const INK_MOMENTS moments = amm_ink_moments(glyph.image);
  const f32 column = amm_bl_at_centroid ? moments.x : static_cast<f32>(glyph.image.x_size() - 1) * 0.5f;
  AMM_SAMPLE sample = anchored_at(glyph, column, glyph.band_middle);
  sample.width = static_cast<f32>(glyph.image.x_size());
  sample.height = glyph.band_height;
  // Cut to a whole row just as the anchor is, so that it counts from the bitmap's reference row.
  sample.centroid_y = moments.y - static_cast<f32>(static_cast<i32>(glyph.band_middle));
  sample.ink = moments.ink;
  return sample;
}

AMM_SAMPLE amm_make_cog_sample(const AMM_GLYPH& glyph) {
  const INK_MOMENTS moments = amm_ink_moments(glyph.image);
  const f32 width = static_cast<f32>(glyph.image.x_size()), height = static_cast<f32>(glyph.image.y_size());
  AMM_SAMPLE sample =
      amm_cog_at_centroid ? anchored_at(glyph, moments.x, moments.y) : anchored_at(glyph, width * 0.5f, height * 0.5f);
  sample.width = amm_cog_at_centroid ? moments.x_spread : width;
  sample.height = amm_cog_at_centroid ? moments.y_spread : height;
  sample.ink = moments.ink;
  return sample;
}

}  // namespace zenk
