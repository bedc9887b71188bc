#include "Engine/analysis/bound_marks.h"

#include <gtest/gtest.h>

#include <deque>
#include <string>
#include <vector>

#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/text_line.h"
#include "Core/ocrclass/records/word_lattice.h"

namespace zenk {
namespace {

// Words of one line whose letters are 20 high, with the gap before each.
struct ROW {
  CLUMP clump;
  LINE_REC line;
  std::deque<WORD_REC> records;
  std::deque<WORD_ALT> alternatives;
  std::deque<WORD_CHOICE> readings;
  std::vector<REGION_WORD> words;
  i16 right = 0;

  ROW() { clump.x_line = 100, clump.baseline = 120; }
  void add(i16 gap, std::u16string text) {
    constexpr i16 WIDTH = 10;
    WORD_REC& record = records.emplace_back();
    record.line = &line, record.first_clump = &clump;
    WORD_ALT& word = alternatives.emplace_back();
    word.first_word = word.last_word = &record;
    word.box = {static_cast<i16>(right + gap), 100, static_cast<i16>(right + gap + WIDTH), 120};
    right = word.box.x1;
    readings.emplace_back().text = std::move(text);
    words.push_back({&word, &readings.back()});
  }
};

TEST(BoundMarks, BelongToTheNumbersAroundThem) {
  ROW row;
  row.add(0, u"29"), row.add(14, u"."), row.add(12, u"30");
  EXPECT_TRUE(follows_closely(row.words, 1));
  EXPECT_TRUE(goes_on_behind_mark(row.words, 2));
  EXPECT_FALSE(follows_closely(row.words, 0));
  EXPECT_FALSE(goes_on_behind_mark(row.words, 1));
}

TEST(BoundMarks, AreNeitherDirtNorLeaders) {
  ROW row;
  row.add(0, u"end"), row.add(40, u"."), row.add(12, u"30");
  EXPECT_FALSE(follows_closely(row.words, 1));  // too far away
  row.add(12, u"."), row.add(12, u".");
  EXPECT_FALSE(follows_closely(row.words, 3));
  row.add(12, u"ruanes"), row.add(12, u","), row.add(12, u"5");
  EXPECT_TRUE(follows_closely(row.words, 6));
  EXPECT_FALSE(goes_on_behind_mark(row.words, 7));  // a list, not a number
}

}  // namespace
}  // namespace zenk
