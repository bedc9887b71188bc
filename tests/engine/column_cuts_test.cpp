#include "Engine/pparse/column_cuts.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "Core/ocrclass/owned_list.h"
#include "Engine/pparse/text_regions.h"

namespace zenk {
namespace {

// A region of text as it stands when columns are cut: lines of words, and CELL_SPREAD over all that lies between.
struct Sheet {
  CellMap cells, levels;
  POLY_LIST regions;
  OWNED_DLIST<ZONE_PART> cuts;

  Sheet(i32 width, i32 height, I2COORD origin = {}) : cells(width, height, origin), levels(width, height, origin) {}

  // Lines of `size` quarter pixels, one in `pitch` rows, with a gap between words that never falls on the same place.
  void print(const I2BOX& box, i32 pitch = 6, u8 size = 5) {
    for (i32 y = box.y0; y < box.y1; ++y)
      for (i32 x = box.x0; x < box.x1; ++x) {
        const i32 line = (y - box.y0) / pitch, row = (y - box.y0) % pitch;
        const bool between_words = (x + 5 * line) % 9 == 0 && x > box.x0 && x < box.x1 - 1;
        if (row < pitch - 2 && !between_words) cells.row(y)[x] = CELL_TEXT | CELL_SPREAD, levels.row(y)[x] = size;
      }
  }
  void spread(const I2BOX& box) {
    for (i32 y = box.y0; y < box.y1; ++y)
      for (i32 x = box.x0; x < box.x1; ++x) cells.row(y)[x] |= CELL_SPREAD | CELL_HTEXT;
  }
  void cut(const CUT_OPTIONS& options = {}) {
    regions_from_map(cells, true, regions);
    cut_region_columns(cells, levels, regions, cuts, options);
  }
  // The boxes of the text that each region holds, in cells, from left to right.
  std::vector<I2BOX> texts() const {
    std::vector<I2BOX> boxes;
    for (const POLY_BASE* region : regions) {
      I2BOX box;
      for (const CELL_RUN& run : polygon_cells(cells, *as_region(region)))
        for (i32 x = run.x0; x < run.x1; ++x)
          if (cells.row(run.y)[x] & CELL_TEXT) box |= I2BOX(x, run.y, x + 1, run.y + 1);
      if (!box.is_empty()) boxes.push_back(box);
    }
    std::sort(boxes.begin(), boxes.end(),
              [](const I2BOX& a, const I2BOX& b) { return std::pair(a.x0, a.y0) < std::pair(b.x0, b.y0); });
    return boxes;
  }
};

using Boxes = std::vector<I2BOX>;

TEST(ColumnCuts, PartColumnsBelowAHeading) {
  // Three columns, a heading of larger letters across two of them, and a gap between two articles.
  const Boxes texts = {{2, 2, 82, 12}, {2, 18, 40, 198}, {44, 18, 82, 100}, {44, 112, 82, 198}, {86, 2, 124, 198}};
  for (const I2COORD origin : {I2COORD{0, 0}, I2COORD{803, 77}}) {
    Sheet sheet(128, 202, origin);
    sheet.print(texts[0], 12, 12);
    for (std::size_t i = 1; i < texts.size(); ++i) sheet.print(texts[i]);
    sheet.spread({2, 2, 124, 198});
    sheet.cut();
    Boxes found = sheet.texts();
    ASSERT_EQ(found.size(), texts.size());
    for (std::size_t i = 0; i < texts.size(); ++i) {
      EXPECT_EQ(found[i].top_left(), texts[i].top_left());
      EXPECT_EQ(found[i].x1, texts[i].x1);
      EXPECT_LE(texts[i].y1 - found[i].y1, 6);  // the last line is not full
    }
  }
}

TEST(ColumnCuts, LeaveOneColumnWhole) {
  Sheet sheet(128, 202);
  sheet.print({2, 2, 40, 198});
  sheet.print({44, 2, 82, 198});
  sheet.spread({2, 2, 82, 198});
  sheet.cut({.vertical_cuts = false});
  EXPECT_EQ(sheet.texts().size(), 1u);
  for (const ZONE_PART* cut : sheet.cuts) EXPECT_EQ(cut->kind, PART_HORIZONTAL);
}

// Whatever the map: text stays where it is, every cell of it is still in one region, and text that runs downwards is
// cut as the same text that runs across.
TEST(ColumnCuts, LoseNoText) {
  std::mt19937 random(5);
  const auto dice = [&random](i32 lo, i32 hi) { return std::uniform_int_distribution<i32>(lo, hi)(random); };
  for (i32 round = 0; round < 300; ++round) {
    Sheet sheet(dice(3, 150), dice(3, 150), {static_cast<i16>(dice(0, 99)), static_cast<i16>(dice(0, 99))});
    for (i32 i = dice(1, 12); i > 0; --i) {
      const i32 x = dice(0, sheet.cells.width() - 1), y = dice(0, sheet.cells.height() - 1);
      const I2BOX box = sheet.cells.clip({x, y, x + dice(1, 90), y + dice(1, 90)});
      if (dice(0, 3) == 0) {
        sheet.spread(box);
      } else {
        sheet.print(box, dice(3, 9), static_cast<u8>(dice(0, 127)));
      }
    }
    for (u8& cell : sheet.cells.cells())
      if (dice(0, 200) == 0) cell = static_cast<u8>(dice(0, 63));
    const CellMap before = sheet.cells;
    Sheet turned(0, 0);
    turned.cells = rotate_map_right(before);
    turned.cells.set_origin({});
    turned.levels = rotate_map_right(sheet.levels);
    turned.levels.set_origin({});

    const auto owners = [&sheet] {
      std::vector<i32> regions(sheet.cells.cells().size());
      for (const POLY_BASE* region : sheet.regions)
        for (const CELL_RUN& run : polygon_cells(sheet.cells, *as_region(region), true))
          for (i32 x = run.x0; x < run.x1; ++x) ++regions[static_cast<std::size_t>(run.y * sheet.cells.width() + x)];
      return regions;
    };
    regions_from_map(sheet.cells, true, sheet.regions);
    const std::vector<i32> owned_before = owners();
    sheet.cut();
    const std::vector<i32> owned = owners();
    for (std::size_t i = 0; i < owned.size(); ++i) {
      const u8 cell = before.cells()[i];
      ASSERT_LE(owned[i], owned_before[i]);
      if (!(cell & (CELL_TEXT | CELL_MAYBE))) continue;
      ASSERT_EQ(owned[i], owned_before[i]);
      ASSERT_EQ(sheet.cells.cells()[i], cell);
    }
    for (const ZONE_PART* cut : sheet.cuts)
      EXPECT_TRUE(0 <= cut->p1.x && cut->p1.x <= cut->p2.x && cut->p2.x <= static_cast<f32>(before.width()) &&
                  0 <= cut->p1.y && cut->p1.y <= cut->p2.y && cut->p2.y <= static_cast<f32>(before.height()));

    regions_from_map(turned.cells, true, turned.regions);
    for (POLY_BASE* region : turned.regions) region_set_flags(*as_region(region), POLY_REGN::VERTICAL_TEXT);
    cut_region_columns(turned.cells, turned.levels, turned.regions, turned.cuts, {});
    EXPECT_TRUE(turned.cuts.empty());  // these are for the other one
    cut_vertical_text_columns(turned.cells, turned.levels, turned.regions, turned.cuts, {});
    CellMap back = rotate_map_left(turned.cells);
    back.set_origin(before.origin());
    EXPECT_EQ(back, sheet.cells);
    EXPECT_EQ(turned.cuts.size(), sheet.cuts.size());
    EXPECT_EQ(turned.regions.size(), sheet.regions.size());
  }
}

}  // namespace
}  // namespace zenk
