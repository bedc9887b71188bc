// The blocks of a level as a reader sees them, and how they stand to each other: side by side, one below the other, in
// rows and in columns.
#pragma once

#include <algorithm>
#include <cstddef>
#include <utility>
#include <vector>

#include "Core/ocrclass/records/region.h"
#include "host/base/geometry.h"
#include "host/base/merging_sets.h"
#include "host/base/types.h"

namespace zenk {

inline constexpr std::size_t MANY_BLOCKS = 500;  // more of them are only parted into columns and rows,
inline constexpr std::size_t TOO_MANY = 3000;    // and still more only go from top to bottom
inline constexpr int MOST_DIVISIONS = 64;        // one inside the other

struct BLOCK {
  I2BOX box;
  POLY_REGN* region = nullptr;  // null: a rule line, which divides like a heading; or a frame
  bool is_picture = false;      // or belongs to one
  bool is_insert = false;       // text flows past it, though it stands among the texts for want of a place
  bool runs_down = false;       // its lines do, one on the left of the other
  bool runs_up = false;         // one on the right of the other
  i32 letter_height = 0;        // the typical one; 0 not known
  std::size_t letters = 0;
  bool is_prose = true;                 // lines that fill their column; also when nothing is known of them
  std::vector<POLY_REGN*> framed = {};  // what stands in a frame, in its own order
};
using BLOCKS = std::vector<BLOCK>;

// Two blocks side by side, with nothing in between.
struct NEIGHBOURS {
  const BLOCK* left;
  const BLOCK* right;
};

// A block and two neighbours that it reaches over, by their places in the text.
struct REACH {
  std::size_t block, left, right;
};

I2BOX bounds_of(const BLOCKS& blocks);
bool has_larger_letters(const BLOCK& a, const BLOCK& b);
// Captions in another face may look a little larger, too.
bool has_much_larger_letters(const BLOCK& a, const BLOCK& b);
inline i32 middle_row(const I2BOX& box) { return (box.y0 + box.y1) / 2; }
// Side by side from left to right, else from top to bottom.
i32 compare_position(const I2BOX& a, const I2BOX& b);

// A number for each block, rising from left to right or from top to bottom.
struct PARTS {
  std::vector<i32> numbers;
  i32 count = 0;

  i32 operator[](std::size_t i) const { return numbers[i]; }
  std::vector<BLOCKS> split(const BLOCKS& blocks) const {
    std::vector<BLOCKS> parts(static_cast<std::size_t>(count));
    for (std::size_t i = 0; i < blocks.size(); ++i) parts[numbers[i]].push_back(blocks[i]);
    return parts;
  }
};

// Boxes of slanted or ragged text reach a little into each other; their blocks still stand apart.
class PLACES {
 public:
  explicit PLACES(const I2BOX& level)
      : level_(level), slack_(std::max(level.width(), level.height()) / 128), line_height_(level.height() / 40) {}

  const I2BOX& level() const { return level_; }
  i32 slack() const { return slack_; }
  bool share_columns(const I2BOX& a, const I2BOX& b) const {
    return a.h_overlap(b) > std::min(slack_, std::min(a.width(), b.width()) / 4);
  }
  bool share_rows(const I2BOX& a, const I2BOX& b) const {
    return a.v_overlap(b) > std::min(slack_, std::min(a.height(), b.height()) / 4);
  }
  bool is_one_line(const I2BOX& box) const { return box.height() <= line_height_; }

  // Reaches into the columns of both, or stands between them like a page number or a short heading.
  bool reaches_over(const I2BOX& box, const NEIGHBOURS& pair) const {
    const I2BOX &left = pair.left->box, &right = pair.right->box;
    if (box.x1 <= left.x1 || box.x0 >= right.x0) return false;
    if (share_columns(box, left) && share_columns(box, right)) return true;
    const i32 narrow = std::min(left.width(), right.width()) / 2;
    const i32 in_left = left.x1 - box.x0, in_right = box.x1 - right.x0;
    return box.width() <= narrow && right.x0 - left.x1 <= narrow && 4 * std::max(in_left, in_right) <= 3 * box.width();
  }
  // Stands right above or below an insert and is no wider: its caption, or the rule line of a table.
  bool belongs_to(const I2BOX& box, const I2BOX& insert) const {
    return box.x0 >= insert.x0 - slack_ && box.x1 <= insert.x1 + slack_ && -box.v_overlap(insert) <= 2 * slack_;
  }

  // None on a level of very many blocks.
  std::vector<NEIGHBOURS> neighbours(const BLOCKS& text) const;
  std::vector<REACH> reaches(const BLOCKS& text, const std::vector<NEIGHBOURS>& pairs) const;
  // What stands beside one of the frames is one row.
  PARTS rows_of(const BLOCKS& text, const BLOCKS& frames = {}) const;
  // What reaches over two blocks holds them together, also when it shares the columns of neither.
  PARTS columns_of(const BLOCKS& text, const std::vector<REACH>& over = {}) const;

 private:
  I2BOX level_;
  i32 slack_, line_height_;
};

// Calls use(place of the block, pair) for each block that stands at the gap between two neighbours, or over it: those
// that reach to where the gap begins, and those that begin in it.
template <class F>
void for_blocks_at_gaps(const BLOCKS& text, const std::vector<NEIGHBOURS>& pairs, F&& use) {
  constexpr i32 STRIP = 32;  // pixels
  struct EXTENT {
    i32 x0, x1;
    std::size_t block;
  };
  if (pairs.empty()) return;
  const I2BOX bounds = bounds_of(text);
  const auto strip_of = [&bounds](i32 x) { return static_cast<std::size_t>((x - bounds.x0) / STRIP); };
  std::vector<EXTENT> by_start;
  for (std::size_t i = 0; i < text.size(); ++i) by_start.push_back({text[i].box.x0, text[i].box.x1, i});
  std::ranges::sort(by_start, {}, [](const EXTENT& e) { return std::pair(e.x0, e.block); });
  std::vector<std::vector<EXTENT>> blocks_in(strip_of(bounds.x1) + 1);
  for (const EXTENT& extent : by_start)
    for (std::size_t strip = strip_of(extent.x0); strip <= strip_of(extent.x1); ++strip)
      blocks_in[strip].push_back(extent);
  for (const NEIGHBOURS& pair : pairs) {
    const i32 from = std::min(pair.left->box.x1, pair.right->box.x0),
              to = std::max(pair.left->box.x1, pair.right->box.x0);
    for (const EXTENT& extent : blocks_in[strip_of(from)])
      if (extent.x0 <= from && extent.x1 >= from) use(extent.block, pair);
    for (auto at = std::ranges::upper_bound(by_start, from, {}, &EXTENT::x0); at != by_start.end() && at->x0 <= to;
         ++at)
      use(at->block, pair);
  }
}

}  // namespace zenk
