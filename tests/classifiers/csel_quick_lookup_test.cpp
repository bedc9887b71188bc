/*
 * Checks a memory of letter pictures and their answers that works in two ways. bquick_store and
 * bquick_entry hold a picture's answer until a different one contradicts it, while recent_push and
 * recent_match hold a limited run of the latest letters. start_page empties both, so the tests
 * call it before storing and again to forget. The pictures come from a bit mask, which lets a test
 * change one cell, the width or the zone by itself.
 */
#include "Engine/classifiers/csel/quick_lookup.h"

#include <gtest/gtest.h>

#include "Core/ocrclass/records/candidate.h"

namespace zenk {
namespace {

// Cells that are all ink where the bit is set.
GLYPH_FEATURES letter(u64 ink) {
  GLYPH_FEATURES glyph{.width = 20, .height = 30};
  for (int i = 0; i < GLYPH_FEATURES::CELLS; ++i) glyph.values[i] = ink >> i & 1 ? 50 : 0;
  return glyph;
}

CSEL_RESULT answers(std::initializer_list<CSEL_CANDIDATE> candidates) {
  CSEL_RESULT result;
  for (const CSEL_CANDIDATE& one : candidates) result.push_back(one);
  return result;
}

TEST(QuickLookup, AnswersForPrintsOfOneLetter) {
  QUICK_LOOKUP lookup;
  lookup.start_page(300);
  const GLYPH_FEATURES known = letter(0x3f);
  EXPECT_FALSE(lookup.bquick_entry(known));
  lookup.bquick_store(known, answers({{'a', 5}}));
  // A print may differ a little: cell 0 drops from 50 to 30 and the width grows from 20 to 23, and
  // it still matches. At a width of 24 it no longer does.
  GLYPH_FEATURES other = known;
  other.values[0] = 30, other.width += 3;
  ASSERT_TRUE(lookup.bquick_entry(other));
  EXPECT_EQ(lookup.bquick_entry(other)->code, 'a');
  other.width += 1;
  EXPECT_FALSE(lookup.bquick_entry(other)) << "too wide";
  other = known, other.zone = 3;
  EXPECT_FALSE(lookup.bquick_entry(other)) << "elsewhere between the lines";
  other = known, other.values[39] = 50;
  EXPECT_FALSE(lookup.bquick_entry(other)) << "ink where there was paper";

  lookup.bquick_store(known, answers({{'b', 4}}));
  EXPECT_FALSE(lookup.bquick_entry(known)) << "two answers for one picture";
  lookup.bquick_store(known, answers({{'a', 1}}));
  EXPECT_FALSE(lookup.bquick_entry(known)) << "and it stays so";
  lookup.start_page(300);
  for (const CSEL_RESULT& unsure :
       {answers({{'l', 0}}), answers({{'a', 5}, {'e', 6}}), answers({{CODE_REJECT, 255}})}) {
    // Without a fresh page the refusal could come from an earlier answer and not from the unsure
    // one now stored.
    lookup.start_page(300);
    lookup.bquick_store(known, unsure);
    lookup.recent_push(known, unsure);
    EXPECT_FALSE(lookup.bquick_entry(known));
    EXPECT_FALSE(lookup.recent_match(known));
  }

  constexpr i32 FRENCH = 1;
  lookup.start_page(300, FRENCH);
  lookup.bquick_store(known, answers({{'a', 4}}));
  EXPECT_FALSE(lookup.bquick_entry(known)) << "not sure enough to be the first one";
  // With a language given, 3 is accepted as the first answer and 4 is not; without one, 5 was
  // enough above.
  lookup.bquick_store(known, answers({{'a', 3}}));
  EXPECT_TRUE(lookup.bquick_entry(known));
}

TEST(QuickLookup, KeepsTheLastLetters) {
  constexpr int RING = 90;
  QUICK_LOOKUP lookup;
  lookup.start_page(300);
  // Each is ink in a few cells of its own.
  const auto nth = [](int i) { return letter(u64{0x5555} * static_cast<u64>(i + 1) * 77); };
  for (int i = 0; i < RING; ++i) lookup.recent_push(nth(i), answers({{static_cast<u16>(200 + i), 1}}));
  // The ring is exactly full here, so nothing has been dropped yet. A match also renews the entry,
  // which the next push depends on.
  ASSERT_TRUE(lookup.recent_match(nth(0)));
  EXPECT_EQ(lookup.recent_match(nth(0))->code, 200);
  // Which brought it to the front: the next one to go is the second.
  lookup.recent_push(nth(RING), answers({{300, 1}}));
  EXPECT_FALSE(lookup.recent_match(nth(1)));
  for (const int i : {0, 2, 50, RING - 1, RING}) EXPECT_TRUE(lookup.recent_match(nth(i))) << i;
  lookup.start_page(300);
  EXPECT_FALSE(lookup.recent_match(nth(0)));
}

}  // namespace
}  // namespace zenk
