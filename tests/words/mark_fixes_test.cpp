/*
 * Checks that an upper figure, a slash and a lower figure, each its own clump, are merged by
 * fix_fractions into one clump that reads as the fraction sign. An "l" on top counts as a 1.
 */
#include "Engine/words/letters/mark_fixes.h"

#include <gtest/gtest.h>

#include "Core/ocrclass/records/letter.h"
#include "tests/core/boxed_clumps.h"

namespace zenk {
namespace {

TEST(MarkFixes, PartsOfAFractionAreOneCharacter) {
  struct {
    u16 top, bottom, fraction;
  } constexpr CASES[] = {{'1', '4', u'¼'}, {'1', '2', u'½'}, {'3', '4', u'¾'}, {'l', '2', u'½'}};
  for (const auto& c : CASES) {
    // The boxes overlap sideways: the upper figure fills rows 10 to 20, the slash 10 to 30 and the
    // lower figure 20 to 30.
    BOXED_CLUMPS text({{10, 10, 16, 20}, {14, 10, 28, 30}, {26, 20, 34, 30}});
    const u16 codes[] = {c.top, '/', c.bottom};
    for (int i = 0; i < 3; ++i) {
      clump_set_ranges(*text.clumps[i], 30, 18, 10, 36);
      choice_list_add(letter_for_clump(*text.clumps[i], nullptr)->candidates, choice_init(CHOICE::CSEL, 0, codes[i]));
    }
    fix_fractions(text.region);
    // Stops here on failure, because the next line reads the single clump that is left.
    ASSERT_EQ(text.region.clumps.size(), 1);
    EXPECT_EQ(choice_code(*text.region.clumps.front()->letters.front()->chosen, 0), c.fraction);
  }
}

}  // namespace
}  // namespace zenk
