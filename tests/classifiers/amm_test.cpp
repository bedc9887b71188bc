// The classifier that learns from the page, on letters drawn by hand and on a typed page with damaged letters.
#include <gtest/gtest.h>

#include <random>
#include <string>
#include <vector>

#include "Engine/classifiers/amm/differing_rows.h"
#include "Engine/classifiers/amm/glyph_matching.h"
#include "Engine/classifiers/amm/page_passes.h"
#include "tests/classifiers/page_learner.h"
#include "thresholds/amm_thresholds.h"

namespace zenk {
namespace {

// One bit per pixel, the highest bit leftmost: x = 9 sets 0x40 in the second byte. The first row
// gives the width, so no other row may be longer.
PIXELS image_of(const std::vector<std::string>& rows) {
  PIXELS image;
  image.allocate(static_cast<i32>(rows[0].size()), static_cast<i32>(rows.size()), 1, 300, 300);
  for (std::size_t y = 0; y < rows.size(); ++y)
    for (std::size_t x = 0; x < rows[y].size(); ++x)
      if (rows[y][x] == '#')
        *image.image_data(static_cast<i32>(x), static_cast<i32>(y)) |= static_cast<u8>(0x80 >> x % 8);
  return image;
}

TEST(AmmMismatch, PatchesWeighMoreThanEdges) {
  const auto difference = [](const std::vector<std::string>& a, const std::vector<std::string>& b) {
    return amm_count_xor(amm_bitmap_from_pixels(image_of(a), 3, 1), 0, amm_bitmap_from_pixels(image_of(b), 3, 1));
  };
  const std::vector<std::string> empty(4, std::string(8, ' '));
  EXPECT_EQ(difference(empty, empty), 0);
  // Both differences have four pixels. As a block of two by two they cost 2 each, in a line only 1
  // each.
  EXPECT_EQ(difference(empty, {"        ", "    ##  ", "    ##  ", "        "}), 8);
  EXPECT_EQ(difference(empty, {"        ", "  ####  ", "        ", "        "}), 4);
}

// Whatever the sizes of two images, and wherever in them the reference pixel lies, these pixels meet.
TEST(AmmMismatch, BitmapsMeetAtTheirReferencePixel) {
  const auto dot_at = [](i32 width, i32 height, i32 x, i32 y) {
    std::vector<std::string> rows(static_cast<std::size_t>(height), std::string(static_cast<std::size_t>(width), ' '));
    rows[y][x] = '#';
    return amm_bitmap_from_pixels(image_of(rows), x, y);
  };
  const AMM_BITMAP middle = dot_at(9, 9, 4, 4);
  // The sizes run from a single pixel to 70 columns, so that the reference pixel also falls
  // outside the first 32 and 64 bits of a row.
  for (const AMM_BITMAP& other : {dot_at(9, 9, 0, 0), dot_at(70, 9, 2, 8), dot_at(70, 40, 69, 3), dot_at(1, 1, 0, 0)}) {
    EXPECT_EQ(amm_count_xor(middle, 0, other), 0);
    EXPECT_EQ(amm_count_xor(other, 0, middle), 0);
    // Shifted by one, the dots miss each other, and two lone pixels differ at a cost of 1 each.
    EXPECT_EQ(amm_count_xor(middle, 1, other), 2);
  }
}

// What a letter is read as must not hang on the processor.
TEST(AmmMismatch, IsTheSameOnAllWays) {
  // More than these columns can cost, so that what is left tells the full cost.
  constexpr i32 ENOUGH = 1 << 20;
  std::mt19937 random(3);
  std::vector<u32> a(40), b(23);
  for (u32& word : a) word = random() | random();
  for (u32& word : b) word = random() | random();
  const AMM_COLUMN none, long_one{a.data(), 0, 40};
  const std::vector<AMM_SPEND> ways = ways_to_spend_on_columns();
  for (const auto kind : {AMM_DIFFERENCE::BOTH, AMM_DIFFERENCE::ONLY_FIRST, AMM_DIFFERENCE::ONE})
    for (const i32 top : {-30, -3, 0, 7, 16, 25, 45})
      for (const auto& [first, last] : {std::pair{0, 40}, {-5, 44}, {3, 4}, {8, 24}, {9, 9}}) {
        // Four columns are compared at once: a shifted one, an empty one, a short one, and the
        // long one, which is the same as the first operand in half of the runs.
        const AMM_COLUMNS columns{AMM_COLUMN{b.data(), top, top + 23}, none, {b.data(), top + 1, top + 9}, long_one};
        for (const AMM_COLUMN& one : {long_one, none}) {
          AMM_BUDGETS left{ENOUGH, ENOUGH, ENOUGH, ENOUGH};
          // The last way, given ample budgets, sets the costs that all ways must reproduce.
          ways.back()(kind, one, columns, first, last, left);
          for (const AMM_SPEND spend : ways)
            for (std::size_t k = 0; k < left.size(); ++k) {
              const i32 cost = ENOUGH - left[k];
              AMM_BUDGETS budgets{ENOUGH, ENOUGH, ENOUGH, ENOUGH};
              // Exactly the cost must leave 0. The neighbouring budget is checked as well, because
              // the columns must not draw on each other's budgets.
              budgets[k] = cost;
              spend(kind, one, columns, first, last, budgets);
              EXPECT_EQ(budgets[k], 0) << top << ' ' << first;
              EXPECT_EQ(budgets[(k + 1) % 4], left[(k + 1) % 4]) << top << ' ' << first;
              // The other three are spent from the start and the one in question is one short: a
              // cost of 12 gets 11. The way may stop early, but must report all as spent.
              budgets = {-1, -1, -1, -1};
              budgets[k] = cost - 1;
              spend(kind, one, columns, first, last, budgets);
              EXPECT_TRUE(amm_all_spent(budgets));
            }
        }
      }
}

class Amm : public PageLearner {
 protected:
  Amm() : PageLearner(amm_module()) {}
};

// Slanting scratches run through the letter and part all its strokes.
PIXELS scratched(PIXELS image, std::size_t seed) {
  // Clears two of nine pixels along each row, moved by one from row to row, which makes the slant.
  // The seed shifts the scratches, so the letters are not all damaged in the same place.
  constexpr i32 FROM_ONE_TO_THE_NEXT = 9, WIDTH = 2;
  for (i32 y = 0; y < image.y_size(); ++y)
    for (i32 x = 0; x < image.x_size(); ++x)
      if ((x + y + static_cast<i32>(seed)) % FROM_ONE_TO_THE_NEXT < WIDTH)
        *image.image_data(x, y) &= static_cast<u8>(~(0x80 >> x % 8));
  return image;
}

TEST_F(Amm, KnowsDamagedLettersByTheSoundOnes) {
  // Every tenth letter is held back from the teaching and asked for later, so none is recognised
  // by its own sample.
  constexpr std::size_t EACH = 10;
  for (std::size_t i = 0; i < letters.size(); ++i)
    if (i % EACH != 0) teach(i, letters.truth(i));
  std::size_t asked = 0, right = 0;
  for (std::size_t i = 0; i < letters.size(); i += EACH, ++asked)
    right += read(i, scratched(image(i), i)) == letters.truth(i);
  // More than nine in ten: of 50 asked, 46 must be right.
  EXPECT_GT(right * 10, asked * 9) << right << " of " << asked;

  // Initialising drops what was learned, so even an undamaged letter gets no answer.
  entries.control({.initialise = true});
  EXPECT_EQ(read(0, image(0)), 0) << "the next page starts anew";
}

// With both kinds of samples, from the lists and from the tree.
TEST_F(Amm, FindsTheSameLettersInTheTree) {
  amm_learn_cog = 1;
  constexpr std::size_t EACH = 10;
  for (std::size_t i = 0; i < letters.size(); ++i)
    if (i % EACH != 0) teach(i, letters.truth(i));
  const auto read_damaged = [&] {
    std::vector<u16> found;
    for (std::size_t i = 0; i < letters.size(); i += EACH) found.push_back(read(i, scratched(image(i), i)));
    return found;
  };
  // Read before the tree is built, so these answers come from the lists. The tree may only change
  // how prototypes are found, not which letter wins.
  const std::vector<u16> listed = read_damaged();
  amm_tree_build();
  EXPECT_EQ(read_damaged(), listed);
  // The setting is global and would otherwise change what the later tests learn.
  amm_learn_cog = amm_learn_cog.initial;
}

TEST_F(Amm, ScoresTheOtherCandidatesByThePagesForms) {
  std::size_t e = 0, o = 0;
  for (std::size_t i = 0; i < letters.size(); ++i) {
    // Keeps the last index of each letter. Nothing else is taught, so the page has no form for the
    // 'c' below.
    if (letters.truth(i) == 'e') teach(e = i, 'e');
    if (letters.truth(i) == 'o') teach(o = i, 'o');
  }
  CHOICE_LIST& candidates = letters[e].candidates;
  // The references are used after further choices were added, so the test relies on the list not
  // moving its entries.
  const CHOICE &right = choice_list_add(candidates, choice_init(CHOICE::CSEL, 0, 'e')),
               &wrong = choice_list_add(candidates, choice_init(CHOICE::CSEL, 1, 'o')),
               &unknown = choice_list_add(candidates, choice_init(CHOICE::CSEL, 2, 'c'));
  // The answer is not needed: reading also writes the scores into the candidates that the letter
  // already has.
  read(e, image(e));
  EXPECT_LT(right.amm_score, 3);
  EXPECT_GT(wrong.amm_score, right.amm_score + 3);
  EXPECT_EQ(unknown.amm_score, AMM_NOT_COMPARED);
}

// The word of a damaged letter was misread, and taught so.
TEST_F(Amm, ALetterDoesNotConfirmItself) {
  const std::vector<std::size_t> a = all_of('a');
  for (const std::size_t i : a)
    if (i != a[3]) teach(i, 'a');
  // Its own sample matches this image perfectly and says 'e'. It has to be left out of the
  // comparison for the others to win.
  teach(a[3], 'e');
  EXPECT_EQ(read(a[3], image(a[3])), 'a');
}

// In small sans print the two differ by a few pixels: all strokes look like the only sort that the page has shown.
TEST_F(Amm, StrokesWithoutADotAreNoneThatHaveOne) {
  std::vector<std::string> rows(24, "###");
  const PIXELS l = image_of(rows);
  // Two blank rows part the dot from the stem. The strokes differ by only 6 of 72 pixels, so the
  // shape alone would hardly keep them apart.
  rows[3] = rows[4] = "   ";
  const PIXELS i = image_of(rows);
  const auto stroke = [](const PIXELS& image, bool has_dot, i16 x) {
    return AMM_GLYPH{.image = image,
                     .box = {x, 10, static_cast<i16>(x + 3), 34},
                     .band_middle = 15,
                     .band_height = 17,
                     .is_tall = !has_dot,
                     .has_dot = has_dot};
  };
  const auto first_answer = [](const AMM_GLYPH& glyph) {
    CHOICE_LIST none, found;
    amm_classify_glyph(amm_model(), glyph, none, found);
    return found.empty() ? u16{0} : choice_code(*found.front(), 0);
  };
  for (const bool teaches_i : {true, false}) {
    // Each round starts with an empty model, so the page has shown only one of the two sorts.
    amm_forget_page();
    amm_learn_glyph(amm_model(), choice_init(CHOICE::CSEL, 0, teaches_i ? 'i' : 'l'),
                    stroke(teaches_i ? i : l, teaches_i, 100));
    // The sort that was taught is found again at another place; the other gets no answer rather
    // than the nearest wrong one.
    EXPECT_EQ(first_answer(stroke(i, true, 200)), teaches_i ? 'i' : 0);
    EXPECT_EQ(first_answer(stroke(l, false, 200)), teaches_i ? 0 : 'l');
  }
}

// No page tells an "l" from a "1" of this kind as long as it shows only one of them.
TEST_F(Amm, SharedPrototypesMatchForAllThatLookAlike) {
  const std::vector<std::size_t> l = all_of('l');
  for (const std::size_t i : l) teach(i, 'l');
  AMM_MODEL& model = amm_model();
  AMM_PROTO_SET& set = *amm_find_set(model, choice_init(CHOICE::AMM, 0, 'l'));
  EXPECT_EQ(read_all(l[0], image(l[0])), std::vector<u16>{'l'});
  // Before the marking the reading gives just 'l'; afterwards the same image yields three
  // characters, though no further sample was taught.
  for (const auto& proto : set.protos) amm_mark_ambiguous_protos(model, *proto);
  EXPECT_EQ(read_all(l[0], image(l[0])).size(), 3u);
}

TEST_F(Amm, MergedPrototypesKnowWhatTheirSamplesHaveInCommon) {
  const std::vector<std::size_t> e = all_of('e');
  for (const std::size_t i : e) teach(i, 'e');
  const AMM_PROTO_SET& set = *amm_find_set(amm_model(), choice_init(CHOICE::AMM, 0, 'e'));
  const AMM_PROTO& known = *set.protos.front();
  AMM_PROTO merged;
  // The merge starts from the largest prototype and then takes in what lies nearest to the kept
  // sample, so the order of the two calls matters.
  ASSERT_TRUE(amm_set_merge_largest(set, merged));
  ASSERT_TRUE(amm_set_merge_nearest(set, known.kept.front(), merged));
  EXPECT_GE(merged.sample_count, known.sample_count);
  // The core holds what the samples share, so taking in more of them can shrink it but not enlarge
  // it.
  EXPECT_LE(merged.core_count, known.core_count);
  // The kept sample went into the merge, so it must contradict neither the common ink nor the
  // common background.
  EXPECT_EQ(amm_mismatch_count_open(known.kept.front(), merged.core, merged.background, known.phase), 0);
}

// Some letters "o" were taken for an "e" by all others.
TEST_F(Amm, ForgetsWhatWasLearnedFromMisreadLetters) {
  std::size_t last = 0;
  int misread = 0;
  for (std::size_t i = 0; i < letters.size(); ++i) {
    const u16 truth = letters.truth(i);
    if (truth != 'e' && truth != 'o') continue;
    // Only the first two letters "o" are taught wrongly. The later ones are right and outnumber
    // them, which is what lets the pruning tell which samples are false.
    const bool is_misread = truth == 'o' && misread < 2;
    misread += is_misread;
    teach(i, is_misread ? u16{'e'} : truth);
    if (truth == 'o') last = i;
  }
  EXPECT_GT(amm_prune_confusions(), 0);
  EXPECT_EQ(read(last, image(last)), 'o');
  // A second run finds nothing left to remove, so the first one was complete and the sound samples
  // stay.
  EXPECT_EQ(amm_prune_confusions(), 0);
}

}  // namespace
}  // namespace zenk
