/*
 * Turns drawn pages into LETTER records, gives them to segment_text together with the page image,
 * and checks the order, zones and marks that come back. Since the drawing knows its own words,
 * lines and zones, it serves as the expected result. The ZoneOrder tests skip the letters and call
 * zones_reading_order on hand-made zones, whose indices in the vector are what the returned order
 * is made of.
 */
#include "Engine/pparse/text_lines/letter_zones.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <sstream>

#include "Engine/pparse/text_lines/zone_order.h"
#include "drawn/sample_pages.h"
#include "drawn/sample_text.h"

namespace zenk {
namespace {

// Stacked, up and down are the values 1, 2 and 3 of one two-bit field, not separate flags: 0x300
// means down, not stacked and up together. Text that runs across has 0.
u16 direction_mark(drawn::Direction direction) {
  switch (direction) {
    case drawn::Direction::stacked:
      return 0x100;
    case drawn::Direction::up:
      return 0x200;
    case drawn::Direction::down:
      return 0x300;
    default:
      return 0;
  }
}

// The letters of a drawn page with the spaces between its words, in the order of these lines.
std::vector<LETTER> letters_of(const drawn::Drawing& drawing, const std::vector<drawn::Line>& lines) {
  // A space follows each word, the last one of a line too, so the result also ends with a space.
  std::vector<LETTER> letters;
  for (const drawn::Line& line : lines)
    for (i32 w = line.first_word; w < line.first_word + line.words; ++w) {
      const drawn::Word& word = drawing.words[static_cast<u32>(w)];
      for (i32 i = word.first_letter; i < word.first_letter + word.letters; ++i) {
        const drawn::Letter& drawn = drawing.letters[static_cast<u32>(i)];
        LETTER& letter = letters.emplace_back();
        letter.left = static_cast<u16>(drawn.box.left);
        letter.top = static_cast<u16>(drawn.box.top);
        letter.width = static_cast<u16>(drawn.box.width());
        letter.height = static_cast<u16>(drawn.box.height());
        letter.code = static_cast<u16>(drawn.character);
        letter.size = static_cast<i16>(line.size * 0.7);
        letter.marks = direction_mark(drawing.zones[static_cast<u32>(line.zone)].direction);
      }
      // The space is a copy of the word's last letter, moved to that letter's right edge. It so
      // keeps the top, height, size and direction marks of its word, and a letter must already be
      // there to copy.
      LETTER space = letters.back();
      space.code = ' ';
      space.left = static_cast<u16>(space.left + space.width);
      letters.push_back(space);
    }
  return letters;
}

void fill_page(CPage& page, const drawn::Drawing& drawing, std::vector<LETTER> letters) {
  page.Attach(IMAGE_PAGE_PARSE, new CImage(drawing.bw));
  page.GetLetters().Attach(std::move(letters));
}

// Splits at any whitespace, so two texts compare equal even if one breaks its lines where the
// other has a space.
std::vector<std::string> words_of(const std::string& text) {
  std::istringstream stream(text);
  return {std::istream_iterator<std::string>(stream), {}};
}

// Boxes and codes, sorted.
std::vector<std::array<u16, 5>> sorted(const std::vector<LETTER>& letters) {
  // Zone, marks and size are left out. Two equal results mean that the same letters are there,
  // equally often, at the same places, whatever their order.
  std::vector<std::array<u16, 5>> result;
  for (const LETTER& l : letters) result.push_back({l.left, l.top, l.width, l.height, l.code});
  std::ranges::sort(result);
  return result;
}

// The heading spans 50 to 540, exactly the width of the three columns below it with their two gaps
// of 20. Only the first paragraph starts without an indent.
drawn::Page three_columns() {
  drawn::Writer writer(3);
  drawn::Page page;
  page.add(drawn::Text{.paragraphs = {{.text = "Three Columns of News", .font = {.size = 24}}},
                       .columns = {{50, 50, 490, 40}}});
  drawn::Text text{.columns = {{50, 110, 150, 640}, {220, 110, 150, 640}, {390, 110, 150, 640}}};
  for (int i = 0; i < 12; ++i) text.paragraphs.push_back({.text = writer.paragraph(5), .first_indent = i ? 12.0 : 0});
  page.add(text);
  return page;
}

TEST(LetterZones, PagesReadAsTheyWereWritten) {
  struct CASE {
    drawn::Page page;
    bool across = false;  // the letters come line by line across the columns, not in page order
    f64 skew = 0;
  };
  for (const auto& [drawn_page, across, skew] : {CASE{three_columns()},
                                                 {three_columns(), true},
                                                 {three_columns(), false, 1},
                                                 {drawn::letter_page(), false, -2},
                                                 {drawn::table_page()}}) {
    const drawn::Drawing drawing = drawn::draw(drawn_page, {.skew = skew});
    std::vector<drawn::Line> lines = drawing.lines;
    // Lines that end at the same height keep the order they had, because the sort is stable. The
    // letters then jump from column to column, and segment_text has to bring the columns together
    // again.
    if (across) std::ranges::stable_sort(lines, {}, [](const drawn::Line& line) { return line.to.y; });
    const std::vector<LETTER> letters = letters_of(drawing, lines);
    CPage page;
    fill_page(page, drawing, letters);
    ASSERT_EQ(segment_text(page), ERR_OK);
    EXPECT_EQ(words_of(page.GetLetters().Text()), words_of(drawn::text_of(drawing)));
    const std::vector<LETTER>& result = page.GetLetters().letters();
    // Reordering may not lose, double or move a letter. The spaces that letters_of put in are
    // compared as well.
    EXPECT_EQ(sorted(result), sorted(letters));
    EXPECT_TRUE(result.back().marks & MARK_PAGE_END);
    // Zone numbers are indices into the page's zones, so each must stay below their count.
    for (const LETTER& letter : result) ASSERT_LT(letter.zone, page.OCRZoneCount());
  }
}

// Cuts the box into rows of equal pitch and leaves the last 8 pixels of each row blank. A box from
// 100 to 500 with 10 lines gets line_height 40 and lines at 100 to 132, 140 to 172 and so on.
ZONE_PLACE text_at(const I2BOX& box, i32 lines) {
  ZONE_PLACE zone{.box = box, .line_height = box.height() / lines};
  for (i32 i = 0; i < lines; ++i)
    zone.lines.push_back({box.x0, box.y0 + i * zone.line_height, box.x1, box.y0 + (i + 1) * zone.line_height - 8});
  return zone;
}

TEST(ZoneOrder, TextReadsPastAPictureAndTablesRowByRow) {
  const std::vector<ZONE_PLACE> zones = {
      text_at({100, 100, 500, 500}, 10),     // first column above the picture,
      text_at({100, 1100, 500, 1500}, 10),   // and below it
      text_at({600, 100, 1000, 500}, 10),    // second column
      text_at({600, 1100, 1000, 1300}, 5),   //
      text_at({250, 1040, 850, 1070}, 1),    // the picture's caption
      text_at({600, 1400, 700, 1424}, 1),    // a table of three rows
      text_at({800, 1400, 900, 1424}, 1),    //
      text_at({600, 1440, 700, 1464}, 1),    //
      text_at({800, 1440, 900, 1464}, 1),    //
      text_at({600, 1480, 700, 1504}, 1),    //
      text_at({800, 1480, 900, 1504}, 1),    //
      text_at({1100, 100, 1500, 1500}, 35),  // third column, beside all that
  };
  PIXELS image;
  image.allocate(1600, 1600, 1, 300, 300);
  // The picture covers x 248 to 847 and y 560 to 1019: 75 bytes are 600 pixels, every other one
  // set. It reaches from the first column into the second and lies in the blank rows between their
  // upper and lower texts.
  for (i32 y = 560; y < 1020; ++y) std::memset(image.image_data(248, y), 0x55, 75);
  std::vector<i32> order = zones_reading_order(zones, image, false);
  // Taking the caption out must remove exactly one entry; this also shows that it was neither
  // dropped nor listed twice.
  EXPECT_EQ(std::erase(order, 4), 1u);  // the caption may come before the text or after it
  EXPECT_EQ(order, (std::vector<i32>{0, 1, 2, 3, 5, 6, 7, 8, 9, 10, 11}));
}

TEST(ZoneOrder, VerticalTextReadsRowsOfColumnsFromTheRight) {
  std::vector<ZONE_PLACE> zones;
  // Zones are added upper row first and from right to left within a row, which is the expected
  // reading order. With the heading put in front as 0, the right answer is simply 0 to 6.
  for (const i32 top : {200, 700})
    for (const i32 left : {1000, 550, 100})
      zones.push_back({.box = {left, top, left + 400, top + 450}, .line_height = 40, .runs_down = true});
  zones.insert(zones.begin(), text_at({100, 100, 800, 150}, 1));
  const std::vector<i32> order = zones_reading_order(zones, {}, false);
  EXPECT_EQ(order, (std::vector<i32>{0, 1, 2, 3, 4, 5, 6}));
}

TEST(LetterZones, VerticalTextKeepsItsDirectionAndTheOrderOfItsLines) {
  const drawn::Drawing drawing = drawn::draw(drawn::vertical_page());
  CPage page;
  fill_page(page, drawing, letters_of(drawing, drawing.lines));
  ASSERT_EQ(segment_text(page), ERR_OK);
  const std::vector<LETTER>& letters = page.GetLetters().letters();
  i32 vertical_zones = 0;
  for (const drawn::Zone& zone : drawing.zones) {
    if (zone.direction == drawn::Direction::across) continue;
    ++vertical_zones;
    // The zone's text stands in one piece, as it was written.
    const auto first = drawing.lines.begin() + zone.first_line;
    const std::vector<LETTER> text = letters_of(drawing, {first, first + zone.lines});
    const auto same = [](const LETTER& a, const LETTER& b) { return a.left == b.left && a.top == b.top; };
    // Looks for the zone's letters as one unbroken run, spaces included. Left and top are enough
    // to tell them apart, so codes and marks play no part, and the zone number of the first match
    // gives the zone whose type is checked.
    const auto found = std::search(letters.begin(), letters.end(), text.begin(), text.end(), same);
    ASSERT_NE(found, letters.end());
    const i32 type = page.OCRZone(found->zone).type;
    EXPECT_EQ(type, zone.direction == drawn::Direction::stacked ? WT_VERTTEXT
                    : zone.direction == drawn::Direction::up    ? WT_LEFTTEXT
                                                                : WT_RIGHTTEXT);
  }
  // Without this count the test would also pass on a drawing that has no vertical zone, since the
  // loop would check nothing.
  EXPECT_EQ(vertical_zones, 3);
}

TEST(LetterZones, RightToLeftTextReadsFromTheRight) {
  const drawn::Drawing drawing = drawn::draw(drawn::Page());
  const std::u16string written = u"\u05d0\u05d1 12 \u05d2\u05d3\u05d4";  // the number runs to the right
  // Positions in reading order: the Hebrew letters step left from 300 to 170, but the digits 1 and
  // 2 stand at 230 and 250 and so step right. The two spaces get a left of 0, so their place on
  // the page says nothing about where they belong.
  const i32 lefts[] = {300, 280, 0, 230, 250, 0, 210, 190, 170};
  std::vector<LETTER> letters;
  for (std::size_t i = 0; i < written.size(); ++i) {
    LETTER& letter = letters.emplace_back();
    letter.left = static_cast<u16>(lefts[i]);
    letter.top = 100;
    letter.width = 16;
    letter.height = 24;
    letter.code = written[i];
    letter.marks = written[i] >= 0x5d0 ? 0x400 : 0;
  }
  CPage page;
  fill_page(page, drawing, letters);
  ASSERT_EQ(segment_text(page), ERR_OK);
  std::u16string read;
  for (const LETTER& letter : page.GetLetters().letters()) read += static_cast<char16_t>(letter.code);
  EXPECT_EQ(read, written);
  // The second letter ends its word, as a space follows. The word end is added to 0x400, which
  // must survive.
  EXPECT_EQ(page.GetLetters().letters()[1].marks, 0x400 | MARK_WORD_END);
}

TEST(LetterZones, PagesWithLittleTextStayAsTheyAre) {
  const drawn::Drawing drawing = drawn::draw(drawn::Page());
  CPage page;
  // Nothing is attached yet, and that is an error, unlike a page with too few letters.
  EXPECT_EQ(segment_text(page), ERR_NO_IMAGE);
  std::vector<LETTER> letters(4);
  for (u16 i = 0; i < 4; ++i)
    letters[i] = {.left = static_cast<u16>(100 + 20 * i), .top = 100, .width = 16, .height = 20, .code = 'a'};
  fill_page(page, drawing, letters);
  // This zone is there before the call. It must still have its right edge at 500 afterwards, which
  // shows that four letters do not lead to new zones.
  page.InsertOCRZone(0, {.rect = {0, 0, 500, 500}});
  EXPECT_EQ(segment_text(page), ERR_OK);
  EXPECT_EQ(page.GetLetters().Count(), 4);
  EXPECT_EQ(page.OCRZone(0).rect.right, 500);
}

}  // namespace
}  // namespace zenk
