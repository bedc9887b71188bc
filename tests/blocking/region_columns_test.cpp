// The columns of a page, and text regions that are cut where they reach over several of them.
#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <vector>

#include "Engine/blocking/lines/line_clump_links.h"
#include "Engine/blocking/tidy/columns/column_estimate.h"
#include "Engine/blocking/tidy/columns/text_gutters.h"
#include "Engine/blocking/tidy/regions/region_merge.h"
#include "Engine/blocking/tidy/split_by_column.h"
#include "tests/blocking/read_page.h"

namespace zenk {
namespace {

using drawn::mm;

// Draws small pages at 300 dpi, has them read into regions, and checks where a text that reaches
// over several columns is parted. TidyPage keeps the regions of such a page with their letters in
// the lines. Several tests merge these regions into one and expect a splitting function to part
// them again, with the letter count taken beforehand to show that nothing was lost. The columns
// for split_by_column are looked for before that merge, while the texts still stand apart. The
// last test works on hand-made column values and needs no page.
struct BLOCK {
  f64 left, top, width;  // mm
  int times = 1;         // that the text is repeated
  std::string text = PROSE;
  std::string family = drawn::Font().family;
  drawn::Align align = drawn::Align::justified;
};

// A page with its letters in the lines, as tidying has them.
class TidyPage {
 public:
  // The lines take over the letters first, because letters() counts them there. The tree is
  // reached by climbing from the first text and stays null on a page without text, so find_columns
  // needs a page that has some.
  explicit TidyPage(const std::vector<BLOCK>& blocks) : page_(draw(blocks)) {
    for (POLY_REGN* region : page_.texts) lines_take_clumps(*region);
    texts = page_.texts;
    Boxup(texts, nullptr, false, 0);
    tree = texts.empty() ? nullptr : root_of(*texts[0]);
  }

  // Counts through the regions in texts, so a region that was moved to another list, as
  // split_at_gutters does with numbers, drops out of the sum.
  i32 letters() const {
    i32 letters = 0;
    for (const POLY_REGN* region : texts)
      for (const LINE_REC* line : region->lines) letters += static_cast<i32>(blocking_of(*line).clumps.size());
    return letters;
  }
  // A merge takes the second text out of the list, and that is what ends the loop: three texts
  // need two merges. A list with one text or none is left alone.
  void join_all() {
    while (texts.size() > 1) merge_regions(*texts[0], *texts[1], texts, false);
  }
  void find_columns(POLY_LIST& columns, POLY_LIST& table_columns) const {
    // The resolution has to be the one that draw() uses, since the boxes in the tree are in pixels
    // of that image.
    make_column_regions({.tree = tree->children, .texts = texts, .dpi = 300, .skew = page_.skew}, columns,
                        table_columns);
  }
  SPLIT_PASS pass() const { return {.skew = page_.skew}; }

  // A copy of the page's list of pointers. Merging and cutting change this list, while the regions
  // it points to are those of page_.
  REGION_LIST texts;
  POLY_BASE* tree = nullptr;

 private:
  static CImage draw(const std::vector<BLOCK>& blocks) {
    drawn::Page page;
    for (const BLOCK& block : blocks) {
      std::string text;
      for (int i = 0; i < block.times; ++i) text += block.text;
      page.add(drawn::Text{.paragraphs = {{.text = text, .font = {.family = block.family}, .align = block.align}},
                           .columns = {{block.left * mm, block.top * mm, block.width * mm, 200 * mm}}});
    }
    return drawn::draw(page, {.dpi = 300}).bw;
  }
  static POLY_BASE* root_of(POLY_BASE& node) {
    POLY_BASE* root = &node;
    while (root->parent) root = root->parent;
    return root;
  }

