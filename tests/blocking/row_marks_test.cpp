// Marks that stand alone in their rows wait beside the page until the rows are settled.
#include "Engine/blocking/noise/row_marks.h"

#include <gtest/gtest.h>

#include <map>
#include <string>
#include <vector>

#include "Core/ocrclass/records/chain_outline.h"
#include "Engine/blocking/lines/line_fit.h"
#include "tests/blocking/read_page.h"

namespace zenk {
namespace {

std::unique_ptr<CPage> list_with_ditto_marks() {
  drawn::Page page{.width = 400, .height = 200};
  const auto add = [&page](f64 x, f64 y, const char* text) {
    page.add(drawn::Text{
        .paragraphs = {{.text = text, .align = drawn::Align::left}}, .columns = {{x, y, 200, 14}}, .clearance = 0});
  };
  add(30, 40, "14. Garden rake, large size.");
  for (const f64 y : {54, 68}) {
    add(30, y, "15.");
    for (const f64 x : {60, 85, 112, 135}) add(x, y, "\"");
  }
  std::unique_ptr<CPage> loaded;
  EXPECT_EQ(LoadPage(drawn::draw(page).bw, {}, loaded), ERR_OK);
  return loaded;
}

// That list as blocking gets it.
struct PARSED_LIST {
  const std::unique_ptr<CPage> page = list_with_ditto_marks();
  const PIXELS image{*page->GetImage(IMAGE_PAGE_PARSE)};
  POLY_LIST tree, columns;
  ParseJob parse{.image = image, .tree = tree};
  const BlockingJob job{.image = image,
                        .tree = tree,
                        .text_regions = parse.text_regions,
                        .nontext_regions = parse.nontext_regions,
                        .columns = columns};

