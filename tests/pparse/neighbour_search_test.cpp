/*
 * Checks search_neighbourhood, which judges each clump by those around it, and some of the steps
 * and views that belong to it. Pages of a few boxes pin down the results it leaves in a clump: the
 * rows of its line's body in band_top and band_bottom, a vote, a score and a quarter of the
 * height. Others show what it removes, what a cancelled job leaves behind and how direction is
 * treated. Drawn pages at the end check the same results as shares of thousands of letters.
 */
#include "Engine/pparse/neighbours/neighbour_search.h"

#include <gtest/gtest.h>

#include <map>

#include "Core/ocrclass/records/engine_state.h"
#include "Engine/pparse/neighbours/line_bodies.h"
#include "Engine/pparse/neighbours/neighbour_views.h"
#include "Engine/pparse/records/decomp_flags.h"
#include "Engine/pparse/records/parse_views.h"
#include "drawn/sample_pages.h"
#include "tests/core/boxed_clumps.h"
#include "tests/pparse/drawn_clumps.h"

namespace zenk {
namespace {

TEST(LineBodies, LowClumpsTakeTheRowsOfTheirLine) {
  // Small letters on rows 100 to 114; lines above and below.
  std::vector<I2BOX> boxes;
  for (const i32 top : {70, 100, 130})
    for (i32 x = 100; x < 300; x += 16) boxes.push_back({x, top, x + 12, top + 14});
  // Each line has 13 letters, at x = 100 to 292, so 12 + 1 is the first letter of the middle line
  // and the extra clumps start at 39.
  const std::size_t letter = 12 + 1, others = boxes.size();
  boxes.insert(boxes.end(), {{300, 110, 304, 114},    // a full stop
                             {310, 105, 320, 108},    // a hyphen
                             {400, 90, 412, 114},     // a capital
                             {700, 300, 704, 304}});  // alone on the page
  BOXED_CLUMPS page(boxes);
  NHOOD_GRAPH graph(page.region.box, 300, false, 0);
  nhood_reinsert_clumps(page.region.clumps, graph);
  // The lines are made from the profile, so this comes after the clumps are filed and before
  // nhood_make_lines.
  nhood_strip_profile(graph);
  nhood_make_lines(graph);
  for (const std::size_t i : {letter, others, others + 1}) {
    EXPECT_NEAR(page.clumps[i]->band_top, 100, 3) << i;
    EXPECT_NEAR(page.clumps[i]->band_bottom, 114, 3) << i;
  }
  // A capital reaches above the small letters and keeps its own top instead of the 100 of its
  // line.
  EXPECT_EQ(page.clumps[others + 2]->band_top, 90);
  const CLUMP& alone = *page.clumps.back();
  // With no line around it the clump gets an empty band, a score of -1 and no height.
  EXPECT_EQ(alone.band_top, alone.band_bottom);
  EXPECT_EQ(alone.line_score, -1);
  EXPECT_EQ(alone.quarter_height, 0);
}

struct VoteCase {
  const char* name;
  std::vector<I2BOX> boxes;  // the first is judged: a letter of 12 x 24 pixels
  i32 vote, quarter_height;
  u32 lines = 0;  // LIKE_LINE flags
};

TEST(LineVotes, NeighboursSpeakForALetterOrAgainstIt) {
  constexpr u32 LIKE_LINES =
      CLUMP::LIKE_LINE_ABOVE | CLUMP::LIKE_LINE_FAR_ABOVE | CLUMP::LIKE_LINE_BELOW | CLUMP::LIKE_LINE_FAR_BELOW;
  const I2BOX own{500, 500, 512, 524};
  const I2BOX right{516, 500, 528, 524}, left{484, 500, 496, 524};
  const VoteCase cases[] = {
      {"alone", {own}, 0, 0},
      {"three like it on one side", {own, right, {532, 500, 544, 524}, {548, 500, 560, 524}}, 18, 6},
      {"one of two does not agree", {own, right, {484, 507, 496, 531}}, 3, 6},
      {"on the other side of a column gap", {own, {600, 500, 612, 524}}, 0, 0},
      {"a tall frame", {own, {516, 440, 530, 580}}, 0, 0},
      {"next line", {own, left, right, {484, 540, 496, 564}}, 6, 6, CLUMP::LIKE_LINE_BELOW},
      {"line far below",
       {own, left, right, {484, 568, 496, 592}},
       6,
       6,
       CLUMP::LIKE_LINE_BELOW | CLUMP::LIKE_LINE_FAR_BELOW},
      {"picture below", {own, left, right, {484, 540, 496, 564}, {500, 540, 512, 590}}, 6, 6},
  };
  for (const VoteCase& c : cases) {
    BOXED_CLUMPS page(c.boxes);
    search_neighbourhood(page.region, 300, {});
    const CLUMP& clump = *page.clumps.front();
    EXPECT_EQ(clump.line_vote, c.vote) << c.name;
    EXPECT_EQ(clump.quarter_height, c.quarter_height) << c.name;
    EXPECT_EQ(clump.flags & LIKE_LINES, c.lines) << c.name;
  }
}

TEST(LineVotes, ADotBetweenTwoLettersTakesTheirBody) {
  // Wide apart, so that it finds no body by itself.
  BOXED_CLUMPS page({{463, 499, 479, 524}, {530, 520, 534, 524}, {600, 497, 615, 524}});
  search_neighbourhood(page.region, 300, {});
  // The letters beside the dot begin at 499 and 497; the dot takes the higher top.
  EXPECT_EQ(page.clumps[1]->band_top, 497);
  EXPECT_EQ(page.clumps[1]->band_bottom, 524);
}

TEST(LineVotes, ADashBelongsToTheLettersBesideIt) {
  // Of a heading: letters of 60 x 80 pixels, and a stroke as wide as one of them.
  const struct {
    const char* what;
    I2BOX stroke;
    bool is_dash;
  } cases[] = {{"half-way up", {300, 136, 370, 143}, true},
               {"below", {300, 178, 370, 185}, false},
               {"a rule", {300, 136, 480, 143}, false}};
  for (const auto& c : cases) {
    std::vector<I2BOX> boxes{c.stroke};
    // Three letters stand at fixed places to the left and three follow the right end of the
    // stroke, so a wider stroke keeps the same gap of 15.
    for (const i32 x : {80, 150, 220, c.stroke.x1 + 15, c.stroke.x1 + 85, c.stroke.x1 + 155})
      boxes.push_back({x, 100, x + 60, 180});
    BOXED_CLUMPS page(boxes);
    search_neighbourhood(page.region, 300, {});
    const CLUMP& stroke = *page.clumps.front();
    // A dash needs both the score of something in a line of text and the class 1; a stroke that
    // fails either is none.
    EXPECT_EQ(stroke.line_score >= 2 && clump_class(stroke) == 1, c.is_dash) << c.what;
  }
}

// Two columns of ten lines, the gap between them from 412 to 440.
TEST(NeighbourSearch, PiecesOfAWornColumnRuleAreNoLetters) {
  // Letters are 20 high. A piece of 80 makes the short ones below it count as the same rule,
  // whereas three pieces of 20 prove nothing. Strokes 4 pixels from the left column are kept as
  // letters, and so are pieces with a picture across the gap between them.
  const struct {
    const char* what;
    std::vector<I2BOX> strokes;
    i32 left;  // as clumps
  } cases[] = {
      {"a long piece and short ones", {{424, 100, 428, 180}, {424, 220, 427, 240}, {425, 300, 428, 310}}, 0},
      {"no longer than letters", {{424, 100, 428, 120}, {424, 220, 428, 240}, {424, 340, 428, 360}}, 3},
      {"letters close beside it", {{416, 100, 420, 180}, {416, 220, 419, 240}}, 2},
      {"a picture in between", {{424, 100, 428, 180}, {400, 185, 460, 215}, {424, 220, 427, 240}}, 3},
  };
  for (const auto& c : cases) {
    std::vector<I2BOX> boxes = c.strokes;
    for (i32 y = 100; y < 500; y += 40)
      for (i32 x = 80; x < 760; x += 20)
        if (x != 420) boxes.push_back({x, y, x + 12, y + 20});
    BOXED_CLUMPS page(boxes);
    search_neighbourhood(page.region, 300, {});
    // Both sides count the strokes in, so the letters must all be there and c.left tells how many
    // strokes are still clumps.
    EXPECT_EQ(page.region.clumps.size() + std::ssize(c.strokes), std::ssize(boxes) + c.left) << c.what;
    // The size is compared with a bool: pieces that go leave exactly one rule part behind, and
    // otherwise there is none.
    EXPECT_EQ(page.region.rule_parts.size(), c.left == 0) << c.what;
  }
}

// Letters like "i" that stand below each other, above the frame of a picture.
TEST(NeighbourSearch, StrokesInLargeTypeAreNoWornRule) {
  // The long stroke below is the side of the frame and shares its columns with the nine dots and
  // stems above. Unlike a worn rule they have letters 8 pixels away on both sides, so nothing may
  // be removed.
  std::vector<I2BOX> boxes{{392, 620, 396, 900}};
  for (i32 y = 100; y < 600; y += 60) {
    for (i32 x = 40; x < 760; x += 40)
      if (x != 400) boxes.push_back({x, y, x + 24, y + 40});
    boxes.push_back({392, y, 396, y + 4});
    boxes.push_back({392, y + 12, 396, y + 40});
    boxes.push_back({404, y, 428, y + 40});
  }
  BOXED_CLUMPS page(boxes);
  search_neighbourhood(page.region, 300, {});
  EXPECT_EQ(page.region.clumps.size(), std::ssize(boxes));
}

TEST(NeighbourSearch, ACancelledJobEndsAtOnce) {
  BOXED_CLUMPS page({{500, 500, 512, 524}, {600, 600, 602, 602}});
  // Cancelled before the search begins. Of the two clumps only one is in the region afterwards, so
  // a caller cannot count on a full list once a job was cancelled.
  engine_state().cancel(1);
  search_neighbourhood(page.region, 300, {});
  // The engine's state outlasts this test, so the cancel has to be taken back or it would reach
  // the tests that follow.
  engine_state().allow();
  EXPECT_EQ(page.region.clumps.size(), 1);  // what was never filed
}

TEST(NeighbourSearch, TheTurnedSearchLeavesNoLinks) {
  BOXED_CLUMPS page({{500, 500, 512, 524}, {516, 500, 528, 524}, {600, 600, 602, 602}});
  // The links between neighbours serve the search itself and must be null when it is done. The
  // clump of 2 x 2 pixels is too small to be searched and is marked as having no direction.
  search_neighbourhood(page.region, 300, {.flags = DECOMP_VERTICAL});
  EXPECT_EQ(page.region.clumps.size(), 3);
  for (const CLUMP* clump : page.clumps) EXPECT_EQ(clump->neighbour_link, nullptr);
  EXPECT_EQ(page.clumps[2]->nhood_mark, -1);
  EXPECT_TRUE(clump_test_flags(*page.clumps[2], CLUMP::NO_DIRECTION));
}

TEST(NeighbourSearch, SpecksInTablesFollowItsText) {
  for (const bool vertical : {false, true}) {
    POLY_REGN table;
    auto* cell = new POLY_REGN;
    auto* text = new POLY_REGN;
    cell->type = CELL_REGN;
    text->type = TEXT_REGN;
    table.children.append_at_end(cell);
    cell->children.append_at_end(text);
    for (i32 i = 0; i < 9; ++i) {
      text->clumps.append_at_end(new CLUMP);
      // Two specks without a direction, six clumps that run the way of the table and a last one
      // that runs across it. The specks must follow the six, not the one.
      const bool speck = i < 2, other_way = i == 8;
      clump_set_flags(*text->clumps.back(), speck ? CLUMP::NO_DIRECTION : CLUMP::VERTICAL,
                      speck || vertical != other_way);
    }
    cells_left_out_direction(table);
    EXPECT_EQ(clump_test_flags(*text->clumps.front(), CLUMP::VERTICAL), vertical);
  }
}

TEST(NeighbourSearch, ViewsKeepTheClumpsInTheirOrder) {
  BOXED_CLUMPS page({{516, 500, 528, 524}, {600, 600, 602, 602}, {500, 500, 512, 524}});
  PIXELS image;
  image.allocate(1000, 1000, 1, 300, 300);
  ParseView view(image);
  for (const NHOOD_VIEW what : {nhood_view_line_vote, nhood_view_greenbelt, nhood_view_row_repeats,
                                nhood_view_column_repeats, nhood_view_profile}) {
    // The views run one after the other on the same page, so a clump that one of them lost or
    // moved would show in the later rounds too.
    show_neighbourhood(view, page.region, *page.clumps[0], 300, what);
    std::vector<CLUMP*> clumps;
    for (CLUMP* clump : page.region.clumps) clumps.push_back(clump);
    EXPECT_EQ(clumps, page.clumps);
  }
}

// What a drawn page says of the letters' clumps, and of those in its pictures.
struct PageScores {
  i32 letters = 0, scored = 0, sized = 0;
  i32 in_pictures = 0, scored_in_pictures = 0;

