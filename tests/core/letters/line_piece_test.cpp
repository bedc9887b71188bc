// What a clump's reading tells about the lines that its edges lie on.
#include "Core/ocrclass/letters/line_piece.h"

#include <gtest/gtest.h>

#include <tuple>
#include <vector>

#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/letter.h"

namespace zenk {
namespace {

// Makes a clump with one letter, whose single candidate holds all codes of the text. An empty text
// leaves the letter without candidates.
std::unique_ptr<CLUMP> clump_reading(std::u16string_view text, int score) {
  // The state is shared by the whole program, so the tests must not depend on what ran before
  // them.
  engine_state().special_script = false;
  auto clump = std::make_unique<CLUMP>();
  clump->box = {0, 0, 20, 40};
  // The letter has to be entered first, since the candidate is then added through the clump's list
  // of letters.
  letter_enter(letter_init(clump.get(), nullptr, clump->box, 1, 0));
  const std::vector<u16> codes(text.begin(), text.end());
  if (!codes.empty())
    choice_list_add(clump->letters.front()->candidates, choice_init_codes(CHOICE::CSEL, score, codes));
  return clump;
}

TEST(LinePiece, ClassesOfWholeClumps) {
  struct Row {
    std::u16string_view text;
    int score, top, bottom;
  };
  // A low score is a good one: g tells both of its lines at 1 and nothing at 11. Where the class
  // leaves an edge open the entry is 0, as for the top of c.
  const Row rows[] = {
      {u"", 0, 0, 0},
      {u"g", 1, TOP_X, BOTTOM_DESCENDER},
      {u"g", 11, 0, 0},
      {u"3", 1, TOP_CAP, 0},
      {u"L", 1, 0, BOTTOM_BASE},
      {u"c", 1, 0, BOTTOM_BASE},  // may be a capital
      {u"W", 1, 0, 0},
      {u"-", 1, 0, 0},
      {u"fi", 1, TOP_CAP, BOTTOM_BASE_OR_DESCENDER},
      {u"é", 1, 0, BOTTOM_BASE},
      {u"\u4E00", 1, 0, 0},
  };
  for (const Row& row : rows) {
    const std::unique_ptr<CLUMP> clump = clump_reading(row.text, row.score);
    LineGapRecord piece;
    letter_char_class_scan(piece, *clump);
    EXPECT_EQ(piece.box, clump->box);
    EXPECT_EQ(piece.top_class, row.top) << std::hex << int{row.text.empty() ? u' ' : row.text[0]};
    EXPECT_EQ(piece.bottom_class, row.bottom) << std::hex << int{row.text.empty() ? u' ' : row.text[0]};
    EXPECT_EQ(piece.top_sure, row.top);
  }
}

TEST(LinePiece, CombinedCandidatesCountByTheirConfidence) {
  // Confidence falls with distance from 0. At -500 the top is known and sure, at -5000 it is known
  // but not sure, and at -20000 the candidate tells nothing.
  for (const auto& [confidence, top, sure] :
       std::vector<std::tuple<i32, i32, i32>>{{-500, TOP_X, TOP_X}, {-5000, TOP_X, 0}, {-20000, 0, 0}}) {
    const std::unique_ptr<CLUMP> clump = clump_reading(u"", 0);
    choice_list_add(clump->letters.front()->candidates, choice_init_combined(u'g', CHOICE::RCOMB, confidence));
    LineGapRecord piece;
    letter_char_class_scan(piece, *clump);
    EXPECT_EQ(piece.top_class, top) << confidence;
    EXPECT_EQ(piece.top_sure, sure) << confidence;
  }
}

TEST(LinePiece, OnlyAPieceThatReachesDownDescends) {
  const std::unique_ptr<CLUMP> clump = clump_reading(u"g", 5);
  clump->baseline = 30;
  LineGapRecord piece;
  // The reading is g both times, so the piece's own box decides: 38 is 8 below the baseline of 30
  // and counts as a descender, 31 is 1 below and counts as standing on it. The same record is used
  // again, so the second call must replace the classes of the first.
  for (const auto& [bottom, expected] : {std::pair{38, BOTTOM_DESCENDER}, {31, BOTTOM_BASE}}) {
    piece.box = {0, 10, 8, bottom};
    xheight_band_from_letters(piece, *clump);
    EXPECT_EQ(piece.top_class, TOP_X);
    EXPECT_EQ(piece.bottom_class, expected);
    EXPECT_EQ(piece.bottom_sure, 0);
  }
}

}  // namespace
}  // namespace zenk
