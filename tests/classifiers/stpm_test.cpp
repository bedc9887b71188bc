// Pictures of the page's own letters, laid over others.
#include "Engine/classifiers/stpm/glyph_templates.h"

#include <gtest/gtest.h>

#include "tests/classifiers/page_learner.h"

namespace zenk {
namespace {

class Stpm : public PageLearner {
 protected:
  Stpm() : PageLearner(stpm_module()) {}
};

TEST_F(Stpm, KnowsTheNextPrintOfALetter) {
  // The prints of one letter in the order of the page, so that some can be taught and others kept
  // back for reading.
  const std::vector<std::size_t> a = all_of('a'), n = all_of('n');
  teach(a[0], 'a');
  teach(a[1], 'a');
  teach(n[0], 'n');
  EXPECT_EQ(stpm_current_id(), 2) << "the second print is known";
  EXPECT_EQ(read(a[2], image(a[2])), 'a');
  EXPECT_EQ(read(n[1], image(n[1])), 'n');
  EXPECT_EQ(read(a[0], image(a[0])), 0) << "a letter does not confirm itself";
  EXPECT_EQ(read(all_of('e')[0], image(all_of('e')[0])), 0);

  entries.control({.initialise = true});
  EXPECT_EQ(read(a[2], image(a[2])), 0) << "the next page starts anew";
}

TEST_F(Stpm, AShapeOfSeveralCharactersNamesNone) {
  const std::vector<std::size_t> l = all_of('l'), a = all_of('a');
  teach(l[0], 'l');
  EXPECT_EQ(read(l[1], image(l[1])), 0) << "it may be a 1";
}

// A square within a larger one: what the larger one's core has more is the distance.
TEST_F(Stpm, MeasuresHowFarALetterLiesWithinATemplate) {
  // Paints a square in the corner of a 12 by 12 picture and leaves `missing` points of row 5 white
  // from x = 4 on. With 3 missing these are x = 4, 5 and 6.
  const auto square = [](i32 side, i32 missing) {
    PIXELS image;
    image.allocate(12, 12, 1, 300, 300);
    for (i32 y = 0; y < side; ++y)
      for (i32 x = 0; x < side; ++x)
        if (y != 5 || x < 4 || x >= 4 + missing) *image.image_data(x, y) |= static_cast<u8>(0x80 >> x % 8);
    return *stpm_template_from_image(image);
  };
  const GLYPH_TEMPLATE whole = square(12, 0);
  stpm_store_template(whole);
  EXPECT_EQ(stpm_best_match(whole).distance, 0);
  // The three white points are ink in the stored template, hence -3.
  EXPECT_EQ(stpm_best_match(square(12, 3)).distance, -3);
  ASSERT_NE(stpm_template_by_id(1), nullptr);
  // Finding is stricter than the best match: the shape that was measured at -3 is not accepted
  // here.
  EXPECT_EQ(stpm_find_template(square(12, 3), STPM_ANY_KIND), nullptr);
  // The template was stored once and never met again, so it counts as rare.
  stpm_drop_rare();
  EXPECT_EQ(stpm_template_by_id(1), nullptr);
}

}  // namespace
}  // namespace zenk
