/*
 * Checks how far text spreads from a letter over the cells around it. Hand-made pages with two
 * letters and at most one obstacle are run once for text across and once for text that runs
 * downwards, and the spread is read back as CELL_SPREAD from the cell map of the StageContext. A
 * further test gives clumps to pdf_settle_clumps on a map painted by hand. The last takes drawn
 * pages through the preceding stages in order and samples the map at letters, word gaps and
 * pictures.
 */
#include "Engine/pparse/maps/text_spreading.h"

#include <gtest/gtest.h>

#include "Engine/pparse/maps/clump_kinds.h"
#include "Engine/pparse/maps/map_cleaning.h"
#include "Engine/pparse/neighbours/neighbour_search.h"
#include "drawn/sample_pages.h"
#include "tests/core/boxed_clumps.h"

namespace zenk {
namespace {

struct SpreadCase {
  const char* what;
  I2BOX second;    // letter; the first stands at cells (50, 50) to (52, 53)
  u32 flags;       // of the first, which alone spreads
  I2BOX obstacle;  // cells
  u8 bits;         // of the obstacle; of horizontal text, as the table is written
  bool joined;     // text has spread over all that lies between the two
};

// A cell is 8 pixels wide and high, so BESIDE covers columns 57 and 58 and BELOW rows 57 to 59.
// That leaves five empty columns or four empty rows after FIRST. The case that is too far away
// starts at pixel 500, a gap of 84 pixels instead of 40.
constexpr I2BOX FIRST{400, 400, 416, 424}, BESIDE{456, 400, 472, 424}, BELOW{400, 456, 416, 480};
// The speck cases differ in place and height: column 52 touches the letter in one row only, column
// 53 is filled over all three rows of the letter, and column 55 has free cells on both sides.
constexpr SpreadCase SPREAD_CASES[] = {
    {"next letter", BESIDE, 0, {}, 0, true},
    {"too far away", {500, 400, 516, 424}, 0, {}, 0, false},
    {"next line", BELOW, CLUMP::LIKE_LINE_FAR_BELOW | CLUMP::LIKE_LINE_BELOW, {}, 0, true},
    {"no line below", BELOW, 0, {}, 0, false},
    {"rule between", BESIDE, 0, {54, 40, 55, 60}, CELL_SEPARATOR, false},
    {"picture between", BESIDE, 0, {54, 52, 55, 53}, CELL_GRAPHIC, false},
    {"text of the other direction between", BESIDE, 0, {54, 52, 55, 53}, CELL_VTEXT, false},
    {"text of the same direction between", BESIDE, 0, {54, 52, 55, 53}, CELL_HTEXT, true},
    {"speck beside the letter", BESIDE, 0, {52, 51, 53, 52}, CELL_NOISE, true},
    {"specks as high as the letter", BESIDE, 0, {53, 50, 54, 53}, CELL_NOISE, false},
    {"speck on its own", BESIDE, 0, {55, 51, 56, 52}, CELL_NOISE, false},
};

// Exchanges x and y, so an upright rule {54, 40, 55, 60} becomes a level one, {40, 54, 60, 55}.
I2BOX turned(const I2BOX& box) { return {box.y0, box.x0, box.y1, box.x1}; }

// The same for text that runs downwards, with rows and columns exchanged.
bool joins(const SpreadCase& c, Axis text) {
  engine_state().allow();
  const auto place = [text](const I2BOX& box) { return text == Axis::X ? box : turned(box); };
  BOXED_CLUMPS page({place(FIRST), place(c.second)});
  PIXELS image;
  image.allocate(1000, 1000, 1, 300, 300);
  ParseJob job{.image = image, .tree = page.tree};
  StageContext stage(job, page.region);
  for (CLUMP* clump : page.clumps) {
    clump_set_flags(*clump, CLUMP::VERTICAL, text == Axis::Y);
    paint_clump_into_map(*clump, CELL_TEXT, 0, false, stage.maps);
  }
  // Both letters are painted as text in the map, but only this clump is given the text kind
  // itself.
  clump_set_aux(*page.clumps[0], CELL_TEXT);
  clump_set_flags(*page.clumps[0], c.flags);
  CellMap& map = stage.maps.cells;
  // XOR with both direction bits swaps one for the other: for downward text CELL_VTEXT becomes
  // CELL_HTEXT, so "same" and "other" direction keep their meaning. Bits without a direction stay
  // as they are.
  const u8 other_way = text == Axis::X ? 0 : c.bits & (CELL_HTEXT | CELL_VTEXT) ? CELL_HTEXT | CELL_VTEXT : 0;
  const I2BOX obstacle = map.clip(place(c.obstacle));
  for (i32 y = obstacle.y0; y < obstacle.y1; ++y)
    for (i32 x = obstacle.x0; x < obstacle.x1; ++x) map.row(y)[x] = c.bits ^ other_way;
  spread_text(stage);

  // The letters' own cells count too: for BESIDE these are columns 50 to 58 in rows 50 to 52, and
  // a single one without CELL_SPREAD makes the answer false.
  I2BOX between = c.second;
  between |= FIRST;
  between = clump_cells(map, place(between));
  for (i32 y = between.y0; y < between.y1; ++y)
    for (i32 x = between.x0; x < between.x1; ++x)
      if (!(map.at(x, y) & CELL_SPREAD)) return false;
  return true;
}

TEST(TextSpreading, UpToWhatStandsInItsWay) {
  for (const SpreadCase& c : SPREAD_CASES) {
    EXPECT_EQ(joins(c, Axis::X), c.joined) << c.what;
    EXPECT_EQ(joins(c, Axis::Y), c.joined) << c.what << ", downwards";
  }
}

TEST(TextSpreading, OnAPdfPageItSettlesTheRest) {
  engine_state().allow();
  // An accent amid spread text, a line through letters, a drawing.
  BOXED_CLUMPS page({{400, 400, 404, 404}, {400, 600, 480, 604}, {600, 600, 680, 680}});
  PIXELS image;
  image.allocate(1000, 1000, 1, 300, 300);
  ParseJob job{.image = image, .tree = page.tree};
  StageContext stage(job, page.region);
  CellMap& map = stage.maps.cells;
  // The accent's only cell has been reached by spreading but holds no text yet.
  map.row(50)[50] = CELL_SPREAD;
  // The line covers cells 50 to 59 of this row, and letters lie on the first half of it.
  for (i32 x = 50; x < 60; ++x) map.row(75)[x] = x < 55 ? CELL_TEXT | CELL_SPREAD : 0;
  pdf_settle_clumps(stage);
  EXPECT_EQ(clump_aux(*page.clumps[0]), CELL_TEXT);
  EXPECT_EQ(map.at(50, 50), CELL_TEXT | CELL_SPREAD | CELL_HTEXT);
  EXPECT_EQ(clump_aux(*page.clumps[1]), CELL_GRAPHIC);
  // Where the line meets letters, the cell keeps its text and gains the picture bit.
  EXPECT_EQ(map.at(52, 75), CELL_TEXT | CELL_SPREAD | CELL_GRAPHIC);
  EXPECT_EQ(map.at(57, 75), CELL_GRAPHIC);
  EXPECT_EQ(clump_aux(*page.clumps[2]), CELL_GRAPHIC);
  EXPECT_EQ(map.at(80, 80), CELL_GRAPHIC);
}

// What the stages up to here make of a drawn page.
struct DrawnPageCells {
  i32 letters = 0, letters_missed = 0;
  i32 spaces = 0, spaces_open = 0;  // between words of a line
  i32 picture = 0, text_in_picture = 0;

