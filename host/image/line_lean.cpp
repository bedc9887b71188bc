// Along straight lines of text, rows with much ink alternate with rows without any. So the page is sheared by one angle
// after another, and the squares of the differences between neighbouring rows are added up: the highest sum wins.
//
// Nothing is moved for that. A shear shifts strips of columns up or down as a whole; a row's sum is that of its pieces
// in all strips, and the ink up to any column is known from counts that are made once.
#include "host/image/line_lean.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <optional>
#include <vector>

#include "host/base/bit_rows.h"
#include "host/base/wide_code.h"

namespace zenk {
namespace {

constexpr f32 RANGE = 7, FIRST_STEP = 1, LAST_STEP = 0.01f;  // degrees
constexpr f32 LEAST_SHARPNESS = 10000;

// The even bits of a word, side by side in its upper half.
constexpr u64 every_second_bit(u64 word) {
  word = word >> 1 & 0x5555555555555555;
  word = (word | word >> 1) & 0x3333333333333333;
  word = (word | word >> 2) & 0x0f0f0f0f0f0f0f0f;
  word = (word | word >> 4) & 0x00ff00ff00ff00ff;
  word = (word | word >> 8) & 0x0000ffff0000ffff;
  return (word | word >> 16) << 32;
}

// For each row the ink that its words hold up to a column. `left` is the ink in the words before.
ZENK_WIDE void count_up_to(const u64* words, const u16* left, u64 columns, i32 rows, i32* __restrict counts) {
  for (i32 y = 0; y < rows; ++y) {
    u64 ink = words[y] & columns;
    ink -= ink >> 1 & 0x5555555555555555;
    ink = (ink & 0x3333333333333333) + (ink >> 2 & 0x3333333333333333);
    ink = (ink + (ink >> 4)) & 0x0f0f0f0f0f0f0f0f;
    ink += ink >> 8, ink += ink >> 16, ink += ink >> 32;  // a product would be slow in wide registers
    counts[y] = left[y] + static_cast<i32>(ink & 0x7f);
  }
}
// Moves ink between two strips: what lies left of their border counts where the left one is shifted to.
ZENK_WIDE void add_counts(const i32* counts, i32 rows, i32 sign, i32* __restrict sums) {
  for (i32 y = 0; y < rows; ++y) sums[y] += sign * counts[y];
}

// A 1-bit image, column of words by column of words.
class SHEARED {
 public:
  SHEARED(i32 width, i32 height)
      : width_(width),
        height_(height),
        words_(static_cast<std::size_t>(words_for(width)) * height),
        left_(words_.size()),
        counts_(static_cast<std::size_t>(height)) {}

  i32 width() const { return width_; }
  i32 height() const { return height_; }
  u64& word(i32 i, i32 y) { return words_[static_cast<std::size_t>(i) * height_ + y]; }
  // To be called once all words are there.
  void count() {
    for (i32 i = 1; i < words_for(width_); ++i)
      for (i32 y = 0; y < height_; ++y) {
        const std::size_t at = static_cast<std::size_t>(i) * height_ + y;
        left_[at] = static_cast<u16>(left_[at - height_] + count_ink(words_[at - height_]));
      }
  }
  bool is_empty() const {
    return std::ranges::all_of(words_, [](u64 word) { return word == 0; });
  }
  // How much rows differ from the next ones when the image is sheared by an angle.
  f32 sharpness(f32 degrees) {
    find_sums(static_cast<f32>(degrees * std::numbers::pi / 180));
    // Of an image that is nearly all ink, the upper and the lower edge would tell more than its lines.
    const i32 skipped = std::max(std::min(height_ / 10, static_cast<i32>(0.05 * width_)) / 2, 1);
    f32 sum = 0;
    for (i32 y = skipped; y < height_ - skipped; ++y) {
      const f32 difference = static_cast<f32>(sums_[height_ + y] - sums_[height_ + y - 1]);
      sum += difference * difference;
    }
    return sum;
  }

 private:
  // The ink in each row of the sheared image; sums_ has as many rows above and below it.
  void find_sums(f32 angle) {
    sums_.assign(3 * static_cast<std::size_t>(height_), 0);
    const f32 tangent = static_cast<f32>(std::tan(angle)), columns_a_row = std::abs(1 / tangent);
    const i32 sign = angle < 0 ? -1 : 1;
    i32 shift = 0;
    for (i32 x = tangent == 0 ? width_ : static_cast<i32>(columns_a_row / 2); x < width_; ++shift) {
      add_up_to(x, sign * shift, 1);
      add_up_to(x, sign * (shift + 1), -1);
      x = static_cast<i32>(columns_a_row * (shift + 1.5) + 0.5);
    }
    add_up_to(width_, sign * shift, 1);
  }
  void add_up_to(i32 column, i32 shift, i32 sign) {
    if (std::abs(shift) > height_) return;
    const i32 word = std::min(column / 64, words_for(width_) - 1);
    if (column != counted_) {
      const std::size_t at = static_cast<std::size_t>(word) * height_;
      count_up_to(&words_[at], &left_[at], leading_ones(column - 64 * word), height_, counts_.data());
      counted_ = column;
    }
    add_counts(counts_.data(), height_, sign, &sums_[static_cast<std::size_t>(height_ + shift)]);
  }

