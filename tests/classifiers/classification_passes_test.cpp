#include "Engine/classifiers/classification_passes.h"

#include <gtest/gtest.h>

#include "Core/ocrclass/records/word_lattice.h"
#include "Engine/classifiers/classifier_set.h"
#include "Engine/classifiers/pack/language_pack.h"
#include "drawn/dice.h"
#include "drawn/sample_pages.h"
#include "host/base/strings.h"
#include "host/text/characters.h"
#include "tests/classifiers/drawn_letters.h"
#include "tests/classifiers/stand_ins.h"

namespace zenk {
namespace {

struct ClassificationPasses : testing::Test {
  CLASSIFIER_SET set;
  STAND_IN csel, pcc, zlv, amm;

  void SetUp() override {
    // A failure here is fatal, and gtest then skips the test body, so no letter is read without a
    // pack.
    ASSERT_EQ(lp_read(language_pack(), ""), 0);
    const auto add = [&](int source, STAND_IN& stand_in) {
      classifier_module_register(set.slots[source], "stand-in", &amm_window, {}, stand_in.entries(source));
    };
    add(CHOICE::CSEL, csel);
    add(CHOICE::PCC, pcc);
    add(CHOICE::ZLV, zlv);
    add(CHOICE::AMM, amm);
  }
};

TEST_F(ClassificationPasses, AskTheCostlyClassifierForALineOnlyWhenNeeded) {
  const struct {
    std::vector<ANSWER> csel, pcc;
    I2BOX box;
    // Calls after the line pass alone. The full pass that follows brings the total to one in each
    // row, whether it has to ask or finds the answer there.
    int zlv_calls;
  } rows[] = {
      {{{CODE_REJECT, 126}}, {{'a'}}, {10, 110, 30, 130}, 0},  // a reject is left at that
      {{{'a'}}, {{'a'}}, {10, 110, 30, 130}, 0},
      {{{'o'}}, {{'o'}}, {10, 110, 30, 131}, 1},  // a blob that may be a bullet
      {{{'o'}}, {{'o'}}, {10, 108, 30, 132}, 0},  // too high
      {{{'o'}}, {{'o'}}, {10, 118, 30, 138}, 0},  // too low
  };
  for (const auto& row : rows) {
    // A new line for each row, so that no candidates of the row before lie on the letter.
    LINE_OF_LETTERS line({row.box});
    csel.answers = row.csel;
    pcc.answers = row.pcc;
    // Cleared once per row and not between the two passes, because the second check is on their
    // sum.
    zlv.calls = 0;
    classset_classify_line_letter(set, line[0], 0, line.region);
    EXPECT_EQ(zlv.calls, row.zlv_calls) << row.box.y0;
    classset_classify_letter(set, line[0], 0, line.region);
    EXPECT_EQ(zlv.calls, 1) << "never twice";
  }
  // The second row had the same box and the same 'a' from csel and needed no zlv, as pcc agreed.
  // With pcc's slot shut down that agreement is gone, and the line pass has to pay for one call.
  classifier_module_shutdown(set.slots[CHOICE::PCC]);
  LINE_OF_LETTERS line({{10, 110, 30, 130}});
  csel.answers = {{'a'}};
  zlv.calls = 0;
  classset_classify_line_letter(set, line[0], 0, line.region);
  EXPECT_EQ(zlv.calls, 1);  // in place of the missing one
}

// csel knows Latin letters alone. Without a chosen candidate letters would count as refused, and be cut and joined in
// vain.
TEST_F(ClassificationPasses, ChooseWhatPccReadsWhereCselIsOff) {
  classifier_module_shutdown(set.slots[CHOICE::CSEL]);
  pcc.answers = {{u'ж', 5}};
  // Two letters, because the line pass and the full pass must both choose something: the first
  // letter goes through one, the second through the other.
  LINE_OF_LETTERS line({{10, 110, 30, 130}, {40, 110, 60, 130}});
  classset_classify_line_letter(set, line[0], 0, line.region);
  EXPECT_EQ(choice_code(*line[0].chosen, 0), u'ж');
  classset_classify_letter(set, line[1], 0, line.region);
  EXPECT_EQ(choice_code(*line[1].chosen, 0), u'ж');
}

// csel names its worse answer first, n at 20 before a at 5. A lower score is better, so the choice
// must go by score and not by the order of the answers.
TEST_F(ClassificationPasses, ChooseCselsBestAndAskThePagesOwnShapes) {
  LINE_OF_LETTERS line({{10, 110, 30, 130}, {40, 110, 60, 130}});
  csel.answers = {{'n', 20}, {'a', 5}};
  pcc.answers = {{'a', 7}};
  zlv.answers = {{'e', 7}};
  amm.answers = {{'a', 3}};
  classset_classify_letter(set, line[0], 0, line.region);
  EXPECT_EQ(choice_code(*line[0].chosen, 0), 'a');
  EXPECT_EQ(line[0].second_choice->source, CHOICE::AMM);
  EXPECT_TRUE(letter_test_flags(line[0], LETTER_REC::AMM_CONFIRMED));
  EXPECT_TRUE(clump_test_flags(*line.clumps[0], CLUMP::CONFIRMED));
  // The same image for both shows that the letter is not drawn anew for each classifier.
  EXPECT_EQ(zlv.image, amm.image);

  // csel still answers 'a' here, so amm's 'o' contradicts the chosen code, and the letter is
  // marked as unconfirmed.
  amm.answers = {{'o', 40}};
  classset_classify_letter(set, line[1], 0, line.region);
  EXPECT_TRUE(letter_test_flags(line[1], LETTER_REC::UNCONFIRMED));
  // Reading again without an answer from amm has to put a reject in the place of its old 'o'; a
  // stale second choice would go on speaking against the letter.
  amm.answers = {};
  classset_reclassify_letter(set, line[1], 0, line.region);
  EXPECT_EQ(line[1].second_choice->codes[0], CODE_REJECT);

  // Two codes for one letter make a combined candidate at the front of the list. The chosen record
  // remains csel's, so forcing codes does not move the choice.
  const u16 codes[] = {'f', 'i'};
  classset_force_codes(set, line[1], codes, line.region);
  EXPECT_EQ(choice_codes_string(*line[1].candidates.front()), u"fi");
  EXPECT_TRUE(line[1].candidates.front()->is_combined());
  EXPECT_EQ(line[1].chosen->source, CHOICE::CSEL);
}

TEST_F(ClassificationPasses, TakeWhatTheCallerKnows) {
  const auto known = [](u16 left, u16 code, u8 confidence = 0) {
    LETTER letter;
    letter.left = left, letter.top = 110, letter.width = 20, letter.height = 20;
    letter.code = code, letter.confidence = confidence;
    return letter;
  };
  // Known letters are matched by place, and their left edges of 10, 40 and 70 are those of the
  // three boxes below. The first box has one letter, which answers in place of zlv; the second has
  // two that compete; the third has one with 0x80 as its confidence. The last two fall to zlv,
  // which makes two calls.
  const LETTER letters[] = {known(10, 0xBD), known(40, 'a'), known(40, 'b'), known(70, 'c', 0x80)};
  const KNOWN_LETTERS all{letters, static_cast<i32>(std::size(letters))};
  classset_load_letter_boxes(set, &all);
  LINE_OF_LETTERS line({{10, 110, 30, 130}, {40, 110, 60, 130}, {70, 110, 90, 130}});
  csel.answers = {{'x'}};
  for (std::size_t i = 0; i < 3; ++i) classset_classify_letter(set, line[i], 0, line.region);
  EXPECT_EQ(zlv.calls, 2);  // two letters in one place say nothing, and one may forbid an answer
  // What the caller knows enters the list under zlv's source, beside csel's 'x', so it is searched
  // for by source and not by position.
  const CHOICE* answer = nullptr;
  for (const CHOICE* choice : line[0].candidates)
    if (choice->source == CHOICE::ZLV) answer = choice;
  ASSERT_TRUE(answer);
  // 0xBD is the single character for one half; it is spelled out as three codes.
  EXPECT_EQ(choice_codes_string(*answer), u"1/2");
}

TEST_F(ClassificationPasses, LearnWhatTwoReadingsAgreeOn) {
  LINE_OF_LETTERS line({{10, 110, 30, 130}, {40, 110, 60, 130}, {70, 110, 90, 130}});
  WORD_ALT word;
  // Builds a reading from the letters' own candidates: 0 takes the first of a letter, 1 the one
  // after it. So {0, 1, 0} spells "ibn".
  const auto read = [&](std::initializer_list<int> second, i32 origin) {
    auto reading = std::make_unique<WORD_CHOICE>();
    reading->origin = origin;
    reading->dictionary_class = WORD_CHOICE::CLASS_SYS_DICT;
    std::size_t i = 0;
    for (const int choice : second) {
      auto at = line[i].candidates.begin();
      if (choice) ++at;
      reading->entries.push_back({&line[i++], *at});
    }
    // The unique_ptr gives the reading up here, and the word's list holds it from now on.
    word.readings.append_at_end(reading.release());
  };
  // Has to come before the readings, which point at these records. "ian" and "lbm" differ in each
  // place, so the codes of "ian" get score 1 and those of "lbm" score 2.
  for (std::size_t i = 0; i < 3; ++i)
    for (const u16 code : {u"ian"[i], u"lbm"[i]})
      choice_list_add(line[i].candidates, choice_init(CHOICE::CSEL, code == u"ian"[i] ? 1 : 2, code));
  read({0, 0, 0}, WORD_CHOICE::SYS_DICT);
  read({0, 1, 0}, WORD_CHOICE::SYS_DICT);
  // The readings are "ian" and "ibn". They share i and n, but the middle is a against b, so
  // nothing is learned from it.
  classset_word_template_pass(set, word, line.region);
  EXPECT_EQ(amm.learned, (std::vector<std::u16string>{u"i", u"n"}));

  // Without a dictionary thin letters are not sure enough.
  amm.learned.clear();
  // The first reading no longer comes from the dictionary. Now its a is learned in spite of the b
  // in the other reading, while the thin i is left out.
  word.readings.front()->origin = WORD_CHOICE::TOPCHOICE;
  classset_word_template_pass(set, word, line.region);
  EXPECT_EQ(amm.learned, (std::vector<std::u16string>{u"a", u"n"}));
}

// Three classifiers err in 2 of 100 letters each, and name the right one second then.
TEST_F(ClassificationPasses, AreRightMoreOftenThanTheirBestClassifier) {
  DRAWN_LETTERS letters(drawn::draw(drawn::letter_page()));
  constexpr std::u16string_view OTHERS = u"eanrtdhbkx";
  drawn::Dice dice(1);
  int right = 0, best = 0;
  std::array<int, 3> own{};
  for (std::size_t i = 0; i < letters.size(); ++i) {
    const u16 truth = letters.truth(i);
    std::array<STAND_IN*, 3> voters{&csel, &pcc, &zlv};
    for (std::size_t v = 0; v < voters.size(); ++v) {
      u16 other = OTHERS[dice.below(OTHERS.size())];
      // The letter thrown may be the true one, and then the error would be none. OTHERS has no m,
      // so m is surely wrong in that case.
      if (other == truth) other = 'm';
      // Each voter throws for itself, so two of them seldom miss the same letter; that is what
      // gives the vote its advantage.
      const bool errs = dice.below(100) < 2;
      own[v] += !errs;
      // An erring voter still names the truth, at 20 behind the wrong letter's 5, so the others
      // can lift it to the front.
      voters[v]->answers = errs ? std::vector<ANSWER>{{other, 5}, {truth, 20}} : std::vector<ANSWER>{{truth, 5}};
    }
    classset_classify_quietly(set, letters[i], letters.region);
    right += choice_code(*letters[i].candidates.front(), 0) == truth;
  }
  // The combined reading must beat the best single voter outright; a tie fails.
  best = *std::ranges::max_element(own);
  EXPECT_GT(right, best) << letters.size();
}

// With the classifiers themselves: figures in tables need the help of csel's look-alikes.
TEST(ClassifierSet, ReadsTheLettersOfADrawnPage) {
  const std::vector<u32> english{LANG_ENGLISH};
  CLASSIFIER_SET set;
  ASSERT_EQ(lp_read(language_pack(), zTorGetDataPathU8() + "lpdata.bin"), 0);
  classset_init_all(set, zTorGetDataPathU8(), 300, english);
  ASSERT_TRUE(classset_can_read(set));
  DRAWN_LETTERS letters(drawn::draw(drawn::table_page()));
  std::size_t wrong = 0;
  for (std::size_t i = 0; i < letters.size(); ++i) {
    classset_classify_quietly(set, letters[i], letters.region);
    wrong += choice_code(*letters[i].candidates.front(), 0) != letters.truth(i);
  }
  // Fewer than one wrong letter in 200: of 1000 letters 4 may be wrong, but 5 give 1000 < 1000 and
  // fail. A page without letters fails too, as 0 < 0 is false.
  EXPECT_LT(wrong * 200, letters.size());

  // Each does without the others; without their files none can start.
  classset_shutdown(set);
  classset_init_all(set, "/nowhere/", 300, english);
  EXPECT_EQ(classset_get_module(set, CHOICE::PCC), nullptr);
}

}  // namespace
}  // namespace zenk
