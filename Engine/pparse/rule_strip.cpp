#include "Engine/pparse/rule_strip.h"

#include <cstring>

namespace zenk {

namespace {

// Rows become columns.
void turn(u64* rows) {
  u64 mask = 0xffffffff;
  for (i32 half = PLACES / 2; half > 0; half /= 2, mask ^= mask << half)
    for (i32 i = 0; i < PLACES; i = (i + half + 1) & ~half) {
      const u64 swapped = (rows[i] ^ rows[i + half] >> half) & mask;
      rows[i] ^= swapped;
      rows[i + half] ^= swapped << half;
    }
}

u64 load(const u8* p) {
  u64 word;
  std::memcpy(&word, p, 8);
  return __builtin_bswap64(word);
}

// Whether 64 pixels from x on, and the byte behind them, lie in the page's rows.
bool is_inside(const PIXELS& page, i32 x) { return x >= 0 && x / 8 + 9 <= page.bytes_per_line(); }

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
  const i32 first = x >> 3, from = std::max(first, 0), to = std::min(first + 9, page.bytes_per_line());
  std::memcpy(nine + (from - first), row + from, static_cast<std::size_t>(to - from));
  return read_inside(nine, x & 7);
}

void toggle_pixels(PIXELS& page, i32 x, i32 y, u64 pixels) {
  if (pixels == 0 || y < 0 || y >= page.y_size() || x <= -PLACES || x >= page.x_size()) return;
  u8* row = page.image_data(0, y);
  const i32 first = x >> 3, shift = x & 7;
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

// Calls visit(from, to, pixel) for the stretches between steps.
template <class VISIT>
void for_each_step(const PIXEL_LINE& line, i32 from, i32 to, VISIT&& visit) {
  while (from < to) {
    const i32 end = std::min(line.next_step(from), to);
    visit(from, end, line.pixel(from));
    from = end;
  }
}

}  // namespace

i32 PIXEL_LINE::next_step(i32 place) const {
  constexpr i32 NEVER = 1 << 20;
  if (slope_ == 0) return NEVER;
  const i64 begun = (start_ + slope_ * place) & ((i64{1} << BITS) - 1);  // of the pixel
  // A float is quicker than a division, and may be one place wrong.
  const f64 steps = static_cast<f64>(slope_ > 0 ? (i64{1} << BITS) - begun : begun) * places_per_pixel_;
  if (steps >= NEVER - place) return NEVER;
  const i32 now = pixel(place);
  i32 next = place + std::max(static_cast<i32>(steps), 1);
  while (pixel(next) == now) ++next;
  while (next - 1 > place && pixel(next - 1) != now) --next;
  return next;
}

void RULE_STRIP::read(const PIXELS& page, bool is_row, i32 first, i32 places, const PIXEL_LINE& line, i32 layers) {
  is_row_ = is_row, first_ = first, places_ = places, layers_ = layers, line_ = line;
  ink_.assign(static_cast<std::size_t>(words() * layers), 0);
  const i32 stride = page.bytes_per_line();
  for (i32 begin = 0; begin < places; begin += PLACES) {
    u64* word = &ink_[static_cast<std::size_t>(begin / PLACES * layers)];
    const i32 end = std::min(begin + PLACES, places), at = first + begin;
    if (is_row) {
      for_each_step(line, begin, end, [&](i32 from, i32 to, i32 y) {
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
    for (i32 layer = 0; layer < layers; layer += PLACES) {
      u64 rows[PLACES] = {};
      for_each_step(line, begin, end, [&](i32 from, i32 to, i32 x) {
        for (i32 i = from; i < to; ++i) rows[i - begin] = read_pixels(page, x + layer, first + i);
      });
      turn(rows);
      std::copy_n(rows, std::min(PLACES, layers - layer), word + layer);
    }
  }
}

void RULE_STRIP::toggle(PIXELS& page, std::span<const u64> pixels) const {
  for (i32 begin = 0; begin < places_; begin += PLACES) {
    const u64* word = &pixels[static_cast<std::size_t>(begin / PLACES * layers_)];
    const i32 end = std::min(begin + PLACES, places_);
    if (is_row_) {
      for_each_step(line_, begin, end, [&](i32 from, i32 to, i32 y) {
        const u64 mask = places_between(from - begin, to - begin);
        for (i32 k = 0; k < layers_; ++k) toggle_pixels(page, first_ + begin, y + k, word[k] & mask);
      });
      continue;
    }
    for (i32 layer = 0; layer < layers_; layer += PLACES) {
      u64 rows[PLACES] = {};
      std::copy_n(word + layer, std::min(PLACES, layers_ - layer), rows);
      turn(rows);
      for_each_step(line_, begin, end, [&](i32 from, i32 to, i32 x) {
        for (i32 i = from; i < to; ++i) toggle_pixels(page, x + layer, first_ + i, rows[i - begin]);
      });
    }
  }
}

}  // namespace zenk
