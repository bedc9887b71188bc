#include "Engine/pparse/dust_removal.h"

#include <algorithm>
#include <vector>

namespace zenk {

namespace {

constexpr i32 SQUARES_PER_INCH = 50;

// Counts over the page, in tiles of so many squares.
struct TILE_COUNTS {
  TILE_COUNTS(i32 columns, i32 rows, i32 tile_size)
      : size(tile_size),
        across((columns + size - 1) / size),
        counts(static_cast<std::size_t>(across) * static_cast<std::size_t>((rows + size - 1) / size)) {}
  i32& at(I2COORD square) { return counts[static_cast<std::size_t>(square.y / size * across + square.x / size)]; }

  i32 size, across;
  std::vector<i32> counts;
};

// The page in squares of a fiftieth of an inch, about the distance between an i and its dot.
class PAPER {
 public:
  PAPER(i32 width, i32 height, i32 resolution)
      : square_(std::max(resolution / SQUARES_PER_INCH, 1)),
        columns_(width / square_ + 1),
        rows_(height / square_ + 1),
        printed_(static_cast<std::size_t>(columns_) * static_cast<std::size_t>(rows_)) {}

  I2COORD square_of(const POLY_BASE& speck) const {
    return {clamp_i16(std::clamp(speck.box.x0 / square_, 0, columns_ - 1)),
            clamp_i16(std::clamp(speck.box.y0 / square_, 0, rows_ - 1))};
  }
  bool is_blank(I2COORD square) const {
    return !printed_[static_cast<std::size_t>(square.y) * static_cast<std::size_t>(columns_) +
                     static_cast<std::size_t>(square.x)];
  }
  // Marks what the box touches, and one square more around it.
  void print(const I2BOX& box) {
    const i32 left = std::max(box.x0 / square_ - 1, 0), right = std::min(box.x1 / square_ + 2, columns_);
    const i32 top = std::max(box.y0 / square_ - 1, 0), bottom = std::min(box.y1 / square_ + 2, rows_);
    for (i32 y = top; y < bottom && left < right; ++y)
      std::fill_n(printed_.begin() + static_cast<std::ptrdiff_t>(y) * columns_ + left, right - left, 1);
  }

  // How many specks there are to the square inch, so that three quarters of the blank paper have as many or more.
  i32 dust(const std::vector<POLY_BASE*>& specks) const {
    TILE_COUNTS blank(columns_, rows_, SQUARES_PER_INCH), specks_in(columns_, rows_, SQUARES_PER_INCH);
    for (i32 y = 0; y < rows_; ++y)
      for (i32 x = 0; x < columns_; ++x) {
        const I2COORD square{clamp_i16(x), clamp_i16(y)};
        blank.at(square) += is_blank(square);
      }
    for (const POLY_BASE* speck : specks)
      if (const I2COORD square = square_of(*speck); is_blank(square)) ++specks_in.at(square);
    std::vector<i32> dust;
    for (std::size_t i = 0; i < blank.counts.size(); ++i)
      if (blank.counts[i] >= SQUARES_PER_INCH * SQUARES_PER_INCH / 4)
        dust.push_back(
            static_cast<i32>(i64{specks_in.counts[i]} * SQUARES_PER_INCH * SQUARES_PER_INCH / blank.counts[i]));
    if (dust.empty()) return 0;
    const auto quarter = dust.begin() + static_cast<std::ptrdiff_t>(dust.size() / 4);
    std::ranges::nth_element(dust, quarter);
    return *quarter;
  }

  // Takes out of the list what stands near letters, or as close together as the dots of a picture.
  void keep_print(std::vector<POLY_BASE*>& specks, i32 dust) const {
    constexpr i32 TILE = SQUARES_PER_INCH / 10;
    const i32 many = 3 * dust / 100 + 6;  // on a tenth of an inch
    TILE_COUNTS specks_in(columns_, rows_, TILE);
    for (const POLY_BASE* speck : specks) ++specks_in.at(square_of(*speck));
    std::erase_if(specks, [&](const POLY_BASE* speck) {
      const I2COORD square = square_of(*speck);
      return !is_blank(square) || specks_in.at(square) > many;
    });
  }

 private:
  i32 square_, columns_, rows_;
  std::vector<u8> printed_;
};

}  // namespace

bool remove_dust(POLY_LIST& tree, i32 width, i32 height, i32 resolution) {
  constexpr i32 DUSTY = 5;             // specks to the square inch
  constexpr i32 SPECKS_PER_INCH = 75;  // the largest, side by side
  const i32 largest = std::max(resolution * resolution / (SPECKS_PER_INCH * SPECKS_PER_INCH), 1);
  PAPER paper(width, height, resolution);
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
