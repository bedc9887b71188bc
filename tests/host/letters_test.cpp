/*
 * Checks the container of recognised letters: the alternatives kept for each letter, the marks
 * that end words, lines, zones and table cells, the gaps put between letters, the colour table,
 * and the text made from it all. Most tests fill a container with short strings and compare the
 * resulting text, since marks and gaps show up in it as blanks, dots and line breaks.
 */
#include "host/page/letters.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

#include "tests/temporary_folder.h"

namespace zenk {
namespace {

LETTER letter(u16 code, u16 zone = 0) {
  LETTER l;
  l.code = code;
  l.zone = zone;
  return l;
}

// Adds one letter for each UTF-16 unit, so a character beyond 16 bits becomes two.
void add(CLetterCont& letters, std::u16string_view text, u16 zone = 0) {
  for (const char16_t c : text) {
    const LETTER l = letter(c, zone);
    letters.AddLetter(&l);
  }
}

std::u16string alternatives(const CLetterCont& letters, std::size_t index) {
  std::u16string text;
  const LETTER& l = letters.letters()[index];
  const u16* codes = letters.Alternatives(l);
  // Alternatives lie one behind the other, each ended by a 0. The inner loop stops at that 0 and
  // the outer one steps over it.
  for (int i = 0; i < l.alternatives; ++i, ++codes) {
    for (; *codes; ++codes) text += static_cast<char16_t>(*codes);
    text += u'|';
  }
  return text;
}

// The container expects codes ended by a 0, which a string_view does not have.
bool insert(CLetterCont& letters, int index, std::u16string_view codes) {
  std::vector<u16> ended(codes.begin(), codes.end());
  ended.push_back(0);
  return letters.insertAltern(index, ended.data());
}

TEST(LettersTest, AlternativesStandTogetherAndFollowTheirLetter) {
  CLetterCont letters;
  add(letters, u"abc");
  insert(letters, 0, u"d");
  insert(letters, 0, u"cl");
  insert(letters, 1, u"h");
  insert(letters, 0, u"o");  // behind those of another letter
  insert(letters, 1, u"6");
  EXPECT_EQ(alternatives(letters, 0), u"d|cl|o|");
  EXPECT_EQ(alternatives(letters, 1), u"h|6|");
  EXPECT_FALSE(insert(letters, 3, u"x"));

  // The letter added is one of the container's own, so it has to survive the growing of the list.
  letters.AddLetter(&letters.letters()[0]);
  EXPECT_EQ(letters.Last()->alternatives, 0) << "a copy starts without";

  std::vector<LETTER> turned = letters.letters();
  std::swap(turned[0], turned[1]);
  // A count and an offset that lead nowhere must be dropped by Attach, while the swapped letters
  // keep their alternatives because they carry their offsets with them.
  turned[2].alternatives = 3;  // as from another container
  turned[2].alternatives_offset = 1000;
  letters.Attach(std::move(turned));
  EXPECT_EQ(alternatives(letters, 1), u"d|cl|o|");
  EXPECT_EQ(letters.letters()[2].alternatives, 0);

  int accepted = 0;
  while (insert(letters, 0, u"z")) ++accepted;
  // Letter 0 is now the "b" with two alternatives, and 2 + 253 = 255 is the most that a letter
  // takes.
  EXPECT_EQ(accepted, 253);
}

TEST(LettersTest, TextHasSpacesLeadersLinesAndZones) {
  CLetterCont letters;
  letters.AddSpace(10, 1, false);
  letters.AddLineEnd();
  EXPECT_EQ(letters.Count(), 0) << "nothing to hang them on";
  add(letters, u"Größe");
  letters.AddSpace(90, 2, true);
  EXPECT_EQ(letters.Last()->attributes, LETTER_UNDERLINED);
  add(letters, u"5 €");
  letters.AddLineEnd();
  // Ending a line twice leaves one line break, as the end is a mark on the last letter.
  letters.AddLineEnd();
  add(letters, u"see");
  letters.AddSpace(50, 4, false);
  // A gap with a leader prints its 4 as dots, with a blank on each side.
  letters.Last()->leader_kind = 2;
  add(letters, u"\U0001D54F");  // two letters that make one character
  letters.Last()->marks = MARK_LINE_END | MARK_ZONE_END;
  // Half of a surrogate pair has no character and is written as U+FFFD.
  add(letters, u"\xD800!", 1);
  // A zone end alone gives the same two line breaks as one together with a line end.
  letters.Last()->marks = MARK_ZONE_END;
  const std::string expected = "Größe  5 €\nsee .... \U0001D54F\n\n\uFFFD!\n\n";
  EXPECT_EQ(letters.Text(), expected);

  const TEMPORARY_FOLDER folder;
  const auto path = folder.path() / "text";
  ASSERT_TRUE(letters.WriteText(path.c_str(), false, false));
  std::ifstream file(path);
  EXPECT_EQ(std::string(std::istreambuf_iterator<char>(file), {}), expected);
  // The path leads through a plain file as if it were a folder, so it cannot be opened.
  EXPECT_FALSE(letters.WriteText((path / "missing").c_str(), false, false));
}

TEST(LettersTest, DeletingIsCutToTheLetters) {
  CLetterCont letters;
  add(letters, u"abcdef");
  letters.DeleteLetters(1, 2);
  // Of "adef" only the last letter is left to delete from 3 on. The two calls after this one touch
  // no letter.
  letters.DeleteLetters(3, 100);
  letters.DeleteLetters(7, 1);
  letters.DeleteLetters(-1, 1);
  // The letter comes from the list that is being shifted, and still the "e" must arrive: "ade"
  // becomes "aede".
  letters.InsertLetter(1, letters.letters()[2]);
  EXPECT_EQ(letters.Text(), "aede");
}

TEST(LettersTest, GapsTakeTheirPlaceInTheLine) {
  CLetterCont letters;
  add(letters, u"ab");
  // Each letter is a line of its own, so position 1 lies both at the end of one line and at the
  // start of the next. The second argument tells which line a leader joins.
  letters.letters()[0].marks = letters.letters()[1].marks = MARK_WORD_END | MARK_LINE_END;
  letters.letters()[1].baseline = 70;
  letters.letters()[1].line_start = 1;
  ASSERT_TRUE(letters.InsertLeader(1, 1, {20, 60, 50, 70}, 3, LEADER_DOTTED));  // before "b"
  ASSERT_TRUE(letters.InsertLeader(1, 0, {20, 10, 50, 20}, 2, LEADER_LINE));    // behind "a"
  ASSERT_TRUE(letters.InsertSpace(1, 15, 1, true));
  ASSERT_TRUE(letters.InsertBiDiSpace(5, 90, 1, false));
  EXPECT_FALSE(letters.InsertLeader(0, 4, {}, 1, LEADER_LINE));
  EXPECT_FALSE(letters.InsertSpace(0, 0, 1, false));
  EXPECT_EQ(letters.Text(), "a __\n... b \n");
  // The line end has moved from "a" to the leader behind it, so "a" only ends its word.
  const std::vector<LETTER>& l = letters.letters();
  EXPECT_EQ(l[0].marks, MARK_WORD_END);
  EXPECT_EQ(l[1].attributes, LETTER_UNDERLINED);
  EXPECT_EQ(l[2].width, 30);
  EXPECT_EQ(l[3].baseline, 70);
  // The leader in front of "b" takes over the start of the line and its baseline, and "b" gives up
  // the start.
  EXPECT_EQ(l[3].line_start, 1);
  EXPECT_EQ(l[4].line_start, 0);
  EXPECT_EQ(l[5].marks, MARK_WORD_END | MARK_LINE_END | MARK_RIGHT_TO_LEFT);
}

TEST(LettersTest, ColoursBeyondTheTableBecomeTheNearest) {
  CLetterCont letters;
  LETTER l;
  letters.AddFGColour(l, 0x0000FF);
  letters.AddBGColour(l, NO_COLOUR);
  EXPECT_EQ(letters.colour(l.fg_colour), 0x0000FFu);
  EXPECT_EQ(letters.colour(l.bg_colour), NO_COLOUR);
  // These greys fill the table up to index 255. The next new colour finds no place and gets the
  // nearest, here the first red or blue one, which differs by 16 and 15 in two channels.
  for (u32 grey = 1; grey < 255; ++grey) letters.AddFGColour(l, grey * 0x010101);
  EXPECT_EQ(l.fg_colour, 255);
  letters.AddBGColour(l, 0x1000F0);
  EXPECT_EQ(letters.colour(l.bg_colour), 0x0000FFu);
}

TEST(LettersTest, WordsEndAtSpacesEndsAndZones) {
  CLetterCont letters;
  add(letters, u"ab c");
  add(letters, u"def", 1);
  u16 x = 0;
  // Letters stand 10 apart and are 8 wide, so "ab" spans 0 to 18. No mark stands between "c" and
  // "d", only the change of zone parts them.
  for (LETTER& l : letters.letters()) l.left = x, l.width = 8, l.height = 10, x += 10;
  letters.letters()[5].marks = MARK_LINE_END;
  EXPECT_EQ(DecompCreateWordRects(letters),
            (std::vector<tagRECT>{{0, 0, 18, 10}, {30, 0, 38, 10}, {40, 0, 58, 10}, {60, 0, 68, 10}}));
}

// Each text is a cell of one row, from its first line to its last.
std::string printed(const std::vector<std::vector<std::u16string_view>>& cells) {
  constexpr i32 SPACING = 40, SIZE = 20;
  CLetterCont letters;
  for (const auto& cell : cells) {
    for (std::size_t line = 0; line < cell.size(); ++line) {
      add(letters, cell[line]);
      const auto first = letters.letters().end() - static_cast<std::ptrdiff_t>(cell[line].size());
      // Baselines start again at 40 in each cell, so the first lines of neighbouring cells are
      // level, and so are the second ones.
      for (auto l = first; l != letters.letters().end(); ++l)
        l->baseline = static_cast<i16>(SPACING * static_cast<i32>(line + 1)), l->size = SIZE;
      letters.AddLineEnd();
    }
    letters.Last()->marks |= MARK_CELL_END;
  }
  letters.Last()->marks |= MARK_ROW_END;
  return letters.Text();
}

TEST(LettersTest, EntriesOfATableWithoutRulesBetweenThemStandSideBySide) {
  EXPECT_EQ(printed({{u"Year", u"Sum"}, {u"Mean"}}), "Year\nSum\nMean\n");
  EXPECT_EQ(printed({{u"Year"}, {u"Mean"}}), "Year    Mean\n");
  // Lines of the same height form a row, joined by four blanks. The third cell has one line only,
  // so the lower rows end without it.
  EXPECT_EQ(printed({{u"Ohio", u"Iowa", u"Utah"}, {u"12", u"7", u"31"}, {u"a"}}),
            "Ohio    12    a\nIowa    7\nUtah    31\n");
  // Cells of running text stay whole, one below the other, as rows across them would tear the
  // sentences apart.
  EXPECT_EQ(printed({{u"a sen-", u"tence of", u"three lines"}, {u"and an-", u"other"}}),
            "a sen-\ntence of\nthree lines\nand an-\nother\n");
}

}  // namespace
}  // namespace zenk
