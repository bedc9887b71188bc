#include "host/scan/pale_dots.h"

#include <algorithm>
#include <cstdlib>
#include <utility>
#include <vector>

#include "host/base/wide_code.h"
#include "host/image/image_depth.h"
#include "host/scan/cell_maps.h"

namespace zenk {
namespace {

struct DOT {
  tagRECT box;
  std::vector<I2COORD> pixels;
};

// What is larger is no dot; a comma is half as tall again as it is wide.
struct LARGEST {
  i32 width, height;

  explicit LARGEST(i32 resolution) : width(std::max(resolution / 25, 4)), height(3 * width / 2) {}
  bool holds(const tagRECT& box) const { return box.width() <= width && box.height() <= height; }
};

// --- Dots in the greys ---

ZENK_WIDE void find_limits(const u8* paper, i32 width, f32 depth, u8* __restrict limits) {
  for (i32 x = 0; x < width; ++x) limits[x] = static_cast<u8>((1 - depth) * paper[x]);
}

// The limits of those pixels that are darker than all around them; of equal neighbours the first is. Others get 0.
ZENK_WIDE void keep_darkest(const u8* above, const u8* row, const u8* below, const u8* limits, i32 width,
                            u8* __restrict kept) {
  const auto darker = [](u8 a, u8 b) { return a < b ? a : b; };
  kept[0] = kept[width - 1] = 0;
  for (i32 x = 1; x < width - 1; ++x) {
    const u8 before = darker(darker(above[x - 1], above[x]), darker(above[x + 1], row[x - 1]));
    const u8 behind = darker(darker(below[x - 1], below[x]), darker(below[x + 1], row[x + 1]));
    const u8 is_darkest = static_cast<u8>(-((before > row[x]) & (behind >= row[x])));
    kept[x] = limits[x] & is_darkest;
  }
}

// Finds what is paler than ink, and stands alone.
class DOT_SEARCH {
 public:
  DOT_SEARCH(const CImage& grey, const GREY_CELLS& cells, const CImage& bits, i32 resolution)
      : grey_(grey),
        cells_(cells),
        bits_(bits),
        largest_(resolution),
        seen_(static_cast<std::size_t>((2 * largest_.height + 1) * (2 * largest_.height + 1))) {}

  // Nothing where there are so many that they are grain.
  std::vector<DOT> run() {
    constexpr f32 LEAST_DEPTH = 0.16f, TO_ROUGHNESS = 4;  // of most letters' depth, and of the grain's
    constexpr std::size_t MANY = 300;
    const f32 depth = std::max(LEAST_DEPTH * cells_.print, TO_ROUGHNESS * cells_.roughness);
    const i32 columns = cells_.paper.width;
    std::vector<u8> limits(static_cast<std::size_t>(columns)), row_limits(room_for_cells(columns, cells_.size));
    std::vector<u8> kept(static_cast<std::size_t>(grey_.width)), dark(static_cast<std::size_t>(bits_.stride));
    for (i32 y = 1; y + 1 < grey_.height && dots_.size() <= MANY; ++y) {
      if (y == 1 || y % cells_.size == 0) {
        find_limits(cells_.paper.row(y / cells_.size), columns, depth, limits.data());
        spread_cells(limits.data(), columns, cells_.size, row_limits.data());
      }
      keep_darkest(grey_.row(y - 1), grey_.row(y), grey_.row(y + 1), row_limits.data(), grey_.width, kept.data());
      write_ink(grey_.row(y), kept.data(), grey_.width, dark.data());
      const u8* const ink = bits_.row(y);
      for (i32 byte = 0; byte < bits_.stride; ++byte)
        for (i32 pale = dark[byte] & ~ink[byte], x = 8 * byte; pale & 0xff; pale <<= 1, ++x)
          if (pale & 0x80) grow_from(x, y);
    }
    return dots_.size() > MANY ? std::vector<DOT>() : std::move(dots_);
  }

 private:
  // The dot is what hangs together around its darkest pixel, and is at least half as dark.
  void grow_from(i32 x, i32 y) {
    const i32 limit = (cells_.paper.row(y / cells_.size)[x / cells_.size] + grey_.row(y)[x]) / 2;
    const i32 side = 2 * largest_.height + 1, left = x - largest_.height, top = y - largest_.height;
    std::ranges::fill(seen_, u8{0});
    seen_[seen_.size() / 2] = 1;
    pixels_.assign(1, {static_cast<i16>(x), static_cast<i16>(y)});
    tagRECT box{x, y, x + 1, y + 1};
    for (std::size_t next = 0; next < pixels_.size(); ++next) {
      const I2COORD at = pixels_[next];
      if (at.x < 1 || at.y < 1 || at.x + 1 >= grey_.width || at.y + 1 >= grey_.height) return;
      for (i32 row = at.y - 1; row <= at.y + 1; ++row)
        for (i32 column = at.x - 1; column <= at.x + 1; ++column) {
          u8& seen = seen_[static_cast<std::size_t>((row - top) * side + column - left)];
          if (seen || grey_.row(row)[column] >= limit) continue;
          seen = 1;
          box = {std::min(box.left, column), std::min(box.top, row), std::max(box.right, column + 1),
                 std::max(box.bottom, row + 1)};
          const bool is_ink = bits_.row(row)[column / 8] << column % 8 & 0x80;
          if (is_ink || !largest_.holds(box)) return;
          pixels_.push_back({static_cast<i16>(column), static_cast<i16>(row)});
        }
    }
    if (box.width() > 1 && box.height() > 1) dots_.push_back({box, pixels_});
  }

