#include "host/scan/hairlines.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "host/base/bit_rows.h"
#include "host/base/wide_code.h"
#include "host/image/image_depth.h"
#include "host/image/image_ops.h"
#include "host/image/ink_labels.h"
#include "host/scan/cell_maps.h"
#include "host/scan/dashes.h"

namespace zenk {
namespace {

constexpr i32 REACH = 100;  // paper shows on both sides of a hairline within a 100th of an inch

// Shares of the contrast between paper and ink, and of the paper's grey, which is never quite even: the least, and how
// much more where the sheet is rough.
constexpr f32 LEAST_DEPTH = 0.2f;   // by which a hairline is darker than the paper
constexpr f32 LEAST_RIDGE = 0.12f;  // and than what is on both sides of it
constexpr f32 LEAST_ROUGHNESS = 0.04f, TO_ROUGHNESS = 2;
constexpr f32 PRINTED = 0.12f;  // the least contrast where something is printed, as a share of the paper's grey

// --- Where hairlines are ---

ZENK_WIDE void find_limits(const u8* paper, const u8* ink, i32 width, f32 roughness, u8* __restrict depth,
                           u8* __restrict ridge) {
  for (i32 x = 0; x < width; ++x) {
    const f32 white = paper[x], contrast = white - ink[x], rough = roughness * white;
    const bool is_printed = contrast > PRINTED * white;
    depth[x] = static_cast<u8>(is_printed ? white - std::max(LEAST_DEPTH * contrast, rough) : 0);
    ridge[x] = static_cast<u8>(is_printed ? std::max(LEAST_RIDGE * contrast, rough) : 0);
  }
}

// What a hairline must be like in each column of a row of cells. A depth of 0 lets none through.
class ROW_LIMITS {
 public:
  std::vector<u8> depth, ridge;

  explicit ROW_LIMITS(const GREY_CELLS& cells)
      : depth(room_for_cells(cells.paper.width, cells.size)),
        ridge(depth.size()),
        cells_(cells),
        depths_(static_cast<std::size_t>(cells.paper.width)),
        ridges_(depths_.size()) {}

  // False when nothing is printed there.
  bool take_row(i32 row) {
    const i32 columns = cells_.paper.width;
    const f32 roughness = std::max(LEAST_ROUGHNESS, TO_ROUGHNESS * cells_.roughness);
    find_limits(cells_.paper.row(row), cells_.ink.row(row), columns, roughness, depths_.data(), ridges_.data());
    if (std::ranges::none_of(depths_, [](u8 limit) { return limit > 0; })) return false;
    spread_cells(depths_.data(), columns, cells_.size, depth.data());
    spread_cells(ridges_.data(), columns, cells_.size, ridge.data());
    return true;
  }

 private:
  const GREY_CELLS& cells_;
  std::vector<u8> depths_, ridges_;  // of the cells
};

// A row of pixels with those that lie `reach` and, aslant, `near` rows above and below it.
struct ROWS_AROUND {
  const u8 *here, *above, *below, *near_above, *near_below;
  i32 reach, near;

  ROWS_AROUND(const CImage& grey, i32 y, i32 far_off, i32 aslant)
      : here(grey.row(y)),
        above(grey.row(y - far_off)),
        below(grey.row(y + far_off)),
        near_above(grey.row(y - aslant)),
        near_below(grey.row(y + aslant)),
        reach(far_off),
        near(aslant) {}
};

// The grey below which each pixel is a part of a hairline.
ZENK_WIDE void limit_row(const ROWS_AROUND rows, const u8* depth, const u8* ridge, i32 from, i32 to,
                         u8* __restrict limits) {
  const auto lower = [](u8 a, u8 b) { return a < b ? a : b; };
  const auto higher = [](u8 a, u8 b) { return a > b ? a : b; };
  for (i32 x = from; x < to; ++x) {
    const u8 level = lower(rows.here[x - rows.reach], rows.here[x + rows.reach]);
    const u8 upright = lower(rows.above[x], rows.below[x]);
    const u8 falling = lower(rows.near_above[x - rows.near], rows.near_below[x + rows.near]);
    const u8 rising = lower(rows.near_above[x + rows.near], rows.near_below[x - rows.near]);
    const u8 beside = higher(higher(level, upright), higher(falling, rising));
    limits[x] = lower(depth[x], static_cast<u8>(higher(beside, ridge[x]) - ridge[x]));
  }
}

// Pixels that are darker than those on both sides, in one of four directions. The eyes of letters never are.
bool find_ridges(const CImage& grey, const GREY_CELLS& cells, i32 resolution, CImage& ridges) {
  constexpr i32 MARGIN = 16;  // columns; a multiple of 8
  const i32 reach = std::clamp((resolution + REACH / 2) / REACH, 1, MARGIN);
  const i32 aslant = std::max((reach * 7 + 5) / 10, 1);
  if (!ridges.Create(grey.width, grey.height, 1)) return false;
  const i32 end = (grey.width - reach) / MARGIN * MARGIN;
  if (end <= MARGIN) return true;
  ROW_LIMITS row_limits(cells);
  std::vector<u8> limits(static_cast<std::size_t>(grey.width));
  for (i32 row = 0; row < cells.paper.height; ++row) {
    if (!row_limits.take_row(row)) continue;
    const i32 bottom = std::min((row + 1) * cells.size, grey.height - reach);
    for (i32 y = std::max(row * cells.size, reach); y < bottom; ++y) {
      limit_row({grey, y, reach, aslant}, row_limits.depth.data(), row_limits.ridge.data(), MARGIN, end, limits.data());
      write_ink(grey.row(y) + MARGIN, limits.data() + MARGIN, end - MARGIN, ridges.row(y) + MARGIN / 8);
    }
  }
  return true;
}

// --- Where they are needed ---

// Counts the pieces of ink that have the size and the shape of most letters, by areas of the page. Stems that have lost
// their hairlines are too narrow, and letters that have run together are too wide.
class LETTER_COUNT {
 public:
  LETTER_COUNT(const CImage& page, i32 resolution)
      : area_(std::max(resolution, 1)),
        least_(resolution / 25),
        most_(resolution / 4),
        columns_(page.width / area_ + 1),
        rows_(page.height / area_ + 1),
        before_(static_cast<std::size_t>(columns_) * rows_),
        after_(before_.size()) {}

