// Small and random bitmaps, and the outlines traced from them, for tests that compare the geometry with plain pixels.
#pragma once

#include <random>
#include <string>
#include <vector>

#include "Core/ocrclass/outlines/image_outlines.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/region.h"
#include "host/image/image.h"

namespace zenk {

inline bool is_ink(const PIXELS& bitmap, i32 x, i32 y) {
  return x >= 0 && y >= 0 && x < bitmap.x_size() && y < bitmap.y_size() && *bitmap.image_data(x, y) << x % 8 & 0x80;
}
inline void toggle_pixel(PIXELS& bitmap, i32 x, i32 y) { *bitmap.image_data(x, y) ^= static_cast<u8>(0x80 >> x % 8); }

inline PIXELS empty_bitmap(i32 width, i32 height) {
  PIXELS bitmap;
  bitmap.allocate(width, height, 1, 300, 300);
  return bitmap;
}

// '#' is ink.
inline PIXELS bitmap_of(const std::vector<std::string>& rows) {
  PIXELS bitmap = empty_bitmap(static_cast<i32>(rows[0].size()), static_cast<i32>(rows.size()));
  for (i32 y = 0; y < bitmap.y_size(); ++y)
    for (i32 x = 0; x < bitmap.x_size(); ++x)
      if (rows[y][x] == '#') toggle_pixel(bitmap, x, y);
  return bitmap;
}
inline std::vector<std::string> rows_of(const PIXELS& bitmap) {
  std::vector<std::string> rows;
  for (i32 y = 0; y < bitmap.y_size(); ++y) {
    rows.emplace_back();
    for (i32 x = 0; x < bitmap.x_size(); ++x) rows.back() += is_ink(bitmap, x, y) ? '#' : '.';
  }
  return rows;
}

// Square cells of ink, so many pixels wide, and every fiftieth pixel toggled: shapes of any form, with holes, islands
// in the holes, and specks.
inline PIXELS draw_noise(i32 width, i32 height, i32 cell, u32 ink_percent, u32 seed) {
  PIXELS bitmap = empty_bitmap(width, height);
  std::mt19937 random(seed);
  for (i32 top = 0; top < height; top += cell)
    for (i32 left = 0; left < width; left += cell) {
      if (random() % 100 >= ink_percent) continue;
      for (i32 y = top; y < std::min(top + cell, height); ++y)
        for (i32 x = left; x < std::min(left + cell, width); ++x) toggle_pixel(bitmap, x, y);
    }
  for (i32 y = 0; y < height; ++y)
    for (i32 x = 0; x < width; ++x)
      if (random() % 50 == 0) toggle_pixel(bitmap, x, y);
  return bitmap;
}

// The outline tree of a bitmap.
struct TRACED {
  POLY_LIST list;
  POLY_REGN& root;
  std::vector<POLY_STEP*> outlines;  // all, parents first

  explicit TRACED(const PIXELS& bitmap) : root(region_from_box(bitmap.x_size(), bitmap.y_size(), list)) {
    load_outlines_into_tree(bitmap, list, false);
    poly_tree_visit(root, [&](POLY_BASE& node) {
      if (POLY_STEP* outline = as_outline(&node)) outlines.push_back(outline);
    });
  }
};

}  // namespace zenk
