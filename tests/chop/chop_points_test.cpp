// Chop points: the true cuts are among them, and their links hold on any shape.
#include "Engine/chop/chop_point_finder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>

#include "Core/ocrclass/letters/clump_cutting.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Engine/chop/chain_chopper.h"
#include "Engine/chop/chop_scoring.h"
#include "Engine/chop/cut_network.h"
#include "tests/chop/touching_clumps.h"
#include "tests/core/traced_bitmap.h"

namespace zenk {
namespace {

// Each cut leads from edge to edge, and back.
void expect_whole_chains(const POLY_STEP& outline) {
  // Nodes that are no outlines have no chops and are passed over, but the visit still goes on
  // through the rest of the tree.
  poly_tree_visit(outline, [](const POLY_BASE& node) {
    const POLY_STEP* rim = as_outline(&node);
    if (!rim) return;
    // The chops of an outline must be sorted by index. Equal indices are allowed, since more than
    // one cut may start at the same point.
    i32 last = 0;
    for (const CHOP_PT* chop : rim->chops) {
      ASSERT_TRUE(chop->partner);
      EXPECT_EQ(chop->partner->partner, chop);
      EXPECT_EQ(chop->outline, rim);
      EXPECT_GE(chop->index, last);
      last = chop->index;
      // A chop without a next_chop is fine. Where there is one, the link is mutual: two steps lead
      // back to the start, and both ends lie on the same outline.
      if (chop->next_chop) {
        EXPECT_EQ(chop->next_chop->next_chop, chop);
        EXPECT_EQ(chop->next_chop->outline, rim);
      }
      // The position is stored beside the index, so it is worked out again by walking from the
      // start of the outline. The loop ends only when the walker reaches the index of the chop.
      OUTLINE_WALKER walker(*rim);
      while (walker.index != chop->index) walker.next();
      EXPECT_EQ(chop->position, (I2COORD{static_cast<i16>(walker.x), static_cast<i16>(walker.y)}));
    }
  });
}

TEST(ChopPoints, HoldTogetherOnAnyShape) {
  for (u32 seed = 1; seed <= 60; ++seed) {
    // Runs through 1 to 7: seed 6 gives 7 and seed 7 gives 1 again.
    const i32 cell = 1 + static_cast<i32>(seed % 7);
    const TRACED traced(draw_noise(90, 40, cell, 40 + seed % 40, seed));
    for (POLY_BASE* node : traced.root.children) {
      POLY_STEP* outline = as_outline(node);
      if (!outline) continue;
      const std::unique_ptr<CLUMP> clump = clump_from_outline(*outline);
      // Seeds that divide by 3 skip this, so the finder also meets clumps that were given no rows
      // of a line.
      if (seed % 3) clump_set_ranges(*clump, 32, 14, 6, 38);
      vectchop_blob(*clump);
      expect_whole_chains(*outline);
    }
  }
}

TEST(ChopPoints, PassBetweenLettersThatTouch) {
  // A word with serifs that touch at the foot, one with a stroke that lies on a bowl, one with a bar above.
  for (const char* word : {"nm", "ab", "rt", "he"}) {
    drawn::TouchingText text = drawn::touching_word(word);
    TOUCHING_CLUMPS clumps(text);
    const drawn::Contact& contact = text.joints.front().contacts.front();
    // One fitting chop in any clump is enough, as the finder may well propose others elsewhere.
    // Rows grow downwards, so for a contact at x 50 with its top at 30, a chop counts from x 47 to
    // 53 and from row 27 down.
    bool passed = false;
    for (CLUMP* clump : clumps.region.clumps) {
      vectchop_blob(*clump);
      for (const CHOP_PT* chop : clump->outlines.front()->chops)
        passed |= std::abs(chop->position.x - contact.x) <= 3 && chop->position.y >= contact.top - 3;
    }
    EXPECT_TRUE(passed) << word;
  }
}

TEST(ChopPoints, WaitUntilSomebodyAsksAlsoInPieces) {
  drawn::TouchingText text = drawn::touching_word("nmh");
  TOUCHING_CLUMPS clumps(text);
  CLUMP& whole = *clumps.region.clumps.front();
  postpone_cuts(whole);
  EXPECT_TRUE(whole.outlines.front()->chops.empty());

  const I2BOX box = whole.box;
  const i32 first = text.joints[0].contacts.front().x, second = text.joints[1].contacts.front().x;
  // Cuts straight up from the lower edge of the box over its full height, at the first contact.
  // The returned clump is the right part, which still holds the contact between "m" and "h".
  CLUMP* rest = clump_split(whole, {clamp_i16(first), box.y1}, {0, clamp_i16(-box.height())}, clumps.region.clumps);
  ASSERT_TRUE(rest);
  find_postponed_cuts(*rest);
  EXPECT_TRUE(std::ranges::any_of(rest->outlines.front()->chops,
                                  [&](const CHOP_PT* chop) { return std::abs(chop->position.x - second) <= 3; }));
}

TEST(ChopPoints, AreLeftOutOnceTheHostCancels) {
  const auto count_chops = [](RECERR stop) {
    drawn::TouchingText text = drawn::touching_word("nmhnmhnmh");
    const TOUCHING_CLUMPS clumps(text);
    // A stop of 0 leaves the engine running, which gives the count to compare with.
    if (stop) engine_state().cancel(stop);
    std::size_t chops = 0;
    for (CLUMP* clump : clumps.region.clumps) {
      vectchop_blob(*clump);
      chops += clump->outlines.front()->chops.size();
    }
    // The engine state is shared, so the cancellation is lifted here; otherwise it would reach
    // into whatever runs next.
    engine_state().allow();
    return chops;
  };
  const std::size_t all = count_chops(0), after = count_chops(ERR_CANCELLED);
  // Some chops may still be found after the cancellation, but less than half: of 40, at most 19.
  // This also fails when the first count is 0.
  EXPECT_LT(2 * after, all);
}

TEST(ChopPoints, LeaveTheStemsOfHeadlinesWhole) {
  constexpr I2BOX STEM{10, 10, 60, 180};
  PIXELS bitmap = empty_bitmap(80, 200);
  for (i32 y = STEM.y0; y < STEM.y1; ++y)
    for (i32 x = STEM.x0; x < STEM.x1; ++x) toggle_pixel(bitmap, x, y);
  const TRACED traced(std::move(bitmap));
  POLY_STEP& outline = *as_outline(traced.root.children.front());
  const std::unique_ptr<CLUMP> clump = clump_from_outline(outline);
  // Baseline at 180, x line at 70, cap line at 10 and descender line at 220: the stem is as tall
  // as a capital and 50 pixels wide.
  clump_set_ranges(*clump, STEM.y1, 70, STEM.y0, 220);
  vectchop_blob(*clump);
  EXPECT_TRUE(outline.chops.empty());
}

TEST(ChopScoring, PrefersTheSlantAndRefusesWhatLeansTooMuch) {
  const CUT_SCALE scale{20, {0, -1}};
  // A straight cut of 6 rows costs its squared length, 36. Leaning 6 columns over 6 rows is still
  // accepted, 7 over 6 is refused with -1.
  EXPECT_EQ(chop_dir_cost({0, -6}, -1, scale), 36);
  EXPECT_EQ(chop_dir_cost({0, -6}, 1, scale), -1);  // the wrong way
  EXPECT_GT(chop_dir_cost({3, -6}, -1, scale), 36);
  EXPECT_GE(chop_dir_cost({6, -6}, -1, scale), 0);
  EXPECT_EQ(chop_dir_cost({7, -6}, -1, scale), -1);
  // The step {2, -8} runs exactly along the slant {1, -4}, so it must be cheaper there than under
  // an upright scale.
  EXPECT_LT(chop_dir_cost({2, -8}, -1, {20, {1, -4}}), chop_dir_cost({2, -8}, -1, scale));
}

TEST(CutNetwork, RefusesFilesThatAreNone) {
  std::vector<u8> bytes = cut_network().write();
  CUT_NETWORK network;
  EXPECT_TRUE(network.read(bytes));
  EXPECT_EQ(network.write(), bytes);
  // One byte short is refused, and so is a single flipped bit in the first byte. After that the
  // network must not count as loaded, although the first read had filled it.
  EXPECT_FALSE(network.read(std::span(bytes).first(bytes.size() - 1)));
  bytes[0] ^= 1;
  EXPECT_FALSE(network.read(bytes));
  EXPECT_FALSE(network.loaded);
}

}  // namespace
}  // namespace zenk
