/*
 * Damages the letters of a correctly read line in known ways and checks which words
 * take_whole_words mends by looking at the picture again. PRINTED draws the line and fills a page
 * with its true letters; a test then changes codes, erases letters or lowers the confidence with
 * doubt, and hands over picture and page together. Two tests ask WHOLE_WORDS directly which words
 * are doubtful, and the last one loads the network from whole and damaged bytes.
 */
#include "host/loading/whole_words.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>

#include "drawn/drawn_page.h"
#include "drawn/page_truth.h"
#include "host/base/log.h"
#include "host/base/strings.h"
#include "host/text/unicode_text.h"

namespace zenk {
namespace {

// A drawn line, and a page that was read from it: letter by letter right, and sure.
struct PRINTED {
  drawn::Drawing drawing;
  CPage page;

  explicit PRINTED(const std::string& text, const drawn::Scan& scan = {}) {
    constexpr f64 CAPITALS = 0.66;  // of the size of a font
    drawn::Page paper{.width = 400, .height = 60};
    paper.add(drawn::Text{.paragraphs = {{.text = text, .align = drawn::Align::left}}, .columns = {{20, 20, 360, 30}}});
    drawing = drawn::draw(paper, scan);
    std::vector<LETTER> letters = drawn::letters_of(drawing);
    // The drawing gives the size of the font, but the page's letters carry the height of its
    // capitals: 40 becomes 26, as the fraction of 26.4 is cut off.
    for (LETTER& letter : letters) letter.size = static_cast<i16>(letter.size * CAPITALS);
    page.GetLetters().Attach(std::move(letters));
  }

