// Leaders return to the text: dots to page numbers, lines to fill in, and runs of dots that were read as letters.
#include "Orvel/finish/leaders.h"

#include <gtest/gtest.h>

#include <string>

#include "Orvel/finish/leader_columns.h"
#include "Orvel/finish/underline.h"
#include "Orvel/locate_zones.h"
#include "Orvel/post_process.h"
#include "Orvel/recognize.h"
#include "drawn/drawn_page.h"
#include "host/base/settings.h"
#include "host/loading/page_load.h"

namespace zenk {
namespace {

// Checks how dots, dashes and lines to fill in come back as leaders in the text. The first tests
// draw whole pages and send them through read, which loads a page, locates its zones, reads into
// the page's own letters and post-processes them, in that order, before it takes the text. The
// later ones do without images: set_text lays letters on a fixed grid, rules are given by their
// coordinates, and a single step is called on them, so that positions can be worked out by hand.
std::string read(const drawn::Page& page) {
  std::unique_ptr<CPage> loaded;
  EXPECT_EQ(LoadPage(drawn::draw(page).bw, {}, loaded), ERR_OK);
  EXPECT_EQ(locate_zones(*loaded, 0x40404, 0, nullptr, nullptr), ERR_OK);
  EXPECT_EQ(__OrvelRecognize(*loaded, nullptr, nullptr, nullptr, loaded->GetLetters(), 0), ERR_OK);
  EXPECT_EQ(__OrvelPostProcess(static_cast<u32>(kGetSID()), *loaded, false, false, false, 0), ERR_OK);
  return loaded->GetLetters().Text();
}

// The text is left-aligned in its box and thus begins at x, which lets the tests place dots and
// rules relative to its words.
void add_line(drawn::Page& page, const char* text, f64 x, f64 y, f64 width = 400) {
  page.add(drawn::Text{.paragraphs = {{.text = text, .font = {.size = 12}, .align = drawn::Align::left}},
                       .columns = {{x, y, width, 16}}});
}

TEST(Leaders, LeadFromHeadingsToPageNumbers) {
  drawn::Page page;
  add_line(page, "Contents", 60, 60);
  const char* const headings[] = {"The old harbour", "Letters from the archive", "Coal", "Wooden chairs"};
  const char* const pages[] = {"3", "17", "21", "108"};
  for (int i = 0; i < 4; ++i) {
    // dots holds where each leader starts, behind its heading.
    const f64 y = 100 + 24 * i, dots[] = {144, 186, 90, 138};
    add_line(page, headings[i], 60, y);
    add_line(page, pages[i], 380, y, 40);
    std::string leader;
    // One dot for every 6 units up to 372, short of the page number at 380. The first line gets
    // (372 - 144) / 6 = 38 of them, and more than 20 must come back.
    for (f64 x = dots[i]; x < 372; x += 6) leader += ". ";
    add_line(page, leader.c_str(), dots[i], y, 230);
  }
  const std::string text = read(page);
  for (int i = 0; i < 4; ++i) {
    const std::size_t at = text.find(headings[i]), end = text.find('\n', at);
    // Has to end the test here: substr would throw if the heading was not found.
    ASSERT_NE(at, std::string::npos) << text;
    const std::string line = text.substr(at, end - at);
    EXPECT_GT(std::ranges::count(line, '.'), 20) << text;
    EXPECT_TRUE(line.ends_with(std::string(". ") + pages[i])) << text;
  }
}

TEST(Leaders, OfTypewritingAreLinesOfTheirOwn) {
  drawn::Page page;
  const auto type = [&page](const std::string& text, f64 x, f64 y) {
    const drawn::Font typewriter{.family = "Liberation Mono", .size = 12};
    page.add(drawn::Text{.paragraphs = {{.text = text, .font = typewriter, .align = drawn::Align::left}},
                         .columns = {{x, y, 450, 16}}});
  };
  type("The harbour was closed for all ships that day", 60, 60);
  // Eight dashes with no label before them and no number behind. They must keep their blanks and
  // their own line, and not be drawn into the sentence above or below.
  type("- - - - - - - -", 150, 90);
  type("and nobody in the old town knew the reason why", 60, 120);
  EXPECT_NE(read(page).find("that day\n- - - - - - - -\n"), std::string::npos) << read(page);
}

TEST(Leaders, AreLinesBehindLabelsButNoRulesBelowWords) {
  drawn::Page page;
  add_line(page, "Name", 60, 60);
  // 13 below the top of its text box, as are the other rules that are to become leaders: 113 for
  // the text at 100 and 143 for that at 130.
  page.add(drawn::Rule{{95, 73}, {300, 73}, {.width = 0.6}});
  add_line(page, "Town", 60, 100);
  // This rule ends at 200 and the next word starts at 205, so one line of text holds two leaders
  // with a word between them.
  page.add(drawn::Rule{{95, 113}, {200, 113}, {.width = 0.6}});
  add_line(page, "Street", 205, 100);
  page.add(drawn::Rule{{240, 113}, {400, 113}, {.width = 0.6}});
  const drawn::Stroke dashes{.width = 0.6, .pattern = drawn::Pattern::dashed};
  add_line(page, "Born on", 60, 130);
  page.add(drawn::Rule{{104, 143}, {200, 143}, dashes});
  add_line(page, "in", 205, 130, 40);
  page.add(drawn::Rule{{219, 143}, {400, 143}, dashes});
  add_line(page, "Amount of the bill", 60, 160);
  // Begins at 55, left of the words, runs beneath all of them and lies 16 below the top of their
  // box: no leader may come of it.
  page.add(drawn::Rule{{55, 176}, {420, 176}, {.width = 0.6}});
  const std::string text = read(page);
  EXPECT_NE(text.find("Name ____"), std::string::npos) << text;
  EXPECT_NE(text.find("Town ____"), std::string::npos) << text;
  EXPECT_NE(text.find("_ Street ____"), std::string::npos) << text;
  EXPECT_NE(text.find("Born on ----"), std::string::npos) << text;
  EXPECT_NE(text.find("- in ----"), std::string::npos) << text;
  EXPECT_NE(text.find("Amount of the bill\n"), std::string::npos) << text;
}

// --- Letters and rules that are given ---

constexpr i32 PITCH = 10, SPACING = 40, SIZE = 14;

// Lines of letters, each 8 pixels wide, in one zone.
void set_text(CPage& page, const std::vector<std::u16string>& lines) {
  // Zone and letters are both replaced, so nothing of an earlier text is left on the page.
  page.FreeOCRZoneBuffer();
  CZone zone;
  zone.AddRect(0, 0, 1000, 1000);
  page.InsertOCRZone(0, zone);
  CLetterCont& letters = page.GetLetters();
  letters.Clear();
  for (std::size_t line = 0; line < lines.size(); ++line) {
    for (std::size_t i = 0; i < lines[line].size(); ++i) {
      // A run of blanks is one letter with its length in spaces. Positions still come from the
      // column i, so what follows the run stands where the string has it: column 18 is at x 180
      // however many blanks were folded.
      if (i > 0 && lines[line][i] == u' ' && lines[line][i - 1] == u' ') {
        ++letters.Last()->spaces;
        continue;
      }
      LETTER l;
      l.code = lines[line][i], l.spaces = l.code == u' ';
      l.left = static_cast<u16>(PITCH * static_cast<i32>(i)), l.width = 8;
      // Baselines lie at 40, 80 and so on. With a height of 14 the letters of the first line reach
      // from 26 to 40.
      l.baseline = static_cast<i16>(SPACING * static_cast<i32>(line + 1));
      l.top = static_cast<u16>(l.baseline - SIZE), l.height = l.size = SIZE;
      // A letter before a blank, or at the end of the line, ends a word.
      if (i + 1 == lines[line].size() || lines[line][i + 1] == u' ') l.marks = MARK_WORD_END;
      letters.AddLetter(&l);
    }
    letters.AddLineEnd();
  }
}

// A list with one level rule in it. strokes is the number of dots or dashes, and stays 0 for a
// solid rule.
LEADER_RULES one_rule(i32 x1, i32 x2, i32 y, u32 style = RULE_SOLID, i32 strokes = 0) {
  return LEADER_RULES({{.x1 = x1, .y1 = y, .x2 = x2, .y2 = y, .style = style, .stroke_count = strokes}});
}

// The word covers x 0 to 38 on a baseline of 40. Dotted and dashed rules give one sign for each
// stroke, 12 and 7. The solid rule has no strokes to count; its 80 pixels give ten underscores.
// The last two rules must leave the blanks as they are.
TEST(Leaders, TakeKindAndCountFromTheirRule) {
  const struct {
    LEADER_RULES rules;
    const char* text;
  } cases[] = {
      {one_rule(52, 168, 39, RULE_DOTTED, 12), "Coal ............ 5\n"},
      {one_rule(52, 168, 33, RULE_DASHED, 7), "Coal ------- 5\n"},
      {one_rule(50, 130, 41), "Coal __________ 5\n"},
      {one_rule(50, 130, 30), "Coal              5\n"},  // as high as an "x": it strikes something out
      {one_rule(5, 150, 42), "Coal              5\n"},   // below the word, too
  };
  for (const auto& c : cases) {
    CPage page;
    set_text(page, {u"Coal              5"});
    LEADER_RULES rules = c.rules;
    find_rule_leaders(page, rules);
    std::string text = page.GetLetters().Text();
    // Just the first line is compared. There is a line break to find because set_text ends each
    // line.
    text.erase(std::ranges::find(text, '\n') + 1, text.end());
    EXPECT_EQ(text, c.text);
  }
}

// Shows underlined letters as an underscore and the others by their code, which fits into a char
// for the plain letters used here.
std::string underlined(CPage& page) {
  std::string marks;
  for (const LETTER& l : page.GetLetters().letters())
    marks += l.attributes & LETTER_UNDERLINED ? '_' : static_cast<char>(l.code);
  return marks;
}

// Letters of a drawn page, whose outlines nobody has seen.
TEST(Leaders, RulesUnderlineLettersThatKnowNothingOfIt) {
  // The middle word stands in columns 4 to 8, x 40 to 88, on a baseline of 40. A rule from 38 to
  // 90 covers it and underlines it at y 43, but not at 60 or 35. From 51 to 57 a rule stays within
  // the letter at 50 to 58, and from 52 to 78 it misses the first and the last letter.
  const struct {
    i32 from, to, y;
    const char* expected;
  } cases[] = {
      {38, 90, 43, "the _____ of"}, {38, 90, 60, "the mills of"},  // too low
      {38, 90, 35, "the mills of"},                                // strikes the word out
      {51, 57, 39, "the mills of"},                                // within a letter
      {52, 78, 39, "the mills of"},                                // through some letters of a word
  };
  for (const auto& c : cases) {
    CPage page;
    set_text(page, {u"the mills of"});
    LEADER_RULES rules = one_rule(c.from, c.to, c.y);
    find_underlines(page, rules, {});
    EXPECT_EQ(underlined(page), c.expected) << c.from;
  }
}

TEST(Leaders, RunsThatWereReadFollowTheOthersOfTheirColumn) {
  CPage page;
  set_text(page, {u"Coal .......... 5", u"Old chairs .... 7", u"A long heading.. 9", u"Boats etc. . .. 12",
                  u"It ends here 3.5 m."});
  // Swaps the ten dots in columns 5 to 14 for a leader that is already in place when the runs are
  // looked for. Its box goes from 50 to 148, the outer edges of those columns.
  page.GetLetters().DeleteLetters(5, 10);
  page.GetLetters().InsertLeader(5, 4, {50, 30, 148, 40}, 10, LEADER_DOTTED);
  merge_text_leaders(page);
  std::vector<int> counts;
  for (const LETTER& l : page.GetLetters().letters())
    if (is_leader(l)) counts.push_back(l.spaces);
  // The given leader keeps its 10, and the shorter runs below it become leaders as well. In the
  // fourth line the full stop of the abbreviation is not counted, which leaves 3; the point within
  // a number makes no leader.
  EXPECT_EQ(counts, (std::vector{10, 4, 2, 3})) << page.GetLetters().Text();
}

TEST(Leaders, RunsFoldByColumns) {
  // A leader holds the number of its signs in spaces, so the result lists the lengths of the
  // leaders from top to bottom.
  const auto leaders = [](const std::vector<std::u16string>& lines, auto fold) {
    CPage page;
    set_text(page, lines);
    fold(page);
    std::vector<int> counts;
    for (const LETTER& l : page.GetLetters().letters())
      if (is_leader(l)) counts.push_back(l.spaces);
    return counts;
  };
  using COUNTS = std::vector<int>;
  // Four dots on their own remain text; five, as in the next case, are enough.
  EXPECT_EQ(leaders({u"abc....5"}, fold_dotted_runs), COUNTS());
  EXPECT_EQ(leaders({u"abc.....5"}, fold_dotted_runs), COUNTS{5});
  // Five points, a comma and a bullet make seven: similar signs count as dots, the blanks between
  // them do not.
  EXPECT_EQ(leaders({u"a., . .•..5"}, fold_dotted_runs), COUNTS{7});
  EXPECT_EQ(leaders({u"a------5"}, fold_dashed_runs), COUNTS{6});
  // Five that end below each other take a short one with them, and not one that ends elsewhere.
  EXPECT_EQ(leaders({u"a........5", u"ab.......5", u"abc......5", u"abcd.....5", u"abc......5", u"abcdefg..5", u"a..5"},
                    fold_dotted_runs),
            (COUNTS{8, 7, 6, 5, 6, 2}));
}

TEST(Leaders, DoubleRulesArePairs) {
  std::vector<LEADER_RULE> rules(3);
  // The second rule lies 14 lower and 9 further right, and the two name each other by index. The
  // third is just as low but 19 further right, and keeps -1 for no partner.
  rules[0] = {.x1 = 100, .y1 = 200, .x2 = 300, .y2 = 200};
  rules[1] = {.x1 = 109, .y1 = 214, .x2 = 309, .y2 = 214};
  rules[2] = {.x1 = 119, .y1 = 214, .x2 = 319, .y2 = 214};
  pair_double_rules(rules);
  EXPECT_EQ(rules[0].partner, 1);
  EXPECT_EQ(rules[1].partner, 0);
  EXPECT_EQ(rules[2].partner, -1);
}

}  // namespace
}  // namespace zenk
