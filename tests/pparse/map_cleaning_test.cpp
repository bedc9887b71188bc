/*
 * Checks the steps that settle what the cells of a page map show, and with them the kinds of the
 * clumps: text, maybe, noise or graphic. A cell stands for 8 x 8 pixels, so pixel 400 falls into
 * cell 50. Tests of separators and of the map of an enclosing page work on bare maps. The others
 * paint clumps into the map of a CleanedPage, run one or more steps and read back the kind kept in
 * the clump, the cells or both. The two can differ after a step, so a test has to look at the one
 * it means.
 */
#include "Engine/pparse/maps/map_cleaning.h"

#include <gtest/gtest.h>

#include <random>
#include <string>

#include "Core/ocrclass/records/zone_part.h"
#include "Engine/pparse/maps/clump_kinds.h"
#include "Engine/pparse/maps/doubtful_areas.h"
#include "tests/core/boxed_clumps.h"

namespace zenk {
namespace {

// One character a cell: t text, m maybe, n noise, g graphic, s separator.
constexpr std::pair<char, u8> CELL_LETTERS[] = {{'.', 0},          {'t', CELL_TEXT},    {'m', CELL_MAYBE},
                                                {'n', CELL_NOISE}, {'g', CELL_GRAPHIC}, {'s', CELL_SEPARATOR}};

// Column by column, which is how a separator reads best.
CellMap map_of(const std::vector<std::string>& columns) {
  // Strings are columns, hence columns[x][y]. The first gives the height, so the others must be at
  // least as long.
  CellMap map(static_cast<i32>(columns.size()), static_cast<i32>(columns[0].size()));
  for (i32 x = 0; x < map.width(); ++x)
    for (i32 y = 0; y < map.height(); ++y)
      for (const auto& [letter, bits] : CELL_LETTERS)
        if (letter == columns[x][y]) map.row(y)[x] = bits;
  return map;
}

std::string separators(const CellMap& map, i32 column) {
  std::string cells;
  for (i32 y = 0; y < map.height(); ++y) cells += map.row(y)[column] & CELL_SEPARATOR ? 's' : '.';
  return cells;
}

TEST(Separators, GapsClose) {
  const std::string blank8(8, '.'), blank20(20, '.'), blank32(32, '.');
  // A gap of two cells closes whether it holds specks or nothing, and text on both sides does no
  // harm. It stays open when a speck lies beside it, or when the rule ends soon after it. In the
  // last case the rule of five cells has no further end to meet: it grows by four cells to nine
  // and leaves the other eleven alone.
  const struct {
    const char* what;
    std::vector<std::string> columns;
    std::string first, second;  // the separators of column 1 and 2
  } cases[] = {
      {"specks in a rule", {blank8, "sssnnsss", blank8, blank8}, "ssssssss", blank8},
      {"a speck beside it", {"....n...", "sssnnsss", blank8, blank8}, "sss..sss", blank8},
      {"ends within the window", {blank8, "sss..ss.", blank8, blank8}, "sss..ss.", blank8},
      {"two cells wide", {blank8, "ssss..ss", "ssss..ss", blank8}, "ssssssss", "ssssssss"},
      {"between lines of text", {"tttttttt", "sssnnsss", "tttttttt", "tttttttt"}, "ssssssss", blank8},
      // Each gap is judged by the rule around it, not by what was closed before.
      {"many gaps", {blank32, "sss..sss..sss..sss..sss..sss..ss", blank32, blank32}, std::string(32, 's'), blank32},
      {"no tail", {blank20, "sssssmmmmmmmmmmmmmmm", blank20, blank20}, "sssssssss...........", blank20},
  };
  for (const auto& c : cases) {
    CellMap map = map_of(c.columns);
    extrapolate_separators(map);
    EXPECT_EQ(separators(map, 1), c.first) << c.what;
    EXPECT_EQ(separators(map, 2), c.second) << c.what;
  }
}

// A page of clumps whose map is painted by hand.
struct CleanedPage : BOXED_CLUMPS {
  // The order of these members matters: they are built in the order of declaration, the job is
  // made from the image and the stage from the job. The base class comes before them and supplies
  // the tree and the region.
  PIXELS image;
  ParseJob job;
  StageContext stage;