  std::vector<LETTER>& letters() { return page.GetLetters().letters(); }
  // Gives the index of the first such letter at or after from, or the number of letters if there
  // is none. Erasing a letter shifts the indexes behind it.
  std::size_t place_of(char16_t c, std::size_t from = 0) {
    return static_cast<std::size_t>(std::ranges::find(letters().begin() + static_cast<std::ptrdiff_t>(from),
                                                      letters().end(), u16{c}, &LETTER::code) -
                                    letters().begin());
  }
  // The word around a letter is doubtful from now on.
  void doubt(std::size_t letter) {
    // The word reaches to the nearest space codes on both sides; the marks of the letters are not
    // looked at.
    std::size_t first = letter, end = letter;
    while (first > 0 && letters()[first - 1].code != ' ') --first;
    while (end < letters().size() && letters()[end].code != ' ') letters()[end++].confidence = NOT_IN_DICTIONARY | 60;
    for (; first < letter; ++first) letters()[first].confidence = NOT_IN_DICTIONARY | 60;
  }
  std::string text() { return page.GetLetters().Text(); }
};

TEST(WholeWords, MendWhatLettersLeaveInDoubt) {
  PRINTED scan("The secretary has written to his parents, again.");
  scan.letters()[scan.place_of('c')].code = 'o';
  scan.doubt(scan.place_of('y'));
  std::vector<LETTER>& letters = scan.letters();
  const std::size_t gap = scan.place_of(' ', scan.place_of('w'));  // "writtento"
  // The marks of the n must go along with the space, or its word end would still part the two
  // words.
  letters[gap - 1].marks = 0;
  letters.erase(letters.begin() + static_cast<std::ptrdiff_t>(gap));
  scan.doubt(gap);
  letters[scan.place_of(',')].code = '.';
  scan.doubt(scan.place_of('p'));
  // Two votes are there beforehand, for the first word and the last. The last one's index, 41, is
  // taken while the space is erased, and must have become 42 when the space is back.
  std::vector<WORD_VOTE> votes{{.letter = scan.place_of('T')}, {.letter = scan.place_of('g') - 1}};
  EXPECT_EQ(take_whole_words(scan.drawing.bw, scan.page, 1, &votes), 3);
  EXPECT_EQ(scan.text(), "The secretary has written to his parents, again.\n\n");

  // The three mended words join the two given votes, in the order of the text.
  ASSERT_EQ(votes.size(), 5u);
  EXPECT_EQ(votes[0].letter, scan.place_of('T'));
  EXPECT_EQ(votes[1].letter, scan.place_of('s'));
  EXPECT_EQ(votes[1].voices.back().text, u"secretary");
  EXPECT_EQ(reading_of(letters[votes[1].letter]), 1);
  EXPECT_EQ(votes[4].letter, scan.place_of('g') - 1);
}

TEST(WholeWords, PutTheLettersWhereTheyStand) {
  PRINTED scan("His summer was long.");
  std::vector<LETTER>& letters = scan.letters();
  const std::size_t first = scan.place_of('m');
  // The e is copied before the word loses a letter. Once the second m is back, it has to stand at
  // first + 2 again, within half its width of the old place.
  const LETTER e = letters[first + 2];
  // "summer" was read as "suner".
  letters[first].code = 'n',
  letters[first].width = static_cast<u16>(letters[first + 1].left + letters[first + 1].width - letters[first].left);
  letters.erase(letters.begin() + static_cast<std::ptrdiff_t>(first + 1));
  scan.doubt(first);
  ASSERT_EQ(take_whole_words(scan.drawing.bw, scan.page, 1), 1);
  ASSERT_EQ(scan.text(), "His summer was long.\n\n");
  EXPECT_NEAR(scan.letters()[first + 2].left, e.left, e.width / 2);
  EXPECT_NEAR(scan.letters()[first + 2].width, e.width, e.width / 2);
}

TEST(WholeWords, StayWhereNothingSpeaksAgainstThem) {
  struct CASE {
    const char* name;
    char16_t letter, read_as;
    bool is_doubtful;
  };
  // The second case is wrong and stays all the same, because its confidence was not lowered.
  for (const CASE& one : {CASE{"right, though doubtful", 'v', 'v', true}, CASE{"sure", 'v', 'y', false},
                          CASE{"with a sign that the network never learned", 'v', 0x2192, true}}) {
    SCOPED_TRACE(one.name);
    PRINTED scan("Mr Vlodrov came late.");
    const std::size_t place = scan.place_of(one.letter);
    scan.letters()[place].code = one.read_as;
    if (one.is_doubtful) scan.doubt(place);
    EXPECT_EQ(take_whole_words(scan.drawing.bw, scan.page, 1), 0);
  }
}

TEST(WholeWords, LeaveOutTheRaisedNumbersOfNotes) {
  for (const bool is_raised : {false, true}) {
    PRINTED scan("7 Cf. the text.");
    scan.doubt(0), scan.doubt(scan.place_of('f'));
    std::vector<LETTER>& letters = scan.letters();
    // The 7 is moved to 2 pixels before the C, as if the space between them were a false one. At
    // full height it is doubtful and torn has a value for it; at half height neither holds.
    letters[0].left = static_cast<u16>(letters[2].left - letters[0].width - 2);
    if (is_raised) letters[0].height /= 2;
    const WHOLE_WORDS whole(scan.drawing.bw, scan.page);
    EXPECT_EQ(whole.is_doubtful(whole.words()[0]), !is_raised);
    EXPECT_EQ(whole.torn(0).has_value(), !is_raised);
  }
}

TEST(WholeWords, LeaveOutDittoMarks) {
  for (const bool is_ditto : {false, true}) {
    PRINTED scan("of , the");
    const std::size_t mark = scan.place_of(',');
    scan.doubt(mark);
    // The confidence is equally low in both runs, so the code of the mark alone decides.
    if (is_ditto) scan.letters()[mark].code = '"';
    const WHOLE_WORDS whole(scan.drawing.bw, scan.page);
    EXPECT_EQ(whole.is_doubtful(whole.words()[1]), !is_ditto);
  }
}

// The rule of a cell above a letter is no accent, and the one beside it no stroke.
TEST(WholeWords, KnowRulesFromLetters) {
  PRINTED scan("at N or x end");
  for (const char16_t c : {u'N', u'x'}) {
    const LETTER letter = scan.letters()[scan.place_of(c)];
    scan.doubt(scan.place_of(c));
    // With capitals 40 high, the rule above begins 50 over the baseline, which leaves 7 pixels
    // free below its 3. The one beside stands 10 to the right of the letter and runs from 40 above
    // that rule to 40 below the baseline.
    const i32 top = letter.baseline - letter.size * 5 / 4, reach = letter.size / 2, right = letter.left + letter.width;
    const tagRECT above{0, top, scan.drawing.bw.width, top + 3};
    const tagRECT beside{right + reach / 2, top - 2 * reach, right + reach / 2 + 3, letter.baseline + 2 * reach};
    scan.drawing.bw.SetRect(&above), scan.drawing.bw.SetRect(&beside);
  }
  EXPECT_EQ(take_whole_words(scan.drawing.bw, scan.page, 1), 0) << scan.text();
}

TEST(WordNetwork, RefusesDamagedFiles) {
  const std::optional<std::string> file = read_text_file(zTorGetDataPathU8() + "wholes.bin");
  ASSERT_TRUE(file);
  const std::vector<u8> bytes(file->begin(), file->end());
  // The file as it stands must load, or the refusals below would prove nothing. They cover one
  // changed bit, one byte less and no bytes.
  EXPECT_NO_THROW(WordNetwork{bytes});
  std::vector<u8> other = bytes;
  other[other.size() / 2] ^= 1;
  EXPECT_THROW(WordNetwork{other}, TextError);
  EXPECT_THROW(WordNetwork(std::span(bytes).first(bytes.size() - 1)), TextError);
  EXPECT_THROW(WordNetwork(std::span<const u8>()), TextError);
}

}  // namespace
}  // namespace zenk