  void count(const std::vector<tagRECT>& before, const std::vector<tagRECT>& after) {
    count(before, before_);
    count(after, after_);
  }

  // Calls use(area) for each one where the hairlines have made so many letters out of pieces.
  template <class F>
  void for_each_broken(F use) const {
    constexpr i32 FEW = 2, SHARE = 5;  // letters, and one of so many
    for (i32 y = 0; y < rows_; ++y)
      for (i32 x = 0; x < columns_; ++x) {
        const i32 letters = around(before_, x, y);
        if (SHARE * (around(after_, x, y) - letters) > letters + FEW)
          use(tagRECT{x * area_, y * area_, (x + 1) * area_, (y + 1) * area_});
      }
  }

 private:
  void count(const std::vector<tagRECT>& pieces, std::vector<i32>& letters) const {
    for (const tagRECT& box : pieces) {
      const i32 width = box.width(), height = box.height();
      const bool is_letter = height >= least_ && height <= most_ && 2 * width >= height && 4 * width <= 5 * height;
      if (is_letter) ++letters[static_cast<std::size_t>(box.top / area_ * columns_ + box.left / area_)];
    }
  }
  // In the area and those beside it: one alone may hold a few words.
  i32 around(const std::vector<i32>& letters, i32 x, i32 y) const {
    i32 sum = 0;
    for (i32 row = std::max(y - 1, 0); row <= std::min(y + 1, rows_ - 1); ++row)
      for (i32 column = std::max(x - 1, 0); column <= std::min(x + 1, columns_ - 1); ++column)
        sum += letters[static_cast<std::size_t>(row * columns_ + column)];
    return sum;
  }

  i32 area_, least_, most_, columns_, rows_;  // pixels; areas
  std::vector<i32> before_, after_;
};

// --- Dashes and slashes ---

// What neither is ink nor touches any.
bool leave_out_ink(const CImage& bits, const CImage& thin, CImage& strokes) {
  if (!strokes.Create(thin.width, thin.height, thin.x_res, thin.y_res, 1)) return false;
  const std::size_t words = static_cast<std::size_t>(words_for(thin.width));
  std::vector<u64> above(words + 2), ink(words + 2), below(words + 2), row(words);  // with a word of paper on each side
  const auto read_ink = [&](i32 y, std::vector<u64>& to) {
    if (y < bits.height)
      read_bits(bits.row(y), 0, bits.width, to.data() + 1);
    else
      std::ranges::fill(to, 0);
  };
  read_ink(0, below);
  for (i32 y = 0; y < thin.height; ++y) {
    std::swap(above, ink), std::swap(ink, below);
    read_ink(y + 1, below);
    read_bits(thin.row(y), 0, thin.width, row.data());
    const auto column = [&](std::size_t i) { return above[i] | ink[i] | below[i]; };
    u64 left = 0, here = column(1);
    for (std::size_t i = 0; i < words; ++i) {
      const u64 right = column(i + 2);
      row[i] &= ~(here | here >> 1 | here << 1 | left << 63 | right >> 63);
      left = here, here = right;
    }
    write_bits(strokes.row(y), 0, thin.width, row.data());
  }
  return true;
}

// Dashes and slashes may be as thin as hairlines. They stand between letters, and touch some.
bool find_thin_marks(const CImage& thin, const CImage& bits, i32 resolution, std::vector<tagRECT>& marks) {
  CImage strokes;
  if (!leave_out_ink(bits, thin, strokes)) return false;
  for (const tagRECT& box : INK_LABELS::boxes_of(strokes))
    if (is_dash_between_letters(box, bits, resolution) || is_slash_between_letters(box, bits, resolution))
      marks.push_back(box);
  return true;
}

bool mend_broken_letters(const INK_LABELS& whole, i32 resolution, MENDED_INK& ink) {
  LETTER_COUNT letters(ink.bits(), resolution);
  letters.count(ink.pieces(), whole.boxes());
  std::vector<tagRECT> broken;
  letters.for_each_broken([&broken](const tagRECT& area) { broken.push_back(area); });
  CImage mended;
  if (broken.empty()) return true;
  if (!whole.draw(mended)) return false;
  for (const tagRECT& area : broken)
    ink.change().CopyRect(mended, &area, {static_cast<i16>(area.left), static_cast<i16>(area.top)});
  return true;
}

}  // namespace

bool restore_hairlines(const CImage& grey, const GREY_CELLS& cells, i32 resolution, bool everywhere, MENDED_INK& ink) {
  CImage thin;
  if (!find_ridges(grey, cells, resolution, thin) || OrImgs(thin, ink.bits())) return false;
  const INK_LABELS whole(thin, &ink.bits());  // what hangs together with no ink is dirt, but for dashes and slashes
  std::vector<tagRECT> marks;
  if (!find_thin_marks(thin, ink.bits(), resolution, marks)) return false;
  if (!(everywhere ? whole.draw(ink.change()) : mend_broken_letters(whole, resolution, ink))) return false;
  for (const tagRECT& box : marks)
    ink.change().CopyRect(thin, &box, {static_cast<i16>(box.left), static_cast<i16>(box.top)});
  return true;
}

}  // namespace zenk