  explicit CleanedPage(const std::vector<I2BOX>& boxes)
      : BOXED_CLUMPS(boxes), job{.image = image, .tree = tree}, stage(job, region) {
    engine_state().allow();
    image.allocate(1000, 1000, 1, 300, 300);
  }
  // Sets the kind in the clump and in the map together, so that both agree when a step under test
  // begins.
  void paint(CLUMP& clump, u8 kind) {
    clump_set_aux(clump, kind);
    paint_clump_into_map(clump, kind, 0, false, stage.maps);
  }
};

TEST(MapCleaning, ClumpsFollowTheirNeighbours) {
  // LEFT and RIGHT stand 4 pixels from OWN and ABOVE 16. The far ones are 28 pixels to the side
  // and end 30 rows higher, so they share no rows with it.
  constexpr I2BOX OWN{400, 400, 416, 424};
  constexpr I2BOX LEFT{380, 400, 396, 424}, RIGHT{420, 400, 436, 424}, ABOVE{400, 360, 416, 384},
      FAR_LEFT{356, 350, 372, 370}, FAR_RIGHT{444, 350, 460, 370};
  struct Neighbour {
    I2BOX box;
    u8 kind;
  };
  // Text on one side is enough to make a maybe text, and graphic on both sides makes it noise. The
  // last case is the one in which the relaxed answer differs: the speck close by speaks for noise,
  // and the text around it wins only when relaxed.
  const struct {
    const char* what;
    std::vector<Neighbour> around;
    int kind;
    int relaxed_kind;
  } cases[] = {
      {"alone", {}, CELL_MAYBE, CELL_MAYBE},
      {"text on one side", {{LEFT, CELL_TEXT}}, CELL_TEXT, CELL_TEXT},
      {"text above", {{ABOVE, CELL_TEXT}}, CELL_TEXT, CELL_TEXT},
      {"graphic on both sides", {{LEFT, CELL_GRAPHIC}, {RIGHT, CELL_GRAPHIC}}, CELL_NOISE, CELL_NOISE},
      {"more graphic than text",
       {{{376, 400, 396, 424}, CELL_GRAPHIC}, {{420, 412, 428, 420}, CELL_TEXT}},
       CELL_NOISE,
       CELL_NOISE},
      {"specks between two columns",
       {{{388, 408, 392, 412}, CELL_NOISE},
        {{424, 400, 448, 424}, CELL_TEXT},
        {FAR_LEFT, CELL_TEXT},
        {FAR_RIGHT, CELL_TEXT}},
       CELL_NOISE,
       CELL_TEXT},
  };
  for (const auto& c : cases) {
    // OWN is the clump in question and is not painted, so the map holds nothing but its
    // neighbours.
    CleanedPage page({OWN});
    for (const Neighbour& neighbour : c.around) page.paint(page.add(neighbour.box), neighbour.kind);
    const CLUMP& clump = *page.clumps[0];
    EXPECT_EQ(recheck_clump_kind(clump, page.stage.maps.cells, false, false), c.kind) << c.what;
    EXPECT_EQ(recheck_clump_kind(clump, page.stage.maps.cells, false, true), c.relaxed_kind) << c.what;
  }
}

TEST(MapCleaning, TextAmongSpecksAndSpecksAmongText) {
  // A row of letters with a dot that was taken for noise, and a letter in a cloud of specks.
  std::vector<I2BOX> boxes{{240, 416, 248, 424}, {700, 700, 716, 724}};
  for (i32 x = 100; x < 400; x += 20)
    if (x != 240) boxes.push_back({x, 400, x + 16, 424});
  const std::size_t specks = boxes.size();
  for (i32 x = 660; x < 760; x += 8)
    for (const i32 y : {690, 730}) boxes.push_back({x, y, x + 4, y + 4});
  for (i32 y = 690; y < 730; y += 8)
    for (const i32 x : {684, 692, 720, 730}) boxes.push_back({x, y, x + 4, y + 4});
  CleanedPage page(boxes);
  for (std::size_t i = 0; i < boxes.size(); ++i)
    page.paint(*page.clumps[i], i == 0 || i >= specks ? CELL_NOISE : CELL_TEXT);
  recheck_small_noise_clumps(page.stage);
  demote_isolated_text(page.stage);
  apply_map_cleanup(page.stage.maps.cells);
  EXPECT_EQ(clump_aux(*page.clumps[0]), CELL_TEXT);
  // The dot's corner at 240, 416 divided by 8 gives this cell.
  EXPECT_EQ(page.stage.maps.cells.at(30, 52), CELL_TEXT | CELL_HTEXT);
  EXPECT_EQ(clump_aux(*page.clumps[1]), CELL_NOISE);
  // The clump has become noise, yet its cell is not cleared: it reads as maybe and keeps the mark
  // CELL_HTEXT.
  EXPECT_EQ(page.stage.maps.cells.at(88, 88), CELL_MAYBE | CELL_HTEXT);
  for (std::size_t i = 2; i < specks; ++i) EXPECT_EQ(clump_aux(*page.clumps[i]), CELL_TEXT);
}

TEST(MapCleaning, CaptionsRunOnBelowTheirDrawing) {
  // The third clump, at 390, comes in the list before the one at 360 that stands between it and
  // the text, so the answer has to run against the order of the list. The fifth lies within the
  // last box, which is graphic.
  CleanedPage page({{300, 400, 320, 420},
                    {330, 400, 350, 420},
                    {390, 400, 410, 420},
                    {360, 400, 380, 420},
                    {420, 406, 440, 434},
                    {352, 340, 480, 398},
                    {412, 398, 480, 460}});
  for (std::size_t i = 0; i < 7; ++i)
    page.paint(*page.clumps[i], i < 2 ? CELL_TEXT : i < 5 ? CELL_MAYBE : CELL_GRAPHIC);
  resolve_maybes(page.stage);
  EXPECT_EQ(clump_aux(*page.clumps[2]), CELL_TEXT);
  EXPECT_EQ(clump_aux(*page.clumps[3]), CELL_TEXT);
  EXPECT_EQ(clump_aux(*page.clumps[4]), CELL_NOISE);  // a stroke of other height
}

TEST(MapCleaning, LettersCloseToAPictureStayText) {
  const struct {
    const char* what;
    bool above, below;
    i16 score;
    int kind;
  } cases[] = {
      {"below a picture", true, false, 12, CELL_TEXT},
      {"above a picture", false, true, 12, CELL_TEXT},
      {"in a picture", true, true, 12, CELL_NOISE},
      {"in no line", true, false, 2, CELL_NOISE},
  };
  for (const auto& c : cases) {
    CleanedPage page({});
    // Eight letters on cell rows 50 to 52. The graphic painted below fills rows 45 to 49 or 53 to
    // 57, so it touches them without a free row between.
    for (i32 x = 304; x < 496; x += 24) page.add({x, 400, x + 16, 424}).line_score = c.score;
    for (CLUMP* clump : page.clumps) page.paint(*clump, CELL_TEXT);
    for (i32 x = 35; x < 65; ++x)
      for (i32 row = 0; row < 5; ++row) {
        if (c.above) page.stage.maps.cells.add(x, 49 - row, CELL_GRAPHIC);
        if (c.below) page.stage.maps.cells.add(x, 53 + row, CELL_GRAPHIC);
      }
    demote_isolated_text(page.stage);
    // The fifth letter starts at x = 400, well inside the graphic's columns 35 to 64, so the ends
    // of the row have no part in the answer.
    EXPECT_EQ(clump_aux(*page.clumps[4]), c.kind) << c.what;
  }
}

TEST(MapCleaning, TextBelowAPictureIsNoPartOfIt) {
  // Dots of a picture, a line of letters whose cells touch theirs, and a few strokes that stand alone.
  CleanedPage page({});
  const auto add = [&page](const I2BOX& box, u8 kind, i16 score) {
    CLUMP& clump = page.add(box);
    clump.line_score = score;
    page.paint(clump, kind);
  };
  // The lowest dots end at pixel 399 and the letters begin at 400, so their cells are neighbours
  // on rows 49 and 50. The 72 dots must become graphic without drawing the letters in.
  for (i32 y = 304; y < 400; y += 16)
    for (i32 x = 304; x < 496; x += 16) add({x, y, x + 15, y + 15}, CELL_MAYBE, -40);
  for (i32 x = 304; x < 496; x += 24) add({x, 400, x + 16, 424}, CELL_TEXT, 12);
  // Four dots of the same size and score as those of the picture, but too few and too far from it
  // to become graphic.
  for (i32 x = 704; x < 768; x += 16) add({x, 304, x + 15, 319}, CELL_MAYBE, -40);
  settle_doubtful_areas(page.stage);
  const CellMap& map = page.stage.maps.cells;
  EXPECT_EQ(map.at(40, 39), CELL_GRAPHIC);
  EXPECT_TRUE(map.at(39, 51) & CELL_TEXT);
  EXPECT_EQ(map.at(89, 39), CELL_MAYBE);
}

// Compares resolve_maybes with the plainest way to the same result: ask each maybe again, pass
// after pass, until a pass changes nothing. Both must end with equal maps, so a faster order of
// asking may not change any cell.
TEST(MapCleaning, MaybesAreAskedUntilNothingChanges) {
  std::mt19937 random(7);
  const auto dice = [&random](i32 lo, i32 hi) { return std::uniform_int_distribution<i32>(lo, hi)(random); };
  i32 passes = 0, settled = 0;
  for (i32 round = 0; round < 100; ++round) {
    std::vector<I2BOX> boxes;
    for (i32 i = 0; i < 300; ++i) {
      const i32 x = dice(30, 920), y = dice(30, 920);
      boxes.push_back({x, y, x + dice(1, 39), y + dice(1, 39)});
    }
    boxes.push_back({100, 8, 500, 12});  // a shadow along the edge
    CleanedPage page(boxes), plain(boxes);
    for (std::size_t i = 0; i < boxes.size(); ++i) {
      constexpr CELL SEEDS[] = {CELL_TEXT, CELL_NOISE, CELL_GRAPHIC};
      // About 30 of 31 clumps start as maybes and the rest are seeds of a settled kind, from which
      // the answers spread. The shadow, at index 300, is a maybe in each round.
      const u8 kind = dice(0, 30) || i == 300 ? CELL_MAYBE : SEEDS[dice(0, 2)];
      page.paint(*page.clumps[i], kind);
      plain.paint(*plain.clumps[i], kind);
    }
    resolve_maybes(page.stage);

    EXPECT_EQ(clump_aux(*page.clumps[300]), CELL_NOISE);
    plain.paint(*plain.clumps[300], CELL_MAYBE);
    for (bool changed = true; changed; ++passes) {
      changed = false;
      for (std::size_t i = 0; i < boxes.size(); ++i) {
        CLUMP& clump = *plain.clumps[i];
        // A settled clump is not asked again. Each pass but the last therefore settles at least
        // one, which is why the loop ends.
        if (clump_aux(clump) != CELL_MAYBE) continue;
        // The kind of the shadow is given here, as the recheck of single clumps is not what makes
        // it noise.
        const int kind = i == 300 ? CELL_NOISE : recheck_clump_kind(clump, plain.stage.maps.cells, false, false);
        if (kind == CELL_MAYBE) continue;
        changed = true;
        ++settled;
        clump_set_aux(clump, kind);
        // Painted at once, so the clumps that follow in the same pass already see the new cells.
        paint_clump_into_map(clump, static_cast<u8>(kind), 0, kind == CELL_TEXT, plain.stage.maps);
      }
    }
    ASSERT_EQ(page.stage.maps.cells, plain.stage.maps.cells) << round;
  }
  // The last pass of a round changes nothing but is counted, so 100 rounds without any spreading
  // would still give up to 200.
  EXPECT_GT(passes, 300);  // else the rounds show nothing
  EXPECT_GT(settled, 10000);
}

TEST(MapCleaning, PicturesOfThePageComeIntoARegion) {
  POLY_REGN region;
  vect_set_box(region, {80, 80, 400, 400});  // cells 10 to 50
  region.type = BOX_REGN;
  auto* text = new POLY_REGN;
  text->type = TEXT_REGN;
  vect_set_box(*text, {120, 120, 200, 160});
  poly_add_child(region, text);
  auto* rule = new ZONE_PART;
  rule->p1 = {240, 300}, rule->p2 = {320, 300}, rule->thickness = 4;
  region.rule_parts.append_at_end(rule);

  CellMap enclosing(100, 100);
  // With graphic in each cell, whatever differs in the copy was put there by the function itself.
  for (u8& cell : enclosing.cells()) cell = CELL_GRAPHIC;
  CellMap page = copy_page_map_into_region(region, enclosing);
  EXPECT_EQ(page.at(5, 20), 0);              // outside
  EXPECT_EQ(page.at(30, 30), CELL_GRAPHIC);  // inside
  EXPECT_EQ(page.at(17, 17), 0);             // in text
  EXPECT_EQ(page.at(11, 30), CELL_SPREAD);   // in the frame
  EXPECT_EQ(page.at(49, 30), CELL_SPREAD);
  EXPECT_EQ(page.at(30, 10), CELL_SPREAD);
  EXPECT_EQ(page.at(30, 49), CELL_SPREAD);
  EXPECT_EQ(page.at(35, 37), CELL_SPREAD);  // on the rule
  // The rule ends at pixel 320, and column 41 begins at 328.
  EXPECT_EQ(page.at(41, 37), CELL_GRAPHIC);

  CellMap map(region.box);
  // One cell of text is enough to keep the picture off its neighbour at 21, 21, while three cells
  // away the graphic comes in. The cell at 7, 7 lies outside the region and stays empty.
  map.row(20)[20] = CELL_TEXT;
  merge_page_map(map, page);
  EXPECT_EQ(map.at(20, 20), CELL_TEXT);
  EXPECT_EQ(map.at(21, 21), 0);  // beside text
  EXPECT_EQ(map.at(23, 23), CELL_GRAPHIC);
  EXPECT_EQ(map.at(7, 7), 0);
}

}  // namespace
}  // namespace zenk
