/*
 * Follows the votes of the classifiers from the answers on a letter to combined candidates,
 * confidences and the scores that decide on cutting. A test makes a line of letters, puts answers
 * on them as strings with the best code first, and runs the steps on the line's pack and region.
 * Combining comes before tidying, which works on the candidates that combining made. Confidences
 * are negative, and the one nearer to zero is surer.
 */
#include "Engine/classifiers/pack/combined_candidates.h"

#include <gtest/gtest.h>

#include "Engine/classifiers/pack/candidate_confidence.h"
#include "Engine/classifiers/pack/segmentation_scores.h"
#include "tests/classifiers/read_letters.h"

namespace zenk {
namespace {

TEST(CandidateConfidence, CountsTheVotesForACode) {
  struct CASE {
    std::vector<ANSWERS> answers;
    char16_t code;
    // Grades and not counts: 0 for a classifier that gave no answer, 1 for a code named first, 2
    // for one named later, even third as the 'o' of "eco". If csel names other codes alone it gets
    // 3, while pcc gets 3 for a reject and 4 for other codes. A mere reject from csel leaves 0.
    int csel, zlv, pcc;
  };
  const CASE cases[] = {
      {{{CHOICE::CSEL, u"ec"}, {CHOICE::PCC, u"ce"}}, 'e', 1, 0, 2},
      {{{CHOICE::CSEL, u"eco"}}, 'o', 2, 0, 0},
      {{{CHOICE::CSEL, u"e"}, {CHOICE::PCC, u"?"}}, 'e', 1, 0, 3},
      {{{CHOICE::CSEL, u"?"}, {CHOICE::PCC, u"?e"}}, 'e', 0, 0, 2},  // a later answer takes back the reject
      {{{CHOICE::CSEL, u"c"}, {CHOICE::PCC, u"c"}, {CHOICE::ZLV, u"coe"}}, 'e', 3, 3, 4},
      {{}, 'e', 0, 0, 0},
  };
  for (const CASE& test : cases) {
    READ_LETTERS line(1);
    // The code in question comes as a candidate of the system, so that it adds no vote of its own.
    const AGREEMENT votes = lp_agreement(choice_init(CHOICE::SYSTEM, 0, test.code), line.answer(0, test.answers));
    EXPECT_EQ(votes.csel, test.csel);
    EXPECT_EQ(votes.zlv, test.zlv);
    EXPECT_EQ(votes.pcc, test.pcc);
  }
}

TEST(CandidateConfidence, ComparesRawScoresOfDifferentClassifiers) {
  // A raw score means something else for each classifier, so the two are compared only after
  // conversion: csel's 0 is surer than pcc's 56, which gives -1840.
  CHOICE csel = choice_init(CHOICE::CSEL, 0, 'e'), pcc = choice_init(CHOICE::PCC, 56, 'e');
  EXPECT_GT(lp_source_confidence(csel), lp_source_confidence(pcc));
  EXPECT_EQ(lp_source_confidence(pcc), -1840);
  csel.score = 63;
  EXPECT_LT(lp_source_confidence(csel), -60000);
  csel.score = 100;  // beyond the row
  EXPECT_LT(lp_source_confidence(csel), -60000);
  // Below the start of the row the score must not reach outside of it either; it still counts as a
  // very good one.
  csel.score = -5;
  EXPECT_GT(lp_source_confidence(csel), lp_source_confidence(pcc));
  csel.score = 125;
  EXPECT_EQ(lp_source_confidence(csel), NO_CONFIDENCE);
  // -1234 comes back as -1230: the last digit of a combined confidence is lost, so exact values
  // cannot be expected from it.
  EXPECT_EQ(lp_source_confidence(choice_init_combined('e', CHOICE::RCOMB, -1234)), -1230);
}

// What the votes of all classifiers leave of a letter, at first and after tidying.
TEST(CombinedCandidates, TheSurestCodeComesFirst) {
  struct CASE {
    std::vector<ANSWERS> answers;
    // What the letter holds after combining, and what tidying leaves of that. In the first row the
    // two classifiers name e and c in opposite order, and pcc's order wins.
    std::u16string_view combined, tidied;
  };
  const CASE cases[] = {
      {{{CHOICE::CSEL, u"ec"}, {CHOICE::PCC, u"ce"}}, u"ce", u"ce"},
      {{{CHOICE::CSEL, u"ec"}, {CHOICE::PCC, u"ec"}}, u"ec", u"ec"},
      {{{CHOICE::CSEL, u"?"}, {CHOICE::PCC, u"e"}}, u"e|\x0f", u"e|\x0f"},
      {{{CHOICE::PCC, u"835"}}, u"835", u"8"},  // one digit is enough
      {{{CHOICE::PCC, u".,"}}, u".,", u".,"},
      {{{CHOICE::PCC, u".,"}, {CHOICE::CSEL, u".,"}}, u".,", u"."},
      {{{CHOICE::PCC, u","}}, u",", u","},
  };
  for (const CASE& test : cases) {
    READ_LETTERS line(1);
    LETTER_REC& letter = line.answer(0, test.answers);
    // Combined candidates of an earlier round must not count as votes. With "835" the first round
    // is tidied to "8", and the second has to arrive at "835" again from pcc's own answers.
    for (int round = 0; round < 2; ++round) {  // the second one finds the candidates of the first
      lp_make_combined(line.pack, letter, 0, lp_letter_context(letter, line.region.clumps), line.region);
      EXPECT_EQ(combined_text(letter), test.combined);
      lp_tidy_combined(line.pack, letter, nullptr, 0, line.region.clumps);
      EXPECT_EQ(combined_text(letter), test.tidied);
    }
  }
}

TEST(CombinedCandidates, StrokesThatTheVotesSpeakAgainstStayForTheDictionary) {
  READ_LETTERS line(1);
  LETTER_REC& letter = line.answer(0, {{CHOICE::CSEL, u"lI1"}, {CHOICE::PCC, u"I"}, {CHOICE::ZLV, u"I"}});
  lp_make_combined(line.pack, letter, 0, PRE_VP, line.region);
  lp_tidy_combined(line.pack, letter, nullptr, 0, line.region.clumps);
  EXPECT_EQ(combined_text(letter), u"I|l1");
}

TEST(CombinedCandidates, LaterAnswersThatTrailTooFarAreSetAside) {
  READ_LETTERS line(1);
  const auto class_of = [&](char16_t code) { return LangPackClassOf(line.pack, choice_init(0, 0, code)); };
  LP_PRUNE_TABLE& table = line.pack.prune_tables[CHOICE::CSEL];
  // The table is indexed by class, so it needs an entry for each class of the pack before one is
  // filled in.
  table.resize(static_cast<std::size_t>(line.pack.class_count));
  // Allowances belong to the listed classes by position: c may trail an e by 12, and any class
  // that is not listed by 5. So c stays at 10 behind, and o goes at 20 behind.
  table[class_of('e')] = {.allowance = 5, .listed = {static_cast<u16>(class_of('c'))}, .allowances = {12}};
  LETTER_REC& letter = line.answer(0, {{CHOICE::CSEL, u"eco"}});  // 10 and 20 behind
  lp_make_combined(line.pack, letter, 0, PRE_VP, line.region);
  EXPECT_EQ(combined_text(letter), u"ec");
}

TEST(CombinedCandidates, TheBestOneIsSurerThanItsVotesOnceAllIsRead) {
  READ_LETTERS line(1);
  // No classifier answers here, so the confidences can come from the two combined candidates
  // alone.
  LETTER_REC& letter = line.answer(0, {});
  choice_list_add(letter.candidates, choice_init_combined('e', CHOICE::RCOMB, -24660));  // half of them
  choice_list_add(letter.candidates, choice_init_combined('c', CHOICE::RCOMB, -30000));
  lp_settle_confidences(line.region);
  std::vector<i32> scores;
  for (const CHOICE* choice : letter.candidates) scores.push_back(choice->confidence);
  // The runner-up is merely scaled, from -30000 to -3000. On that scale the best would be -2466,
  // but it is raised to -1817.
  EXPECT_EQ(scores, (std::vector<i32>{-1817, -3000}));  // 0.6
}

TEST(SegmentationScores, LettersThatAreReadNeedNoCut) {
  READ_LETTERS line(3);
  // The outer letters get two votes that agree, the middle one two rejects, so that one alone
  // should fall below the limit.
  for (const std::size_t i : {0u, 2u}) line.answer(i, {{CHOICE::CSEL, u"e"}, {CHOICE::PCC, u"e"}});
  line.answer(1, {{CHOICE::CSEL, u"?"}, {CHOICE::PCC, u"?"}});
  for (LETTER_REC* letter : line.letters) lp_letter_seg_scores_at(line.pack, *letter, line.region);
  constexpr i32 CHOP_BELOW = -10234;
  EXPECT_GT(line.letters[0]->own_confidence, CHOP_BELOW);
  EXPECT_LT(line.letters[1]->own_confidence, CHOP_BELOW);
  EXPECT_GT(line.letters[2]->own_confidence, CHOP_BELOW);
  // The worse of the two values counts: a letter that is sure in itself can still be pulled down
  // by the other one.
  EXPECT_EQ(line.letters[1]->confidence, std::min(line.letters[1]->own_confidence, line.letters[1]->next_confidence));
}

// Touching text counts from 0.1 on, and fully from 0.11 on.
TEST(SegmentationScores, MoveOverWhereTextBeginsToTouch) {
  READ_LETTERS line(1);
  LETTER_REC& letter = line.answer(0, {{CHOICE::ZLV, u"e"}});
  // Set by hand, since no classifier pass has run over this letter.
  letter_set_flags(letter, LETTER_REC::CLASSIFIED);
  DTABLE& table = line.pack.segmentation_tables[10];
  const auto leaf = [](u32 score) { return DTABLE_LEAF | score; };
  // A tree with a single question: the node comes first, then the leaf for text that does not
  // touch, 1000, and the one for text that does, 3000. A leaf's score comes out negated.
  table.nodes = {6, leaf(1000), leaf(3000)};  // whether text touches
  table.roots = {0};
  table.tree_count = 1;
  table.default_tree = 0;
  // Scores the same letter again for each joininess, so every call has to overwrite the confidence
  // of the one before.
  const auto score_at = [&](f32 joininess) {
    line.region.joininess = joininess;
    lp_letter_seg_scores_at(line.pack, letter, line.region);
    return letter.own_confidence;
  };
  EXPECT_EQ(score_at(0.1f), -1000);
  // 0.1025 lies a quarter of the way from 0.1 to 0.11, so a quarter of the step from 1000 to 3000
  // is added: 1500. At 0.1075 it is three quarters, 2500. Rounding of the floats needs the
  // tolerance.
  EXPECT_NEAR(score_at(0.1025f), -1500, 5);
  EXPECT_NEAR(score_at(0.1075f), -2500, 5);
  EXPECT_EQ(score_at(0.2f), -3000);
}

}  // namespace
}  // namespace zenk
