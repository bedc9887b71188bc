#include "Core/ocrclass/outlines/outline_drawing.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <vector>

#include "Core/ocrclass/records/chain_outline.h"
#include "host/image/image.h"

namespace zenk {

namespace {

// What is drawn on: rows of `stride` bytes.
struct PAPER {
  u8* data;
  i64 stride;
  i32 width, height;

  explicit PAPER(PIXELS& bitmap)
      : data(bitmap.image_data()), stride(bitmap.bytes_per_line()), width(bitmap.x_size()), height(bitmap.y_size()) {}
  PAPER(std::vector<u64>& words, i32 words_a_row)
      : data(reinterpret_cast<u8*>(words.data())),
        stride(words_a_row * 8),
        width(words_a_row * 64),
        height(static_cast<i32>(words.size()) / words_a_row) {}
};

// Where the point (0, 0) comes to lie. A turned outline runs backwards from there on both axes.
struct PLACE {
  i32 x, y;
  bool turned = false;
};

// Half of all steps are vertical, in an order that no processor foresees. So every step writes, though most write
// nothing.
template <bool TURNED>
void mark_outline(const POLY_STEP& outline, const PLACE& place, const PAPER& paper) {
  for_each_step(outline, [&](i32 x, i32 y, int code) {
    const i32 point_row = y - (code == 1);
    const i32 column = std::max(TURNED ? place.x - x : place.x + x, 0);
    const i32 row = TURNED ? place.y - 1 - point_row : place.y + point_row;
    const i64 inside = -static_cast<i64>((column < paper.width) & (row >= 0) & (row < paper.height));  // 0 or all ones
    const i64 mark = inside & (0x80 * (code & 1));
    paper.data[(row * paper.stride + (column >> 3)) & inside] ^= static_cast<u8>(mark >> (column & 7));
  });
}

// A word for each row of a letter, the first pixel in the highest bit. All outlines lie inside; level steps write
// nothing, but to the row below their point, which may be the one before the first or behind the last.
struct SMALL_PAPER {
  static constexpr i32 WIDTH = 63, HEIGHT = 126;  // most that fits
  std::array<u64, HEIGHT + 2> words;

  explicit SMALL_PAPER(i32 height) { std::fill_n(words.begin(), height + 2, u64{0}); }
  // An outline that reaches out after all is drawn wrongly, but never beside the paper.
  u64& row(i32 y) { return words[static_cast<u32>(y + 1) % (HEIGHT + 2)]; }
};
template <bool TURNED>
void mark_outline(const POLY_STEP& outline, const PLACE& place, SMALL_PAPER& paper) {
  for_each_step(outline, [&](i32 x, i32 y, int code) {
    const i32 point_row = y - (code == 1);
    const i32 column = TURNED ? place.x - x : place.x + x;
    paper.row(TURNED ? place.y - 1 - point_row : place.y + point_row) ^= static_cast<u64>(code & 1) << (~column & 63);
  });
}

template <class ON>
void mark_tree(const POLY_BASE& node, const PLACE& place, ON&& paper) {
  poly_tree_visit(node, [&](const POLY_BASE& n) {
    const POLY_STEP* outline = as_outline(&n);
    if (!outline) return;
    place.turned ? mark_outline<true>(*outline, place, paper) : mark_outline<false>(*outline, place, paper);
  });
}

// Each pixel that has an odd number of marks up to its own.
u64 fill_word(u64 marks) {
  for (int shift = 1; shift < 64; shift *= 2) marks ^= marks >> shift;
  return marks;
}

// Fills the next `count` (1 to 64) pixels of a row, given and returned in the order of the bitmap's bytes. `inside` is
// all ones when the pixel before them lies inside, else 0.
u64 fill_pixels(u64 marks, i32 count, u64& inside) {
  u64 ink = fill_word(__builtin_bswap64(marks));
  ink ^= inside;
  inside = 0 - (ink & 1);
  return __builtin_bswap64(ink & ~u64{0} << (64 - count));
}

// Draws on paper of its own, since the bitmap may hold other ink, and toggles what came out.
void toggle_ink(const POLY_STEP& outline, i32 x, i32 y, bool turned, PIXELS& bitmap) {
  const I2BOX& box = outline.box;
  const i32 width = std::min(box.width(), bitmap.x_size() - x), height = std::min(box.height(), bitmap.y_size() - y);
  if (x < 0 || y < 0 || width <= 0 || height <= 0) return;
  const i32 margin = x & 7;  // both have their bytes at the same columns
  const PLACE place = turned ? PLACE{margin + box.x1, box.y1, true} : PLACE{margin - box.x0, -box.y0};
  const bool is_whole = width == box.width() && height == box.height();
  if (is_whole && margin + width <= SMALL_PAPER::WIDTH && height <= SMALL_PAPER::HEIGHT) {
    SMALL_PAPER paper(height);
    mark_tree(outline, place, paper);
    for (i32 row = 0; row < height; ++row) {
      u8* to = bitmap.image_data(x, y + row);
      u64 ink = fill_word(paper.row(row));
      for (i32 left = margin + width; left > 0; left -= 8, ink <<= 8) *to++ ^= static_cast<u8>(ink >> 56);
    }
    return;
  }
  const i32 words_a_row = (margin + width + 63) / 64;
  std::vector<u64> words(static_cast<std::size_t>(words_a_row) * static_cast<std::size_t>(height));
  mark_tree(outline, place, PAPER(words, words_a_row));
  const u64* marks = words.data();
  for (i32 row = 0; row < height; ++row) {
    u8* to = bitmap.image_data(x, y + row);
    u64 inside = 0;
    for (i32 left = margin + width; left > 0; left -= 64) {
      u64 ink = fill_pixels(*marks++, std::min(left, 64), inside);
      for (i32 i = std::min((left + 7) / 8, 8); i > 0; --i, ink >>= 8) *to++ ^= static_cast<u8>(ink);
    }
  }
}

}  // namespace

void outline_draw_into_pixels(const POLY_STEP& outline, i32 x, i32 y, PIXELS& bitmap) {
  if (!bitmap.empty()) mark_outline<false>(outline, {x - outline.box.x0, y - outline.box.y0}, PAPER(bitmap));
}

void outline_xor_into_pixels(const POLY_BASE& node, I2COORD origin, PIXELS& bitmap) {
  if (!bitmap.empty()) mark_tree(node, {-origin.x, -origin.y}, PAPER(bitmap));
}

void pixels_parity_fill(PIXELS& bitmap) {
  for (i32 y = 0; y < bitmap.y_size(); ++y) {
    u8* at = bitmap.image_data(0, y);
    u64 inside = 0, word = 0;
    i32 left = bitmap.x_size();
    for (; left >= 64; left -= 64, at += 8) {
      std::memcpy(&word, at, 8);
      word = fill_pixels(word, 64, inside);
      std::memcpy(at, &word, 8);
    }
    if (left == 0) continue;
    const std::size_t bytes = static_cast<std::size_t>(left + 7) / 8;
    word = 0;
    std::memcpy(&word, at, bytes);
    word = fill_pixels(word, left, inside);
    std::memcpy(at, &word, bytes);
  }
}

void outline_fill_into_pixels(const POLY_STEP& outline, i32 x, i32 y, PIXELS& bitmap) {
  toggle_ink(outline, x, y, false, bitmap);
}

void outline_fill_into_pixels_turned(const POLY_STEP& outline, i32 x, i32 y, PIXELS& bitmap) {
  toggle_ink(outline, x, y, true, bitmap);
}

}  // namespace zenk
