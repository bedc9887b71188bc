/*
 * Checks the sort that puts the regions of a page into reading order, and the search for frames of
 * rule lines. The main test draws pages as rows of letters whose alphabet is the expected order,
 * shifts their edges a little, shuffles the regions, sorts them in place and spells out the
 * result. Smaller tests give boxes in numbers for a single difficulty each. Rule lines, where a
 * test has them, hang on a region of their own that goes to the sort as its second argument. The
 * sort works on plain pointers, so the map or vector that owns the regions has to outlive them.
 */
#include "Core/ocrclass/regions/reading_order.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <memory>
#include <random>
#include <span>
#include <string>
#include <vector>

#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/text_line.h"
#include "Core/ocrclass/records/zone_part.h"
#include "Core/ocrclass/regions/reading/page_divisions.h"
#include "Core/ocrclass/regions/ruled_frames.h"
#include "drawn/sample_pages.h"

namespace zenk {
namespace {

// A page of 2480 pixels in width, drawn with letters that stand in reading order: capitals are text, small letters
// pictures. A row that starts with '|' is 200 pixels high, one with '-' 40 pixels.
struct LAYOUT {
  const char* what;
  std::vector<std::string> rows;
  std::string large = "";  // who has letters twice as high as the others
  std::string down = "";   // whose lines run downwards
  std::string frame = "";  // who stands in a frame of rule lines
  std::string up = "";     // whose lines run upwards
  std::string band = "";   // who is a dark band with light letters
  std::string brief = "";  // who is a line or two, and no running text
  bool is_ruled = false;   // all are cells
};

// Letters that share their right edge.
void add_text_that_runs_up(POLY_REGN& region) {
  // Lines that run upwards are lines turned a quarter to the left, so the feet of the letters
  // point to the right. The shared right edge at 20 is the baseline, and the left edge alternates
  // between 8 and 0 as between low and tall letters.
  region_set_flags(region, POLY_REGN::VERTICAL_TEXT, true);
  for (i32 i = 0; i < 6; ++i) {
    region.clumps.append_at_end(new CLUMP);
    region.clumps.back()->box = I2BOX(i % 2 ? 0 : 8, 25 * i, 20, 25 * i + 20);
  }
}

std::map<char, std::unique_ptr<POLY_REGN>> regions_of(const LAYOUT& layout) {
  std::map<char, std::unique_ptr<POLY_REGN>> regions;
  // The first character of a row is its height mark and no column. The first row gives the count
  // for the whole page, so each row has to be as long as that one.
  const auto columns = static_cast<i32>(layout.rows[0].size()) - 1;
  i32 y = 0;
  for (const std::string& row : layout.rows) {
    const i32 height = row[0] == '|' ? 200 : 40;
    for (i32 x = 0; x < columns; ++x) {
      const char letter = row[x + 1];
      if (letter == ' ') continue;
      auto& region = regions[letter];
      if (!region) region = std::make_unique<POLY_REGN>();
      region->type = letter >= 'a' ? PICTURE_REGN : TEXT_REGN;
      const bool runs_up = layout.up.find(letter) != std::string::npos;
      if (runs_up && region->clumps.empty()) add_text_that_runs_up(*region);
      if (!runs_up) region->clumps.append_at_end(new CLUMP);
      // Letters are there for their size only: one for each cell, all at the corner of the page
      // and not inside the region. Text that runs upwards has its six letters from its first cell
      // and gets no more.
      if (!runs_up) region->clumps.back()->box = {0, 0, 20, layout.large.find(letter) == std::string::npos ? 20 : 40};
      if (layout.down.find(letter) != std::string::npos) region_set_flags(*region, POLY_REGN::VERTICAL_TEXT, true);
      // The box grows over all cells of a letter, also when they lie apart: a C on both sides of a
      // D covers the D. Multiplying before dividing makes neighbouring cells meet without a gap.
      // In "|AAA BBB CCC", with 11 columns, A ends at 676 and B runs from 901 to 1578.
      region->box |= I2BOX(x * 2480 / columns, y, (x + 1) * 2480 / columns, y + height);
    }
    y += height;
  }
  // Only now are boxes and letters complete, which a band needs, since it hands both on to its
  // text.
  for (auto& [letter, region] : regions) {
    if (layout.is_ruled) region->type = CELL_REGN;
    if (layout.brief.find(letter) != std::string::npos) region->lines.append_at_end(new LINE_REC);
    if (layout.band.find(letter) == std::string::npos) continue;
    // A dark band is a region without text of its own around a child that has the letters. The map
    // keeps the outer region, so the sort is given the band and has to look inside to find text.
    // The child keeps this box when the edges of the band are shifted later.
    auto* text = new POLY_REGN;
    text->type = TEXT_REGN;
    text->box = region->box;
    text->clumps.append_list(region->clumps);
    region->type = NOISE_REGN;
    poly_add_child(*region, text);
  }
  return regions;
}

// The sides of the frame lie half-way to the neighbours; the left one is broken.
void draw_frame(const LAYOUT& layout, const std::map<char, std::unique_ptr<POLY_REGN>>& regions, POLY_REGN& around) {
  I2BOX box;
  for (const char letter : layout.frame) box |= regions.at(letter)->box;
  if (layout.frame.empty()) return;
  box.outset(10);
  // The left side stops 20 pixels above the middle and goes on at the middle. For D, E and F,
  // which fill the heights 0 to 600 before their edges are shifted, the frame runs from -10 to 610
  // and its left side comes in pieces from -10 to 280 and from 300 to 610.
  const i32 break_at = (box.y0 + box.y1) / 2;
  for (const I2BOX& side : {I2BOX(box.x0, box.y0, box.x0 + 2, break_at - 20),
                            I2BOX(box.x0, break_at, box.x0 + 2, box.y1), I2BOX(box.x1 - 2, box.y0, box.x1, box.y1),
                            I2BOX(box.x0, box.y0, box.x1, box.y0 + 2), I2BOX(box.x0, box.y1 - 2, box.x1, box.y1)}) {
    auto* part = new ZONE_PART;
    part->box = side;
    part->kind = side.width() > side.height() ? PART_HORIZONTAL : PART_VERTICAL;
    around.rule_parts.append_at_end(part);
  }
}

std::vector<POLY_REGN*> text_regions(std::span<const I2BOX> boxes, std::vector<std::unique_ptr<POLY_REGN>>& drawn) {
  std::vector<POLY_REGN*> regions;
  for (const I2BOX& box : boxes) {
    // The pointers stay good while the vector of owners grows, because only the unique_ptr objects
    // move and not the regions. They come back in the order of the boxes, so tests list their
    // boxes in the expected order and keep a copy of the result before sorting.
    regions.push_back(drawn.emplace_back(std::make_unique<POLY_REGN>()).get());
    regions.back()->type = TEXT_REGN;
    regions.back()->box = box;
  }
  return regions;
}

TEST(ReadingOrder, OneRightOrderForEveryOrderOfTheInput) {
  // Strings behind the rows go by position: large letters, lines that run down, framed, lines that
  // run up. "DEF" in third place is therefore a frame, and "ABCD" in fourth place runs upwards.
  // Layouts that need a later member name it instead. A new layout has to use its letters in
  // reading order, pictures included, for the letters are what the result is checked against.
  const LAYOUT layouts[] = {
      {"columns", {"|AAA BBB CCC", "|AAA     CCC"}},
      {"two paragraphs in each column", {"|AAA CCC", "-AAA CCC", "-       ", "|BBB DDD", "|BBB DDD"}},
      {"paragraphs that end in different rows", {"|AAA CCC", "-    CCC", "|BBB CCC", "-BBB    ", "|BBB DDD"}},
      {"a heading above all", {"-AAAAAAA", "-       ", "|BBB CCC", "|BBB CCC"}},
      {"a heading that ends early", {"-AAAA   ", "-       ", "|BBB CCC", "|BBB CCC"}},
      {"a heading between two halves", {"|AAA BBB", "|AAA BBB", "-CCCCCCC", "|DDD EEE", "|DDD EEE"}},
      {"a short one in the middle", {"|AAAAAA BBBBBB", "|AAAAAA BBBBBB", "-     CCC     ", "|DDDDDD EEEEEE"}},
      {"a heading of one column", {"|AAA DDD", "-BBB DDD", "|CCC DDD"}},
      {"a heading over two blocks of the first column",
       {"|AAA BBB EEEEEEE GGGGGGG", "-                       ", "-CCCCCCC FFFFFFF HHHHHHH",
        "|DDDDDDD FFFFFFF HHHHHHH"}},
      {"two columns, then three", {"|AAAAA BBBBB", "|AAAAA BBBBB", "-           ", "|CCC DDD EEE", "|CCC DDD EEE"}},
      {"columns between texts of full width", {"|AAAAAAA", "|BBB CCC", "|BBB CCC", "|DDDDDDD", "|EEEEEEE"}},

      {"a page number in the middle", {"|AAAAAA BBBBBB", "|AAAAAA BBBBBB", "-             ", "-      C      "}},
      {"below the middle column",
       {"|AAA BBB CCC", "|AAA BBB CCC", "|AAA BBB CCC", "|AAA BBB CCC", "|AAA BBB CCC", "|AAA BBB CCC", "|AAA BBB CCC",
        "|AAA BBB CCC", "|AAA BBB CCC", "|AAA BBB CCC", "-           ", "-     D     "}},
      {"running lines above and below",
       {"-A        B", "-          ", "|CCCCC DDDDD", "|CCCCC DDDDD", "|CCCCC DDDDD", "|CCCCC DDDDD", "|CCCCC DDDDD",
        "|CCCCC DDDDD", "|CCCCC DDDDD", "|CCCCC DDDDD", "|CCCCC DDDDD", "|CCCCC DDDDD", "-          ", "-E    FFFFF"}},
      {"on the left page of two",
       {"|AAAAAA BBBBBB  DDDDDD EEEEEE", "|AAAAAA BBBBBB  DDDDDD EEEEEE", "-               DDDDDD EEEEEE",
        "-      C        DDDDDD EEEEEE", "-               DDDDDD EEEEEE", "|                       EEEEE"}},

      {"notes on the left",
       {"-AAAAAAAAAAAAAAAAA", "-                 ", "|   BBBBBBB CCCCCCC", "|DD BBBBBBB CCCCCCC", "|   BBBBBBB CCCCCCC",
        "|   BBBBBBB CCCCCCC", "|EE BBBBBBB CCCCCCC", "|   BBBBBBB CCCCCCC"}},
      {"notes on the right, one beside a heading",
       {"|AAAAAAA BBBBBBB   ", "|AAAAAAA BBBBBBB FF", "-CCCCCCCCCCCCCCC FF", "|DDDDDDD EEEEEEE FF",
        "|DDDDDDD EEEEEEE   "}},

      {"a picture set into two of three columns",
       {"|AAA CCC EEE", "|AAA CCC EEE", "-        EEE", "|fffffff EEE", "|fffffff EEE", "-        EEE", "|BBB DDD EEE",
        "|BBB DDD EEE"}},
      {"with a caption",
       {"|AAA CCC EEE", "|AAA CCC EEE", "-        EEE", "|fffffff EEE", "|fffffff EEE", "-GGGGGG  EEE", "-        EEE",
        "|BBB DDD EEE", "|BBB DDD EEE"}},
      {"a heading across two of three columns",
       {"|AAA BBB FFF", "|AAA BBB FFF", "-        FFF", "-CCCCCCC FFF", "-        FFF", "|DDD EEE FFF",
        "|DDD EEE FFF"}},
      {"a picture across the page", {"|AAA BBB", "|AAA BBB", "|ccccccc", "|ccccccc", "|DDD EEE", "|DDD EEE"}},
      {"a table with a short caption",
       {"|AAAAA BBBBB", "|AAAAA BBBBB", "|AAAAA BBBBB", "-           ", "-CCC        ", "|ddddddddddd", "|ddddddddddd",
        "|ddddddddddd", "|EEEEE FFFFF", "|EEEEE FFFFF", "|EEEEE FFFFF"}},
      {"a list in one of two columns above a table",
       {"|AAAAAA DDDDDD", "-             ", "|B CCCC EEEEEE", "-             ", "|fffffffffffff"}},
      {"a picture in a column", {"|AAA DDD", "|bbb DDD", "|CCC DDD"}},
      {"a picture between columns", {"|AAAAAAAAAAA", "|BBB ccc DDD", "|BBB ccc DDD"}},
      {"large letters between columns", {"|AAAAAAAAAAA", "|BBB CCC DDD", "|BBB CCC DDD"}, "C"},
      {"stories side by side", {"|AAAAAAA DDDDDDD", "|BBB CCC EEE FFF", "|BBB CCC EEE FFF", "|BBB     EEE FFF"}},
      {"a quotation that two columns give way to",
       {"|AAAAAA BBBBBB", "|AAA      BBBB", "|AAA CCCC BBBB", "|AAA      BBBB", "|AAAAAA BBBBBB"}},
      {"a quotation with text in pieces around it",
       {"|AAAAAA DDDDDD", "|AAAAAA DDDDDD", "|BBB GGGG EEEE", "|BBB GGGG EEEE", "|CCCCCC FFFFFF"},
       "G"},
      {"a paragraph around words of its own lines",
       {"|         AAA", "|    BB      ", "|CCCCCCCCCCCC", "|CCCC DC EEEC", "|CCCCCCCCCCCC", "|    FF      ",
        "|GGG         "}},
      {"a heading right below a picture",
       {"|AAA BBB GGG", "|AAA BBB GGG", "|ccccccc GGG", "-DDDDDDD GGG", "|EEE FFF GGG", "|EEE FFF GGG"},
       "D"},
      {"a pinwheel", {"|AAAAAAA DDD", "|BBB CCC DDD", "|BBB CCC DDD", "|BBB     DDD", "|BBB EEEEEEE"}},
      {"with a picture in two columns in its middle",
       {"|AAAAAAAAAAA GGG", "|BBB CCC EEE GGG", "|BBB CCC EEE GGG", "|BBB hhhhhhh GGG", "|BBB DDD FFF GGG",
        "|BBB         GGG", "|BBB IIIIIIIIIII"}},

      {"what an article is about, and its author, between its columns",
       {"|CCC AAAAAA DDDD", "-CCC        DDDD", "-CCC  BBBB  DDDD", "-CCC        DDDD", "|CCCCCCC DDDDDDD",
        "|CCCCCCC DDDDDDD"},
       "AB"},
      {"stories one below the other, each in two columns",
       {"|AAA BBB", "|AAA BBB", "-       ", "-CCC EEE", "|DDD EEE", "|DDD EEE"},
       "C"},
      {"a story that ends where the next column begins with a heading",
       {"|AAA BBB DDD", "-AAA BBB    ", "-        EEE", "|fffffff EEE", "|fffffff EEE"},
       "D"},
      {"an advertisement above two of three columns",
       {"|AAA DDDDDDD", "|AAA EEE FFF", "|AAA EEE FFF", "-           ", "|AAA BBB CCC", "|AAA BBB CCC"},
       "",
       "",
       "DEF"},

      {"text that runs down, in rows from the right",
       {"-AAAAA      ", "-           ", "|DDD CCC BBB", "|DDD CCC BBB", "-           ", "|GGG FFF EEE", "|GGG FFF EEE"},
       "",
       "BCDEFG"},
      {"with a heading on the right of two rows",
       {"|ccc BB A", "|ccc BB A", "-       A", "|EEE DD A", "|EEE DD A", "-        ", "|   FFF  "},
       "",
       "ABDE"},
      {"set into ordinary text", {"|AAA DCB EEE", "|AAA DCB EEE", "|AAA DCB EEE", "|AAA     EEE"}, "", "BCD"},
      {"a page with running lines and notes, on its left side",
       {"|  EEEEEE   GGGGGGGGGGG  ", "|  EEEEEE F GGGGGGGGGGG  ", "|B EEEEEE   GGGGGGGGGGG H",
        "-B                       ", "|B CCCCCCCCCCCCCCCC      ", "|  CCCCCCCCCCCCCCCC      ",
        "|  CCCCCCCCCCCCCCCC  DDD ", "-A CCCCCCCCCCCCCCCC  DDD ", "-  CCCCCCCCCCCCCCCC      "},
       "",
       "AH",
       "",
       "BCDEFG"},
      {"a page that lies on its left side",
       {"|CCCC DDDD", "|CCCC DDDD", "-         ", "|AAAA BBBB", "|AAAA BBBB"},
       "",
       "",
       "",
       "ABCD"},
      {.what = "a letter with its sender above two addresses",
       .rows = {"-       AAA", "|BBB    CCC", "-          ", "-DDD       ", "-          ", "-EEEEEEEEEE",
                "|FFFFFFFFFF"},
       .brief = "ABCDE"},
      {"a note below an article", {"|AAAAA BBBBB", "|AAAAA BBBBB", "-           ", "-           ", "-CCCC       "}},
      {"a note below an article whose last column is short",
       {"|AAA BBB CCC", "|AAA BBB CCC", "|AAA BBB    ", "-           ", "-           ", "-DDDD       "}},
      {"an open book with page numbers",
       {"-A                 D", "-                   ", "|BBBBBBBBB EEEEEEEEE", "|BBBBBBBBB EEEEEEEEE",
        "|BBBBBBBBB EEEEEEEEE", "|CCCCCCCCC EEEEEEEEE"}},
      {.what = "headings on dark bands", .rows = {"-AAA DDD", "|BBB DDD", "-CCC EEE", "|CCC FFF"}, .band = "AE"},
      {.what = "a ruled table",
       .rows = {"-AAA BBB CCC", "-DDD EEE FFF", "-GGGGGGG HHH", "-III JJJ KKK", "-III LLL MMM"},
       .is_ruled = true},
      {"with ordinary columns among it", {"|EEEEE CCC DDD BBBBB AAAAA", "|EEEEE CCC DDD BBBBB AAAAA"}, "", "ABE"},
  };
  // One generator with a fixed seed serves all layouts, so a failure comes back on the next run. A
  // layout put in before others changes the shifts and shuffles of those behind it.
  std::mt19937 random(1);
  for (const LAYOUT& layout : layouts)
    for (int round = 0; round < 30; ++round) {
      // Drawn anew in each round, or the shifts of the edges would add up from round to round.
      const auto drawn = regions_of(layout);
      std::vector<POLY_REGN*> regions;
      for (const auto& [letter, region] : drawn) {
        regions.push_back(region.get());
        I2BOX& b = region->box;  // edges are never quite in line
        // Each edge moves by -2 to 2. Two paragraphs that meet at height 200 may then overlap by
        // up to 4 pixels or part by as much, and the order must not depend on it. The cast to i32
        // comes before the subtraction, which would wrap around in unsigned numbers.
        for (i16* edge : {&b.x0, &b.y0, &b.x1, &b.y1})
          *edge = static_cast<i16>(*edge + static_cast<i32>(random() % 5) - 2);
      }
      std::ranges::shuffle(regions, random);
      POLY_REGN around;
      // Comes after the shifts, so that the frame fits the boxes the sort will see.
      draw_frame(layout, drawn, around);
      regions_sort_reading_order(regions, &around);
      std::string order;
      for (const POLY_REGN* region : regions)
        order += std::ranges::find_if(drawn, [&](const auto& d) { return d.second.get() == region; })->first;
      // The lowest five bits are the same for a capital and its small letter: 'C' and 'c' both
      // give 3. A picture thus has its place in the alphabet among the texts.
      if (!std::ranges::is_sorted(order, {}, [](char c) { return c & 31; })) {
        ADD_FAILURE() << layout.what << ": " << order;
        // Leaves only the rounds of this layout; the ones behind it are still tried.
        break;
      }
    }
}

// A dark band at the head of the page has grown together with a picture below it, on the right.
// Where its frame is worn.
TEST(ReadingOrder, ATableMayHaveAnOpenCell) {
  // F has lost its standing as a cell and is ordinary text in the middle of a grid. It still has
  // to come between E and H's row, as the other cells do by rows from the left. The map runs
  // through its letters in alphabetical order, which gives the expected list, and the sort starts
  // from the reverse.
  const auto drawn = regions_of({.rows = {"-AAA BBB CCC", "-DDD EEE FFF", "-GGG HHH III"}, .is_ruled = true});
  drawn.at('F')->type = TEXT_REGN;
  std::vector<POLY_REGN*> regions, expected;
  for (const auto& [letter, region] : drawn) expected.push_back(region.get());
  regions.assign(expected.rbegin(), expected.rend());
  regions_sort_reading_order(regions);
  EXPECT_EQ(regions, expected);
}

TEST(ReadingOrder, TitlesOfDarkBandsComeWhereTheyStand) {
  POLY_REGN band, left, right;
  auto* title = new POLY_REGN;
  // The band reaches down to 700, far past the top of the left column at 100, so its box alone
  // does not say that it comes first. Its title does: it ends at 60, above both columns. Only the
  // band is in the list that is sorted; the title is its child.
  band.type = PICTURE_REGN, band.box = {0, 0, 1000, 700};
  title->type = left.type = right.type = TEXT_REGN;
  title->box = {20, 10, 300, 60};
  region_set_flags(*title, POLY_REGN::INVERSE);
  poly_add_child(band, title);
  left.box = {0, 100, 450, 900}, right.box = {550, 720, 1000, 900};
  std::vector<POLY_REGN*> regions{&right, &left, &band};
  regions_sort_reading_order(regions);
  EXPECT_EQ(regions, (std::vector<POLY_REGN*>{&band, &left, &right}));
}

// A piece of a rule was read with the heading of the first column.
TEST(ReadingOrder, PiecesOfRulesReachOverNoColumns) {
  // The heading's letters end at 400, within the left column. Its box runs on to 1000 only because
  // of a piece 40 wide and 2 high. Taken at its box, the heading would lie across both columns and
  // below the title at 40; taken at its letters, it belongs to the left column, which is read to
  // its end before the title.
  POLY_REGN heading, left, title, right;
  heading.box = {0, 100, 1000, 130}, left.box = {0, 150, 450, 900};
  title.box = {550, 40, 1000, 70}, right.box = {550, 150, 1000, 900};
  for (const I2BOX& box :
       {I2BOX(0, 100, 20, 130), I2BOX(30, 100, 50, 130), I2BOX(380, 100, 400, 130), I2BOX(960, 110, 1000, 112)}) {
    heading.clumps.append_at_end(new CLUMP);
    heading.clumps.back()->box = box;
  }
  std::vector<POLY_REGN*> regions{&right, &left, &title, &heading};
  for (POLY_REGN* region : regions) region->type = TEXT_REGN;
  regions_sort_reading_order(regions);
  EXPECT_EQ(regions, (std::vector<POLY_REGN*>{&heading, &left, &title, &right}));
}

// Also when it was taken for part of a grid that is none.
TEST(ReadingOrder, RulesPartWhatStandsAboveThem) {
  // The white between 450 and 550 runs down the whole page, so by the boxes alone first and left
  // would make one column, read before second. The rule at 200 cuts that column, and what stands
  // above it is read first, for either kind of rule.
  for (const u32 kind : {PART_HORIZONTAL, PART_GRID_HORIZONTAL}) {
    POLY_REGN around, first, second, left, right;
    auto* rule = new ZONE_PART;
    rule->box = {0, 200, 1000, 203}, rule->kind = kind;
    around.rule_parts.append_at_end(rule);
    first.box = {0, 100, 400, 190}, second.box = {550, 100, 1000, 190};
    left.box = {0, 220, 450, 900}, right.box = {550, 220, 1000, 900};
    std::vector<POLY_REGN*> regions{&left, &right, &first, &second};
    for (POLY_REGN* region : regions) region->type = TEXT_REGN;
    regions_sort_reading_order(regions, &around);
    EXPECT_EQ(regions, (std::vector<POLY_REGN*>{&first, &second, &left, &right})) << kind;
  }
}

// Two stories in two columns each, with a worn rule between them.
TEST(ReadingOrder, WornRulesPartWhatStandsAboveThem) {
  const I2BOX boxes[] = {{0, 0, 450, 500}, {550, 0, 1000, 500}, {0, 540, 450, 1000}, {550, 540, 1000, 1000}};
  std::vector<std::unique_ptr<POLY_REGN>> drawn;
  std::vector<POLY_REGN*> regions = text_regions(boxes, drawn);
  const std::vector<POLY_REGN*> expected = regions;
  POLY_REGN around;
  // The two pieces leave 270 pixels open between them and lie 2 pixels apart in height. Together
  // they still have to count as one rule across both columns.
  for (const I2BOX& piece : {I2BOX(0, 520, 200, 523), I2BOX(470, 518, 1000, 521)}) {
    around.rule_parts.append_at_end(new ZONE_PART);
    around.rule_parts.back()->box = piece, around.rule_parts.back()->kind = PART_HORIZONTAL;
  }
  regions_sort_reading_order(regions, &around);
  EXPECT_EQ(regions, expected);
}

// A speck beside a heading and two more on the gap below it.
TEST(ReadingOrder, SpecksPartNoColumns) {
  // One speck stands right of the heading, one juts 10 pixels into the white between the columns,
  // and one lies below that white. Each could pass for a column or close the gap between the real
  // ones.
  const I2BOX boxes[] = {{0, 0, 1000, 60},     {1100, 20, 1115, 40},  {0, 100, 450, 900},
                         {440, 890, 460, 905}, {550, 100, 1000, 900}, {490, 950, 510, 970}};
  std::vector<std::unique_ptr<POLY_REGN>> drawn;
  std::vector<POLY_REGN*> regions = text_regions(boxes, drawn);
  // Filling the boxes with letters is what tells text from specks. The left column gets 23 letters
  // in each of 20 lines, 460 in all, while a speck of 15 by 20 gets a single one.
  for (POLY_REGN* region : regions)
    for (i32 y = region->box.y0; y < region->box.y1; y += 40)
      for (i32 x = region->box.x0; x < region->box.x1; x += 20) {
        region->clumps.append_at_end(new CLUMP);
        region->clumps.back()->box = I2BOX(x, y, x + 20, y + 25);
      }
  const std::vector<POLY_REGN*> expected = regions;
  regions_sort_reading_order(regions);
  EXPECT_EQ(regions, expected);
}

// The line below two names reaches over both, and by chance the other column has a gap there, too.
TEST(ReadingOrder, RulesDownThePagePartColumns) {
  // The strip from 200 to 215 is white across the whole page, since the right column has its gap
  // from 200 to 300. A cut there would read the names and then the head of the right column. The
  // rule at 1019 to 1021 stands between the columns from top to bottom, so the left one is read to
  // its end first.
  const I2BOX boxes[] = {{0, 0, 400, 200},     {450, 100, 1000, 200}, {100, 215, 900, 255},
                         {0, 400, 1000, 1400}, {1040, 0, 2040, 200},  {1040, 300, 2040, 1400}};
  std::vector<std::unique_ptr<POLY_REGN>> drawn;
  std::vector<POLY_REGN*> regions = text_regions(boxes, drawn);
  for (POLY_REGN* region : regions)
    for (i32 x = region->box.x0; x < region->box.x1; x += 20) {
      region->clumps.append_at_end(new CLUMP);
      region->clumps.back()->box = I2BOX(x, region->box.y0, x + 20, region->box.y0 + 25);
    }
  const std::vector<POLY_REGN*> expected = regions;
  POLY_REGN around;
  around.rule_parts.append_at_end(new ZONE_PART);
  around.rule_parts.back()->box = {1019, 0, 1021, 1400};
  around.rule_parts.back()->kind = PART_VERTICAL;
  regions_sort_reading_order(regions, &around);
  EXPECT_EQ(regions, expected);
}

// Corners may miss each other by the slack. A side may lack more than that at one end, but not a quarter.
TEST(RuledFrames, MayBeWornAtAnEnd) {
  // The frame is measured from the middle of its lines: a top side from 98 to 102 gives 100.
  const I2BOX whole(500, 100, 1500, 2100);
  // The right side is 2000 long and the slack is 20. Lacking 150 is beyond the slack but under a
  // quarter, so the frame is found; 500 is exactly a quarter, which is already too much.
  for (const i32 missing : {0, 150, 500}) {
    const I2BOX sides[] = {
        {500, 98, 1500, 102}, {500, 2098, 1500, 2102}, {498, 100, 502, 2100}, {1498, 100, 1502, 2100 - missing}};
    const std::vector<I2BOX> frames = ruled_frames(sides, 20);
    EXPECT_EQ(frames, missing < 500 ? std::vector{whole} : std::vector<I2BOX>()) << missing;
  }
}

// They may lean: the boxes of one side's pieces reach past each other.
TEST(RuledFrames, MayHaveSidesInPieces) {
  // The left side comes in two pieces, 2 pixels out of line, that both cover the heights from 1150
  // to 1300. They have to count as one side and give one frame, not two.
  const I2BOX sides[] = {{500, 98, 1500, 102},
                         {500, 2098, 1500, 2102},
                         {496, 100, 504, 1300},
                         {498, 1150, 506, 2100},
                         {1498, 100, 1502, 2100}};
  EXPECT_EQ(ruled_frames(sides, 20).size(), 1u);
}

// One side is left of the inner line of a double frame, the other of the outer one.
TEST(RuledFrames, MayHaveSidesThatBeginAtTwoHeights) {
  // At the upper left corner the top side begins 28 pixels right of the left side, and the left
  // side begins 34 pixels below the top one. Both are more than the slack of 20, yet little
  // against the length of the sides.
  const I2BOX sides[] = {
      {530, 100, 1500, 104}, {500, 2100, 1500, 2104}, {498, 138, 502, 2100}, {1498, 100, 1502, 2100}};
  EXPECT_EQ(ruled_frames(sides, 20).size(), 1u);
}

TEST(ReadingOrder, RulesPartNoSpeckFromTheColumnsBelow) {
  POLY_REGN region;
  BLOCKS text;
  // Texts are blocks that name a region, and the rule is a block without one. Above the rule at 60
  // there is only a speck of 20 by 10, so the rule parts nothing worth parting and goes: of four
  // blocks three are left.
  for (const I2BOX& box : {I2BOX(100, 20, 120, 30), I2BOX(0, 100, 900, 1400), I2BOX(1000, 100, 1900, 1400)})
    text.push_back({box, &region});
  text.push_back({I2BOX(0, 60, 1900, 63)});
  drop_idle_rules(PLACES({0, 0, 1900, 1400}), text);
  EXPECT_EQ(text.size(), 3u);
}

// Two advertisements that end at one height have one line below them, but the rule between their columns runs on.
TEST(ReadingOrder, ColumnsOfAdvertisements) {
  // The line at 320 runs across both columns and by itself would part the page, so that the upper
  // right box came second. The rule at 1030 runs down all the way and crosses it, so each column
  // is read to its end. The lines at 720 and 920 cover one column each and say nothing about the
  // other.
  const I2BOX boxes[] = {{0, 0, 1000, 300},    {0, 340, 1000, 700},    {0, 740, 1000, 1400},
                         {1060, 0, 2060, 300}, {1060, 340, 2060, 900}, {1060, 940, 2060, 1400}};
  std::vector<std::unique_ptr<POLY_REGN>> drawn;
  std::vector<POLY_REGN*> regions = text_regions(boxes, drawn);
  const std::vector<POLY_REGN*> expected = regions;
  POLY_REGN around;
  for (const I2BOX& line :
       {I2BOX(0, 319, 2060, 321), I2BOX(0, 719, 1000, 721), I2BOX(1060, 919, 2060, 921), I2BOX(1029, 0, 1031, 1400)}) {
    auto* part = new ZONE_PART;
    part->box = line;
    part->kind = line.width() > line.height() ? PART_HORIZONTAL : PART_VERTICAL;
    around.rule_parts.append_at_end(part);
  }
  regions_sort_reading_order(regions, &around);
  EXPECT_EQ(regions, expected);
}

// Boxes that lie over each other in any way still have one order, whatever was there first.
TEST(ReadingOrder, AnyBoxes) {
  std::mt19937 random(2);
  for (int round = 0; round < 300; ++round) {
    std::vector<std::unique_ptr<POLY_REGN>> regions(1 + random() % 40);
    // Drawn once for each round, so some pages have only small boxes and others have large ones
    // that cover many neighbours. Boxes may reach past the right and lower edges of the page.
    const u32 largest = 10 + random() % 1500;
    for (auto& region : regions) {
      region = std::make_unique<POLY_REGN>();
      const auto x = static_cast<i32>(random() % 2480), y = static_cast<i32>(random() % 3508);
      // Braces evaluate their parts from left to right, so the calls of random() keep one order
      // and the seed gives the same boxes with every compiler.
      region->box = {x, y, x + 1 + static_cast<i32>(random() % largest), y + 1 + static_cast<i32>(random() % largest)};
      region->type = random() % 4 ? TEXT_REGN : random() % 2 ? PICTURE_REGN : random() % 2 ? BOX_REGN : NOISE_REGN;
      // Odd rounds mix lines that run down or up with ordinary ones; even rounds have no vertical
      // text.
      if (round % 2 && random() % 2) region_set_flags(*region, POLY_REGN::VERTICAL_TEXT, true);
      if (round % 2 && random() % 3) add_text_that_runs_up(*region);
    }
    std::vector<POLY_REGN*> first, second;
    for (const auto& region : regions) first.push_back(region.get());
    second = first;
    std::ranges::shuffle(second, random);
    regions_sort_reading_order(first);
    regions_sort_reading_order(second);
    ASSERT_EQ(first, second);
    // Nothing may get lost or come twice. Once sorted by address, equal pointers are neighbours,
    // and unique returns the surplus ones without shortening the vector. With five regions, one
    // lost and another doubled, this compares 1 + 5 with 5 and fails.
    std::ranges::sort(second);
    ASSERT_EQ(std::ranges::unique(second).size() + regions.size(), second.size());
  }
}

// What drawn pages say about their own order, but for pictures and their captions, which have no place in the text.
TEST(ReadingOrder, DrawnPages) {
  for (const drawn::SamplePage& page : drawn::sample_pages()) {
    if (page.name == std::string("vertical")) continue;  // samples of writing, in no order
    const drawn::Drawing drawing = drawn::draw(page.make(), {.dpi = 100});
    POLY_REGN around;
    for (const drawn::DrawnRule& rule : drawing.rule_lines) {
      // Only lines that lie across the page are handed on; upright rules and other kinds of line
      // are left out.
      if (rule.kind != drawn::RuleKind::rule || rule.box.width() < rule.box.height()) continue;
      auto* part = new ZONE_PART;
      part->box = to_box(rule.box);
      part->kind = PART_HORIZONTAL;
      around.rule_parts.append_at_end(part);
    }
    std::vector<std::unique_ptr<POLY_REGN>> regions;
    std::vector<POLY_REGN*> sorted;
    for (const drawn::Zone& zone : drawing.zones) {
      regions.push_back(std::make_unique<POLY_REGN>());
      vect_set_box(*regions.back(), to_box(zone.box));
      regions.back()->type = zone.kind == drawn::ZoneKind::table     ? TABLE_REGN
                             : zone.kind == drawn::ZoneKind::picture ? PICTURE_REGN
                                                                     : TEXT_REGN;
      sorted.push_back(regions.back().get());
    }
    // The zones are listed in reading order, so the sort starts from the exact opposite.
    std::ranges::reverse(sorted);
    regions_sort_reading_order(sorted, &around);
    std::vector<std::ptrdiff_t> order;
    for (const POLY_REGN* region : sorted) {
      // Regions and zones were filled in step, so the place of a region among its owners is also
      // the number of its zone. The numbers must rise: 0, 1, 3 will do, 0, 3, 1 will not.
      const auto i = std::ranges::find(regions, region, &std::unique_ptr<POLY_REGN>::get) - regions.begin();
      const drawn::ZoneKind kind = drawing.zones[i].kind;
      // Tables are left out of the check as well. All three kinds still take part in the sort and
      // may influence where the text around them goes.
      if (kind != drawn::ZoneKind::picture && kind != drawn::ZoneKind::caption && kind != drawn::ZoneKind::table)
        order.push_back(i);
    }
    EXPECT_TRUE(std::ranges::is_sorted(order)) << page.name << " " << testing::PrintToString(order);
  }
}

}  // namespace
}  // namespace zenk
