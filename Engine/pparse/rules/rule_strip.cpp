/*
 * Reads the pixels around a rule into words with one bit for each place, and toggles pixels of the
 * page by words in the same order. Along a horizontal rule a word is simply 64 pixels of a row;
 * for an upright one, squares of pixels are turned on the way in and turned back on the way out.
 * toggle() uses the position and size that the last read() set. LINE_STEPS works out where a
 * slanted line changes its pixel.
 */
#include "Engine/pparse/rules/rule_strip.h"

#include <cstdlib>
#include <cstring>

namespace zenk {

namespace {

// The first columns of 64 words become words, and back; the others are empty. Each step swaps a bit of the row's number
// with the same bit of the column's.
constexpr u64 left_columns(i32 half) { return ~u64{0} / ((u64{1} << half) + 1) << half; }  // with that bit unset
constexpr i32 columns_for(i32 layers) { return layers <= 16 ? 16 : layers <= 32 ? 32 : 64; }

// Turns the squares that lie side by side in the words, each by itself: with 16 columns, four
// squares in 16 words. The index skips rows that have the bit `half` set, as they are the
// partners. Doing it twice restores the words.
void turn_square(u64* rows, i32 columns) {
  for (i32 half = columns / 2; half > 0; half /= 2) {
    const u64 mask = ~left_columns(half);
    for (i32 i = 0; i < columns; i = (i + half + 1) & ~half) {
      const u64 swapped = (rows[i] ^ rows[i + half] >> half) & mask;
      rows[i] ^= swapped;
      rows[i + half] ^= swapped << half;
    }
  }
}

// With few layers most columns are unused, so the lower rows are first folded into them. For 16
// layers, row 0 then holds the starts of rows 0, 16, 32 and 48, and only 16 words need turning.
void turn_to_layers(u64* rows, i32 layers) {
  const i32 columns = columns_for(layers);
  for (i32 half = PLACES / 2; half >= columns; half /= 2) {
    const u64 left = left_columns(half);
    for (i32 i = 0; i < half; ++i) rows[i] = (rows[i] & left) | (rows[i + half] >> half & ~left);
  }
  turn_square(rows, columns);
}

// Undoes the above in reverse order. Columns beyond the square end up zero, so nothing is toggled
// there.
void turn_to_places(u64* rows, i32 layers) {
  const i32 columns = columns_for(layers);
  turn_square(rows, columns);
  for (i32 half = columns; half < PLACES; half *= 2) {
    const u64 left = left_columns(half);
    for (i32 i = 0; i < half; ++i) {
      rows[i + half] = (rows[i] & ~left) << half;
      rows[i] &= left;
    }
  }
}

u64 load(const u8* p) {
  u64 word;
  std::memcpy(&word, p, 8);
  return __builtin_bswap64(word);
}

// Whether 64 pixels from x on, and the byte behind them, lie in the page's rows.
bool is_inside(const PIXELS& page, i32 x) { return x >= 0 && x / 8 + 9 <= page.bytes_per_line(); }

// For x = 13 the word starts at byte 1, loses 5 bits and gets them from the ninth byte. That byte
// is read even when the shift is 0.
u64 read_inside(const u8* row, i32 x) {
  const u8* p = row + x / 8;
  const int shift = x & 7;
  return load(p) << shift | static_cast<u64>(p[8]) >> (8 - shift);
}

// 64 pixels of a row; what lies outside is paper.
u64 read_pixels(const PIXELS& page, i32 x, i32 y) {
  if (y < 0 || y >= page.y_size() || x <= -PLACES || x >= page.x_size()) return 0;
  const u8* row = page.image_data(0, y);
  if (is_inside(page, x)) return read_inside(row, x);
  u8 nine[9] = {};
  // The shift rounds down, also left of the page: x = -5 gives byte -1 and bit 3, so five pixels
  // of paper come first.
  const i32 first = x >> 3, from = std::max(first, 0), to = std::min(first + 9, page.bytes_per_line());
  std::memcpy(nine + (from - first), row + from, static_cast<std::size_t>(to - from));
  return read_inside(nine, x & 7);
}

void toggle_pixels(PIXELS& page, i32 x, i32 y, u64 pixels) {
  if (pixels == 0 || y < 0 || y >= page.y_size() || x <= -PLACES || x >= page.x_size()) return;
  u8* row = page.image_data(0, y);
  const i32 first = x >> 3, shift = x & 7;
  // The bits that run over into the ninth byte must be saved before the word is shifted.
  const u8 last = static_cast<u8>(pixels << (8 - shift));
  pixels >>= shift;
  if (is_inside(page, x)) {
    const u64 word = __builtin_bswap64(load(row + first) ^ pixels);
    std::memcpy(row + first, &word, 8);
    row[first + 8] ^= last;
    return;
  }
  const auto toggle = [&](i32 at, u8 bits) {
    if (at >= 0 && at < page.bytes_per_line()) row[at] ^= bits;
  };
  for (i32 i = 0; i < 8; ++i) toggle(first + i, static_cast<u8>(pixels >> (56 - 8 * i)));
  toggle(first + 8, last);
}

}  // namespace

LINE_STEPS::LINE_STEPS(const PIXEL_LINE& line) : line_(line), pixel_(line.pixel(0)) {
  constexpr i64 ONE = i64{1} << PIXEL_LINE::BITS;
  constexpr i64 NEVER = 1 << 20;
  const i64 slope = line.slope_, begun = line.start_ & (ONE - 1);
  if (slope == 0) {
    end_ = period_ = NEVER;
    return;
  }
  period_ = static_cast<i32>(std::min(ONE / std::abs(slope), NEVER));
  // The first place on another pixel. From 5.5 it is 2 with a slope of 0.3, where the line is at
  // 6.1, and also with -0.3, where it is at 4.9.
  end_ = static_cast<i32>(std::min(slope > 0 ? (ONE - begun + slope - 1) / slope : begun / -slope + 1, NEVER));
}

void RULE_STRIP::read(const PIXELS& page, bool is_row, i32 first, i32 places, const PIXEL_LINE& line, i32 layers) {
  is_row_ = is_row, first_ = first, places_ = places, layers_ = layers, line_ = line;
  ink_.resize(static_cast<std::size_t>(words() * layers));
  for (i32 i = 0; i < words(); ++i) {
    u64* word = &ink_[i * layers];
    // The last word may be partly used: 130 places take three words, the third with 2. What lies
    // behind them is read as paper.
    const i32 begin = first + i * PLACES, count = std::min(places - i * PLACES, PLACES), edge = top(i);
    if (is_row) {
      const u64 mask = places_between(0, count);
      if (is_inside(page, begin) && edge >= 0 && edge + layers <= page.y_size()) {
        const u8* row = page.image_data(0, edge);
        for (i32 k = 0; k < layers; ++k, row += page.bytes_per_line()) word[k] = read_inside(row, begin) & mask;
      } else {
        for (i32 k = 0; k < layers; ++k) word[k] = read_pixels(page, begin, edge + k) & mask;
      }
      continue;
    }
    // More than 64 layers are turned in squares of 64, each further to the right.
    for (i32 layer = 0; layer < layers; layer += PLACES) {
      u64 rows[PLACES] = {};
      for (i32 k = 0; k < count; ++k) rows[k] = read_pixels(page, edge + layer, begin + k);
      const i32 columns = std::min(PLACES, layers - layer);
      turn_to_layers(rows, columns);
      std::copy_n(rows, columns, word + layer);
    }
  }
}

// For horizontal rules the bits behind the last place are not masked, so `pixels` must leave them
// unset.
void RULE_STRIP::toggle(PIXELS& page, std::span<const u64> pixels) const {
  for (i32 i = 0; i < words(); ++i) {
    const u64* word = &pixels[i * layers_];
    const i32 begin = first_ + i * PLACES, count = std::min(places_ - i * PLACES, PLACES), edge = top(i);
    if (is_row_) {
      for (i32 k = 0; k < layers_; ++k) toggle_pixels(page, begin, edge + k, word[k]);
      continue;
    }
    for (i32 layer = 0; layer < layers_; layer += PLACES) {
      const i32 columns = std::min(PLACES, layers_ - layer);
      u64 rows[PLACES] = {};
      std::copy_n(word + layer, columns, rows);
      turn_to_places(rows, columns);
      for (i32 k = 0; k < count; ++k) toggle_pixels(page, edge + layer, begin + k, rows[k]);
    }
  }
}

}  // namespace zenk
