#include "Engine/classifiers/zlv/shapes/mark_cut.h"

#include <algorithm>
#include <cstdlib>
#include <vector>

namespace zenk {

namespace {

constexpr i32 NO_ROW = -1;

struct ROW_INK {
  i32 count = 0, first = 0, last = 0;  // pixels, columns; all 0 without ink
  i32 width() const { return last - first + 1; }
  bool is_solid() const { return count >= width(); }
};

std::vector<ROW_INK> zlv_row_ink_extents(const ZLV_IMAGE& image, i32 last_row) {
  std::vector<ROW_INK> rows(static_cast<std::size_t>(last_row + 1));
  for (i32 y = 0; y <= last_row; ++y) {
    const u8* pixels = image.row(y);
    ROW_INK& row = rows[y];
    for (i32 x = 0; x < image.width; ++x) {
      if (pixels[x] == 0) continue;
      if (row.count++ == 0) row.first = x;
      row.last = x;
    }
  }
  return rows;
}

// The first row of the body, among the rows from `begin` to before `end`.
i32 zlv_find_mark_split_row(const std::vector<ROW_INK>& rows, i32 begin, i32 end) {
  if (begin >= end) return NO_ROW;
  for (i32 y = begin; y < end; ++y)
    if (rows[y].count == 0) return y;

  // Without a gap, a neck: a narrow row with a wider one below it, and ink that grows or shrinks fast around it.
  i32 narrow = begin, neck = begin, width = rows[begin].width();
  for (i32 y = begin; y < end; ++y) {
    if (y > begin && rows[y].width() >= rows[y - 1].width() && rows[y].width() != width) continue;
    narrow = y;
    width = rows[y].width();
    if (y + 1 < end && rows[y + 1].width() > width) neck = y;
  }
  if (neck <= begin) return NO_ROW;
  i32 largest_change = 0;
  for (i32 y = std::max(begin, narrow - 3) + 1; y < std::min(end, narrow + 3); ++y)
    largest_change = std::max(largest_change, std::abs(rows[y].count - rows[y - 1].count));
  if (largest_change * 100 / width < 20) return NO_ROW;
  return !rows[neck].is_solid() || rows[neck - 1].is_solid() ? neck + 1 : neck;
}

// A mark that hangs at the right: its ink begins in the last quarter, below ink that ends before it.
i32 find_hanging_mark(const std::vector<ROW_INK>& rows, i32 begin, i32 end, i32 image_width) {
  const i32 quarter = 3 * image_width / 4;
  i32 reach = NO_ROW;
  for (i32 y = begin; y < end; ++y) {
    if (rows[y].first >= quarter) return reach == NO_ROW ? NO_ROW : y;
    if (rows[y].last < quarter) reach = std::max(reach, rows[y].last);
  }
  return NO_ROW;
}

// Clears what hangs down at the right of the mark: it belongs to the body.
void clear_right_run(ZLV_IMAGE& mark) {
  const i32 end = mark.height;
  i32 leftmost = mark.width, top = end, boundary = 0;
  for (i32 y = end - 1; y > 0; --y) {
    const u8* row = mark.row(y);
    i32 x = mark.width - 1;
    while (x >= 0 && row[x] == 0) --x;
    const i32 last_ink = std::max(x, 0);
    if (y < end - 1 && last_ink < boundary) break;
    while (x >= 0 && row[x] != 0) --x;
    boundary = std::max(x, 0);
    leftmost = std::min(leftmost, boundary);
    top = y;
  }
  if (end - top > end / 2 || leftmost < 2 * mark.width / 3) return;
  for (i32 y = top; y < end; ++y) std::fill(mark.row(y) + leftmost + 1, mark.row(y) + mark.width, u8{0});
}

}  // namespace

ZLV_IMAGE zlv_cut_mark_part(const ZLV_IMAGE& image, bool from_right) {
  const i32 begin = 12 * image.height / 100, end = image.height / 2;
  const auto rows = zlv_row_ink_extents(image, end);
  i32 split = zlv_find_mark_split_row(rows, begin, end);
  if (split < 1 && from_right) split = find_hanging_mark(rows, begin, end, image.width);
  if (split < 1) return {};
  ZLV_IMAGE mark(image.width, split);
  std::copy_n(image.row(0), mark.pixels.size(), mark.pixels.data());
  if (from_right) clear_right_run(mark);
  i32 top = 0, left = 0;
  zlv_image_crop_to_ink(mark, top, left);
  return mark;
}

}  // namespace zenk
