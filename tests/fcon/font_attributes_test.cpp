// How words are set, told from drawn pages whose letters are known.
#include <gtest/gtest.h>

#include <algorithm>
#include <memory>

#include "Engine/fcon/attribute_writeback.h"
#include "Engine/fcon/font_recognizer.h"
#include "Engine/fcon/records/galley_lines.h"
#include "Engine/pcon/letter_conversion.h"
#include "drawn/drawn_page.h"
#include "host/base/strings.h"
#include "host/page/word_fonts.h"

namespace zenk {
namespace {

// A page as another recognition module leaves it: true letters, nothing known of their fonts.
std::unique_ptr<CPage> read_by_others(const drawn::Drawing& drawing) {
  auto page = std::make_unique<CPage>();
  page->Attach(IMAGE_OCR, drawing.bw.Clone());
  std::vector<LETTER> letters;
  for (std::size_t i = 0; i < drawing.letters.size(); ++i) {
    const drawn::Letter& from = drawing.letters[i];
    // The last letter has no successor, so its index is tested before the next letter is looked
    // at. The end of a line is also the end of a word.
    const bool ends_line = i + 1 == drawing.letters.size() || drawing.letters[i + 1].line != from.line;
    const bool ends_word = ends_line || drawing.letters[i + 1].word != from.word;
    LETTER letter;
    letter.left = static_cast<u16>(from.box.left), letter.top = static_cast<u16>(from.box.top);
    letter.width = static_cast<u16>(from.box.width()), letter.height = static_cast<u16>(from.box.height());
    letter.code = static_cast<u16>(from.character);
    const drawn::Direction direction = drawing.zones[from.zone].direction;
    const drawn::Point& foot = drawing.lines[from.line].from;
    // For text on its side the baseline is a column of the page, so x is taken in place of y.
    letter.baseline = static_cast<i16>(direction == drawn::Direction::across ? foot.y : foot.x);
    letter.marks = static_cast<u16>((ends_word ? MARK_WORD_END : 0) | (ends_line ? MARK_LINE_END : 0));
    if (direction == drawn::Direction::up) letter.marks |= MARK_TURNED_LEFT;
    if (direction == drawn::Direction::down) letter.marks |= MARK_TURNED_RIGHT;
    letters.push_back(letter);
    if (!ends_word) continue;
    // The space is a copy of the word's last letter, so it has the same place, height and
    // baseline. Of the marks only the direction is kept; otherwise the space would end the word or
    // the line a second time. After the last word of a line there is none.
    LETTER space = letter;
    space.code = ' ', space.width = 5, space.marks &= MARK_DIRECTION;
    if (!ends_line) letters.push_back(space);
  }
  page->GetLetters().Attach(std::move(letters));
  return page;
}

constexpr const char* TEXT =
    "The harbour lay quiet until the <b>morning ferry</b> came round the point with its lamps still burning. Nobody on "
    "the quay had expected <i>such weather</i> in the middle of June, and the old pilot said so to everyone who would "
    "listen. By noon the wind had dropped again, and <b>forty</b> boats went out together to look for herring.";

// A bold heading of 16 points stands over two equal paragraphs of 10 points, in which the tags set
// single words bold or italic.
drawn::Drawing draw_text(const char* family, i32 dpi = 300) {
  drawn::Page page{.width = 420, .height = 220};
  page.add(drawn::Text{
      .paragraphs = {{.text = "Boats at the northern harbour", .font = {.family = family, .size = 16, .bold = true}},
                     {.text = TEXT, .font = {.family = family, .size = 10}},
                     {.text = TEXT, .font = {.family = family, .size = 10}}},
      .columns = {{20, 20, 380, 190}}});
  return drawn::draw(page, {.dpi = dpi});
}

TEST(FontAttributes, TellsHowWordsAreSet) {
  const struct {
    const char* family;
    FACE face;
  } cases[] = {{"Liberation Serif", FACE::serif}, {"Liberation Sans", FACE::sans}, {"Liberation Mono", FACE::fixed}};
  for (const auto& [family, face] : cases) {
    const drawn::Drawing drawing = draw_text(family);
    const std::unique_ptr<CPage> page = read_by_others(drawing);
    ASSERT_EQ(pcon1(*page), ERR_OK);
    const std::vector<WORD_FONT> words = word_fonts(*page);
    // Words are compared by index below, which means something only if both lists have the same
    // length.
    ASSERT_EQ(words.size(), drawing.words.size());
    std::vector<std::string> wrong;
    for (std::size_t i = 0; i < words.size(); ++i) {
      // The first letter gives the font expected for the whole word.
      const drawn::Font& font = drawing.fonts[drawing.letters[drawing.words[i].first_letter].font];
      const WORD_FONT& word = words[i];
      // The size may be off by one point; weight, slant and face must be right.
      if (word.bold != font.bold || word.italic != font.italic || word.face != face ||
          std::abs(word.points - font.size) > 1)
        wrong.push_back(utf8(word.text) + " is " + face_name(word.face) + " " + std::to_string(word.points) +
                        (word.bold ? " bold" : "") + (word.italic ? " italic" : ""));
    }
    // One word in twenty may be wrong, rounded down: 100 words allow 5. The list of wrong words is
    // printed on failure.
    EXPECT_LE(wrong.size(), words.size() / 20) << family << testing::PrintToString(wrong);
  }
}

TEST(FontAttributes, TellsHowTextOnItsSideIsSet) {
  for (const drawn::Direction direction : {drawn::Direction::up, drawn::Direction::down}) {
    drawn::Page drawn{.width = 420, .height = 420};
    drawn.add(drawn::Text{.paragraphs = {{.text = TEXT, .font = {.family = "Liberation Sans", .size = 9}}},
                          .columns = {{20, 20, 100, 380}},
                          .direction = direction});
    const std::unique_ptr<CPage> page = read_by_others(drawn::draw(drawn));
    ASSERT_EQ(pcon1(*page), ERR_OK);
    std::size_t wrong = 0;
    const std::vector<WORD_FONT> words = word_fonts(*page);
    // Only face and size count here. Each word adds at most 1, even if both are wrong.
    for (const WORD_FONT& word : words) wrong += word.face != FACE::sans || std::abs(word.points - 9) > 1;
    EXPECT_LE(wrong, words.size() / 20);
  }
}

TEST(FontAttributes, FindsBoldWordsInAnyResolution) {
  for (const i32 dpi : {200, 240, 400}) {
    const drawn::Drawing drawing = draw_text("Liberation Serif", dpi);
    const std::unique_ptr<CPage> page = read_by_others(drawing);
    ASSERT_EQ(pcon1(*page), ERR_OK);
    const std::vector<WORD_FONT> words = word_fonts(*page);
    ASSERT_EQ(words.size(), drawing.words.size());
    std::size_t wrong = 0;
    for (std::size_t i = 0; i < words.size(); ++i)
      wrong += words[i].bold != drawing.fonts[drawing.letters[drawing.words[i].first_letter].font].bold;
    // Stricter than the test of all attributes: 100 words allow 2 with the wrong weight.
    EXPECT_LE(wrong, words.size() / 40) << dpi;
  }
}

TEST(FontAttributes, KeepsHeadingsThatWereReadAsBold) {
  // The letters read as bold come first, then the regular ones. They stay bold where they are few,
  // 20 of 220, and become regular where they are 100 of 300 or 60 of 110.
  struct {
    int heading, text;
    bool stays;
  } constexpr CASES[] = {{20, 200, true}, {100, 200, false}, {60, 50, false}};
  for (const auto& c : CASES) {
    CPage page;
    GALLEY galley;
    FCON_PAGE_CTX fonts;
    // The galley's letters refer to font 1, so there must be two entries.
    fonts.fonts.resize(2);
    for (int i = 0; i < c.heading + c.text; ++i) {
      LETTER letter{.code = 'a', .attributes = i < c.heading ? LETTER_BOLD : LETTER_REGULAR};
      // The number of the module stands in the higher bits of the status, hence the shift.
      letter.status = ENGINE_MODULE << STATUS_MODULE_SHIFT;
      page.GetLetters().AddLetter(&letter);
      // The field letter is the index of the page's letter. It is right because both lists grow by
      // one in each turn.
      galley.letters.push_back({.code = 'a', .letter = i, .font = 1});
    }
    galley_sync(page, galley, fonts, SET_BOLD);
    const u16 kept = page.GetLetters().letters().front().attributes;
    EXPECT_EQ(kept, c.stays ? LETTER_BOLD : LETTER_REGULAR) << c.heading << " of " << c.heading + c.text;
    // Whatever becomes of the heading, the text behind it must not turn bold.
    EXPECT_EQ(page.GetLetters().letters().back().attributes, LETTER_REGULAR);
  }
}

// A rule of underscores or hyphens has a line of its own; a hyphen in text is none.
TEST(FontAttributes, KnowsTypedRules) {
  GALLEY galley;
  // The characters have indices 0 to 11: the hyphens of the rule are 1 to 4, the one between
  // letters is 7, and the underscores are 10 and 11, where the galley ends without a line break.
  for (const char c : std::string("\n----\na-b\n__")) galley.letters.push_back({.code = c});
  EXPECT_EQ(leader_run_length(galley, 1), 4);
  line_leader_scan(galley);
  std::string marks;
  for (const GALLEY_LETTER& letter : galley.letters) marks += letter.has(GALLEY_LETTER::LEFT_OUT) ? 'x' : '.';
  EXPECT_EQ(marks, ".xxxx.....xx");
}

TEST(FontAttributes, LeavesFixedLettersAlone) {
  const std::unique_ptr<CPage> page = read_by_others(draw_text("Liberation Sans"));
  // Size 7 differs from the 10 and 16 points that are drawn, so a letter that was set in spite of
  // its mark would show.
  for (LETTER& letter : page->GetLetters().letters()) letter.attributes_fixed = 1, letter.size = 7;
  // One letter is left free, to prove that the conversion does set sizes on this page and that the
  // others kept theirs because of the mark.
  page->GetLetters().letters().back().attributes_fixed = 0;
  ASSERT_EQ(pcon1(*page), ERR_OK);
  for (const LETTER& letter : page->GetLetters().letters()) EXPECT_TRUE(!letter.attributes_fixed || letter.size == 7);
  EXPECT_NE(page->GetLetters().Last()->size, 7);
}

// Only spaces are set, as the letters beside them.
TEST(FontAttributes, LeavesOtherScriptsAsTheyAre) {
  const std::unique_ptr<CPage> page = read_by_others(draw_text("Liberation Serif"));
  std::vector<LETTER>& letters = page->GetLetters().letters();
  // A single Hebrew letter, alef, is enough for the whole page to be left as it is.
  letters[0].code = 0x05D0;
  // Spaces start with 1 and letters with 33. As 33 is expected everywhere afterwards, the spaces
  // must have taken it from their neighbours.
  for (LETTER& letter : letters) letter.size = letter.code == ' ' ? 1 : 33, letter.attributes = 0;
  ASSERT_EQ(pcon1(*page), ERR_OK);
  for (const LETTER& letter : letters) EXPECT_EQ(std::pair(letter.size, letter.attributes), std::pair(i16{33}, u16{0}));
}

// Letters come from recognition modules of all sorts: boxes beyond the page, without size, all in one place.
TEST(FontAttributes, EndsForAnyLetters) {
  const drawn::Drawing drawing = draw_text("Liberation Serif");
  for (const i32 kind : {0, 1, 2, 3}) {
    const std::unique_ptr<CPage> page = read_by_others(drawing);
    std::vector<LETTER>& letters = page->GetLetters().letters();
    for (std::size_t i = 0; i < letters.size(); ++i) {
      // The products are cut to 16 bits, so the places jump about: letter 66 gets 66 * 997 =
      // 65802, which becomes 266. Heights start at 0.
      if (kind == 0) letters[i].left = static_cast<u16>(i * 997), letters[i].height = static_cast<u16>(i * 31);
      if (kind == 1) letters[i].width = letters[i].height = 0;
      if (kind == 2) letters[i].left = letters[i].top = 10;
      // Without marks no word or line has an end, and the codes run through many scripts.
      if (kind == 3) letters[i].marks = 0, letters[i].code = static_cast<u16>(i * 131), letters[i].zone = 40000;
    }
    // Only the result code is checked, since such letters have no right font.
    EXPECT_EQ(pcon1(*page), ERR_OK) << kind;
  }
}

}  // namespace
}  // namespace zenk
