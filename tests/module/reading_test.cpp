// Reading as a host runs it: the page's words, in order.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "drawn/drawn_page.h"
#include "drawn/sample_pages.h"
#include "drawn/sample_text.h"
#include "host/base/threshold.h"
#include "host/loading/page_load.h"
#include "host/page/page.h"
#include "host/text/characters.h"
#include "tests/module/loaded_module.h"
#include "zenk/zenk.h"

namespace zenk {
namespace {

using WORDS = std::vector<std::u16string>;

// Each letter knows the index of its word, so the list gets its full size first. Curly quotes
// become straight ones, because that is how the tests expect the engine to report them.
WORDS words_of(const drawn::Drawing& truth) {
  WORDS words(truth.words.size());
  for (const drawn::Letter& letter : truth.letters) {
    const bool is_quote = letter.character == U'\u201c' || letter.character == U'\u201d';
    words[letter.word] += is_quote ? u'"' : static_cast<char16_t>(letter.character);
  }
  return words;
}

// Splits the letters at spaces and after any letter with a MARK_ENDS bit. The last entry is the
// word being built: "a", space, "b" with an end mark gives "a", "b" and an empty word, which is
// dropped at the end. Several spaces in a row make no empty words, and no letters at all give an
// empty list.
WORDS words_of(const CLetterCont& letters) {
  WORDS words(1);
  for (const LETTER& letter : letters.letters()) {
    if (letter.code != ' ') words.back() += static_cast<char16_t>(letter.code);
    if ((letter.code == ' ' || letter.marks & MARK_ENDS) && !words.back().empty()) words.emplace_back();
  }
  if (words.back().empty()) words.pop_back();
  return words;
}

// The share of the true words that were read, in their order.
f64 share_read(const WORDS& truth, const WORDS& found) {
  // Longest common subsequence in a single row: best[i] is the longest match between the true
  // words so far and the first i found ones, and best[0] stays 0. For truth a b c and found a x c
  // the row ends as 0 1 1 2, a share of 2 / 3.
  std::vector<int> best(found.size() + 1);
  for (const std::u16string& word : truth) {
    int diagonal = 0;
    for (std::size_t i = 1; i <= found.size(); ++i) {
      // Keeps the value of the previous row, which becomes the diagonal for the next column once
      // best[i] has been overwritten.
      const int above = best[i];
      best[i] = word == found[i - 1] ? diagonal + 1 : std::max(above, best[i - 1]);
      diagonal = above;
    }
  }
  // Surplus words that were found cost nothing, so a share of 1 does not mean that both lists are
  // equal; tests that need this compare the lists. The truth must not be empty.
  return static_cast<f64>(best.back()) / static_cast<f64>(truth.size());
}

// The writer starts from the font size, cut to a whole number, so the size picks the text and the
// family does not.
drawn::Drawing text_page(const drawn::Font& font, const drawn::Scan& scan) {
  drawn::Page page{.width = 400, .height = 300};
  drawn::Writer writer(static_cast<u64>(font.size));
  page.add(drawn::Text{.paragraphs = {{.text = writer.paragraph(40), .font = font}}, .columns = {{30, 30, 340, 240}}});
  return drawn::draw(page, scan);
}

// Each test gets its own load of the module, started in SetUp() and shut down in TearDown() before
// the member unloads it. Pages that are local to a test are gone by then.
class Reading : public testing::Test {
 protected:
  void SetUp() override { EXPORT(module_, InitOrvel)(); }
  void TearDown() override { EXPORT(module_, ShutdownRecognition)(); }

  // Collects the letters in a container of its own and leaves those of the page alone. Zones are
  // not located here, and the engine's data stays on the page, so a test that wants either done
  // must call for it.
  WORDS read(CPage& page, KNOWN_LETTERS* known = nullptr) {
    CLetterCont letters;
    EXPECT_EQ(EXPORT(module_, OrvelRecognize)(&page, nullptr, nullptr, known, &letters, 0), ERR_OK);
    return words_of(letters);
  }
  // Gives the same scan to all three images, as a clone each, and so goes around LoadPage and
  // whatever it would do to the scan.
  static void attach(CPage& page, const CImage& scan) {
    for (const int image : {IMAGE_PREPROCESSED, IMAGE_PAGE_PARSE, IMAGE_OCR}) page.Attach(image, scan.Clone());
  }