  explicit DrawnPageCells(drawn::Drawing drawing) {
    engine_state().allow();
    PIXELS image(drawing.bw);
    POLY_LIST tree;
    auto& region = static_cast<POLY_REGN&>(region_from_box(image.x_size(), image.y_size(), tree));
    load_outlines_into_tree(image, tree, false);
    for (POLY_BASE* node : region.children) {
      // Outlines longer than an inch stay in the tree but do not become clumps.
      if (std::max(node->box.width(), node->box.height()) > image.x_resolution()) continue;
      poly_set_flag(*node, POLY_CLUMP);
      region.clumps.append_at_end(clump_from_outline(*as_outline(node)).release());
    }
    search_neighbourhood(region, image.y_resolution(), {});
    ParseJob job{.image = image, .tree = tree};
    StageContext stage(job, region);
    compute_maps(stage);
    extrapolate_separators(stage.maps.cells);
    recheck_small_noise_clumps(stage);
    demote_isolated_text(stage);
    resolve_maybes(stage);
    apply_map_cleanup(stage.maps.cells);
    spread_text(stage);

    const CellMap& map = stage.maps.cells;
    const auto bits = [&map](i32 x, i32 y) { return map.at(map.column_of(x), map.row_of(y)); };
    const auto in_text = [&drawing](i32 line) {
      const auto& zone = drawing.zones[drawing.lines[line].zone];
      return zone.kind == drawn::ZoneKind::text;
    };
    for (const drawn::Letter& letter : drawing.letters) {
      if (!in_text(letter.line) || letter.light) continue;
      ++letters;
      letters_missed +=
          !(bits((letter.box.left + letter.box.right) / 2, (letter.box.top + letter.box.bottom) / 2) & CELL_TEXT);
    }
    for (std::size_t i = 1; i < drawing.words.size(); ++i) {
      const drawn::Word &word = drawing.words[i - 1], &next = drawing.words[i];
      // Neighbours in the list may belong to different lines, and then there is no gap to look at.
      if (word.line != next.line || !in_text(word.line)) continue;
      ++spaces;
      spaces_open += !(bits((word.box.right + next.box.left) / 2, (word.box.top + word.box.bottom) / 2) & CELL_SPREAD);
    }
    for (const drawn::Zone& zone : drawing.zones) {
      if (zone.kind != drawn::ZoneKind::picture) continue;
      const tagRECT& box = zone.box;
      // Leaves out two cells along each edge, so that text reaching in from beside the picture is
      // not counted, then samples once per cell.
      for (i32 y = box.top + 2 * CELL_SIZE; y < box.bottom - 2 * CELL_SIZE; y += CELL_SIZE)
        for (i32 x = box.left + 2 * CELL_SIZE; x < box.right - 2 * CELL_SIZE; x += CELL_SIZE) {
          ++picture;
          text_in_picture += (bits(x, y) & (CELL_TEXT | CELL_SPREAD)) != 0;
        }
    }
  }
};

TEST(TextSpreading, JoinsTheTextOfAPageAndLeavesItsPictures) {
  const drawn::Scan scans[] = {{.dpi = 150}, {.dpi = 300, .specks = 0.01}, {.dpi = 300, .skew = 2}, {.dpi = 600}};
  for (i32 columns = 1; columns <= 4; ++columns) {
    const drawn::Scan& scan = scans[columns - 1];
    const DrawnPageCells page(drawn::draw(drawn::columns_page(columns), scan));
    // The lower bounds make sure that there is enough to measure: of 1501 letters, for example, at
    // most 15 may be missed.
    EXPECT_GT(page.letters, 1500);
    EXPECT_LT(page.letters_missed, page.letters * 0.01) << columns;
    EXPECT_GT(page.spaces, 300);
    EXPECT_LT(page.spaces_open, page.spaces * 0.01) << columns;
    EXPECT_GT(page.picture, 1000);
    EXPECT_LT(page.text_in_picture, page.picture * 0.1) << columns;
  }
}

}  // namespace
}  // namespace zenk
