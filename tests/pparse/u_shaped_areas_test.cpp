/*
 * Draws small maps as text, runs u_shape_pass on them and compares the number of separate areas
 * and of filled cells. A shallow pocket between two legs is to be filled; a deep one is to be cut,
 * so that the legs and the line across them become areas of their own. The pass changes the map in
 * place and lists its cuts as runs of cells, which the second test replays on a copy to find any
 * cut that was not told.
 */
#include "Engine/pparse/columns/u_shaped_areas.h"

#include <gtest/gtest.h>

#include <random>

#include "Core/ocrclass/base/owned_list.h"
#include "Engine/pparse/records/cell_areas.h"

namespace zenk {
namespace {

constexpr u8 MASK = CELL_TEXT | CELL_MAYBE | CELL_SPREAD;

// '#' text, 'g' a picture. The text has size 1, so that legs are short up to 3 rows and long from 8 rows on.
struct Drawing {
  CellMap map, levels;
  OWNED_DLIST<ZONE_PART> column_cuts;
  std::vector<CUT_RUN> cuts;

  // The map is declared before levels and so exists when levels copies it for its size. Text cells
  // then get level 1, all others 0.
  explicit Drawing(const std::vector<std::string>& rows)
      : map(static_cast<i32>(rows[0].size()), static_cast<i32>(rows.size())), levels(map) {
    for (i32 y = 0; y < map.height(); ++y)
      for (i32 x = 0; x < map.width(); ++x) {
        const char c = rows[y][x];
        map.row(y)[x] = c == '#' ? CELL_TEXT | CELL_SPREAD : c == 'g' ? CELL_GRAPHIC : 0;
        levels.row(y)[x] = c == '#';
      }
  }
  void tidy() { u_shape_pass(map, levels, MASK, column_cuts, cuts); }
  i32 areas() const { return cell_outlines(map, MASK, 0).size(); }
  // Areas together with the cells that were filled.
  std::pair<i32, i32> result() {
    // Kept because tidy() overwrites the map, and filled cells could not be told from drawn ones
    // afterwards.
    const CellMap before = map;
    tidy();
    i32 filled = 0;
    for (std::size_t i = 0; i < map.cells().size(); ++i) filled += map.cells()[i] & MASK && !(before.cells()[i] & MASK);
    return {areas(), filled};
  }
};

// `middle` is repeated so many times.
std::vector<std::string> shape(const char* top, const char* middle, i32 times, const char* bottom) {
  std::vector<std::string> rows{"          ", top};
  rows.insert(rows.end(), static_cast<std::size_t>(times), middle);
  rows.insert(rows.end(), {bottom, "          "});
  return rows;
}

TEST(UShapedAreas, FillShallowPocketsAndCutDeepOnes) {
  const char *const whole = " ######## ", *const legs = " ###  ### ", *const blank = "          ";
  const char* const picture = " ###gg### ";
  using Result = std::pair<i32, i32>;  // areas, filled cells
  // The gap between the legs is two cells wide, so six rows of it are 12 cells. Open at the
  // bottom, 10 of them are filled; closed by a line, all 12. With 20 rows nothing is filled, and
  // the line and both legs make 3 areas, or 4 with a line at either end.
  const struct {
    const char* name;
    std::vector<std::string> rows;
    Result expected;
  } cases[] = {
      {"two columns below a line", shape(whole, legs, 20, blank), {3, 0}},
      {"a few rows in two parts", shape(whole, legs, 6, blank), {1, 10}},
      {"beside a small picture", shape(whole, picture, 6, blank), {3, 0}},
      {"two columns above a line", shape(blank, legs, 20, whole), {3, 0}},
      {"the same, but short", shape(blank, legs, 6, whole), {1, 12}},
      {"columns joined at both ends", shape(whole, legs, 20, whole), {4, 0}},
      {"a hole in a paragraph", shape(whole, legs, 6, whole), {1, 12}},
      {"a picture in a paragraph", shape(whole, picture, 3, whole), {1, 0}},
      {"a column alone", shape(blank, " ###      ", 20, blank), {1, 0}},
  };
  for (const auto& c : cases) EXPECT_EQ(Drawing(c.rows).result(), c.expected) << c.name;

  // What the column cuts part stays open.
  Drawing parted(shape(whole, legs, 6, blank));
  ZONE_PART cut;
  cut.kind = PART_VERTICAL;
  // Column 5 is the right half of the gap. Without this cut the same shape gives {1, 10}, as in
  // the table above.
  cut.p1 = {5, 1}, cut.p2 = {5, 9};
  parted.column_cuts.append_at_end(zone_part_from(cut));
  EXPECT_EQ(parted.result(), Result(3, 0));
}

// On any map: only cells of a cut lose text, and each cut is told.
TEST(UShapedAreas, TellEveryCut) {
  std::mt19937 random(3);
  const auto dice = [&random](i32 lo, i32 hi) { return std::uniform_int_distribution<i32>(lo, hi)(random); };
  for (i32 round = 0; round < 1000; ++round) {
    std::vector<std::string> rows(static_cast<std::size_t>(dice(1, 60)),
                                  std::string(static_cast<std::size_t>(dice(1, 50)), ' '));
    const i32 width = static_cast<i32>(rows[0].size()), height = static_cast<i32>(rows.size());
    for (i32 i = dice(1, 14); i > 0; --i) {
      const i32 x = dice(0, width - 1), y = dice(0, height - 1), w = dice(1, 20), h = dice(1, 30);
      // Two in five rectangles are blank on average and wipe out what earlier ones drew, which
      // opens gaps and pockets.
      const char c = "##  g"[dice(0, 4)];
      for (i32 row = y; row < std::min(y + h, height); ++row)
        for (i32 at = x; at < std::min(x + w, width); ++at) rows[row][at] = c;
    }
    Drawing drawing(rows);
    CellMap expected = drawing.map;
    drawing.tidy();
    for (const CUT_RUN& cut : drawing.cuts) {
      // Checked before the loop below writes to these cells; x1 is one past the last.
      ASSERT_TRUE(0 <= cut.x0 && cut.x0 < cut.x1 && cut.x1 <= width && 0 <= cut.y && cut.y < height);
      for (i32 x = cut.x0; x < cut.x1; ++x) expected.row(cut.y)[x] = static_cast<u8>(expected.row(cut.y)[x] & ~MASK);
    }
    for (std::size_t i = 0; i < expected.cells().size(); ++i) {
      const u8 cell = drawing.map.cells()[i];
      // Outside the cuts a cell may only gain CELL_SPREAD. Text that vanished without a listed cut
      // still stands in expected, so the cell matches neither value.
      EXPECT_TRUE(cell == expected.cells()[i] || cell == (expected.cells()[i] | CELL_SPREAD));
    }
  }
}

}  // namespace
}  // namespace zenk
