#include "Engine/pparse/clumps/dust_removal.h"

#include <algorithm>
#include <vector>

namespace zenk {

namespace {

constexpr i32 COLUMNS_PER_INCH = 100, ROWS_PER_INCH = 50;

// Counts over the page, in tiles of so many columns and rows.
struct TILE_COUNTS {
  TILE_COUNTS(I2COORD page, I2COORD tile_size)
      : tile(tile_size),
        across((page.x + tile.x - 1) / tile.x),
        counts(static_cast<std::size_t>(across) * static_cast<std::size_t>((page.y + tile.y - 1) / tile.y)) {}
  i32& at(I2COORD cell) { return counts[cell.y / tile.y * across + cell.x / tile.x]; }

  I2COORD tile;
  i32 across;
  std::vector<i32> counts;
};

// The page in cells, which know whether a letter stands there or next to them.
class PAPER {
 public:
  PAPER(i32 width, i32 height, i32 resolution, bool runs_both_ways)
      : runs_both_ways_(runs_both_ways),
        cell_width_(std::max(resolution / COLUMNS_PER_INCH, 1)),
        cell_height_(std::max(resolution / ROWS_PER_INCH, 1)),
        size_{clamp_i16(width / cell_width_ + 1), clamp_i16(height / cell_height_ + 1)},
        printed_(static_cast<std::size_t>(size_.x) * static_cast<std::size_t>(size_.y)) {}

  // Full stops, accents and the dots of letters stand within half the height of a letter. Of large letters they are no
  // specks.
  void print(const I2BOX& letter) {
    constexpr i32 MOST_CELLS = 3;  // rows
    const i32 height = runs_both_ways_ ? std::max(letter.width(), letter.height()) : letter.height();
    const i32 near = std::min(height / 2, MOST_CELLS * cell_height_);
    const i32 left = std::max((letter.x0 - near) / cell_width_ - 1, 0);
    const i32 right = std::min<i32>((letter.x1 + near) / cell_width_ + 2, size_.x);
    const i32 top = std::max((letter.y0 - near) / cell_height_ - 1, 0);
    const i32 bottom = std::min<i32>((letter.y1 + near) / cell_height_ + 2, size_.y);
    for (i32 y = top; y < bottom && left < right; ++y) std::fill_n(row(y) + left, right - left, 1);
  }

  // How many specks there are to the square inch, so that three quarters of the blank paper have as many or more.
  i32 dust(const std::vector<POLY_BASE*>& specks) {
    constexpr i32 CELLS = COLUMNS_PER_INCH * ROWS_PER_INCH;
    TILE_COUNTS printed(size_, {COLUMNS_PER_INCH, ROWS_PER_INCH}), specks_in = printed;
    for (i32 y = 0; y < size_.y; ++y)
      for (i32 x = 0; x < size_.x; x += COLUMNS_PER_INCH)
        printed.at({clamp_i16(x), clamp_i16(y)}) +=
            static_cast<i32>(std::count(row(y) + x, row(y) + std::min<i32>(x + COLUMNS_PER_INCH, size_.x), u8{1}));
    for (const POLY_BASE* speck : specks)
      if (const I2COORD cell = cell_of(*speck); is_blank(cell)) ++specks_in.at(cell);
    std::vector<i32> dust;
    for (std::size_t i = 0; i < printed.counts.size(); ++i)
      if (const i32 blank = CELLS - printed.counts[i]; blank >= CELLS / 4)
        dust.push_back(static_cast<i32>(i64{specks_in.counts[i]} * CELLS / blank));
    if (dust.empty()) return 0;
    const auto quarter = dust.begin() + static_cast<std::ptrdiff_t>(dust.size() / 4);
    std::ranges::nth_element(dust, quarter);
    return *quarter;
  }

  // Takes out of the list what stands near letters, or as close together as the dots of a leader or a picture.
  void keep_print(std::vector<POLY_BASE*>& specks, i32 dust) {
    const i32 many = 3 * dust / 100 + 2;  // on a tenth of an inch, squared
    TILE_COUNTS specks_in(size_, {COLUMNS_PER_INCH / 10, ROWS_PER_INCH / 10});
    for (const POLY_BASE* speck : specks) ++specks_in.at(cell_of(*speck));
    std::erase_if(specks, [&](const POLY_BASE* speck) {
      const I2COORD cell = cell_of(*speck);
      return !is_blank(cell) || specks_in.at(cell) > many;
    });
  }

 private:
  u8* row(i32 y) { return printed_.data() + static_cast<std::ptrdiff_t>(y) * size_.x; }
  bool is_blank(I2COORD cell) { return !row(cell.y)[cell.x]; }
  I2COORD cell_of(const POLY_BASE& speck) const {
    return {clamp_i16(std::clamp(speck.box.x0 / cell_width_, 0, size_.x - 1)),
            clamp_i16(std::clamp(speck.box.y0 / cell_height_, 0, size_.y - 1))};
  }

  bool runs_both_ways_;           // a letter may lie on its side
  i32 cell_width_, cell_height_;  // pixels
  I2COORD size_;                  // cells
  std::vector<u8> printed_;
};

}  // namespace

bool remove_dust(POLY_LIST& tree, i32 width, i32 height, i32 resolution, bool runs_both_ways) {
  constexpr i32 DUSTY = 5;             // specks to the square inch
  constexpr i32 SPECKS_PER_INCH = 50;  // the largest, side by side
  const i32 largest = std::max(resolution * resolution / (SPECKS_PER_INCH * SPECKS_PER_INCH), 1);
  PAPER paper(width, height, resolution, runs_both_ways);
  std::vector<POLY_BASE*> specks;
  for (POLY_BASE* top : tree)
    poly_tree_visit(*top, [&](POLY_BASE& node) {
      if (node.kind != POLYT_STEP || node.area <= 0) return;
      if (node.area <= largest && node.children.empty() && !poly_test_flag(node, POLY_PART_OF_LINE))
        specks.push_back(&node);
      else if (node.box.width() <= resolution && node.box.height() <= resolution)
        paper.print(node.box);
    });
  const i32 dust = paper.dust(specks);
  if (dust < DUSTY) return false;
  paper.keep_print(specks, dust);
  for (POLY_BASE* speck : specks) {
    (speck->parent ? speck->parent->children : tree).unlink(speck);
    delete speck;
  }
  return !specks.empty();
}

}  // namespace zenk
