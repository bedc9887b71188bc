#include <gtest/gtest.h>

#include "host/base/strings.h"
#include "tests/classifiers/stand_ins.h"

#include "Core/ocrclass/letters/clump_merging.h"
#include "Engine/classifiers/slot/page_characters.h"

namespace zenk {
namespace {

// What is left of one reading by a classifier for a letter in that box.
std::string reading(int source, u16 code, const I2BOX& box) {
  LINE_OF_LETTERS line({box});
  STAND_IN classifier{{{code}}};
  // A new slot for each reading, so that nothing carries over from one row to the next.
  CLASSIFIER_MODULE slot;
  classifier_module_register(slot, "test", nullptr, {}, classifier.entries(source));
  classifier_module_classify(slot, {line[0], 0, line.region}, line[0].candidates);
  return utf8(choice_code_label(*line[0].candidates.front()));
}

TEST(ClassifierModule, CorrectsReadingsByTheirPlaceInTheLine) {
  // Boxes are left, top, right, bottom, with y growing downwards. Small letters fill 110 to 130,
  // capitals start at 100, and a descending one ends at 139. So a 'C' in a box 20 high becomes
  // "c", and a 'c' in one 30 high becomes "C".
  const I2BOX small{10, 110, 30, 130}, capital{10, 100, 34, 130}, above{10, 100, 18, 108}, high_dot{10, 98, 14, 108},
      descending{10, 110, 28, 139}, low_dot{10, 126, 14, 134}, dash{10, 118, 24, 122}, low_dash{10, 128, 24, 131},
      brick{10, 110, 30, 129}, worn{10, 110, 30, 127}, typed_stop{10, 121, 19, 130};
  const struct {
    u16 code;
    I2BOX box;
    const char* expected;
  } rows[] = {
      {'C', small, "c"},    {'c', capital, "C"},  {'o', above, "°"},    {'P', descending, "p"},
      {'p', capital, "P"},  {'p', worn, "p"},     {',', high_dot, "'"}, {'\'', low_dot, ","},
      {'-', dash, "-"},     {'-', low_dash, "_"}, {'-', brick, "[R]"},  {'9', low_dot, ","},
      {0xE9, small, "[R]"}, {0xA1, small, "i"},   {0x2022, dash, "•"},  {'-', typed_stop, "."},
  };
  for (const auto& [code, box, expected] : rows) EXPECT_EQ(reading(CHOICE::CSEL, code, box), expected) << code;
  // Only csel knows the characters of other languages.
  EXPECT_EQ(reading(CHOICE::PCC, 0xE9, small), "é");
  // The same low box turns csel's '9' into a comma, but for an l there is no such replacement, and
  // the reading is refused.
  EXPECT_EQ(reading(CHOICE::PCC, 'l', low_dot), "[R]");
}

// The "o" of "Schrödinger" in an English text, where no "ö" is read, is as tall as an "O".
TEST(ClassifierModule, TellsCaseWithoutTheMarksAboveALetter) {
  // Together the dot and the ring reach from 100 to 130, as high as a capital. Judged by that
  // height the 'o' would become an "O"; the ring alone, from 110 on, is that of a small letter.
  LINE_OF_LETTERS line({{12, 100, 16, 105}, {10, 110, 30, 130}});
  LETTER_REC* marked = letter_from_clump_range(*line.clumps[0], nullptr, line.region.clumps);
  ASSERT_TRUE(marked);
  STAND_IN classifier{{{'o'}}};
  CLASSIFIER_MODULE slot;
  classifier_module_register(slot, "test", nullptr, {}, classifier.entries(CHOICE::PCC));
  classifier_module_classify(slot, {*marked, 0, line.region}, marked->candidates);
  EXPECT_EQ(candidates_of(*marked), "o10/0");
}

TEST(ClassifierModule, RanksItsReadingsAndReplacesItsEarlierOnes) {
  LINE_OF_LETTERS line({{10, 110, 30, 130}, {40, 100, 60, 130}});
  // n and a are level at 10 and stay in the order in which csel named them.
  STAND_IN csel{{{'n', 10}, {'a', 10}, {'e', 20}}}, pcc{{{'a', 5}}};
  CLASSIFIER_MODULE first, second;
  classifier_module_register(first, "csel", nullptr, {}, csel.entries(CHOICE::CSEL));
  classifier_module_register(second, "pcc", nullptr, {}, pcc.entries(CHOICE::PCC));
  const LETTER_TO_READ letter(line[0], 0, line.region);
  CHOICE_LIST& candidates = line[0].candidates;
  EXPECT_EQ(classifier_module_classify(first, letter, candidates), 3);
  EXPECT_EQ(candidates_of(line[0]), "n10/0 a10/0 e20/1");
  // pcc's a goes to the front with its 5, while csel's a keeps its own record: equal codes from
  // different sources are not merged.
  classifier_module_classify(second, letter, candidates);
  EXPECT_EQ(candidates_of(line[0]), "a5/0 n10/0 a10/0 e20/1");
  EXPECT_EQ(csel.image, pcc.image);  // drawn once

  // csel now finds e better, keeps n and says nothing of a. Its old a is not removed but falls to
  // 126, and pcc's a at 5 is untouched.
  csel.answers = {{'e', 3}, {'n', 10}};
  // The second candidate is csel's n. Since the letter points at that record, reading again has to
  // update it in place; a new one would leave the pointer dangling.
  line[0].chosen = *++candidates.begin();
  classifier_module_classify(first, letter, candidates);
  EXPECT_EQ(candidates_of(line[0]), "e3/0 a5/0 n10/0 a126/1");
  EXPECT_EQ(choice_code(*line[0].chosen, 0), 'n');  // the very record

  // A zero and an O are one shape.
  pcc.answers = {{'0', 30}, {'O', 8}};
  // Both codes take the better score, 8 instead of 30 for the zero, and the O that earned it stays
  // in front.
  classifier_module_classify(second, {line[1], 0, line.region}, line[1].candidates);
  EXPECT_EQ(candidates_of(line[1]), "O8/0 08/0");
}

TEST(ClassifierModule, LeavesARejectWhereItCannotRead) {
  // The second box is 1201 wide, from 50 to 1251.
  LINE_OF_LETTERS line({{10, 110, 30, 130}, {50, 110, 1251, 130}, {1300, 110, 1320, 130}});
  STAND_IN classifier{{{'a'}}};
  CLASSIFIER_MODULE slot;
  const auto read = [&](std::size_t i) {
    const i32 count = classifier_module_classify(slot, {line[i], 0, line.region}, line[i].candidates);
    return std::to_string(count) + " " + candidates_of(line[i]);
  };
  classifier_module_register(slot, "test", nullptr, {}, classifier.entries(CHOICE::PCC));
  line.region.character_sets = SET_DIGITS;
  EXPECT_EQ(read(0), "1 [R]126/127");
  EXPECT_EQ(classifier.calls, 1);
  EXPECT_EQ(read(1), "1 [R]126/127");  // too wide to be a letter
  EXPECT_EQ(classifier.calls, 1);

  // One that cannot start is not asked.
  CLASSIFIER_ENTRIES broken = classifier.entries(CHOICE::PCC);
  // Registering runs the control entry, and what it throws must end there: the caller gets false,
  // and the slot that worked before is off.
  broken.control = [](const CLASSIFIER_SETTINGS&) -> u32 { throw std::runtime_error("no file"); };
  EXPECT_FALSE(classifier_module_register(slot, "test", nullptr, {}, broken));
  EXPECT_FALSE(classifier_module_is_on(slot));
  EXPECT_EQ(read(2), "1 [R]126/127");
  EXPECT_EQ(classifier.calls, 1);
}

}  // namespace
}  // namespace zenk