  const CImage& grey_;
  const GREY_CELLS& cells_;
  const CImage& bits_;
  LARGEST largest_;
  std::vector<I2COORD> pixels_;
  std::vector<u8> seen_;  // in the square around the darkest pixel
  std::vector<DOT> dots_;
};

// --- Where lines have points ---

class LINE_POINTS {
 public:
  LINE_POINTS(const std::vector<tagRECT>& pieces, const std::vector<DOT>& pale, i32 resolution)
      : tallest_(resolution / 4) {
    const LARGEST largest(resolution);
    for (const DOT& dot : pale) dots_.push_back(dot.box);
    for (const tagRECT& box : pieces)
      if (largest.holds(box))
        dots_.push_back(box);
      else if (box.height() > resolution / 25 && box.height() <= tallest_ && box.width() <= 2 * tallest_)
        letters_.push_back(box);
    std::ranges::sort(dots_, {}, &tagRECT::left);
    std::ranges::sort(letters_, {}, &tagRECT::left);
  }

  // Whether the dot stands close behind a letter, at its foot, or is one of a colon's.
  bool has(const tagRECT& dot) const {
    constexpr f32 CLOSE = 0.7f, BESIDE_COLON = 1.3f;  // letter heights; a blank may stand between
    constexpr i32 ASIDE = 2;                          // pixels
    const auto is_behind = [&dot](const tagRECT& letter) { return letter.right <= dot.left + ASIDE; };
    if (is_at_foot(dot, CLOSE, is_behind)) return true;
    const i32 middle = dot.left + dot.right;
    auto other = std::ranges::lower_bound(dots_, dot.left - dot.width() - 2 * ASIDE, {}, &tagRECT::left);
    for (; other != dots_.end() && other->left < dot.right; ++other) {
      const tagRECT &upper = other->top < dot.top ? *other : dot, &lower = other->top < dot.top ? dot : *other;
      if (std::abs(other->left + other->right - middle) > 2 * ASIDE + 1 || upper.bottom >= lower.top) continue;
      const i32 rise = lower.bottom - upper.bottom;
      const auto fits = [rise](const tagRECT& letter) {
        return 4 * rise >= letter.height() && 5 * rise <= 4 * letter.height();
      };
      if (is_at_foot(lower, BESIDE_COLON, fits)) return true;
    }
    return false;
  }

 private:
  // Whether a letter of which `test` holds ends where the dot does, and is no farther off than so many of its heights.
  template <class F>
  bool is_at_foot(const tagRECT& dot, f32 reach, F&& test) const {
    auto letter = std::ranges::lower_bound(letters_, dot.left - 3 * tallest_, {}, &tagRECT::left);
    for (; letter != letters_.end() && letter->left < dot.right + 2 * tallest_; ++letter) {
      const i32 height = letter->height(), gap = std::max(dot.left - letter->right, letter->left - dot.right);
      if (std::abs(dot.bottom - letter->bottom) <= std::max(height / 8, 2) && 3 * dot.height() < height &&
          static_cast<f32>(gap) <= reach * static_cast<f32>(height) && test(*letter))
        return true;
    }
    return false;
  }

  i32 tallest_;                          // letter
  std::vector<tagRECT> dots_, letters_;  // in the order of their left edges
};

// No smaller than a full stop, or it would go with the dust.
void draw(const DOT& dot, i32 resolution, CImage& bits) {
  const i32 least = (resolution + 74) / 75, more_x = dot.box.width() < least, more_y = dot.box.height() < least;
  for (const I2COORD& at : dot.pixels)
    for (i32 y = at.y; y <= at.y + more_y; ++y)
      for (i32 x = at.x; x <= at.x + more_x; ++x) bits.row(y)[x / 8] |= static_cast<u8>(0x80 >> x % 8);
}

}  // namespace

bool restore_pale_dots(const CImage& grey, const GREY_CELLS& cells, i32 resolution, MENDED_INK& ink) {
  constexpr f32 PALE_PRINT = 0.65f;  // whose letters are as pale as dirt
  constexpr std::ptrdiff_t CHANCE = 10;
  if (cells.print < PALE_PRINT) return true;
  std::vector<DOT> dots = DOT_SEARCH(grey, cells, ink.bits(), resolution).run();
  if (dots.empty()) return true;
  const LINE_POINTS points(ink.pieces(), dots, resolution);
  const std::ptrdiff_t all = std::ssize(dots);
  std::erase_if(dots, [&points](const DOT& dot) { return !points.has(dot.box); });
  if (CHANCE * std::ssize(dots) < all) return true;  // of so many specks, one lies where a point may be
  for (const DOT& dot : dots) draw(dot, resolution, ink.change());
  return true;
}

}  // namespace zenk
