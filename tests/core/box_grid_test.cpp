/*
 * Checks a grid that finds the boxes near a query box, over letters of a text layer, reference
 * boxes and clumps. Plain overlap is compared with a search through all letters; the neighbour
 * queries, which name at most a first and a second match, are compared with cases laid out by
 * hand. Results are pointers to the caller's own records, so those must stay in place while a grid
 * is used. The reference grid is shared by the whole process and has to be built before use and
 * freed afterwards.
 */
#include "Core/ocrclass/places/box_grid.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "Core/ocrclass/records/clump.h"

namespace zenk {
namespace {

KNOWN_LETTER_BOX known_letter(const I2BOX& box, u16 code = 'a') {
  KNOWN_LETTER_BOX letter;
  letter.left = static_cast<u16>(box.x0);
  letter.top = static_cast<u16>(box.y0);
  letter.width = static_cast<u16>(box.width());
  letter.height = static_cast<u16>(box.height());
  letter.code = code;
  return letter;
}

// XY_BOX holds its last column and row inclusively, while the I2BOX ends are exclusive: x from 10
// to 20 is stored as 10 and 19.
XY_BOX reference(const I2BOX& box, u16 code = 'a') {
  XY_BOX record;
  record.left = static_cast<u16>(box.x0);
  record.top = static_cast<u16>(box.y0);
  record.right = static_cast<u16>(box.x1 - 1);
  record.bottom = static_cast<u16>(box.y1 - 1);
  record.code = code;
  return record;
}

TEST(BoxGrid, FindsWhatOverlapsWhereverItLies) {
  std::mt19937 random(4);
  const auto below = [&](u32 limit) { return static_cast<i32>(random() % limit); };
  for (int round = 0; round < 30; ++round) {
    std::vector<KNOWN_LETTER_BOX> letters;
    for (int i = 0; i < 300; ++i) {
      // One letter in twenty may be up to 1799 pixels wide or high, so it has to be found from
      // places far away from its corner.
      const i32 x = below(2000), y = below(1500), size = i % 20 ? 60 : 1800;
      letters.push_back(known_letter({x, y, x + below(static_cast<u32>(size)), y + below(static_cast<u32>(size))}));
    }
    BOX_GRID<const KNOWN_LETTER_BOX> grid;
    grid_build_boxes(grid, letters);
    for (int i = 0; i < 50; ++i) {
      // Queries may start left of or above the page, or beyond the last corner of a letter.
      const i32 x = below(2200) - 100, y = below(1700) - 100;
      const I2BOX query(x, y, x + below(300), y + below(300));
      std::vector<const KNOWN_LETTER_BOX*> expected;
      for (const KNOWN_LETTER_BOX& letter : letters)
        if (grid_box(letter).overlaps(query)) expected.push_back(&letter);
      // The grid answers in order of the left edge, and letters with the same left edge keep their
      // order in the input.
      std::ranges::stable_sort(expected, {}, &KNOWN_LETTER_BOX::left);
      ASSERT_EQ(grid.overlapping(query), expected);
    }
  }
}

TEST(BoxGrid, ReferenceBoxesThatAQueryMatches) {
  struct Row {
    const char* what;
    I2BOX query;
    int first, second;  // indices, -1 none
  };
  // Two letters side by side, a box without a code, and two boxes one above the other.
  const std::vector<XY_BOX> boxes{reference({10, 10, 20, 30}), reference({20, 10, 30, 30}),
                                  reference({30, 10, 31, 30}, 0), reference({50, 10, 60, 20}),
                                  reference({50, 20, 60, 40})};
  // The share of the query decides: from 18 to 29 it has 2 columns on the first letter and 9 on
  // the second, so only the second counts. From 11 to 29 it has 9 on each, and both count.
  const Row rows[] = {
      {"one letter", {12, 12, 18, 28}, 0, -1},           {"two letters", {11, 12, 29, 28}, 0, 1},
      {"mostly the right one", {18, 12, 29, 28}, 1, -1}, {"mostly the left one", {11, 12, 22, 28}, 0, -1},
      {"no code, no box", {30, 10, 35, 30}, -1, -1},     {"the lower one of two", {50, 22, 60, 38}, 4, -1},
      {"beside all", {100, 100, 110, 110}, -1, -1},
  };
  std::vector<const XY_BOX*> objects;
  for (const XY_BOX& box : boxes) objects.push_back(&box);
  grid_build_global(objects);
  for (const Row& row : rows) {
    const GRID_MATCH<const XY_BOX> match = grid_neighbours(reference_grid(), row.query);
    EXPECT_EQ(match.first, row.first < 0 ? nullptr : &boxes[row.first]) << row.what;
    EXPECT_EQ(match.second, row.second < 0 ? nullptr : &boxes[row.second]) << row.what;
  }
  // The rows above use EXPECT, so a failed row still gets here and the shared grid is not left
  // pointing at this test's boxes.
  grid_free_global();
  EXPECT_FALSE(grid_is_built(reference_grid()));
  EXPECT_EQ(grid_neighbours(reference_grid(), {12, 12, 18, 28}).first, nullptr);
}

// A letter's box reaches a little into its neighbours; with their boxes known, they do not count.
TEST(BoxGrid, NeighboursExplainWhatALetterOnlyGrazes) {
  const std::vector<KNOWN_LETTER_BOX> letters{known_letter({10, 10, 22, 30}, 'a'), known_letter({20, 10, 32, 30}, 'b'),
                                              known_letter({32, 10, 40, 30}, ' '), known_letter({30, 10, 42, 30}, 'c')};
  BOX_GRID<const KNOWN_LETTER_BOX> grid;
  grid_build_boxes(grid, letters);
  const I2BOX query(18, 12, 33, 28), before(10, 12, 21, 28), after(32, 12, 42, 28);
  const auto free = grid_neighbours_b(grid, query, nullptr, nullptr);
  EXPECT_EQ(free.first, &letters[0]);
  EXPECT_EQ(free.second, &letters[1]);
  // The query from 18 to 33 covers all of b but only 4 columns of a and 3 of c. Those lie almost
  // wholly within the boxes before and after, which leaves b alone.
  const auto between = grid_neighbours_b(grid, query, &before, &after);
  EXPECT_EQ(between.first, &letters[1]);
  EXPECT_EQ(between.second, nullptr);

  std::vector<CLUMP> clumps(3);
  DLIST<CLUMP> list;
  for (std::size_t i = 0; i < 3; ++i) {
    // The third clump takes the box of c, passing over the space at index 2.
    clumps[i].box = grid_box(letters[i == 2 ? 3 : i]);
    list.append_at_end(&clumps[i]);
  }
  BOX_GRID<CLUMP> clump_grid;
  grid_join_ground_truth(clump_grid, list);
  EXPECT_EQ(grid_neighbours_var(clump_grid, query, &before, &after).first, &clumps[1]);
  EXPECT_EQ(grid_neighbours_var(clump_grid, query, nullptr, nullptr).first, &clumps[0]);
}

// A text layer may hold any number of letters at one place.
TEST(BoxGrid, HeapsOfLettersCostNoTime) {
  // Each letter covers the query, so comparing them in pairs would take 10^10 steps. No clock is
  // read here; such a slowdown shows in the running time.
  std::vector<KNOWN_LETTER_BOX> letters(100000, known_letter({0, 0, 30000, 30000}));
  BOX_GRID<const KNOWN_LETTER_BOX> grid;
  grid_build_boxes(grid, letters);
  const I2BOX query(100, 100, 120, 120), before(80, 100, 110, 120), after(101, 100, 140, 120);
  EXPECT_NE(grid_neighbours_b(grid, query, &before, &after).first, nullptr);
}

}  // namespace
}  // namespace zenk