  i32 width_, height_;
  std::vector<u64> words_;
  std::vector<u16> left_;    // the ink before each word
  std::vector<i32> counts_;  // the ink before a column
  i32 counted_ = -1;         // and which one that is
  std::vector<i32> sums_;
};

// Half as large: ink where one of four pixels is. row_word(i, y) answers word `i` of a row, and 0 beyond its end.
template <class WORD>
SHEARED halved(i32 width, i32 height, WORD row_word) {
  SHEARED half(width / 2, height / 2);
  const i32 words = words_for(half.width());
  const u64 last = leading_ones(half.width() - (words - 1) * 64);
  for (i32 y = 0; y < half.height(); ++y)
    for (i32 i = 0; i < words; ++i) {
      const auto joined = [&](i32 from) {
        const u64 both = row_word(from, 2 * y) | row_word(from, 2 * y + 1);
        return every_second_bit(both | both << 1);
      };
      const u64 word = joined(2 * i) | joined(2 * i + 1) >> 32;
      half.word(i, y) = i + 1 < words ? word : word & last;
    }
  half.count();
  return half;
}

SHEARED halved(const CImage& bits, i32 top, i32 bottom) {
  const i32 words = words_for(bits.width);
  std::vector<u64> rows[2];
  for (std::vector<u64>& row : rows) row.resize(static_cast<std::size_t>(words) + 1);
  return halved(bits.width, bottom - top, [&](i32 i, i32 y) {
    std::vector<u64>& row = rows[y % 2];
    if (i == 0) read_bits(bits.row(top + y), 0, bits.width, row.data());
    return row[static_cast<std::size_t>(i)];
  });
}
SHEARED halved(SHEARED& image) {
  const i32 words = words_for(image.width());
  return halved(image.width(), image.height(), [&](i32 i, i32 y) { return i < words ? image.word(i, y) : 0; });
}

// The sharpest angle of a few; none when it is the first or the last.
std::optional<f32> sweep(SHEARED& image) {
  constexpr i32 ANGLES = static_cast<i32>(2 * RANGE / FIRST_STEP) + 1;
  std::array<f32, ANGLES> sharpness;
  for (i32 i = 0; i < ANGLES; ++i) sharpness[i] = image.sharpness(static_cast<f32>(i) * FIRST_STEP - RANGE);
  const auto best = std::ranges::max_element(sharpness) - sharpness.begin();
  if (best == 0 || best == ANGLES - 1) return std::nullopt;
  return static_cast<f32>(best) * FIRST_STEP - RANGE;
}

// Halves the step around the sharpest angle until it no longer matters.
LINE_LEAN search_around(SHEARED& image, f32 degrees) {
  f32 left = image.sharpness(degrees - FIRST_STEP), best = image.sharpness(degrees);
  f32 right = image.sharpness(degrees + FIRST_STEP), least = std::min({left, best, right});
  for (f32 step = FIRST_STEP / 2; step >= LAST_STEP; step /= 2) {
    const f32 near_left = image.sharpness(degrees - step), near_right = image.sharpness(degrees + step);
    least = std::min({least, near_left, near_right});
    if (near_left >= std::max(best, near_right)) {
      right = best, best = near_left, degrees -= step;
    } else if (best >= near_right) {
      left = near_left, right = near_right;
    } else {
      left = best, best = near_right, degrees += step;
    }
  }
  // A few pixels of paper in solid ink are as sharp at no angle as at any other.
  const f32 width = static_cast<f32>(image.width()), height = static_cast<f32>(image.height());
  const bool has_lines = least > 2e-6f * width * width * height;
  const bool is_sure = has_lines && best >= LEAST_SHARPNESS && std::abs(degrees) <= RANGE - FIRST_STEP;
  return {degrees, is_sure ? best / least : 0};
}

}  // namespace

LINE_LEAN find_line_lean(const CImage& bits, i32 top, i32 bottom) {
  constexpr i32 SMALLEST = 8;  // pixels: a quarter of it must still have rows
  if (bits.empty() || std::min(bits.width, bottom - top) < SMALLEST) return {};
  SHEARED half = halved(bits, top, bottom);
  if (half.is_empty()) return {};
  SHEARED quarter = halved(half);
  const std::optional<f32> degrees = sweep(quarter);
  return degrees ? search_around(half, *degrees) : LINE_LEAN{};
}

}  // namespace zenk
