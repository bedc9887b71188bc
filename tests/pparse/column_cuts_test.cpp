#include "Engine/pparse/columns/column_cuts.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <set>

#include "Core/ocrclass/base/owned_list.h"
#include "Engine/pparse/columns/column_network.h"
#include "Engine/pparse/columns/text_slant.h"
#include "Engine/pparse/records/cell_areas.h"

namespace zenk {
namespace {

class Dice {
 public:
  explicit Dice(u32 seed) : random_(seed) {}
  i32 operator()(i32 lo, i32 hi) { return std::uniform_int_distribution<i32>(lo, hi)(random_); }

 private:
  std::mt19937 random_;
};

// A region of text as it stands when columns are cut: lines of words, and CELL_SPREAD over all that lies between.
struct Sheet {
  CellMap cells, levels, blocks;  // which block of text a cell belongs to, from 1 on
  POLY_LIST regions;
  OWNED_DLIST<ZONE_PART> cuts;

  Sheet(i32 width, i32 height, I2COORD origin = {}) : cells(width, height, origin), levels(cells), blocks(cells) {}

  // Lines of text, one in `pitch` rows, with gaps between words that never fall on the same place.
  void print(const I2BOX& box, u8 block, i32 pitch = 6, u8 size = 5) {
    for (i32 y = box.y0; y < box.y1; ++y)
      for (i32 x = box.x0; x < box.x1; ++x) {
        const i32 line = (y - box.y0) / pitch, row = (y - box.y0) % pitch;
        const bool between_words = (x + 5 * line) % 9 == 0 && x > box.x0 && x < box.x1 - 1;
        if (row >= pitch - 2 || between_words) continue;
        cells.row(y)[x] = CELL_TEXT | CELL_SPREAD;
        levels.row(y)[x] = size;
        blocks.row(y)[x] = block;
      }
  }
  void spread(const I2BOX& box) {
    for (i32 y = box.y0; y < box.y1; ++y)
      for (i32 x = box.x0; x < box.x1; ++x) cells.row(y)[x] |= CELL_SPREAD | CELL_HTEXT;
  }
  // As a scan that lies askew: lines sink to the right.
  void lean(f32 slope) {
    for (CellMap* map : {&cells, &levels, &blocks}) {
      CellMap leaning(map->width() + 20, map->height() + 20, map->origin());
      for (i32 y = 0; y < leaning.height(); ++y)
        for (i32 x = 0; x < leaning.width(); ++x) {
          const f32 dx = static_cast<f32>(x - 10), dy = static_cast<f32>(y - 10);
          leaning.row(y)[x] =
              map->at(static_cast<i32>(std::lround(dx + slope * dy)), static_cast<i32>(std::lround(dy - slope * dx)));
        }
      *map = std::move(leaning);
    }
  }
  void cut(const CUT_OPTIONS& options = {}) {
    regions_from_map(cells, true, regions);
    cut_region_columns(cells, levels, regions, cuts, options);
  }
  // The blocks that each region holds.
  std::multiset<std::set<i32>> held_blocks() const {
    std::multiset<std::set<i32>> result;
    for (const POLY_BASE* region : regions) {
      std::set<i32> held;
      for (const CELL_RUN& run : polygon_cells(cells, *as_region(region)))
        for (i32 x = run.x0; x < run.x1; ++x) held.insert(blocks.row(run.y)[x]);
      held.erase(0);
      if (!held.empty()) result.insert(held);
    }
    return result;
  }
  // How many regions a cell lies in.
  std::vector<i32> owners() const {
    std::vector<i32> result(cells.cells().size());
    for (const POLY_BASE* region : regions)
      for (const CELL_RUN& run : polygon_cells(cells, *as_region(region), true))
        for (i32 x = run.x0; x < run.x1; ++x) ++result[run.y * cells.width() + x];
    return result;
  }
};

TEST(ColumnCuts, ReachTheLastRowOfTheTallestPage) {
  constexpr i32 HEIGHT = 32768 / CELL_SIZE;  // it ends a pixel behind the last one that boxes can name
  Sheet sheet(100, HEIGHT);
  sheet.spread({0, HEIGHT - 100, 100, HEIGHT});
  sheet.print({0, HEIGHT - 100, 45, HEIGHT}, 1);
  sheet.print({55, HEIGHT - 100, 100, HEIGHT}, 2);
  sheet.cut();
  EXPECT_TRUE(sheet.cells.at(10, HEIGHT - 100) & CELL_TEXT);
  EXPECT_FALSE(sheet.cells.at(50, HEIGHT - 1) & CELL_SPREAD) << "cut down to the last row";
}

TEST(ColumnCuts, PartColumnsBelowAHeading) {
  // Three columns, a heading of larger letters across two of them, and a gap between two articles.
  const I2BOX texts[] = {{2, 2, 82, 12}, {2, 18, 38, 198}, {44, 18, 82, 100}, {44, 112, 82, 198}, {88, 2, 124, 198}};
  const struct {
    I2COORD origin;
    f32 slope;
    i32 dirt;  // of 100 blank cells
  } cases[] = {{{0, 0}, 0, 0}, {{803, 77}, 0, 0}, {{0, 0}, 0.035f, 0}, {{0, 0}, -0.035f, 0}, {{0, 0}, 0, 22}};
  for (const auto& [origin, slope, dirt] : cases) {
    Sheet sheet(128, 202, origin);
    for (u8 i = 0; i < 5; ++i) sheet.print(texts[i], static_cast<u8>(i + 1), i == 0 ? 12 : 6, i == 0 ? 12 : 5);
    sheet.spread({2, 2, 124, 198});
    Dice dice(7);
    for (u8& cell : sheet.cells.cells())
      if (cell & CELL_SPREAD && dice(1, 100) <= dirt) cell |= CELL_TEXT;
    if (slope != 0) sheet.lean(slope);
    sheet.cut();
    EXPECT_EQ(sheet.held_blocks(), (std::multiset<std::set<i32>>{{1}, {2}, {3}, {4}, {5}}))
        << origin.x << ", slope " << slope << ", dirt " << dirt;
  }
}

// Their sizes are not known, and the full stops behind them look like specks. There may be as many as words.
TEST(ColumnCuts, LeaveTheNumbersOfAList) {
  Sheet sheet(100, 100);
  for (i32 y = 2; y < 90; y += 5) {
    sheet.print({30, y, 40, y + 3}, 1, 6, 4);
    for (const I2BOX& box : {I2BOX(2, y, 4, y + 3), I2BOX(5, y + 2, 6, y + 3)})
      for (i32 row = box.y0; row < box.y1; ++row)
        for (i32 x = box.x0; x < box.x1; ++x) sheet.cells.row(row)[x] = CELL_TEXT, sheet.blocks.row(row)[x] = 2;
  }
  sheet.spread({2, 2, 40, 90});
  sheet.cut();
  for (i32 y = 2; y < 90; y += 5) EXPECT_TRUE(sheet.cells.at(5, y + 2) & CELL_TEXT) << y;
}

ZONE_PART* cut_between(F4COORD from, F4COORD to, f32 thickness) {
  auto* part = new ZONE_PART;
  part->p1 = from, part->p2 = to;
  part->thickness = thickness;
  part->kind = from.x == to.x ? PART_VERTICAL : PART_HORIZONTAL;
  part->length = to.x - from.x + to.y - from.y;
  part->first_length = 113, part->min_size = 6, part->level = 1, part->ink_ratio = 1;
  return part;
}

TEST(ColumnCuts, HoldWhenACrossingOnePartsThem) {
  // The lower part of a gap between columns, which begins below a picture and ends above a line across.
  Sheet sheet(164, 150);
  sheet.print({0, 89, 80, 142}, 1, 6, 6);
  sheet.print({82, 89, 164, 142}, 2, 6, 6);
  sheet.print({0, 143, 164, 148}, 3, 6, 6);
  const CUT_OPTIONS options;
  const CUT_AREA area(sheet.levels, options);
  COLUMN_CUTS cuts;
  cuts.horizontal.append_at_end(cut_between({60, 89}, {81, 89}, 30));
  cuts.vertical.append_at_end(cut_between({81, 32}, {81, 89}, 60));
  cuts.vertical.append_at_end(cut_between({81, 89}, {81, 142}, 2));
  settle_cut_network(cuts, area, false);
  ASSERT_EQ(cuts.vertical.size(), 2);
  EXPECT_EQ(cuts.vertical.back()->p2.y, 142);
}

// Beside the short last line of a quotation a lane begins, and runs on between two words of the paragraph below.
TEST(ColumnCuts, EndAboveALineOfWideSpaces) {
  Sheet sheet(100, 60);
  sheet.print({40, 2, 100, 18}, 1, 6, 6);
  for (i32 x = 0; x < 100; x += 20) sheet.print({x, 24, x + 14, 28}, 2, 6, 6);
  sheet.print({0, 31, 100, 60}, 2, 6, 6);
  const CUT_OPTIONS options;
  const CUT_AREA area(sheet.levels, options);
  COLUMN_CUTS cuts;
  cuts.horizontal.append_at_end(cut_between({0, 21}, {100, 21}, 5));
  cuts.vertical.append_at_end(cut_between({37, 0}, {37, 21}, 6));
  cuts.vertical.append_at_end(cut_between({37, 21}, {37, 29.5f}, 6));
  cuts.horizontal.append_at_end(cut_between({37, 29.5f}, {100, 29.5f}, 3));
  cuts.horizontal.back()->level = 2;
  settle_cut_network(cuts, area, false);
  for (const ZONE_PART* cut : cuts.vertical) EXPECT_LE(cut->p2.y, 21);
}

// The initial itself is too large to be text yet: it leaves a notch, which parts nothing.
TEST(ColumnCuts, LeaveLinesBesideAnInitial) {
  Sheet sheet(68, 100);
  sheet.print({2, 2, 66, 6}, 1, 6, 4);
  sheet.print({16, 14, 66, 34}, 1, 7, 4);
  sheet.print({2, 35, 66, 98}, 1, 7, 4);
  const CUT_OPTIONS options;
  const CUT_AREA area(sheet.levels, options);
  COLUMN_CUTS cuts;
  cuts.horizontal.append_at_end(cut_between({0, 10}, {68, 10}, 7));
  cuts.vertical.append_at_end(cut_between({8.5f, 10}, {8.5f, 34}, 13));
  settle_cut_network(cuts, area, true);
  EXPECT_EQ(cuts.horizontal.size(), 1);
}

TEST(ColumnCuts, LeaveOneColumnWhole) {
  Sheet sheet(128, 202);
  sheet.print({2, 2, 40, 198}, 1);
  sheet.print({44, 2, 82, 198}, 2);
  sheet.spread({2, 2, 82, 198});
  sheet.cut({.vertical_cuts = false});
  EXPECT_EQ(sheet.held_blocks(), (std::multiset<std::set<i32>>{{1, 2}}));
  for (const ZONE_PART* cut : sheet.cuts) EXPECT_EQ(cut->kind, PART_HORIZONTAL);
}

// Whatever the map: text stays in its region, and text that runs downwards is cut as the same text that runs across.
TEST(ColumnCuts, LoseNoText) {
  Dice dice(5);
  for (i32 round = 0; round < 300; ++round) {
    Sheet sheet(dice(3, 150), dice(3, 150), {static_cast<i16>(dice(0, 99)), static_cast<i16>(dice(0, 99))});
    for (i32 i = dice(1, 12); i > 0; --i) {
      const i32 x = dice(0, sheet.cells.width() - 1), y = dice(0, sheet.cells.height() - 1);
      const I2BOX box = sheet.cells.clip({x, y, x + dice(1, 90), y + dice(1, 90)});
      if (dice(0, 3) == 0) {
        sheet.spread(box);
      } else {
        sheet.print(box, 1, dice(3, 9), static_cast<u8>(dice(0, 127)));
      }
    }
    for (u8& cell : sheet.cells.cells())
      if (dice(0, 200) == 0) cell = static_cast<u8>(dice(0, 63));
    const CellMap before = sheet.cells;
    regions_from_map(sheet.cells, true, sheet.regions);
    const std::vector<i32> owned_before = sheet.owners();
    sheet.cut();
    const std::vector<i32> owned = sheet.owners();
    for (std::size_t i = 0; i < owned.size(); ++i) {
      const u8 cell = before.cells()[i];
      ASSERT_LE(owned[i], owned_before[i]);
      ASSERT_EQ(sheet.cells.cells()[i] & ~cell, 0);
      if (!(cell & (CELL_TEXT | CELL_MAYBE)) || sheet.levels.cells()[i] == 0) continue;
      ASSERT_EQ(owned[i], owned_before[i]);
      ASSERT_EQ(sheet.cells.cells()[i], cell);
    }
  }
}

}  // namespace
}  // namespace zenk
