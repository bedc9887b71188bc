// Regions that are joined and cut once their lines are made: what is read across is one text, what is not stays apart.
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "Core/ocrclass/records/text_line.h"
#include "Engine/blocking/lines/line_clump_links.h"
#include "Engine/blocking/tidy/line_spacing_join.h"
#include "Engine/blocking/tidy/regions/region_merge.h"
#include "Engine/blocking/tidy/regions/region_split.h"
#include "tests/blocking/read_page.h"

namespace zenk {
namespace {

using drawn::mm;

// Draws pages whose texts are known, has them read, and checks which of these texts came to share
// a region. The link between both sides is regions_of_texts, which lists the regions in the order
// of the drawn texts, so that a test can pick an entry by the place at which its text was added. A
// text that was not found would shift the entries behind it, and therefore the size is asserted
// before entries are compared. The last two tests call the cutting and joining functions
// themselves, on regions that tidied_texts has prepared.
std::vector<drawn::Paragraph> lines_of(const std::vector<std::string>& lines, drawn::Align align) {
  std::vector<drawn::Paragraph> paragraphs;
  for (const std::string& line : lines)
    paragraphs.push_back({.text = line, .font = {"Liberation Mono", 10}, .align = align, .leading = 1.3});
  return paragraphs;
}

// The region that the first letter of each drawn text went to.
std::vector<const POLY_REGN*> regions_of_texts(const drawn::Drawing& drawing, const ReadPage& page) {
  // The pointers belong to the regions of the page, so the page has to outlive this list.
  std::vector<const POLY_REGN*> regions;
  i32 zone = -1;
  for (const drawn::Letter& letter : drawing.letters) {
    const i32 of_letter = letter.zone;
    // A letter is looked up only while its text has no entry yet. If no clump is found, zone stays
    // as it was and the next letter of the same text is tried; a text with no letter found gets no
    // entry at all.
    const CLUMP* clump = of_letter > zone ? page.letter_at(letter.box) : nullptr;
    if (!clump) continue;
    zone = of_letter;
    regions.push_back(clump->line_link->owner->region);
  }
  return regions;
}

// The second column starts one gutter behind the first: with a width of 50 mm, the first runs from
// 20 to 70 mm and the second from 76 to 126 mm.
drawn::Page two_columns(std::vector<drawn::Paragraph> left, std::vector<drawn::Paragraph> right, f64 width) {
  constexpr f64 GUTTER = 6 * mm;
  drawn::Page page;
  page.add(drawn::Text{.paragraphs = std::move(left), .columns = {{20 * mm, 40 * mm, width, 100 * mm}}});
  page.add(
      drawn::Text{.paragraphs = std::move(right), .columns = {{20 * mm + width + GUTTER, 40 * mm, width, 100 * mm}}});
  return page;
}

TEST(RegionTidying, JoinsWhatIsReadAcross) {
  const std::vector<drawn::Paragraph> prose{{.text = std::string(PROSE) + PROSE}};
  // Heading and prose are paragraphs of one drawn text, so the letter that regions_of_texts looks
  // up first is one of the heading. The comparison is then between the regions of the headings.
  const auto headed = [&prose](const char* heading) {
    return std::vector<drawn::Paragraph>{{.text = heading, .font = {"Liberation Serif", 18}}, prose[0]};
  };
  const struct {
    const char* what;
    drawn::Page page;
    bool is_one;
  } cases[] = {
      {"things and prices",
       two_columns(
           lines_of({"Pillar sink tap 87601", "Seal tape", "Colander, steel, 24 cm", "Hammer"}, drawn::Align::left),
           lines_of({"19.90", "0.80", "7.30", "112.00"}, drawn::Align::right), 50 * mm),
       true},
      {"abbreviations and what they mean",
       two_columns(lines_of({"CPU", "ECLA", "GNP", "IMO", "LDC"}, drawn::Align::left),
                   lines_of({"Central processor", "Commission for Latin America", "Gross national product",
                             "International organization", "Least developed country"},
                            drawn::Align::left),
                   64 * mm),
       true},
      {"columns of an index",
       two_columns(
           lines_of({"Analyses of water, 95", "Bridges, 12, 98, 103", "Coal and steel, 4, 77", "Exports, 231, 240"},
                    drawn::Align::left),
           lines_of({"Figures of trade, 7, 9", "Households, poor, 55", "Inflation, 144, 150", "Labour, 3, 9, 12, 30"},
                    drawn::Align::left),
           50 * mm),
       false},
      {"columns of prose", two_columns(prose, prose, 75 * mm), false},
      {"headings above their columns", two_columns(headed("The old bridge"), headed("Coal is dear"), 75 * mm), false},
      {"a heading beside prose", two_columns(prose, {{.text = "The bridge"}, prose[0]}, 75 * mm), false},
  };
  for (const auto& test : cases) {
    const drawn::Drawing drawing = drawn::draw(test.page, {.dpi = 300});
    const ReadPage page(drawing.bw);
    const std::vector<const POLY_REGN*> regions = regions_of_texts(drawing, page);
    // With a single entry, front and back would be the same one, and the cases that expect one
    // region would pass without a second text.
    ASSERT_GE(regions.size(), 2u) << test.what;
    // The first entry belongs to the left column and the last to the right one.
    EXPECT_EQ(regions.front() == regions.back(), test.is_one) << test.what;
  }
}

// The number of a heading is the first thing in a column, and no entry of the lines beside it.
TEST(RegionTidying, KeepsNumbersOfHeadingsInTheirColumn) {
  constexpr f64 TOP = 40 * mm, LINE = 14;
  drawn::Page page;
  // Left and width are given in millimetres, but top and height already in the units of the page,
  // because the rows are counted in steps of LINE.
  const auto add = [&page](const std::string& text, f64 left, f64 top, f64 width, f64 height) {
    page.add(
        drawn::Text{.paragraphs = {{.text = text}}, .columns = {{left * mm, top, width * mm, height}}, .clearance = 0});
  };
  const char* names[] = {"Mark Nicholls, Welland;", "Sidney Nicholls, Fenwick;", "Douglas Pullin, St. Catharines"};
  for (int i = 0; i < 3; ++i) add(names[i], 20, TOP + i * LINE, 70, LINE);
  // The number stands level with the third name, both at TOP + 28, and the prose it belongs to
  // begins one and a half rows further down.
  add("(57)", 95, TOP + 2 * LINE, 20, LINE);
  add(std::string(PROSE) + PROSE, 95, TOP + 3.5 * LINE, 75, 100 * mm);
  const drawn::Drawing drawing = drawn::draw(page, {.dpi = 300});
  const ReadPage read(drawing.bw);
  const std::vector<const POLY_REGN*> regions = regions_of_texts(drawing, read);
  ASSERT_EQ(regions.size(), 5u);
  // Entry 2 is the third name and entry 3 the "(57)" beside it.
  EXPECT_NE(regions[2], regions[3]);
}

// With numbers between them, columns stand no further apart than words do.
TEST(RegionTidying, KeepsColumnsWithLineNumbersApart) {
  // Fourteen numbers, 10 to 23, one for each line of the columns, whose height of 14 * 12 + 2
  // leaves room for 14 lines of 12.
  std::vector<drawn::Paragraph> numbers;
  for (int i = 10; i < 24; ++i) numbers.push_back({.text = std::to_string(i)});
  drawn::Page page;
  const std::vector<drawn::Paragraph> prose{{.text = std::string(PROSE) + PROSE + PROSE}};
  const auto add = [&page](const std::vector<drawn::Paragraph>& text, f64 left, f64 width) {
    page.add(
        drawn::Text{.paragraphs = text, .columns = {{left * mm, 40 * mm, width * mm, 14 * 12 + 2}}, .clearance = 0});
  };
  // The prose ends at 80 mm and goes on at 86 mm, with the numbers from 81.2 mm in between. The
  // order of these calls sets the order of the regions below.
  add(prose, 20, 60), add(numbers, 81.2, 5), add(prose, 86, 60);
  const drawn::Drawing drawing = drawn::draw(page, {.dpi = 300});
  const ReadPage read(drawing.bw);
  const std::vector<const POLY_REGN*> regions = regions_of_texts(drawing, read);
  ASSERT_EQ(regions.size(), 3u);
  // Just the two columns of prose are compared. To which side the numbers go, or whether they
  // stand alone, is left open.
  EXPECT_NE(regions[0], regions[2]);
}

// Questions with their answers, right below an introduction. Page parse takes it for their first lines.
TEST(RegionTidying, JoinsAnswersBelowAnIntroduction) {
  constexpr f64 TOP = 40 * mm, LINE = 12, WIDTH = 170 * mm;
  const std::vector<std::string> columns[] = {
      {"1.", "2.", "3.", "4.", "5.", "6.", "7."},
      {"Is it raining?", "Do you read?", "Are they sure of it?", "Was it late?", "Who asked?", "Is it?", "Why?"},
      {"1", "1", "1", "1", "1", "1", "1"},
      {"2", "2", "2", "2", "2", "2", "2"}};
  const f64 places[] = {20, 30, 90, 98};
  // The introduction gets one copy of its sentence for each line, and the table below moves down
  // with it: for two lines it begins at TOP + 24.
  for (const i32 lines : {1, 2, 3}) {
    drawn::Page page;
    std::string introduction;
    for (int i = 0; i < lines; ++i)
      introduction +=
          "The committee met twice in the spring and once more before the summer came, and asked them all. ";
    page.add(drawn::Text{
        .paragraphs = {{.text = introduction}}, .columns = {{20 * mm, TOP, WIDTH, LINE * lines + 2}}, .clearance = 0});
    for (int i = 0; i < 4; ++i) {
      std::vector<drawn::Paragraph> entries;
      for (const std::string& entry : columns[i]) entries.push_back({.text = entry, .align = drawn::Align::left});
      // These boxes are 55 mm wide and overlap, the first two at 20 to 75 and 30 to 85 mm. The
      // letters stay clear of each other because the entries are short and aligned to the left.
      page.add(drawn::Text{
          .paragraphs = entries, .columns = {{places[i] * mm, TOP + LINE * lines, 55 * mm, 100 * mm}}, .clearance = 0});
    }
    const drawn::Drawing drawing = drawn::draw(page, {.dpi = 300});
    const ReadPage read(drawing.bw);
    const std::vector<const POLY_REGN*> regions = regions_of_texts(drawing, read);
    ASSERT_EQ(regions.size(), 5u);
    // Entry 0 is the introduction and entry 1 the column of question numbers. The questions and
    // both columns of answers must share the region of the latter; the introduction is not
    // compared.
    for (int i = 2; i < 5; ++i) EXPECT_EQ(regions[1], regions[i]) << lines;
  }
}

// A sheet of labels. Some addresses have a line less than their neighbours, and the rows of a table have none.
TEST(RegionTidying, KeepsAddressesApart) {
  const struct {
    int rows_of_second;
    bool are_apart;
  } cases[] = {{3, true}, {4, false}};
  for (const auto& [rows_of_second, are_apart] : cases) {
    drawn::Page page;
    for (int i = 0; i < 8; ++i) {
      std::vector<drawn::Paragraph> address;
      for (const char* line : {"Dr Anna Walker", "13 Manor Close", "Bedford", "LS10 2GH"})
        address.push_back({.text = line, .align = drawn::Align::left});
      // Shortens the right address of the first row and the left one of the third. With 4 the
      // addresses keep their full length, and the sheet looks like a table.
      if (i == 1 || i == 4) address.resize(static_cast<std::size_t>(rows_of_second));
      page.add(drawn::Text{.paragraphs = address,
                           .columns = {{(20 + i % 2 * 80) * mm, (20 + i / 2 * 35) * mm, 70 * mm, 30 * mm}}});
    }
    const drawn::Drawing drawing = drawn::draw(page, {.dpi = 300});
    const ReadPage read(drawing.bw);
    const std::vector<const POLY_REGN*> regions = regions_of_texts(drawing, read);
    ASSERT_EQ(regions.size(), 8u);
    // Neighbours are compared row by row. In the first case the second and fourth rows must come
    // apart too, although their own addresses are equally long: the uneven rows decide for the
    // whole sheet.
    for (int i = 0; i < 8; i += 2) EXPECT_EQ(regions[i] != regions[i + 1], are_apart) << rows_of_second << ' ' << i;
  }
}

// Two columns below one heading, whose first lines are followed by a larger one: these are the ends of paragraphs, and
// neither goes on in the other.
TEST(RegionTidying, KeepsTheTopsOfColumnsApart) {
  const std::string end =
      "The committee met twice in the spring and once more before the summer came, and then no more.";
  const std::vector<drawn::Paragraph> column{
      {.text = end},
      {.text = "The old bridge", .font = {"Liberation Serif", 16}, .space_above = 8},
      {.text = std::string(PROSE) + PROSE, .space_above = 8}};
  drawn::Page page = two_columns(column, column, 60 * mm);
  // The heading spans both columns and their gutter, 60 + 6 + 60 = 126 mm, and ends 1 mm above
  // them. As it is added last, its region is entry 2, and the columns keep entries 0 and 1.
  page.add(drawn::Text{.paragraphs = {{.text = "What came of the bridge over the river, and of its two engineers",
                                       .font = {"Liberation Serif", 12}}},
                       .columns = {{20 * mm, 33 * mm, 126 * mm, 6 * mm}},
                       .clearance = 0});
  const drawn::Drawing drawing = drawn::draw(page, {.dpi = 200});
  const ReadPage read(drawing.bw);
  const std::vector<const POLY_REGN*> regions = regions_of_texts(drawing, read);
  ASSERT_EQ(regions.size(), 3u);
  // The first letters found belong to the closing sentences at the top of the columns, so it is
  // these that must not be joined.
  EXPECT_NE(regions[0], regions[1]);
}

// The amount of a receipt's entry stands below the name, and the price beside it.
TEST(RegionTidying, JoinsTheFirstEntryOfARow) {
  const struct {
    const char* text;
    f64 x, y;
  } entries[] = {{"1. 7002-00143", 20, 40},     {"Thermal roll, white,", 50, 40}, {"57 mm by 60 mm, ten", 50, 44.5},
                 {"in a packet, best", 50, 49}, {"1 x 36.00", 26, 53.5},          {"36.00 SR", 83, 53.5}};
  drawn::Page drawn_page;
  for (const auto& [text, x, y] : entries)
    drawn_page.add(drawn::Text{.paragraphs = lines_of({text}, drawn::Align::left),
                               .columns = {{x * mm, y * mm, 60 * mm, 6 * mm}}});
  const drawn::Drawing drawing = drawn::draw(drawn_page, {.dpi = 200});
  const ReadPage page(drawing.bw);
  const std::vector<const POLY_REGN*> regions = regions_of_texts(drawing, page);
  ASSERT_EQ(regions.size(), std::size(entries));
  // Entry 4 is the amount and entry 5 the price, both at 53.5 mm. The amount begins left of the
  // three lines of the name, at 26 mm instead of 50.
  EXPECT_EQ(regions[4], regions[5]);
}

// A fold of the paper looks like a worn rule, and runs through words.
TEST(RegionTidying, AFoldPartsNoLine) {
  drawn::Page page;
  page.add(
      drawn::Text{.paragraphs = {{.text = std::string(PROSE) + PROSE, .font = {"Liberation Mono", 11}, .leading = 2}},
                  .columns = {{20 * mm, 40 * mm, 160 * mm, 100 * mm}}});
  // The rule crosses the text from 46 to 72 mm of its height, at 100.2 mm, near the middle of
  // lines that reach from 20 to 180 mm.
  page.add(drawn::Rule{{100.2 * mm, 46 * mm}, {100.2 * mm, 72 * mm}, {.width = 0.3, .broken = 0.1, .rough = 0.5}});
  const drawn::Drawing drawing = drawn::draw(page);
  const ReadPage read(drawing.bw);
  for (const drawn::Line& line : drawing.lines) {
    // Finds the region through the first letter of a word and gives null if that letter has no
    // clump. A line of which just one end was found therefore fails.
    const auto region_of = [&](i32 word) {
      const CLUMP* clump = read.letter_at(drawing.letters[drawing.words[word].first_letter].box);
      return clump ? clump->line_link->owner->region : nullptr;
    };
    // The first and the last word lie on either side of the fold. A line of 5 words that begins
    // with word 12 ends with word 16.
    EXPECT_EQ(region_of(line.first_word), region_of(line.first_word + line.words - 1)) << line.box.top;
  }
}

// The texts of a page with their letters in the lines, as tidying has them.
REGION_LIST tidied_texts(const ReadPage& page) {
  // The page is const, but its regions are changed through their pointers: count_letters finds the
  // letters in the lines only after this step.
  for (POLY_REGN* region : page.texts) lines_take_clumps(*region);
  REGION_LIST texts = page.texts;
  Boxup(texts, nullptr, false, 0);
  return texts;
}

i32 count_letters(const POLY_REGN& region) {
  i32 letters = 0;
  for (const LINE_REC* line : region.lines) letters += blocking_of(*line).clumps.size();
  return letters;
}

TEST(RegionTidying, CutsBetweenLinesAndJoinsThemAgain) {
  drawn::Page drawn_page;
  drawn_page.add(drawn::Text{.paragraphs = {{.text = std::string(PROSE) + PROSE}},
                             .columns = {{20 * mm, 40 * mm, 100 * mm, 100 * mm}}});
  const ReadPage page(drawn::draw(drawn_page, {.dpi = 300}).bw);
  REGION_LIST texts = tidied_texts(page);
  ASSERT_EQ(texts.size(), 1u);
  POLY_REGN& region = *texts[0];
  // Kept as plain numbers, since the region is cut and joined again before they are compared.
  const i32 lines = region.lines.size(), letters = count_letters(region);
  ASSERT_GT(lines, 8);

  split_by_max_lines(texts, 3, page.skew);
  // The division rounds up, as the last piece may be shorter: 9 lines give 3 pieces and 10 give 4.
  EXPECT_EQ(std::ssize(texts), (lines + 2) / 3);
  // Starts at the second piece, because each is also compared with the one before it: the pieces
  // must stand in the list from top to bottom.
  for (std::size_t i = 1; i < texts.size(); ++i) {
    EXPECT_LE(texts[i]->lines.size(), 3);
    EXPECT_LE(texts[i - 1]->box.y0, texts[i]->box.y0);
  }

  // A single call has to join the whole row of pieces, without losing a line or a letter.
  join_by_line_spacing(texts, page.skew, false);
  ASSERT_EQ(texts.size(), 1u);
  EXPECT_EQ(texts[0]->lines.size(), lines);
  EXPECT_EQ(count_letters(*texts[0]), letters);
}

TEST(RegionTidying, CutsWhereTheLineDistanceJumps) {
  drawn::Page drawn_page;
  drawn_page.add(drawn::Text{.paragraphs = {{.text = PROSE}, {.text = PROSE, .space_above = 18}},
                             .columns = {{20 * mm, 40 * mm, 100 * mm, 100 * mm}}});
  const ReadPage page(drawn::draw(drawn_page, {.dpi = 300}).bw);
  // Reading may have parted the paragraphs already. They are merged first, so that the cut below
  // is the work of split_by_spacing.
  REGION_LIST texts = tidied_texts(page);
  while (texts.size() > 1) merge_regions(*texts[0], *texts[1], texts, false);
  const i32 lines = texts[0]->lines.size();
  split_by_spacing(texts, {.skew = page.skew});
  ASSERT_EQ(texts.size(), 2u);
  // Both paragraphs hold the same prose at the same width and so have equally many lines. A cut at
  // any other place than the wide space would leave unequal parts.
  EXPECT_EQ(2 * texts[0]->lines.size(), lines);
}

}  // namespace
}  // namespace zenk