  const LoadedModule module_;
};

TEST_F(Reading, PlainPrintIsRead) {
  const drawn::Font fonts[] = {{.family = "Liberation Serif", .size = 9},
                               {.family = "Liberation Sans", .size = 10},
                               {.family = "DejaVu Serif", .size = 11, .italic = true},
                               {.family = "Liberation Mono", .size = 10},
                               {.family = "DejaVu Sans", .size = 14, .bold = true}};
  for (const drawn::Font& font : fonts) {
    const drawn::Drawing drawing = text_page(font, {});
    CPage page;
    attach(page, drawing.bw);
    // In a text of 40 words, one misread word gives 0.975 and passes, two give 0.95 and fail.
    EXPECT_GE(share_read(words_of(drawing), read(page)), 0.97) << font.family << " " << font.size;
  }
}

TEST_F(Reading, LettersOfPageParseSayWhatWasReadSince) {
  CPage page;
  attach(page, text_page({.size = 10}, {}).bw);
  // Zones without recognition: letters have been found but none has a code yet.
  ASSERT_EQ(EXPORT(module_, LocateOrvelZones)(&page, 0, 0, nullptr, nullptr), ERR_OK);
  // An unread letter has the code '~'. The container that GetPPClumps returns belongs to the
  // caller. With no letters the result would be 0 / 0, which equals nothing, so the first check
  // below would fail as it should.
  const auto share_of_unread = [&] {
    CLetterCont* found = nullptr;
    EXPECT_EQ(EXPORT(module_, GetPPClumps)(&page, &found), ERR_OK);
    const std::unique_ptr<CLetterCont> letters(found);
    const auto unread = std::ranges::count(letters->letters(), '~', &LETTER::code);
    return static_cast<f64>(unread) / static_cast<f64>(letters->Count());
  };
  EXPECT_EQ(share_of_unread(), 1);
  read(page);
  EXPECT_LT(share_of_unread(), 0.1);
}

TEST_F(Reading, FractionsAreOneCharacter) {
  const std::string text = "Take 5¾ cups of flour, 2¼ of milk and 1½ of sugar, and bake it for ¾ of an hour at least.";
  for (const char* family : {"Liberation Serif", "Liberation Sans", "DejaVu Serif"}) {
    drawn::Page print{.width = 400, .height = 100};
    print.add(drawn::Text{.paragraphs = {{.text = text, .font = {.family = family, .size = 11}}},
                          .columns = {{30, 30, 340, 60}}});
    const drawn::Drawing drawing = drawn::draw(print);
    CPage page;
    attach(page, drawing.bw);
    // A fraction read as several characters makes a different word, so that word would be missing
    // and the share fall below 1.
    EXPECT_EQ(share_read(words_of(drawing), read(page)), 1) << family;
  }
}

// Columns of dots behind the figures, and a paler head, in a black and white scan. In the darkest ones dots and thin
// figures can hardly be told apart.
TEST_F(Reading, ShadedTablesAreReadRowByRow) {
  const drawn::Drawing drawing = drawn::draw(drawn::shaded_tables_page());
  std::unique_ptr<CPage> loaded;
  ASSERT_EQ(LoadPage(drawing.bw, {.languages = {LANG_ENGLISH}}, loaded), ERR_OK);
  // Order counts in the share: a table with the rows A B and C D, read by columns as A C B D,
  // matches in three words of four, or 0.75.
  EXPECT_GE(share_read(words_of(drawing), read(*loaded)), 0.98);
}

// Small tables without sides in three columns, with letters on their rules. The thin rules of a turned scan in black
// and white run in steps.
TEST_F(Reading, ReferenceCardsAreReadCellByCell) {
  const struct {
    f64 text_shift;
    drawn::Scan scan;
  } cards[] = {{-2, {.dpi = 200, .skew = 0.3}}, {0, {.dpi = 300, .skew = 0.4}}};
  // The rows pair a shift of the text with a scan, so that both the coarse and the finer print are
  // slightly turned.
  for (const auto& [text_shift, scan] : cards) {
    const drawn::Drawing drawing = drawn::draw(drawn::reference_page(text_shift), scan);
    std::unique_ptr<CPage> page;
    ASSERT_EQ(LoadPage(drawing.bw, {.languages = {LANG_ENGLISH}}, page), ERR_OK);
    // The letters go into the page's own container because OrvelPostProcess is given the page and
    // no letters.
    EXPECT_EQ(EXPORT(module_, OrvelRecognize)(page.get(), nullptr, nullptr, nullptr, &page->GetLetters(), 0), ERR_OK);
    EXPECT_EQ(EXPORT(module_, OrvelPostProcess)(0, page.get(), false, false, false, 0), ERR_OK);
    EXPECT_GE(share_read(words_of(drawing), words_of(page->GetLetters())), 0.96) << scan.dpi;
  }
}

// The sheet lay a millimetre too low in the typewriter.
TEST_F(Reading, TypedAnswersStandAboveTheirLabels) {
  const std::pair<const char*, const char*> answers[] = {{"Name:", "Miller"},       {"Street:", "Long Road 12"},
                                                         {"Town:", "Leeds"},        {"Country:", "England"},
                                                         {"Phone:", "0532 44190"},  {"Employer:", "Smith and Sons"},
                                                         {"Married:", "June 1971"}, {"Remarks:", "none so far"}};
  drawn::Page print{.width = 300, .height = 280};
  f64 y = 30;
  for (const auto& [label, answer] : answers) {
    print.add(drawn::Text{
        .paragraphs = {{.text = label, .font = {.family = "Liberation Sans", .size = 9}, .align = drawn::Align::right}},
        .columns = {{30, y, 60, 16}}});
    // The answer starts 6 units to the right of the label's column, which ends at 90, and 3.5
    // units higher. It is added right after its label, so the true order is label, answer, next
    // label.
    print.add(drawn::Text{.paragraphs = {{.text = answer, .font = {.family = "Liberation Mono", .size = 10}}},
                          .columns = {{96, y - 3.5, 180, 16}}});
    y += 28;
  }
  const drawn::Drawing drawing = drawn::draw(print);
  CPage page;
  attach(page, drawing.bw);
  // There are 24 words: one may be missed, since 23 / 24 is 0.958, but not two.
  EXPECT_GE(share_read(words_of(drawing), read(page)), 0.95);
}

// Letters that both alphabets print the same get that of their word, lines of capitals are read as such, and the bars
// over letters stay with them.
TEST_F(Reading, OtherAlphabets) {
  const struct {
    i32 language;
    const char *heading, *text;
  } rows[] = {{LANG_RUSSIAN, "УЧЕНЬЕ СВЕТ, А НЕУЧЕНЬЕ ТЬМА",
               "Все люди рождаются свободными и равными в своём достоинстве и правах. Они наделены разумом и совестью "
               "и должны поступать в отношении друг друга в духе братства. The same words are read in English, too."},
              {LANG_GREEK, "Γράμματα",
               "Όλοι οι άνθρωποι γεννιούνται ελεύθεροι και ίσοι στην αξιοπρέπεια και τα δικαιώματα. Είναι προικισμένοι "
               "με λογική και συνείδηση. The same words are read in English, too."},
              {LANG_LATVIAN, "Ūdenī",
               "Ūdenī māla pīle, bērni skrēja pāri tīrumam. Mūsu mājā dzīvo vecāmāte, kas zīmē zāles un kūkas. Kā mēs "
               "rītā gājām, tā vakarā nācām."}};
  for (const auto& [language, heading, text] : rows) {
    drawn::Page page{.width = 400, .height = 300};
    const drawn::Font font{.family = "Liberation Serif", .size = 11};
    page.add(drawn::Text{.paragraphs = {{.text = heading, .font = font}, {.text = text, .font = font}},
                         .columns = {{30, 30, 340, 240}}});
    const drawn::Drawing drawing = drawn::draw(page, {});
    std::unique_ptr<CPage> loaded;
    // Just the row's own language is given, although the Russian and the Greek text end in an
    // English sentence. With auto_turn the page must also be left upright.
    ASSERT_EQ(LoadPage(drawing.bw, {.auto_turn = true, .languages = {language}}, loaded), ERR_OK);
    EXPECT_GE(share_read(words_of(drawing), read(*loaded)), 0.93) << language;
  }
}

// On a coarse scan they are as flat as rules.
TEST_F(Reading, DotsStayWithTheirLetters) {
  drawn::Page page;
  page.add(drawn::Text{.paragraphs = {{.text = "Hillside Filth", .font = {.family = "Liberation Mono", .size = 14}}},
                       .columns = {{30, 30, 540, 300}}});
  const drawn::Drawing drawing = drawn::draw(page, {.dpi = 150});
  std::unique_ptr<CPage> loaded;
  ASSERT_EQ(LoadPage(drawing.bw, {}, loaded), ERR_OK);
  // Compares whole lists, so a dot taken for a rule or for a word of its own fails the test.
  EXPECT_EQ(read(*loaded), words_of(drawing));
}

// They are too small and too far apart for a line. An "a" or an "11" between wide gaps is none.
TEST_F(Reading, DittoMarksStandInTheirRows) {
  drawn::Page page{.width = 400, .height = 200};
  // Places each piece as a text of its own, so the gaps between them are set by the coordinates
  // and not by spaces.
  const auto add = [&page](f64 x, f64 y, const char* text) {
    page.add(drawn::Text{
        .paragraphs = {{.text = text, .align = drawn::Align::left}}, .columns = {{x, y, 200, 14}}, .clearance = 0});
  };
  add(30, 40, "14. Garden rake, large size.");
  add(340, 40, "$ 56.");
  // Two rows of four ditto marks, the upper one with straight marks and the lower one with low
  // quotes. Both are expected as straight quotes.
  for (const f64 y : {54, 68}) {
    add(30, y, y == 54 ? "15." : "16.");
    for (const f64 x : {60, 85, 112, 135}) add(x, y, y == 54 ? "\"" : "„");
    add(340, y, "$ 70.");
  }
  add(30, 82, "17. Hammer");
  // These two stand between gaps like those around the ditto marks but have to stay what they are.
  add(104, 82, "a");
  add(130, 82, "11");
  add(340, 82, "$ 81.");
  std::unique_ptr<CPage> loaded;
  ASSERT_EQ(LoadPage(drawn::draw(page).bw, {}, loaded), ERR_OK);
  const WORDS expected{u"14.", u"Garden", u"rake,", u"large", u"size.",  u"$",   u"56.", u"15.", u"\"",
                       u"\"",  u"\"",     u"\"",    u"$",     u"70.",    u"16.", u"\"",  u"\"",  u"\"",
                       u"\"",  u"$",      u"70.",   u"17.",   u"Hammer", u"a",   u"11",  u"$",   u"81."};
  EXPECT_EQ(read(*loaded), expected);
}

// They are no old-style figures, whose baseline runs above the feet of most letters.
TEST_F(Reading, AsterisksHangAboveTheBaseline) {
  drawn::Page page{.width = 300, .height = 120};
  page.add(
      drawn::Text{.paragraphs = {{.text = "PURPOSE **", .font = {.family = "DejaVu Sans", .size = 9, .bold = true}}},
                  .columns = {{30, 40, 200, 40}}});
  std::unique_ptr<CPage> loaded;
  ASSERT_EQ(LoadPage(drawn::draw(page, {.dpi = 200}).bw, {}, loaded), ERR_OK);
  // Looks at the first word alone; what becomes of the asterisks is left open.
  EXPECT_EQ(read(*loaded).front(), u"PURPOSE");
}

// In fixed pitch a comma leaves as much room as a narrow space.
TEST_F(Reading, MarksStayWithTheirWords) {
  constexpr const char* TEXT =
      "\"The bridge will outlive us all,\" said Walter. \"It was so before,\" wrote the baker (and his wife); nobody "
      "knew when the work could begin. \"Not now,\" they said.";
  drawn::Page description{.width = 420, .height = 200};
  description.add(drawn::Text{.paragraphs = {{.text = TEXT, .font = {.family = "Liberation Mono", .size = 12}}},
                              .columns = {{40, 40, 340, 140}}});
  const drawn::Drawing drawing = drawn::draw(description, {});
  CPage page;
  attach(page, drawing.bw);
  // The exact comparison catches a comma or a bracket that stands alone, and a quote that went to
  // the wrong neighbour.
  EXPECT_EQ(read(page), words_of(drawing));
}

// They look like an "O" in two halves.
TEST_F(Reading, BracketsWithNothingBetweenThemStayTwo) {
  drawn::Page page{.width = 400, .height = 100};
  page.add(drawn::Text{
      .paragraphs = {{.text = "return values.size() + get();", .font = {.family = "Liberation Mono", .size = 10}}},
      .columns = {{30, 40, 340, 40}}});
  std::unique_ptr<CPage> loaded;
  ASSERT_EQ(LoadPage(drawn::draw(page, {.dpi = 200}).bw, {}, loaded), ERR_OK);
  // The second word is "values.size()". Should fewer than two words be found, at() throws and the
  // test fails without reading past the end.
  EXPECT_TRUE(read(*loaded).at(1).ends_with(u"()"));
}

// On a coarse scan the dots of a colon are as small as specks, and figures alone have no text above and below them.
TEST_F(Reading, TimesKeepTheirColons) {
  drawn::Page page{.width = 420, .height = 200};
  WORDS expected;
  // Four rows, at 40 to 160, of five times, at 40 to 360, make 20 words. They are noted row by
  // row, which is the order expected from the engine.
  for (f64 y = 40; y < 170; y += 40)
    for (f64 x = 40; x < 380; x += 80) {
      page.add(drawn::Text{.paragraphs = {{.text = "18:25", .font = {.family = "Liberation Sans", .size = 9}}},
                           .columns = {{x, y, 60, 12}},
                           .clearance = 0});
      expected.push_back(u"18:25");
    }
  std::unique_ptr<CPage> loaded;
  ASSERT_EQ(LoadPage(drawn::draw(page, {.dpi = 200}).bw, {}, loaded), ERR_OK);
  EXPECT_EQ(read(*loaded), expected);
}

// The upper ring of a per cent sign stands where no other letter does, and a "1" leaves much room beside it.
TEST_F(Reading, ShortNumbersAreWhole) {
  // Each text is printed on four lines, 18 units apart. The lists must be equal, so an "11" that
  // falls into two words or a sign that leaves its number fails.
  for (const char* text : {"7.0%", "Page 11", "On 11 May he sold 1 horse and 11 cows"}) {
    drawn::Page page{.width = 300, .height = 100};
    for (const f64 y : {20, 38, 56, 74})
      page.add(drawn::Text{.paragraphs = {{.text = text, .font = {.family = "DejaVu Serif", .size = 11}}},
                           .columns = {{40, y, 240, 16}},
                           .clearance = 0});
    const drawn::Drawing drawing = drawn::draw(page, {.dpi = 300});
    std::unique_ptr<CPage> loaded;
    ASSERT_EQ(LoadPage(drawing.bw, {}, loaded), ERR_OK);
    EXPECT_EQ(read(*loaded), words_of(drawing));
  }
}

// Old books set quotes off by less than a space.
// A dash between two figures fills a cell as wide as theirs, a comma with its space does not.
TEST_F(Reading, PagesInAnIndexStayApart) {
  // One round has 16 words between its spaces, and three rounds have 48. A range such as 60–64
  // counts as one, while the numbers on both sides of a comma are two.
  const std::string entries =
      "Barley, 223, 369, 412 Barrels, 60\u201364, 81 Bells, 108\u2013112, 130, 247 Bridges, 34, 79, 162, 204 ";
  drawn::Page page{.width = 300, .height = 150};
  page.add(drawn::Text{.paragraphs = {{.text = entries + entries + entries, .font = {"Liberation Sans", 8}}},
                       .columns = {{30, 30, 240, 100}}});
  const drawn::Drawing drawing = drawn::draw(page, {.dpi = 300});
  std::unique_ptr<CPage> loaded;
  ASSERT_EQ(LoadPage(drawing.bw, {}, loaded), ERR_OK);
  // Only the number of words is compared, so a misread figure does no harm here but a wrong split
  // or join does.
  EXPECT_EQ(read(*loaded).size(), words_of(drawing).size());
}

TEST_F(Reading, QuotesStandBesideTheirNearerNeighbour) {
  drawn::Page description{.width = 420, .height = 120};
  description.add(drawn::Text{.paragraphs = {{.text = "The old baker called it \"\u2006the smallest house of the town "
                                                      "and the finest\u2006\" as often as he could speak of it.",
                                              .font = {.family = "Liberation Serif", .size = 12}}},
                              .columns = {{40, 40, 340, 60}}});
  std::unique_ptr<CPage> loaded;
  ASSERT_EQ(LoadPage(drawn::draw(description).bw, {}, loaded), ERR_OK);
  const WORDS words = read(*loaded);
  // Each of the two must occur exactly once; the whole list is printed if one does not.
  EXPECT_TRUE(std::ranges::count(words, u"\"the") == 1 && std::ranges::count(words, u"finest\"") == 1)
      << testing::PrintToString(words);
}

// The labels of figures and tables. Their letters keep their places on the page, and tell which way they lie.
TEST_F(Reading, TextOnItsSideIsReadWhereItStands) {
  constexpr i32 SLACK = 3;  // pixels
  const drawn::Drawing drawing = drawn::draw(drawn::labels_page());
  CPage page;
  attach(page, drawing.bw);
  CLetterCont letters;
  // Called directly because words_of() would drop the places and marks that are checked here.
  ASSERT_EQ(EXPORT(module_, OrvelRecognize)(&page, nullptr, nullptr, nullptr, &letters, 0), ERR_OK);
  // The second value is what the MARK_DIRECTION bits of a letter must hold for that direction.
  for (const auto& [direction, mark] : {std::pair{drawn::Direction::up, 0x200}, {drawn::Direction::down, 0x300}}) {
    i32 all = 0, found = 0;
    for (const drawn::Letter& letter : drawing.letters) {
      if (drawing.zones[static_cast<std::size_t>(letter.zone)].direction != direction) continue;
      ++all;
      // A true letter counts as found if some read letter has its code, its direction and all four
      // edges within the slack. The engine stores width and height, so the right and lower edges
      // are added up first.
      found += std::ranges::any_of(letters.letters(), [&](const LETTER& read) {
        return read.code == letter.character && (read.marks & MARK_DIRECTION) == mark &&
               std::abs(read.left - letter.box.left) <= SLACK && std::abs(read.top - letter.box.top) <= SLACK &&
               std::abs(read.left + read.width - letter.box.right) <= SLACK &&
               std::abs(read.top + read.height - letter.box.bottom) <= SLACK;
      });
    }
    // Whole division rounds down: of 15 letters, 135 / 10 = 13 must be found.
    EXPECT_GE(found, 9 * all / 10) << mark;
  }
}

// Short texts tell little of the way that they run, and then go with the page's others.
TEST_F(Reading, ShortTextsGoWithAPageOnItsSide) {
  constexpr u32 MAY_RUN_DOWN = 0x2;
  drawn::Page letter{.width = 420, .height = 420};
  letter.add(
      drawn::Text{.paragraphs = {{.text = drawn::Writer(1).essay(), .font = {.family = "Liberation Mono", .size = 10}}},
                  .columns = {{40, 40, 340, 250}}});
  f64 y = 300;
  for (const char* text : {"Very respectfully yours,", "typed by hand", "fly high"}) {
    // Each line stands 35 units lower and further right than the last: x is 100, 135 and 170.
    letter.add(drawn::Text{.paragraphs = {{.text = text, .font = {.family = "Liberation Mono", .size = 10}}},
                           .columns = {{y - 200, y, 150, 20}}});
    y += 35;
  }
  const drawn::Drawing drawing = drawn::draw(letter, {.dpi = 200});
  for (const int quarters : {2, 4}) {
    CPage page;
    CImage turned;
    ASSERT_TRUE(drawing.bw.RotateImageArea(turned, nullptr, quarters));
    // The turned scan is attached, while the truth still comes from the upright drawing, whose
    // words are the same.
    attach(page, turned);
    // read() passes no such flag, so the zones are located here before it.
    ASSERT_EQ(EXPORT(module_, LocateOrvelZones)(&page, 0x40404, MAY_RUN_DOWN, nullptr, nullptr), ERR_OK);
    EXPECT_GE(share_read(words_of(drawing), read(page)), 0.97) << quarters;
  }
}

TEST_F(Reading, APageCanBeReadAgain) {
  const drawn::Drawing drawing = text_page({}, {});
  CPage page;
  attach(page, drawing.bw);
  const WORDS first = read(page);
  // This time the page still holds the engine's data from the first reading. After FreeOrvelData
  // the engine has to begin again from the images, with the same result.
  EXPECT_EQ(read(page), first);
  EXPECT_EQ(EXPORT(module_, FreeOrvelData)(&page, false), ERR_OK);
  EXPECT_EQ(read(page), first);
}

// What the engine learns from a page ends with it: shapes, fonts, words.
TEST_F(Reading, APageReadsTheSameWhateverWasReadBefore) {
  const drawn::Drawing pages[] = {text_page({.family = "DejaVu Serif", .size = 9, .italic = true}, {.darkness = 0.8}),
                                  text_page({.family = "Liberation Serif", .size = 8}, {.dpi = 200, .darkness = 0.8}),
                                  text_page({.family = "Liberation Mono", .size = 10}, {.darkness = 0.2})};
  // Codes, places and confidences.
  const auto letters_of = [&](const drawn::Drawing& drawing) {
    CPage page;
    attach(page, drawing.bw);
    CLetterCont letters;
    EXPECT_EQ(EXPORT(module_, OrvelRecognize)(&page, nullptr, nullptr, nullptr, &letters, 0), ERR_OK);
    std::vector<std::array<int, 4>> found;
    for (const LETTER& letter : letters.letters())
      found.push_back({letter.code, letter.confidence, letter.left, letter.top});
    return found;
  };
  // The whole order is 0, 1, 2, 1, 0, 2, 0. No page follows the same predecessor twice: page 0
  // comes after nothing, after 1 and after 2, page 1 after 0 and after 2, page 2 after 1 and after
  // 0.
  const auto first = letters_of(pages[0]), second = letters_of(pages[1]), third = letters_of(pages[2]);
  EXPECT_EQ(letters_of(pages[1]), second);
  EXPECT_EQ(letters_of(pages[0]), first);
  EXPECT_EQ(letters_of(pages[2]), third);
  EXPECT_EQ(letters_of(pages[0]), first);
}

// Turns the truth of a drawing into letters as the engine takes them. Words are parted by a space
// that has a code but no place, and right and lower edges become sizes: a box from 100 to 112 is
// 12 wide.
std::vector<LETTER> letters_of(const drawn::Drawing& drawing) {
  std::vector<LETTER> letters;
  for (std::size_t i = 0; i < drawing.letters.size(); ++i) {
    const drawn::Letter& letter = drawing.letters[i];
    if (i > 0 && drawing.letters[i - 1].word != letter.word) letters.push_back({.code = ' '});
    letters.push_back({.left = static_cast<u16>(letter.box.left),
                       .top = static_cast<u16>(letter.box.top),
                       .width = static_cast<u16>(letter.box.right - letter.box.left),
                       .height = static_cast<u16>(letter.box.bottom - letter.box.top),
                       .code = static_cast<u16>(letter.character)});
  }
  return letters;
}

// Each letter stands so many pixels nearer to the one before it in its word.
drawn::Drawing set_tighter(drawn::Drawing drawing, i32 pixels) {
  CImage image;
  image.Create(drawing.bw.width, drawing.bw.height, drawing.bw.x_res, drawing.bw.y_res, 1);
  PIXELS page(image);
  // Letters move by their index in the word: with 6 pixels the first stays, the second moves by 6
  // and the third by 12, so each gap shrinks by 6. The boxes move along, which keeps the truth in
  // step with the print. The drawing was passed by value, so the caller's copy stays as it was.
  for (const drawn::Word& word : drawing.words)
    for (i32 i = 0; i < word.letters; ++i) {
      drawn::Letter& letter = drawing.letters[static_cast<std::size_t>(word.first_letter + i)];
      // Fetched before the box is moved, since the ink still lies at the old place.
      const PIXELS ink = drawing.letter_image(letter);
      letter.box.left -= i * pixels, letter.box.right -= i * pixels;
      // A byte holds eight pixels, the leftmost in its highest bit: x = 10 is tested by shifting
      // its byte left by 2, and a target of 13 sets 0x80 >> 5 = 0x04. Ink is added with OR, so
      // where letters now overlap neither wipes out the other.
      for (i32 y = 0; y < ink.y_size(); ++y)
        for (i32 x = 0; x < ink.x_size(); ++x)
          if (const i32 to = letter.box.left + x; *ink.image_data(x, y) << x % 8 & 0x80)
            *page.image_data(to, letter.box.top + y) |= 0x80 >> to % 8;
    }
  // The print is replaced only when every letter has been copied over.
  drawing.bw = std::move(image);
  return drawing;
}

// Print that has run together: what the caller knows of its letters parts them, also where more than two touch.
TEST_F(Reading, KnownLettersHelp) {
  const struct {
    drawn::Drawing drawing;
    f64 least;
  } pages[] = {{text_page({.size = 7}, {.dpi = 200, .darkness = 0.95}), 0.95},
               {set_tighter(text_page({.size = 11}, {}), 6), 0.9}};
  for (const auto& [drawing, least] : pages) {
    // Has to outlive the reading, because known merely points into it.
    std::vector<LETTER> letters = letters_of(drawing);
    KNOWN_LETTERS known{letters.data(), static_cast<i32>(letters.size())};
    // Two pages of the same print, since the first reading leaves its data on its page and would
    // colour the second.
    CPage page, same_page;
    attach(page, drawing.bw);
    attach(same_page, drawing.bw);
    const WORDS truth = words_of(drawing);
    const f64 alone = share_read(truth, read(page)), helped = share_read(truth, read(same_page, &known));
    // The print has to be bad enough that reading it alone loses words, otherwise the known
    // letters could not raise the share.
    EXPECT_GT(helped, alone);
    EXPECT_GE(helped, least);
  }
}

TEST_F(Reading, SmallCapitalsAreFound) {
  // Set before the reading, and possible only because the fixture has already loaded the module.
  ASSERT_TRUE(set_value("runSetSmallcaps", "1"));
  drawn::Page page{.width = 400, .height = 150};
  // Large initials at size 12 are followed by capitals at 9 points, the look of small capitals.
  // The figures 1905 are set in the small size too.
  page.add(drawn::Text{
      .paragraphs = {{.text = "The letters of S<span size=\"9pt\">ARAH</span> C<span size=\"9pt\">LARA 1905</span> "
                              "N<span size=\"9pt\">ORTON</span> have been printed twice since then, by Harper and by "
                              "Hall, and never without mistakes.",
                      .font = {.size = 12}}},
      .columns = {{30, 30, 340, 100}}});
  CPage host_page;
  attach(host_page, drawn::draw(page).bw);
  CLetterCont letters;
  EXPECT_EQ(EXPORT(module_, OrvelRecognize)(&host_page, nullptr, nullptr, nullptr, &letters, 0), ERR_OK);
  std::u16string marked;
  for (const LETTER& letter : letters.letters())
    if (letter.attributes & LETTER_SMALL_CAPITAL) marked += static_cast<char16_t>(letter.code);
  // The large initials and the figures count as part of their words, so they carry the attribute
  // as well. Spaces and the ordinary text must not have it.
  EXPECT_EQ(marked, u"SARAHCLARA1905NORTON");
  // The value is set by name and not for a page, so it is put back by hand.
  set_value("runSetSmallcaps", "0");
}

}  // namespace
}  // namespace zenk
