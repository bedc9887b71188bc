#include "Engine/classifiers/modules/reference_boxes.h"

#include <gtest/gtest.h>

#include "tests/classifiers/stand_ins.h"

namespace zenk {
namespace {

TEST(ReferenceBoxes, ReadAndCutLettersLikeTheTruth) {
  const XY_BOX first{.left = 10, .right = 29, .top = 110, .bottom = 129, .code = 'a'},
      second{.left = 30, .right = 49, .top = 110, .bottom = 129, .code = 'b'},
      unknown{.left = 200, .right = 219, .top = 110, .bottom = 129};
  const XY_BOX* boxes[] = {&first, &second, &unknown};
  grid_build_global(boxes);
  const struct {
    I2BOX box;
    const char* reading;
    int cut;  // x of an upright one, minus y of a level one, 0 none
  } rows[] = {
      {{10, 110, 30, 130}, "a", 0},      {{12, 108, 32, 132}, "a", 0}, {{13, 110, 29, 130}, "[S]", 0},  // a piece
      {{7, 110, 29, 130}, "[R]", 10},     // has more on its left
      {{10, 110, 50, 130}, "[R]", 30},    // both letters
      {{10, 110, 30, 150}, "[R]", -130},  // something below
      {{200, 110, 220, 130}, "[R]", 0},   // no code, no box
      {{300, 110, 320, 130}, "[R]", 0},
  };
  CLASSIFIER_MODULE slot;
  classifier_module_register(slot, "pclass", nullptr, {}, pclass_module());
  for (const auto& [box, reading, cut] : rows) {
    LINE_OF_LETTERS line({box});
    classifier_module_classify(slot, {line[0], 0, line.region}, line[0].candidates);
    EXPECT_EQ(utf8(choice_code_label(*line[0].candidates.front())), reading) << box.x0;
    const std::optional<CHOP_CUT> found = pchop_chop(line[0], {}, line.region.clumps, line.region);
    EXPECT_EQ(!found ? 0 : found->vector.x == 0 ? found->point.x : -found->point.y, cut) << box.x0;
  }
  grid_free_global();
}

}  // namespace
}  // namespace zenk