  // The drawing is taken by value, as the clumps are made from a copy of its own that the letters
  // are then looked up in.
  explicit PageScores(drawn::Drawing drawing) {
    DRAWN_CLUMPS page(drawing);
    POLY_REGN& region = page.region;
    search_neighbourhood(region, page.image.y_resolution(), {});

    // Keyed by the upper left corner, so each letter finds its clump without a walk over the page.
    // Of clumps that share a corner the last one is kept.
    std::map<std::pair<i32, i32>, const CLUMP*> clumps;
    for (const CLUMP* clump : region.clumps) clumps[{clump->box.x0, clump->box.y0}] = clump;
    for (const drawn::Letter& letter : drawing.letters) {
      const auto found = clumps.find({letter.box.left, letter.box.top});
      if (found == clumps.end() || found->second->box != to_box(letter.box)) continue;  // broken or touching
      const f64 size = drawing.lines[letter.line].size;
      // The height found, as a share of the type size: a quarter height of 6 in type of size 40
      // gives 24 / 40 = 0.6, which counts as sized.
      const f64 body = 4.0 * found->second->quarter_height / size;
      ++letters;
      scored += found->second->line_score >= 2;
      sized += 0.3 < body && body < 1.0;
    }
    for (const CLUMP* clump : region.clumps)
      for (const drawn::Zone& zone : drawing.zones) {
        if (zone.kind != drawn::ZoneKind::picture || !to_box(zone.box).contains(clump->box)) continue;
        ++in_pictures;
        scored_in_pictures += clump->line_score >= 2;
      }
  }
};

TEST(NeighbourSearch, LettersScoreAndPicturesDoNot) {
  for (const drawn::Scan& scan :
       {drawn::Scan{.dpi = 150}, drawn::Scan{.dpi = 300, .skew = 2, .specks = 0.01}, drawn::Scan{.dpi = 600}}) {
    const PageScores page(drawn::draw(drawn::columns_page(2), scan));
    // The least numbers of letters and of clumps in pictures come with the shares, since a share
    // of a handful would say little. With 1000 clumps in pictures, fewer than 50 may score like
    // letters.
    EXPECT_GT(page.letters, 2000) << scan.dpi;
    EXPECT_GT(page.scored, page.letters * 0.99) << scan.dpi;
    EXPECT_GT(page.sized, page.letters * 0.95) << scan.dpi;
    EXPECT_GT(page.in_pictures, 1000) << scan.dpi;
    EXPECT_LT(page.scored_in_pictures, page.in_pictures * 0.05) << scan.dpi;
  }
}

}  // namespace
}  // namespace zenk