  PARSED_LIST() {
    engine_state().allow();
    EXPECT_EQ(text_decomp_image(parse), ERR_OK);
  }
};

// Specks and marks may be all that a region has: it is removed while they wait.
TEST(RowMarks, OutliveTheirRegions) {
  PARSED_LIST list;
  const BlockingJob& job = list.job;
  ASSERT_FALSE(job.text_regions.empty());

  RowMarks marks(job, job.text_regions);
  std::vector<POLY_REGN*> kept{new POLY_REGN};
  poly_delete_children(list.tree);
  list.tree.append_at_end(kept[0]);
  marks.return_to_lines(kept);
  ASSERT_FALSE(kept[0]->reference_clumps.empty());
  for (const CLUMP* mark : kept[0]->reference_clumps)
    for (const POLY_STEP* outline : mark->outlines) EXPECT_EQ(outline->parent, kept[0]);
}

// A short word tells little of how its line runs further on, least of all one that ends with a "g".
TEST(RowMarks, TakeTheirLevelsFromTheWordAndNotFromItsCurve) {
  constexpr i32 FALL = 20;
  PARSED_LIST list;
  const BlockingJob& job = list.job;
  RowMarks marks(job, job.text_regions);
  POLY_REGN& region = **std::ranges::max_element(job.text_regions, {}, [](const POLY_REGN* r) { return r->box.y1; });
  CLUMP& letter = **std::ranges::max_element(region.clumps, {}, [](const CLUMP* c) { return c->box.y1; });
  region.clumps.unlink(&letter);
  clump_set_ranges(letter, letter.box.y1, letter.box.y0 + 5, letter.box.y0, letter.box.y1 + 5);
  LINE_REC& line = *make_text_line(&region).release();
  region.lines.append_at_end(&line);
  bk_line_add_clump(blocking_of(line), std::unique_ptr<CLUMP>(&letter));
  base_curve_set_single(line.base_curve, letter.box.x1, FALL, letter.baseline - FALL);

  marks.return_to_lines(job.text_regions);
  ASSERT_EQ(blocking_of(line).clumps.size(), 5);
  for (const CLUMP* mark : blocking_of(line).clumps) EXPECT_EQ(mark->baseline, letter.baseline);
}

// An empty cell may hold a dash or a few dots, and all but one of a row may be empty.
TEST(RowMarks, MarksOfEmptyCellsAreText) {
  drawn::Page page{.width = 460, .height = 200};
  const std::vector<const char*> rows[] = {{"Hamburg", "412", "18.50", "...", "6", "8"},
                                           {"Bremen", "\u2014", "7.25", "..", "\u2013", "5"},
                                           {"Lubeck", "96", "...", "\u2013", "12", "..."},
                                           {"Emden", "3", "-", "-", "-", "-"}};
  f64 y = 40;
  for (const auto& row : rows) {
    f64 x = 30;
    for (const char* text : row) {
      page.add(drawn::Text{
          .paragraphs = {{.text = text, .align = drawn::Align::left}}, .columns = {{x, y, 60, 14}}, .clearance = 0});
      x += 70;
    }
    y += 14;
  }
  const drawn::Drawing drawing = drawn::draw(page, {.dpi = 300});
  const ReadPage read(drawing.bw);
  for (const drawn::Letter& letter : drawing.letters)
    EXPECT_TRUE(read.letter_at(letter.box)) << static_cast<u32>(letter.character) << " at " << letter.box.top;
}

// It stands level with lines of the next column.
TEST(RowMarks, APieceOfARuleBelowAColumnIsNoDashOfARow) {
  drawn::Page page{.width = 460, .height = 300};
  const std::string prose = PROSE;
  page.add(drawn::Text{.paragraphs = {{.text = prose}}, .columns = {{20, 20, 200, 250}}});
  page.add(drawn::Text{.paragraphs = {{.text = prose + prose}}, .columns = {{240, 20, 200, 250}}});
  page.add(drawn::Text{.paragraphs = {{.text = "\u2013"}}, .columns = {{60, 135, 20, 14}}, .clearance = 0});
  const ReadPage read(drawn::draw(page, {.dpi = 300}).bw);
  for (const POLY_REGN* text : read.texts) EXPECT_LT(text->box.width(), 220 * 300 / 72);
}

// Nor are letters that stand alone in row after row a dashed rule, ditto marks or dirt. They share the row's baseline.
TEST(RowMarks, LettersMayStandAlone) {
  drawn::Page page{.width = 460, .height = 260};
  const char* const names[] = {"Leeds", "Kent", "Derby", "Bath", "Hull", "Selby", "Ely", "Devon"};
  const char* const letters[] = {"x", "v", "u", "s"};
  for (i32 row = 0; row < 8; ++row) {
    f64 x = 30;
    for (const char* text : {"I", names[row], letters[row % 4], "250", "g"}) {
      const drawn::Font font{.family = "Liberation Sans", .size = 10};
      page.add(drawn::Text{.paragraphs = {{.text = text, .font = font, .align = drawn::Align::left}},
                           .columns = {{x, 40.0 + 14 * row, 60, 14}},
                           .clearance = 0});
      x += 70;
    }
  }
  const drawn::Drawing drawing = drawn::draw(page, {.dpi = 300});
  const ReadPage read(drawing.bw);
  std::map<i32, i32> baselines;  // by the row's place
  for (const drawn::Letter& letter : drawing.letters) {
    SCOPED_TRACE(std::string(1, static_cast<char>(letter.character)) + " at " + std::to_string(letter.box.top));
    const CLUMP* const clump = read.letter_at(letter.box);
    ASSERT_TRUE(clump);
    EXPECT_FALSE(clump_test_flags(*clump, CLUMP::DITTO));
    const i32 row = (letter.box.bottom - 167) / 58;
    EXPECT_NEAR(clump->baseline, baselines.try_emplace(row, clump->baseline).first->second, 2);
  }
}

// Where its items are long, the numbers of a list stand far from each other, and none looks like text by itself.
TEST(RowMarks, LoneNumbersOfALongListAreText) {
  drawn::Page page{.width = 460, .height = 500};
  const drawn::Font font{.family = "Liberation Serif", .size = 15, .bold = true};
  const std::string_view item =
      "winter and the rest of the river in the end of all and summer and winter and the rest of the river in the end "
      "of "
      "all apples and the summer of it";
  for (i32 i = 0; i < 4; ++i) {
    const f64 y = 30.0 + 100 * i;
    for (const auto& [x, text] : {std::pair(30.0, std::to_string(i + 4) + '.'), {90.0, std::string(item)}})
      page.add(drawn::Text{.paragraphs = {{.text = text, .font = font, .align = drawn::Align::left}},
                           .columns = {{x, y, 340, 100}},
                           .clearance = 0});
  }
  const drawn::Drawing drawing = drawn::draw(page, {.dpi = 240});
  const ReadPage read(drawing.bw);
  for (const drawn::Letter& letter : drawing.letters)
    EXPECT_TRUE(read.letter_at(letter.box)) << static_cast<u32>(letter.character) << " at " << letter.box.top;
}

// The dashes of a list in large type are as long as short rules.
TEST(RowMarks, DashesOfLargeTypeAreText) {
  drawn::Page page{.width = 460, .height = 200};
  const drawn::Font font{.family = "Liberation Sans", .size = 30};
  f64 y = 30;
  for (const char* text : {"\u2013 apples and the", "\u2013 river in the", "\u2013 winter"}) {
    page.add(drawn::Text{.paragraphs = {{.text = text, .font = font, .align = drawn::Align::left}},
                         .columns = {{30, y, 400, 36}},
                         .clearance = 0});
    y += 36;
  }
  const drawn::Drawing drawing = drawn::draw(page, {.dpi = 300});
  const ReadPage read(drawing.bw);
  for (const drawn::Letter& letter : drawing.letters)
    EXPECT_TRUE(read.letter_at(letter.box)) << static_cast<u32>(letter.character) << " at " << letter.box.top;
}

// A typewriter face leaves so much room before a full stop that it passes for dirt.
TEST(RowMarks, StopsBehindTheNumbersOfAListAreText) {
  drawn::Page page{.width = 460, .height = 300};
  const drawn::Font font{.family = "Liberation Mono", .size = 16};
  f64 y = 30;
  for (const std::pair<const char*, const char*>& line : {std::pair("1.", "apples and the river"),
                                                          {"2.", "winter"},
                                                          {"3.", "the end of all"},
                                                          {"4.", "summer and winter"}}) {
    f64 x = 30;
    for (const char* text : {line.first, line.second}) {
      page.add(drawn::Text{.paragraphs = {{.text = text, .font = font, .align = drawn::Align::left}},
                           .columns = {{x, y, 300, 20}},
                           .clearance = 0});
      x += 60;
    }
    y += 40;
  }
  const drawn::Drawing drawing = drawn::draw(page, {.dpi = 300});
  const ReadPage read(drawing.bw);
  for (const drawn::Letter& letter : drawing.letters)
    EXPECT_TRUE(read.letter_at(letter.box)) << static_cast<u32>(letter.character) << " at " << letter.box.top;
}

}  // namespace
}  // namespace zenk
