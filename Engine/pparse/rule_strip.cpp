/*
 * Reads the pixels along a slightly slanting line into words, and toggles words of the same layout
 * back into a page. The strip is cut into blocks of 64 places; each block has one word per layer,
 * with the first place in the highest bit. Along a row these words come straight from the page,
 * while along a column each place yields a short piece of a page row, and the square of bits has
 * to be turned. Both directions follow the line by its steps from the first place on, so blocks
 * must be visited in order.
 */
#include "Engine/pparse/rule_strip.h"

#include <cstdlib>
#include <cstring>

namespace zenk {

namespace {

// The first columns of 64 words become words, and back; the others are empty. Each step swaps a bit of the row's number
// with the same bit of the column's.
constexpr u64 left_columns(i32 half) { return ~u64{0} / ((u64{1} << half) + 1) << half; }  // with that bit unset
constexpr i32 columns_for(i32 layers) { return layers <= 16 ? 16 : layers <= 32 ? 32 : 64; }

// Turns each square of `columns` by `columns` bits in place; with 16 columns the four squares side
// by side in the words are turned independently.
void turn_square(u64* rows, i32 columns) {
  for (i32 half = columns / 2; half > 0; half /= 2) {
    const u64 mask = ~left_columns(half);
    // Skips the rows that were partners already: with `half` 4, row 3 is followed by row 8.
    for (i32 i = 0; i < columns; i = (i + half + 1) & ~half) {
      const u64 swapped = (rows[i] ^ rows[i + half] >> half) & mask;
      rows[i] ^= swapped;
      rows[i + half] ^= swapped << half;
    }
  }
}

// Only the first `columns` bits of each row matter, so rows are packed side by side before the
// turn: with 16 layers word 3 gathers rows 3, 19, 35 and 51. Words from `layers` on are of no use
// afterwards.
void turn_to_layers(u64* rows, i32 layers) {
  const i32 columns = columns_for(layers);
  for (i32 half = PLACES / 2; half >= columns; half /= 2) {
    const u64 left = left_columns(half);
    for (i32 i = 0; i < half; ++i) rows[i] = (rows[i] & left) | (rows[i + half] >> half & ~left);
  }
  turn_square(rows, columns);
}

// The way back: turns first, then spreads the packed rows over all 64 words. Words from `layers`
// up to the width of the square must be empty, or their bits would turn up as pixels.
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

// The bytes are swapped so that the leftmost pixel becomes the highest bit.
u64 load(const u8* p) {
  u64 word;
  std::memcpy(&word, p, 8);
  return __builtin_bswap64(word);
}

// Whether 64 pixels from x on, and the byte behind them, lie in the page's rows.
bool is_inside(const PIXELS& page, i32 x) { return x >= 0 && x / 8 + 9 <= page.bytes_per_line(); }

// The ninth byte is read even when x is a multiple of 8, though its bits are then shifted out;
// hence the extra byte that is_inside asks for.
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
  // The shift rounds down also left of the page: x = -5 gives byte -1 and bit 3, so the page's
  // first byte goes to nine[1] and what precedes it stays empty.
  const i32 first = x >> 3, from = std::max(first, 0), to = std::min(first + 9, page.bytes_per_line());
  std::memcpy(nine + (from - first), row + from, static_cast<std::size_t>(to - from));
  return read_inside(nine, x & 7);
}

void toggle_pixels(PIXELS& page, i32 x, i32 y, u64 pixels) {
  if (pixels == 0 || y < 0 || y >= page.y_size() || x <= -PLACES || x >= page.x_size()) return;
  u8* row = page.image_data(0, y);
  const i32 first = x >> 3, shift = x & 7;
  // Taken before the shift below drops these bits: with a shift of 3 the last three pixels go to
  // the top of the ninth byte.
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

// Calls visit(from, to, pixel) for the stretches between steps, which goes on at the place `from`.
template <class VISIT>
void for_each_step(LINE_STEPS& steps, i32 from, i32 to, VISIT&& visit) {
  while (from < to) {
    const i32 end = std::min(steps.end(), to);
    visit(from, end, steps.pixel());
    // A stretch cut short by `to` leaves the step pending, so that the next block goes on with the
    // same pixel.
    if (end == steps.end()) steps.next();
    from = end;
  }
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
  // The first place with another pixel. Half a pixel in, at a quarter per place, a rising line
  // changes at place 2; a falling one is just on the pixel's edge there and changes at place 3.
  end_ = static_cast<i32>(std::min(slope > 0 ? (ONE - begun + slope - 1) / slope : begun / -slope + 1, NEVER));
}

void RULE_STRIP::read(const PIXELS& page, bool is_row, i32 first, i32 places, const PIXEL_LINE& line, i32 layers) {
  is_row_ = is_row, first_ = first, places_ = places, layers_ = layers, line_ = line;
  ink_.assign(static_cast<std::size_t>(words() * layers), 0);
  const i32 stride = page.bytes_per_line();
  LINE_STEPS steps(line);
  for (i32 begin = 0; begin < places; begin += PLACES) {
    // Blocks follow each other with all their layers: with 20 layers the block from place 64 on
    // starts at word 20.
    u64* word = &ink_[static_cast<std::size_t>(begin / PLACES * layers)];
    const i32 end = std::min(begin + PLACES, places), at = first + begin;
    if (is_row) {
      for_each_step(steps, begin, end, [&](i32 from, i32 to, i32 y) {
        const u64 mask = places_between(from - begin, to - begin);
        if (is_inside(page, at) && y >= 0 && y + layers <= page.y_size()) {
          const u8* row = page.image_data(0, y);
          for (i32 k = 0; k < layers; ++k, row += stride) word[k] |= read_inside(row, at) & mask;
        } else {
          for (i32 k = 0; k < layers; ++k) word[k] |= read_pixels(page, at, y + k) & mask;
        }
      });
      continue;
    }
    i32 columns[PLACES];
    for_each_step(steps, begin, end,
                  [&](i32 from, i32 to, i32 x) { std::fill(columns + from - begin, columns + to - begin, x); });
    for (i32 layer = 0; layer < layers; layer += PLACES) {
      u64 rows[PLACES] = {};
      for (i32 i = begin; i < end; ++i) rows[i - begin] = read_pixels(page, columns[i - begin] + layer, first + i);
      const i32 count = std::min(PLACES, layers - layer);
      turn_to_layers(rows, count);
      std::copy_n(rows, count, word + layer);
    }
  }
}

// `pixels` must be laid out as the last read() left the strip, whose line and extent are used
// again; toggling the same pixels twice restores the page.
void RULE_STRIP::toggle(PIXELS& page, std::span<const u64> pixels) const {
  LINE_STEPS steps(line_);
  for (i32 begin = 0; begin < places_; begin += PLACES) {
    const u64* word = &pixels[static_cast<std::size_t>(begin / PLACES * layers_)];
    const i32 end = std::min(begin + PLACES, places_);
    if (is_row_) {
      for_each_step(steps, begin, end, [&](i32 from, i32 to, i32 y) {
        const u64 mask = places_between(from - begin, to - begin);
        for (i32 k = 0; k < layers_; ++k) toggle_pixels(page, first_ + begin, y + k, word[k] & mask);
      });
      continue;
    }
    i32 columns[PLACES];
    for_each_step(steps, begin, end,
                  [&](i32 from, i32 to, i32 x) { std::fill(columns + from - begin, columns + to - begin, x); });
    for (i32 layer = 0; layer < layers_; layer += PLACES) {
      const i32 count = std::min(PLACES, layers_ - layer);
      u64 rows[PLACES] = {};
      std::copy_n(word + layer, count, rows);
      turn_to_places(rows, count);
      for (i32 i = begin; i < end; ++i) toggle_pixels(page, columns[i - begin] + layer, first_ + i, rows[i - begin]);
    }
  }
}

}  // namespace zenk