  ReadPage page_;
};

const std::vector<BLOCK> TWO_COLUMNS{{20, 40, 75, 3}, {103, 40, 75, 3}};

TEST(RegionColumns, AreThoseOfTheText) {
  POLY_LIST columns, table_columns;
  const TidyPage page(TWO_COLUMNS);
  ASSERT_EQ(page.texts.size(), 2u);
  page.find_columns(columns, table_columns);
  ASSERT_EQ(columns.size(), 2);
  for (const POLY_BASE* column : columns)
    EXPECT_TRUE(std::ranges::any_of(page.texts, [&](const POLY_REGN* text) {
      // Ten pixels, about 0.85 mm, are allowed around the text. Within them the column must lie
      // inside one text and be taller than nine tenths of it: beside a text of 1000 pixels, one of
      // 900 is too short.
      I2BOX around = text->box;
      around.outset(10);
      return around.contains(column->box) && 10 * column->box.height() > 9 * text->box.height();
    }));

  POLY_LIST none;
  const TidyPage single({{20, 40, 150, 3}});
  single.find_columns(none, table_columns);
  EXPECT_EQ(none.size(), 0) << "a single column is none";
}

TEST(RegionColumns, PartTheTextsThatReachOverThem) {
  TidyPage page(TWO_COLUMNS);
  POLY_LIST columns, table_columns;
  page.find_columns(columns, table_columns);
  const i32 letters = page.letters();
  // Boxes are copied by value, as the regions themselves change when they are merged and cut
  // below.
  const std::vector<I2BOX> before{page.texts[0]->box, page.texts[1]->box};
  // The first call must change nothing, since neither text reaches over a column's edge yet. The
  // second one, after the merge, has to restore the two.
  split_by_column(page.texts, columns, page.pass(), 300);
  EXPECT_EQ(page.texts.size(), 2u) << "each stands in its column";

  page.join_all();
  split_by_column(page.texts, columns, page.pass(), 300);
  ASSERT_EQ(page.texts.size(), 2u);
  EXPECT_EQ(page.letters(), letters);
  for (const POLY_REGN* text : page.texts)
    EXPECT_TRUE(std::ranges::any_of(before, [text](I2BOX box) {
      box.outset(10);
      return box.contains(text->box);
    }));
}

// The number of a line, in the middle of the gap between the columns.
TEST(RegionColumns, LeaveNumbersInTheirGutterWhole) {
  std::vector<BLOCK> blocks = TWO_COLUMNS;
  // The gap runs from 95 to 103 mm, so this number touches neither column.
  blocks.push_back({97.1, 60, 6, 1, "28"});
  TidyPage page(blocks);
  POLY_LIST columns, table_columns;
  page.find_columns(columns, table_columns);
  page.join_all();
  split_by_column(page.texts, columns, page.pass(), 300);
  ASSERT_EQ(page.texts.size(), 2u);
  // Millimetres become pixels at 300 dpi: 96 mm is about 1134 and 102.5 mm about 1211. Letters of
  // the columns end before or begin after this window.
  const auto in_gutter = [](const I2BOX& box) { return box.x0 > 96 * 300 / 25.4 && box.x1 < 102.5 * 300 / 25.4; };
  std::vector<std::ptrdiff_t> figures;
  for (const POLY_REGN* text : page.texts) {
    std::ptrdiff_t count = 0;
    for (const LINE_REC* line : text->lines)
      count += std::ranges::count_if(blocking_of(*line).clumps, [&](const CLUMP* c) { return in_gutter(c->box); });
    figures.push_back(count);
  }
  // Both digits of "28" must go to the same text. One digit in each would give 1 and 1, and a lost
  // digit a maximum below 2.
  EXPECT_EQ(std::ranges::max(figures), 2);
  EXPECT_EQ(std::ranges::min(figures), 0);
}

// Takes the place of real recognition and goes by position alone: a letter between 95.5 and 100
// mm, about 1128 to 1181 pixels, reads as a figure and any other as an "e".
u16 figure_in_gutter(CLUMP& letter, const DLIST<CLUMP>&, POLY_REGN&) {
  return letter.box.x0 > 95.5 * 300 / 25.4 && letter.box.x1 < 100 * 300 / 25.4 ? '5' : 'e';
}

// Merges the whole page into one text, cuts it at the gutter and expects two columns that share no
// horizontal range, with the numbers in a region of their own. Here count is the number of lines
// in that region and figures the number of its letters, which are then missing from the page's
// texts.
void expect_numbers_between_columns(TidyPage& page, i32 count, i32 figures) {
  const i32 letters = page.letters();
  page.join_all();
  REGION_LIST numbers;
  ASSERT_TRUE(split_at_gutters(page.texts, numbers, figure_in_gutter, page.pass(), 300));
  ASSERT_EQ(page.texts.size(), 2u);
  EXPECT_LE(page.texts[0]->box.h_overlap(page.texts[1]->box), 0);
  ASSERT_EQ(numbers.size(), 1u);
  EXPECT_EQ(numbers[0]->lines.size(), count);
  EXPECT_EQ(page.letters(), letters - figures);
}

// Text that was taken for one over both columns, as numbers in a narrow gutter can do. They are a column of their own.
TEST(RegionColumns, PartAtAGutterThatOnlyNumbersFill) {
  std::vector<BLOCK> blocks{{20, 40, 75, 3}, {99, 40, 75, 3}};
  // Three numbers of one digit give three lines and three letters. They stand in a gap of only 4
  // mm, from 95 to 99 mm.
  for (const f64 y : {50, 70, 90}) blocks.push_back({95.6, y, 6, 1, "5"});
  TidyPage page(blocks);
  expect_numbers_between_columns(page, 3, 3);
}

// With a number at each line, hardly a space is left on either side.
TEST(RegionColumns, PartAtAGutterThatNumbersFillInEachLine) {
  std::string figures;
  // The numbers 10 to 29 make 20 lines in their narrow block and, at two digits each, 40 letters.
  for (i32 i = 10; i < 30; ++i) figures += std::to_string(i) + ' ';
  TidyPage page({{20, 40, 75, 6}, {100.2, 40, 75, 6}, {95.8, 40, 4, 1, figures}});
  expect_numbers_between_columns(page, 20, 40);
}

TEST(RegionColumns, PartTheFirstLineOfBothWhenItPassesForAText) {
  TidyPage page(TWO_COLUMNS);
  POLY_LIST columns, table_columns;
  page.find_columns(columns, table_columns);
  ASSERT_EQ(page.texts.size(), 2u);
  REGION_LIST first;
  for (POLY_REGN* text : page.texts) {
    LINE_REC& line = *text->lines.front();
    // Cuts between the first line and the next one. The returned region holds that first line, and
    // the text keeps the rest.
    first.push_back(split_region_at_widest_gap(*text, line, page.pass().skew, text->lines.get_next(&line)));
    ASSERT_NE(first.back(), nullptr);
  }
  page.texts.insert(page.texts.end(), first.begin(), first.end());
  Boxup(page.texts, nullptr, false, 0);
  merge_regions(*first[0], *first[1], page.texts, false);
  ASSERT_EQ(page.texts.size(), 3u);
  // The columns now begin below the joined first line, so that it lies outside their boxes and
  // must be parted all the same.
  for (POLY_BASE* column : columns) column->box.y0 = first[0]->box.y1;
  const i32 letters = page.letters();
  split_by_column(page.texts, columns, page.pass(), 300);
  EXPECT_EQ(page.texts.size(), 4u);
  EXPECT_EQ(page.letters(), letters);
}

TEST(RegionColumns, PartNoLinesThatRunOn) {
  TidyPage page({{20, 40, 150, 3}});
  ASSERT_EQ(page.texts.size(), 1u);
  const I2BOX whole = page.texts[0]->box;
  POLY_LIST halves;
  // The list is still empty in the first round, which gives the left half, and filled in the
  // second, which gives the right one. A box from 100 to 1900 becomes 100 to 1000 and 1000 to
  // 1900.
  for (I2BOX half : {whole, whole}) {
    const i16 middle = static_cast<i16>((whole.x0 + whole.x1) / 2);
    (halves.empty() ? half.x1 : half.x0) = middle;
    auto* column = new POLY_REGN;
    column->box = half;
    halves.append_at_end(column);
  }
  split_by_column(page.texts, halves, page.pass(), 300);
  REGION_LIST numbers;
  split_at_gutters(page.texts, numbers, {}, page.pass(), 300);
  EXPECT_EQ(page.texts.size(), 1u);
}

// Its letters stand below each other, and so do the gaps between them.
TEST(RegionColumns, PartNoTypedListing) {
  const std::string coordinates =
      "(3333.4100,3061.0700) and (3359.5500,3076.9100) controls (3414.0200,3076.9100) .. (3429.7900, ";
  TidyPage page({{20, 40, 102, 15, coordinates, "Liberation Mono", drawn::Align::left}});
  page.join_all();
  // Every letter passes for a figure, so what the letters are gives no ground to refuse the cut.
  // Only their layout can.
  const LETTER_GLIMPSE figure = [](CLUMP&, const DLIST<CLUMP>&, POLY_REGN&) { return u16{'5'}; };
  REGION_LIST numbers;
  EXPECT_FALSE(split_at_gutters(page.texts, numbers, figure, page.pass(), 300));
  ASSERT_EQ(page.texts.size(), 1u);
  EXPECT_EQ(page.texts[0]->lines.size(), 30);
}

TEST(RegionColumns, PartATextThatGoesOnBesideItself) {
  // The second block starts 80 mm lower in the other column, as a text does that goes on there. No
  // columns are handed to the split.
  TidyPage page({{20, 40, 75, 2}, {103, 120, 75, 2}});
  ASSERT_EQ(page.texts.size(), 2u);
  const i32 letters = page.letters();
  page.join_all();
  split_at_column_jump(page.texts, page.pass(), 300);
  ASSERT_EQ(page.texts.size(), 2u);
  EXPECT_LE(page.texts[0]->box.h_overlap(page.texts[1]->box), 0);
  EXPECT_EQ(page.letters(), letters);
}

TEST(RegionColumns, ObstaclesKeepThemApart) {
  const auto column = [](const I2BOX& box, i32 lines) {
    COLUMN c;
    // The area is set to half the box: 900 by 1900 pixels give 855000.
    c.box = box, c.line_num = lines, c.line_height = 30, c.line_gap = 10, c.covered_height = box.height();
    c.area = i64{box.width()} * box.height() / 2;
    return c;
  };
  const COLUMN right = column({1000, 100, 1900, 2000}, 40);
  // The left halves are 30 pixels apart, and the right column runs beside both. They count as one
  // column, which makes two in all.
  const COLUMN_LIST halves{column({0, 100, 900, 1000}, 20), column({0, 1030, 900, 2000}, 20), right};
  EXPECT_EQ(merge_column_candidates({}, {}, halves, {}, 300).size(), 2u);
  // The rule lies at 1014 to 1016, between a piece that ends at 980 and one that begins at 1040,
  // and so blocks their union.
  const COLUMN_LIST rule{column({0, 1014, 1900, 1016}, 0)};
  EXPECT_TRUE(columns_blocked(column({0, 100, 300, 980}, 20), column({0, 1040, 300, 2000}, 20), rule));
  EXPECT_EQ(merge_column_candidates({}, {}, {halves[0], halves[1]}, {}, 300).size(), 0u) << "nothing beside it";
}

}  // namespace
}  // namespace zenk
