/*
 * Runs compute_maps on small hand-made pages and checks which CELL_ kind each clump ends up with.
 * BOXED_CLUMPS turns boxes into clumps of one region; a test then sets the class, line score,
 * flags or band by hand, wraps image and tree in a ParseJob, and passes a StageContext to
 * compute_maps. The verdict is read back through clump_aux, so the fields must be set before that
 * call. The last test leaves the maps aside and calls outline_noise_level directly.
 */
#include "Engine/pparse/maps/clump_kinds.h"

#include <gtest/gtest.h>

#include <cmath>

#include "tests/core/boxed_clumps.h"

namespace zenk {
namespace {

struct KindCase {
  const char* what;
  i32 width, height;
  int shape;  // clump_class
  i32 score;
  u8 kind;        // on clean paper
  u8 noisy_kind;  // where the noise map is dark
  // With 0 the band's top and bottom coincide, which is how a case says that the clump lies in no
  // line.
  i32 body = 24;  // height of its line
  u32 flags = 0;
};

// Neighbouring rows differ in few fields, so that a failure points at one rule. The first three
// share size and class: a score of 13 stays text even in noise, 3 is text on clean paper but
// doubtful in noise, and 0 is doubtful on both. The long dash is 120 wide against a line height of
// 24, which is five times the height.
constexpr KindCase KIND_CASES[] = {
    {"letter of a line", 16, 24, 1, 13, CELL_TEXT, CELL_TEXT},
    {"letter of a short line", 16, 24, 1, 3, CELL_TEXT, CELL_MAYBE},
    {"letter alone", 16, 24, 1, 0, CELL_MAYBE, CELL_MAYBE},
    {"ragged letter", 16, 24, 0, 9, CELL_MAYBE, CELL_MAYBE},
    {"ragged letter alone", 16, 24, 0, 0, CELL_MAYBE, CELL_MAYBE},
    {"speck", 3, 3, 0, 0, CELL_NOISE, CELL_NOISE},
    {"clear speck in no line", 4, 4, 2, 0, CELL_NOISE, CELL_NOISE, 0},
    {"clear dot at a line", 4, 4, 2, 0, CELL_MAYBE, CELL_NOISE},
    {"hyphen", 12, 4, 2, 9, CELL_TEXT, CELL_MAYBE},
    {"dash longer than four letters", 120, 6, 2, 9, CELL_SEPARATOR, CELL_SEPARATOR},
    {"rule", 500, 4, 2, 0, CELL_SEPARATOR, CELL_SEPARATOR, 0},
    {"rough rule", 500, 4, 1, 0, CELL_TEXT, CELL_NOISE, 0},
    {"rough upright rule", 4, 500, 1, -20, CELL_GRAPHIC, CELL_NOISE, 0},
    {"dot of a leader", 4, 4, 5, 0, CELL_TEXT, CELL_TEXT, 24, CLUMP::ROW_RUN_SURE},
    {"speck in a row of such", 2, 2, 0, 0, CELL_MAYBE, CELL_NOISE, 70, CLUMP::ROW_RUN_SURE},
    {"dot of an upright row", 4, 4, 6, 0, CELL_SEPARATOR, CELL_SEPARATOR, 24, CLUMP::COLUMN_RUN_SURE},
    {"no letter at all", 16, 24, 1, -120, CELL_GRAPHIC, CELL_MAYBE},
};

TEST(ClumpKinds, ByShapeAndLine) {
  engine_state().allow();
  CImage dark;
  // One pixel of the noise map stands for 8 x 8 pixels of the page, so 125 x 125 covers the 1000 x
  // 1000 image. The job keeps a pointer to this map, so it has to outlive the loops.
  dark.Create(125, 125, 8);
  for (i32 y = 0; y < dark.height; ++y) std::fill_n(dark.row(y), dark.width, u8{1});
  for (const KindCase& c : KIND_CASES)
    for (const bool noisy : {false, true}) {
      BOXED_CLUMPS page({I2BOX(100, 100, 100 + c.width, 100 + c.height)});
      CLUMP& clump = *page.clumps[0];
      clump_set_class(clump, c.shape);
      clump_set_flags(clump, c.flags);
      clump.line_score = static_cast<i16>(c.score);
      clump.band_top = 100, clump.band_bottom = static_cast<i16>(100 + c.body);
      PIXELS image;
      image.allocate(1000, 1000, 1, 300, 300);
      ParseJob job{.image = image, .tree = page.tree};
      if (noisy) job.noise_map = &dark;
      StageContext stage(job, page.region);
      compute_maps(stage);
      EXPECT_EQ(clump_aux(clump), noisy ? c.noisy_kind : c.kind) << c.what << (noisy ? ", noisy" : "");
      // With eight pixels to a cell, the corner at pixel 100 falls in cell 100 / 8 = 12. Other
      // bits may be set there too, hence the mask instead of a comparison. A kind of 0 would fail
      // here.
      EXPECT_NE(stage.maps.cells.at(12, 12) & clump_aux(clump), 0) << c.what;
    }
}

// An "x" is wider than high, and no higher than dirt may be.
TEST(ClumpKinds, SmallLettersStandAloneInTables) {
  engine_state().allow();
  for (const bool in_table : {false, true}) {
    // The same 18 x 16 clump of class 0 is judged twice, with a band exactly as high as itself.
    // The region's type is the one thing that changes, so it alone must turn noise into a doubtful
    // letter.
    BOXED_CLUMPS page({I2BOX(100, 100, 118, 116)});
    page.region.type = in_table ? TABLE_REGN : TEXT_REGN;
    clump_set_class(*page.clumps[0], 0);
    page.clumps[0]->band_top = 100, page.clumps[0]->band_bottom = 116;
    PIXELS image;
    image.allocate(1000, 1000, 1, 300, 300);
    ParseJob job{.image = image, .tree = page.tree};
    StageContext stage(job, page.region);
    compute_maps(stage);
    EXPECT_EQ(clump_aux(*page.clumps[0]), in_table ? CELL_MAYBE : CELL_NOISE);
  }
}

TEST(ClumpKinds, BarsOfACodeAreNoLetters) {
  engine_state().allow();
  std::vector<I2BOX> boxes;
  for (i32 x = 100, i = 0; i < 30; ++i) {
    // Widths run 4, 8, 12 and the gaps below 4, 8, 12, 16, so the pattern of bar and gap repeats
    // after twelve bars. Bars are 80 high, and every ten of them the row sinks by one pixel.
    const i32 width = 4 + 4 * (i * 7 % 3);
    boxes.push_back({x, 100 + i / 10, x + width, 180 + i / 10});  // leans a little
    x += width + 4 + 4 * (i * 5 % 4);
  }
  const std::size_t bars = boxes.size();
  for (i32 i = 0; i < 5; ++i) boxes.push_back({100 + 10 * i, 300, 104 + 10 * i, 330});  // "Illll"
  BOXED_CLUMPS page(boxes);
  // Bars and letters get the same class and the same good score. What tells them apart must
  // therefore come from their sizes and their neighbours.
  for (CLUMP* clump : page.clumps) {
    clump_set_class(*clump, 2);
    clump->line_score = 20;
  }
  PIXELS image;
  image.allocate(1000, 1000, 1, 300, 300);
  ParseJob job{.image = image, .tree = page.tree};
  StageContext stage(job, page.region);
  compute_maps(stage);
  for (std::size_t i = 0; i < boxes.size(); ++i)
    EXPECT_EQ(clump_aux(*page.clumps[i]), i < bars ? CELL_GRAPHIC : CELL_TEXT) << i;
}

TEST(ClumpKinds, DoubtfulClumpsInNoiseAskAround) {
  engine_state().allow();
  // Two alike, one with specks beside it. The specks are no clumps.
  BOXED_CLUMPS page({{100, 100, 116, 124}, {600, 600, 616, 624}, {640, 600, 643, 603}});
  poly_set_flag(*page.clumps[2]->outlines[0], POLY_CLUMP, false);
  poly_set_shape_class(*page.clumps[2]->outlines[0], 0);
  // The outline stays in the tree while its clump leaves the region. After the unlink the region's
  // list no longer holds the clump, so the unique_ptr takes it over.
  page.region.clumps.unlink(page.clumps[2]);
  const std::unique_ptr<CLUMP> speck(page.clumps[2]);
  CImage dark;
  dark.Create(125, 125, 8);
  for (i32 y = 0; y < dark.height; ++y) std::fill_n(dark.row(y), dark.width, u8{4});
  PIXELS image;
  image.allocate(1000, 1000, 1, 300, 300);
  ParseJob job{.image = image, .tree = page.tree, .noise_map = &dark};
  StageContext stage(job, page.region);
  compute_maps(stage);
  EXPECT_EQ(clump_aux(*page.clumps[0]), CELL_MAYBE);
  EXPECT_EQ(clump_aux(*page.clumps[1]), CELL_NOISE);
}

TEST(ClumpKinds, TheLettersOfAPdfTellItsText) {
  engine_state().allow();
  const struct {
    const char* what;
    I2BOX letter;
    bool text;
  } cases[] = {
      {"a letter", {100, 100, 160, 180}, true},
      {"none near", {400, 400, 460, 480}, false},
      {"inside a drawing", {300, 300, 310, 310}, false},
      {"outside the page", {-900, -900, -800, -800}, false},
  };
  for (const auto& c : cases) {
    // When text is expected, the clump has the size of the letter. Otherwise it is 800 x 800, and
    // a letter of 60 x 80 inside it covers less than one percent.
    BOXED_CLUMPS page({c.text ? I2BOX(100, 100, 160, 180) : I2BOX(100, 100, 900, 900)});
    PIXELS image;
    image.allocate(1000, 1000, 1, 300, 300);
    ParseJob job{.image = image, .tree = page.tree};
    job.textual_pdf = true;
    job.pdf_letters = CellMap(page.region.box);
    // Clipped first, so that the loops visit cells of the map and the letter at -900 marks none.
    const I2BOX cells = job.pdf_letters.clip(clump_cells(job.pdf_letters, c.letter));
    for (i32 y = cells.y0; y < cells.y1; ++y)
      for (i32 x = cells.x0; x < cells.x1; ++x) job.pdf_letters.add(x, y, CELL_TEXT | CELL_MAYBE);
    StageContext stage(job, page.region);
    compute_maps(stage);
    EXPECT_EQ(clump_aux(*page.clumps[0]), c.text ? CELL_TEXT : CELL_MAYBE) << c.what;
  }
}

TEST(ClumpKinds, NoiseUnderAnOutline) {
  CImage map;
  map.Create(100, 100, 8);
  map.row(10)[10] = 4;  // strong
  map.row(10)[11] = 1;  // weak
  for (i32 x = 40; x < 60; ++x) map.row(40)[x] = 1;
  // At scale 8 the first box spans map columns 80 / 8 = 10 to 95 / 8 = 11 in row 10, one strong
  // and one weak pixel. The second has weak noise along one side of four and yields 0.25, so a
  // weak pixel counts 1. A strong one then counts 2, as (2 + 1) / 2 = 1.5. The third starts at 990
  // / 8 = 123, past the map's 100 columns.
  BOXED_CLUMPS page({{80, 80, 95, 87}, {320, 320, 480, 480}, {990, 990, 999, 999}});
  // Two pixels of the map.
  EXPECT_DOUBLE_EQ(outline_noise_level(*page.clumps[0]->outlines[0], map, 8), 1.5);
  // Only the upper of its four sides is noisy.
  EXPECT_NEAR(outline_noise_level(*page.clumps[1]->outlines[0], map, 8), 0.25, 0.02);
  EXPECT_EQ(outline_noise_level(*page.clumps[2]->outlines[0], map, 8), 0);  // beyond the map
}

}  // namespace
}  // namespace zenk
