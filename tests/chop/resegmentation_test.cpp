/*
 * Fits letters to a text or to reference boxes that are known beforehand, and checks which clumps
 * each letter ends up with. The first test puts a classifier that goes by boxes into the shared
 * CSEL slot, has the letters read once, and then asks for three texts in turn; the one that
 * changes the clumps comes last, since the others must find them as they were. The second test
 * needs no classifier and cuts by coordinates alone.
 */
#include "Engine/chop/search/resegmentation.h"

#include <gtest/gtest.h>

#include "Core/ocrclass/places/box_grid.h"
#include "Engine/classifiers/classifier_set.h"
#include "Engine/classifiers/letter_reading.h"
#include "Engine/classifiers/pack/language_pack.h"
#include "tests/classifiers/stand_ins.h"

namespace zenk {
namespace {

TEST(Resegmentation, LeavesDirtOutUntilTheLettersSpellTheText) {
  const I2BOX a(10, 110, 30, 130), b(33, 110, 53, 130), next(80, 110, 100, 130);
  LINE_OF_LETTERS line({a, b, next});
  // A speck above the first letter makes it another one to the classifier, which knows its letters by their boxes.
  CLUMP& speck = line.add({18, 104, 20, 106});
  // The speck must leave the list before it is deleted, or the list would keep a dangling pointer.
  // Its outline lives on in the first letter's clump.
  line.region.clumps.unlink(&speck);
  clump_add_outlines(*line.clumps[0], speck.outlines);
  delete &speck;
  // The clump now reaches from row 104 to 130. The letter has to follow, because the classifier
  // compares its box with a and would otherwise still answer 'a'.
  line[0].box = line.clumps[0]->box;

  CLASSIFIER_ENTRIES entries;
  entries.control = [](const CLASSIFIER_SETTINGS&) { return u32{CHOICE::CSEL}; };
  entries.classify_image = [&](const LETTER_TO_READ& letter, const PIXELS&, CHOICE_LIST& found) {
    const I2BOX& box = letter.letter.box;
    choice_list_add(found, choice_init(CHOICE::CSEL, 0, box == a ? 'a' : box == b ? 'b' : 't'));
    return 1;
  };
  CLASSIFIER_MODULE& slot = classifier_set().slots[CHOICE::CSEL];
  classifier_module_register(slot, "csel", nullptr, {.initialise = true}, entries);
  if (!language_pack().loaded) lp_read(language_pack(), "");
  const PIECE_READERS readers{classifier_set(), language_pack(), line.region, 0};
  // The letters need a reading before the first call, which is expected to find that they spell
  // the text already.
  for (std::size_t i = 0; i < 3; ++i)
    lp_classify_letter(readers.pack, line[i], nullptr, 0, readers.classifiers, line.region);

  // With the speck the first letter reads 't', so AS_READ fits as it stands. The classifier has no
  // answer 'q', so NEVER cannot be reached by any division.
  constexpr u16 TEXT[] = {'a', 'b'}, AS_READ[] = {'t', 'b'}, NEVER[] = {'q', 'b'};
  CLUMP* first = line.clumps[0];
  CLUMP* const end = line.clumps[2];
  EXPECT_EQ(resegment_to_boxes(AS_READ, first, end, readers), RESEGMENTED::AS_BEFORE);
  EXPECT_EQ(resegment_to_boxes(NEVER, first, end, readers), RESEGMENTED::FAILED);
  // After the failure the speck is back in the clump, beside the outline of the letter.
  EXPECT_EQ(line.clumps[0]->outlines.size(), 2u);
  EXPECT_EQ(resegment_to_boxes(TEXT, first, end, readers), RESEGMENTED::DIVIDED);
  EXPECT_EQ(first->box, a);
  EXPECT_EQ(first->letters.front()->box, a);
  // The speck is not thrown away: it moves to the reference clumps of the region with its box
  // unchanged.
  ASSERT_EQ(line.region.reference_clumps.size(), 1);
  EXPECT_EQ(line.region.reference_clumps.front()->box, I2BOX(18, 104, 20, 106));
  // The functions in the slot refer to locals of this test, and the slot itself outlives them.
  classifier_module_shutdown(slot);
}

TEST(Resegmentation, CutsWhereOneReferenceBoxEndsAndTheNextBegins) {
  // The edges of an XY_BOX are inclusive, those of an I2BOX end one further: left 10 to right 29
  // is the same as 10 to 30.
  const XY_BOX left{.left = 10, .right = 29, .top = 110, .bottom = 129, .code = 'a'},
      right{.left = 30, .right = 49, .top = 110, .bottom = 129, .code = 'b'};
  // One clump over both boxes; the letter's second clump over all of the second one; parts that no cut goes through,
  // in an order that is not that of the page.
  const std::vector<I2BOX> cases[] = {
      {{10, 110, 50, 130}},
      {{10, 110, 30, 130}, {30, 110, 50, 130}},
      {{10, 110, 29, 120}, {31, 110, 50, 120}, {12, 122, 30, 130}, {32, 122, 50, 130}},
  };
  for (const std::vector<I2BOX>& boxes : cases) {
    std::vector<I2BOX> all = boxes;
    // A clump apart from the others, which serves as the end of the letter and must stay outside
    // it.
    all.push_back({80, 110, 100, 130});
    LINE_OF_LETTERS line(all);
    LETTER_REC* letter = letter_over_clumps(*line.clumps.front(), line.clumps.back(), line.region.clumps);
    ASSERT_TRUE(letter);
    LETTER_REC* piece = pchop_at_reference(*letter, left, &right, line.region);
    ASSERT_TRUE(piece) << boxes.size();
    EXPECT_EQ(piece->box, I2BOX(10, 110, 30, 130)) << boxes.size();
    // In the third case the right parts start at 31 and 32, so their union begins at 31 instead of
    // 30. The rest must be a single clump with that box.
    EXPECT_EQ(piece->end_clump->box, I2BOX(30 + (boxes.size() > 2), 110, 50, 130)) << boxes.size();
    // The piece already ends where the left box does, so there is nothing more to cut.
    EXPECT_FALSE(pchop_at_reference(*piece, left, nullptr, line.region));
  }
}

}  // namespace
}  // namespace zenk
