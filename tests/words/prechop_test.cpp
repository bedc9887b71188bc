// Broken letters are put together, and letters of plain strokes are not.
#include "Engine/words/letters/prechop.h"

#include <gtest/gtest.h>

#include "Engine/classifiers/classification_passes.h"
#include "Engine/classifiers/classifier_set.h"
#include "tests/chop/touching_clumps.h"

namespace zenk {
namespace {

// Stands for csel and pcc: a stroke is an "l", two of them are an "H".
class STROKE_READERS {
 public:
  STROKE_READERS(i32 l_score, i32 h_score) {
    for (const int source : {CHOICE::CSEL, CHOICE::PCC}) {
      CLASSIFIER_ENTRIES entries;
      entries.control = [source](const CLASSIFIER_SETTINGS&) { return static_cast<u32>(source); };
      entries.classify_image = [=](const LETTER_TO_READ& letter, const PIXELS&, CHOICE_LIST& found) {
        const bool is_stroke = letter.letter.box.width() < 6;
        const i32 score = source == CHOICE::CSEL ? 10 : is_stroke ? l_score : h_score;
        choice_list_add(found, choice_init(source, score, is_stroke ? 'l' : 'H'));
        return 1;
      };
      classifier_module_register(classifier_set().slots[source], "strokes", nullptr, {.initialise = true}, entries);
    }
  }
  ~STROKE_READERS() {
    for (const int source : {CHOICE::CSEL, CHOICE::PCC}) classifier_module_shutdown(classifier_set().slots[source]);
  }
};

// Two upright strokes in a line of print, with so many pixels between them.
drawn::TouchingText two_strokes(i32 gap) {
  constexpr i32 WIDTH = 4, TOP = 6, BOTTOM = 28, LEFT = 8;
  drawn::TouchingText text;
  text.image.Create(48, 36, 300, 300, 1);
  PIXELS pixels(text.image);
  for (const i32 left : {LEFT, LEFT + WIDTH + gap}) {
    for (i32 y = TOP; y < BOTTOM; ++y)
      for (i32 x = left; x < left + WIDTH; ++x) *pixels.image_data(x, y) |= static_cast<u8>(0x80 >> x % 8);
    text.letters.push_back({.character = U'l', .box = {left, TOP, left + WIDTH, BOTTOM}});
  }
  text.rows.push_back({.cap_line = TOP, .x_line = 13, .baseline = BOTTOM, .descender_line = 33});
  return text;
}

TEST(PreChop, JoinsPartsThatReadBestAsOne) {
  struct ROW {
    i32 gap, l_score, h_score;
    bool is_joined;
  };
  // pcc is never sure of an "l", which may be an "I" or a figure.
  constexpr ROW ROWS[] = {{1, 93, 20, true}, {3, 93, 80, false}, {1, 93, 90, false}};
  for (const ROW& row : ROWS) {
    const STROKE_READERS readers(row.l_score, row.h_score);
    drawn::TouchingText text = two_strokes(row.gap);
    TOUCHING_CLUMPS clumps(text);
    clumps.region.x_height = 15;
    ASSERT_EQ(clumps.region.clumps.size(), 2);
    for (CLUMP* clump : clumps.region.clumps) {
      LETTER_REC& letter = *clump->letters.front();
      classset_classify_line_letter(classifier_set(), letter, 0, clumps.region);
      letter.own_confidence = -50000;
    }
    CLUMP* clump = clumps.region.clumps.front();
    EXPECT_EQ(try_join(clump, clumps.region), row.is_joined) << row.gap << ' ' << row.h_score;
    EXPECT_EQ(clumps.region.clumps.size(), row.is_joined ? 1 : 2);
  }
}

}  // namespace
}  // namespace zenk
