/*
 * Checks that clumps survive their stay in the neighbourhood graph and that searches in it miss
 * nothing they should find. Clumps move from the region's list into the graph and back, and are
 * compared by their pointers. The searches are held against a plain walk over the whole set of
 * clumps. Fixed seeds make the random boxes the same in each run.
 */
#include "Engine/pparse/neighbours/neighbour_grid.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <set>

#include "drawn/dice.h"
#include "tests/core/boxed_clumps.h"

namespace zenk {
namespace {

// Clumps of all sizes, some of them outside the region.
std::vector<I2BOX> random_boxes(drawn::Dice& dice, i32 count) {
  std::vector<I2BOX> boxes;
  for (i32 i = 0; i < count; ++i) {
    // Corners run from -60 to 359 and from -60 to 259 in a region of 300 x 200, so some boxes
    // cross its edge and others miss it altogether.
    const i32 x = static_cast<i32>(dice.below(420)) - 60, y = static_cast<i32>(dice.below(320)) - 60;
    boxes.push_back({x, y, x + 1 + static_cast<i32>(dice.below(40)), y + 1 + static_cast<i32>(dice.below(40))});
  }
  return boxes;
}

TEST(NeighbourGrid, EveryClumpComesBackOnceUnlessItsOutlineIsNoClump) {
  drawn::Dice dice(1);
  BOXED_CLUMPS page(random_boxes(dice, 500), 300, 200);
  auto* bare = new CLUMP;  // without outlines
  page.region.clumps.append_at_end(bare);
  std::set<const CLUMP*> expected(page.clumps.begin(), page.clumps.end());
  expected.insert(bare);
  // Takes 72 of the 500 clumps, from index 0 to 497. They are filed like the others but must not
  // come back.
  for (std::size_t i = 0; i < page.clumps.size(); i += 7) {
    poly_set_flag(*page.clumps[i]->outlines.front(), POLY_CLUMP, false);
    expected.erase(page.clumps[i]);
  }

  NHOOD_GRAPH graph(page.region.box, 300, false, 0);
  // The first filing leaves the specks in the region's list; the second one below takes those as
  // well and empties it.
  nhood_insert_clumps(page.region.clumps, graph, 0);
  for (const CLUMP* clump : page.region.clumps) EXPECT_TRUE(is_speck(*clump));
  for_each_clump(graph, [](const CLUMP& clump) { EXPECT_FALSE(is_speck(clump)); });
  nhood_reinsert_clumps(page.region.clumps, graph);
  EXPECT_TRUE(page.region.clumps.empty());
  nhood_return_clumps(graph, page.region.clumps);
  EXPECT_TRUE(graph.clumps.empty());
  std::set<const CLUMP*> returned;
  // insert() reports false for a pointer it already holds, so a clump returned twice fails here.
  for (const CLUMP* clump : page.region.clumps) EXPECT_TRUE(returned.insert(clump).second);
  EXPECT_EQ(returned, expected);
}

TEST(NeighbourGrid, SearchesFindWhatAWalkOverAllClumpsFinds) {
  drawn::Dice dice(2);
  for (i32 round = 0; round < 20; ++round) {
    BOXED_CLUMPS page(random_boxes(dice, 100), 300, 200);
    NHOOD_GRAPH graph(page.region.box, 300, false, 0);
    // Without a first filing before it, this puts specks and larger clumps into the graph in one
    // go.
    nhood_reinsert_clumps(page.region.clumps, graph);
    for (CLUMP* clump : page.clumps) {
      if (!page.region.box.overlaps(clump->box)) continue;
      // A window's buckets hold all small clumps that reach into it.
      const NHOOD_WINDOW window = nhood_search_window(graph, clump->box, 1.5, 0.5);
      std::set<const CLUMP*> seen;
      for_each_clump(graph, window, [&seen](const CLUMP& other) { seen.insert(&other); });
      for (const CLUMP* other : page.clumps) {
        const I2BOX area(window.left, window.top, window.right, window.bottom);
        // Checks one direction only: a bucket may hold clumps outside the window, and those with a
        // side above 20 pixels need not come up.
        if (other->box.overlaps(area) && std::max(other->box.width(), other->box.height()) <= 20) {
          EXPECT_TRUE(seen.contains(other));
        }
      }

      // The nearest one shares columns with the first of all, if it is not that itself.
      for (const i32 reach : {-70, 70}) {
        const I2BOX& box = clump->box;
        const i32 from = reach < 0 ? box.x0 : box.x1;
        // Measured from the edge to the middle of the other clump: from 120, a clump over 130 to
        // 150 is 20 away. The middle must lie less than 70 away and within the rows of the box.
        // 1000 means that a clump does not count, and is more than any real distance here.
        const auto distance = [&](const CLUMP& other) {
          const i32 at = (other.box.x0 + other.box.x1) / 2, row = (other.box.y0 + other.box.y1) / 2;
          const i32 away = reach < 0 ? from - at : at - from;
          const bool counts = &other != clump && away > 0 && away < 70 && box.y0 <= row && row <= box.y1 &&
                              other.box.v_overlap(box) > 0;
          return counts ? away : 1000;
        };
        const CLUMP* first = *std::min_element(page.clumps.begin(), page.clumps.end(),
                                               [&](CLUMP* a, CLUMP* b) { return distance(*a) < distance(*b); });
        const NHOOD_ENTRY* found =
            nhood_nearest_sideways(graph, entry_of(*clump), true, from, from + reach, box.y0, box.y1);
        // The search must find something exactly when the walk does. What it finds has to count as
        // a neighbour, but need not be the very one the walk puts first.
        ASSERT_EQ(found != nullptr, distance(*first) < 1000);
        if (found) {
          EXPECT_LT(distance(*found->clump), 1000);
        }
      }
    }
  }
}

}  // namespace
}  // namespace zenk
