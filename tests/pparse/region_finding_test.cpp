// Regions from hand-painted cell maps: each test paints what the stages before would have left.
#include <gtest/gtest.h>

#include "Core/ocrclass/records/zone_part.h"
#include "Engine/pparse/regions/box_typing.h"
#include "Engine/pparse/regions/line_judging.h"
#include "Engine/pparse/regions/nontext_regions.h"
#include "Engine/pparse/regions/region_statistics.h"
#include "Engine/pparse/regions/text_regions.h"
#include "tests/core/boxed_clumps.h"

namespace zenk {
namespace {

// Fixture for the stages that turn a cell map and clumps into regions. Tests paint cells and add
// clumps, run one stage on stage_, then look at the children of region() and at the clumps it
// kept.
class RegionFinding : public testing::Test {
 protected:
  RegionFinding() {
    engine_state().allow();
    page_.allocate(1200, 800, 1, 300, 300);
  }

  // All boxes are pixels; cells are whole when they start and end at multiples of 8.
  void paint(const I2BOX& box, u8 bits) {
    // Division drops the part cells at the right and bottom: rows 400 to 404 give 50 to 50 and
    // paint nothing. Thin lines therefore need paint_outline_cells.
    for (i32 y = box.y0 / CELL_SIZE; y < box.y1 / CELL_SIZE; ++y)
      for (i32 x = box.x0 / CELL_SIZE; x < box.x1 / CELL_SIZE; ++x) map().add(x, y, bits);
  }
  CLUMP& add_clump(const I2BOX& box, i32 line_score) {
    CLUMP& clump = content_.add(box);
    clump.line_score = static_cast<i16>(line_score);
    return clump;
  }
  // An outline that no clump has.
  POLY_BASE& add_loose_outline(const I2BOX& box, int shape_class) {
    // The new clump is last in the list, so it can be unlinked and deleted while its outline stays
    // a child of the region. The flag is cleared because no clump holds the outline any more.
    POLY_STEP* outline = content_.add(box).outlines.front();
    CLUMP* clump = region().clumps.back();
    region().clumps.unlink(clump);
    delete clump;
    poly_set_flag(*outline, POLY_CLUMP, false);
    poly_set_shape_class(*outline, shape_class);
    return *outline;
  }
  CellMap& map() { return stage_.maps.cells; }
  POLY_REGN& region() { return content_.region; }
  // Looks at direct children only and keeps their order, which the tests rely on when they index
  // the result.
  std::vector<POLY_REGN*> regions(REGION_TYPE type) {
    std::vector<POLY_REGN*> found;
    for (POLY_BASE* node : region().children)
      if (POLY_REGN* child = as_region(node); child && child->type == type) found.push_back(child);
    return found;
  }

  // Members are built in this order, and each later one uses those above it, so they must not be
  // rearranged. The sizes of the page and of the content have to agree as well.
  PIXELS page_;
  BOXED_CLUMPS content_{{}, 1200, 800};
  ParseJob job_{.image = page_, .tree = content_.tree};
  StageContext stage_{job_, content_.region};
};

// --- Text ---

TEST_F(RegionFinding, EachTextAreaTakesItsClumps) {
  // Two columns, a rule that parts the second, and an area with nothing but dust.
  paint({80, 80, 400, 720}, CELL_SPREAD | CELL_HTEXT);
  paint({480, 80, 800, 400}, CELL_SPREAD | CELL_HTEXT);
  // One row of cells cuts the second column at y = 240, so its upper and lower parts become
  // separate regions.
  paint({480, 240, 800, 248}, CELL_SEPARATOR);
  paint({960, 80, 1040, 160}, CELL_MAYBE);
  // The rows run from 90 to 690 in steps of 40, which is 16 rows with two clumps each: the 32
  // counted below.
  for (i32 y = 90; y < 700; y += 40)
    for (const i32 x : {90, 380}) add_clump({x, y, x + 20, y + 25}, 30);
  CLUMP& upper = add_clump({500, 100, 520, 125}, 5);
  CLUMP& lower = add_clump({500, 300, 520, 325}, 5);
  // The area is horizontal text, so the stage has to take this flag off again.
  clump_set_flags(lower, CLUMP::VERTICAL);
  add_clump({1000, 100, 1003, 103}, 0);
  // Between x = 800 and 960 no cell is painted, so no area can claim this clump.
  CLUMP& outside = add_clump({900, 600, 920, 625}, 0);

  Decolumn_text_regions(stage_);
  const std::vector<POLY_REGN*> texts = regions(TEXT_REGN);
  ASSERT_EQ(texts.size(), 3u);
  EXPECT_EQ(texts[0]->clumps.size(), 32);
  EXPECT_EQ(texts[0]->children.size(), 32);
  // A region's textline is the sum of its clumps' line scores, here 960.
  EXPECT_EQ(texts[0]->textline, 32 * 30);
  EXPECT_EQ(texts[1]->clumps.front(), &upper);
  EXPECT_EQ(texts[2]->clumps.front(), &lower);
  EXPECT_FALSE(clump_test_flags(lower, CLUMP::VERTICAL));
  EXPECT_EQ(lower.band_bottom, 325);
  // Dust and what lies in no area stay behind.
  EXPECT_EQ(region().clumps.size(), 2);
  // The clump outside comes before the dust although it was added after it.
  EXPECT_EQ(region().clumps.front(), &outside);
  // Three new text regions, plus the outlines of the two clumps that stayed behind.
  EXPECT_EQ(region().children.size(), 3 + 2);
  // Much text is marked as such for the stages behind.
  EXPECT_EQ(map().at(20, 20), CELL_SPREAD | CELL_HTEXT);
  // Cell 70, 20 lies at pixel 560, 160 in the upper part of the second column. With a score of
  // just 5 that part loses CELL_HTEXT, while the first column with 960 keeps it.
  EXPECT_EQ(map().at(70, 20), CELL_SPREAD);
}

TEST_F(RegionFinding, ATextZoneKeepsAllItsClumps) {
  // The region is already known to be text, so no child regions are made: the clumps stay in it,
  // the inverse one included, and the scores 3 and 4 add up to 7.
  region().type = TEXT_REGN;
  region().text_state = STATE_YES;
  add_clump({90, 90, 110, 115}, 3);
  poly_set_flag(*add_clump({300, 90, 320, 115}, 4).outlines.front(), POLY_INVERSE);
  Decolumn_text_regions(stage_);
  EXPECT_EQ(region().clumps.size(), 2);
  EXPECT_EQ(region().children.size(), 2);
  EXPECT_EQ(region().textline, 7);
  // Cell 3, 3 lies at pixel 24, away from both clumps, so the zone is marked beyond its letters.
  EXPECT_EQ(map().at(3, 3), CELL_SPREAD);
}

// --- Everything else ---

TEST_F(RegionFinding, AreasThatStandApartBecomeRegions) {
  // A picture of many pieces, and a second one that a thin bridge joins to it.
  const I2BOX upper{80, 80, 480, 320}, lower{80, 400, 480, 720};
  for (const I2BOX& box : {upper, lower}) {
    paint(box, CELL_GRAPHIC);
    // The loops lay 6 rows of 10 pieces in the upper picture and 8 rows of 10 in the lower, none
    // reaching past the painted cells.
    for (i32 y = box.y0 + 8; y < box.y1 - 30; y += 40)
      for (i32 x = box.x0 + 8; x < box.x1 - 30; x += 40) add_clump({x, y, x + 30, y + 30}, -50);
  }
  // The bridge is a single cell wide and fills the 80 rows between the pictures. It carries
  // CELL_VTEXT, the bit that gap bridging leaves, and must not make one region of the two.
  paint({200, 320, 208, 400}, CELL_VTEXT);
  // A speck of ink is no region.
  paint({800, 80, 816, 96}, CELL_NOISE);
  CLUMP& speck = add_clump({802, 82, 810, 90}, -50);

  find_nontext_regions(stage_);
  const std::vector<POLY_REGN*> pictures = regions(PICTURE_REGN);
  ASSERT_EQ(pictures.size(), 2u);
  // The lower picture comes first in the children.
  EXPECT_EQ(pictures[0]->box, lower);
  EXPECT_EQ(pictures[1]->box, upper);
  // Each piece has one outline, so equal counts show that clumps and outlines moved together.
  EXPECT_EQ(pictures[0]->clumps.size(), pictures[0]->children.size());
  ASSERT_EQ(region().clumps.size(), 1);
  EXPECT_EQ(region().clumps.front(), &speck);
  EXPECT_EQ(speck.outlines.front()->parent, &region());
  // Two pictures and the outline of the speck.
  EXPECT_EQ(region().children.size(), 3);
}

// Where a PDF tells its letters, a line below a picture belongs to it, unless it is the first of a column.
TEST_F(RegionFinding, CaptionsOfAPdfJoinTheirPicture) {
  job_.textual_pdf = true;
  const I2BOX picture{80, 80, 480, 320};
  paint(picture, CELL_GRAPHIC);
  add_clump({90, 90, 470, 310}, -50);
  const auto add_text = [this](const I2BOX& box) {
    // The region owns the text once it is added. The returned pointer is read after the stage has
    // run, so the stage may move or retype the node but not delete it.
    auto* text = new POLY_REGN;
    text->type = TEXT_REGN;
    vect_set_box(*text, box);
    poly_add_child(region(), text);
    return text;
  };
  // The caption starts 15 pixels below the picture and lies within its width. The picture then
  // grows down to the caption's end at 365.
  const POLY_REGN* caption = add_text({100, 335, 460, 365});
  // This line stands to the right of the picture and has more text 10 pixels below it, which makes
  // it the head of a column and keeps it text.
  const POLY_REGN* column = add_text({500, 100, 600, 125});
  add_text({500, 135, 600, 400});
  find_nontext_regions(stage_);
  const std::vector<POLY_REGN*> pictures = regions(PICTURE_REGN);
  ASSERT_EQ(pictures.size(), 1u);
  EXPECT_EQ(pictures[0]->box, I2BOX(80, 80, 480, 365));
  EXPECT_EQ(caption->type, CONT_GR_REGN);
  EXPECT_EQ(caption->parent, pictures[0]);
  EXPECT_EQ(column->type, TEXT_REGN);
}

TEST_F(RegionFinding, GapsAreBridgedUpToTheirLimit) {
  // Text between two non-text cells blocks the bridge, while a cell near horizontal text is
  // crossed and keeps its bit (h becomes w). A cell with both bits ends a gap: in "n...b..n" the
  // two cells to its right are filled but the three to its left are not. The last two rows differ
  // by one empty cell and pin the longest gap allowed.
  struct CASE {
    const char* row;
    const char* bridged;
  };
  // n non-text, t text, b both, h near horizontal text, v bridged.
  for (const auto& [row, bridged] :
       {CASE{"n..n.n", "nvvnvn"}, CASE{"n..t..n", "n..t..n"}, CASE{"n.h.n", "nvwvn"}, CASE{"n...b..n", "n...bvvn"},
        CASE{"n..................n", "nvvvvvvvvvvvvvvvvvvn"}, CASE{"n...................n", "n...................n"}}) {
    const auto map_of = [](std::string_view cells) {
      // One row high, so these cases test gaps along a row.
      CellMap map(static_cast<i32>(cells.size()), 1);
      for (i32 x = 0; x < map.width(); ++x) {
        const char c = cells[x];
        map.row(0)[x] = c == 'n'   ? CELL_GRAPHIC
                        : c == 't' ? CELL_TEXT
                        : c == 'b' ? CELL_GRAPHIC | CELL_TEXT
                        : c == 'h' ? CELL_HTEXT
                        : c == 'v' ? CELL_VTEXT
                        : c == 'w' ? CELL_VTEXT | CELL_HTEXT
                                   : 0;
      }
      return map;
    };
    CellMap map = map_of(row);
    bridge_nontext_gaps(map);
    EXPECT_EQ(map, map_of(bridged)) << row;
  }
}

// --- Lines ---

TEST_F(RegionFinding, LinesWithoutTextAreDrawn) {
  struct CASE {
    const char* what;
    u32 kind;
    I2BOX line;
    I2BOX text;
    u8 text_bits;
    u32 result;
  };
  // The rule is 600 long and the upright 400, both 4 thick. Text beside a line decides its fate:
  // 40 pixels of text along the 600 are too few to keep the rule, while text along its full length
  // keeps it.
  const I2BOX rule{200, 400, 800, 404}, upright{600, 200, 604, 600}, none;
  for (const CASE& c : {
           CASE{"a rule below text", PART_HORIZONTAL, rule, {200, 360, 800, 384}, CELL_HTEXT, PART_HORIZONTAL},
           CASE{"a rule by itself", PART_HORIZONTAL, rule, none, 0, PART_GRID_HORIZONTAL},
           CASE{"the same at the page's edge", PART_HORIZONTAL, {200, 40, 800, 44}, none, 0, PART_HORIZONTAL},
           CASE{"a rule with little text",
                PART_HORIZONTAL,
                rule,
                {200, 360, 240, 384},
                CELL_HTEXT,
                PART_GRID_HORIZONTAL},
           CASE{"a rule between columns", PART_VERTICAL, upright, {620, 200, 800, 600}, CELL_HTEXT, PART_VERTICAL},
           CASE{"an upright by itself", PART_VERTICAL, upright, none, 0, PART_GRID_VERTICAL},
           CASE{
               "a grid's line with text", PART_GRID_VERTICAL, upright, {620, 200, 800, 600}, CELL_HTEXT, PART_VERTICAL},
           CASE{"a frame", PART_FRAME_HORIZONTAL, rule, none, 0, PART_FRAME_HORIZONTAL},
           CASE{"an underline", PART_UNDERLINE, rule, {200, 384, 800, 400}, CELL_TEXT, PART_UNDERLINE},
           CASE{"a line below half a line of text",
                PART_UNDERLINE,
                rule,
                {200, 384, 480, 400},
                CELL_TEXT | CELL_HTEXT,
                PART_HORIZONTAL},
       }) {
    // The cases share one fixture, so the map and the list of lines must be emptied before each.
    clear_map_bits(map(), 0xff);
    region().rule_parts.delete_all();
    auto* part = new ZONE_PART;
    part->box = c.line;
    const bool is_upright = c.line.height() > c.line.width();
    // The ends follow the top edge of a rule or the left edge of an upright, not the middle.
    part->p1 = {static_cast<f32>(c.line.x0), static_cast<f32>(c.line.y0)};
    part->p2 = {static_cast<f32>(is_upright ? c.line.x0 : c.line.x1),
                static_cast<f32>(is_upright ? c.line.y1 : c.line.y0)};
    part->kind = c.kind;
    // The outline's shape class starts out equal to the part's kind, and the stage has to change
    // both together.
    POLY_BASE& outline = add_loose_outline(c.line, static_cast<int>(c.kind));
    part->outlines = {as_outline(&outline)};
    region().rule_parts.append_at_end(part);
    const bool was_drawn = c.kind == PART_GRID_VERTICAL;
    // A grid line starts with drawn cells and the others with separator cells, so a changed
    // verdict must swap the bits in the map too. An upright of the grid with text beside it, for
    // example, goes from CELL_GRAPHIC to CELL_SEPARATOR.
    paint_outline_cells(*part->outlines[0], map(), was_drawn ? CELL_GRAPHIC : CELL_SEPARATOR, false);
    if (c.text_bits) paint(c.text, c.text_bits);

    judge_region_lines(stage_);
    EXPECT_EQ(part->kind, c.result) << c.what;
    EXPECT_EQ(outline.shape_class, c.result) << c.what;
    const bool is_drawn = c.result == PART_GRID_HORIZONTAL || c.result == PART_GRID_VERTICAL;
    // The mask leaves out the text bits that a case may have painted in the same cell.
    EXPECT_EQ(map().at(map().column_of(c.line.x0), map().row_of(c.line.y0)) & (CELL_SEPARATOR | CELL_GRAPHIC),
              is_drawn ? CELL_GRAPHIC : CELL_SEPARATOR)
        << c.what;
  }
}

// --- Boxes ---

TEST_F(RegionFinding, BoxesAreWhatTheyHold) {
  // The text sits at 100 to 400 across and 100 to 200 down. With the picture below it, a score of
  // 900 still gives a picture and 1100 gives a box. With the picture beside it, 1100 is not enough
  // to keep the box.
  struct CASE {
    const char* what;
    I2BOX picture;    // or none
    int shape_class;  // of the loose outline
    i32 textline;
    REGION_TYPE result;
  };
  for (const CASE& c : {
           CASE{"text", {}, 0, 1200, BOX_REGN},
           CASE{"a picture", {300, 100, 500, 300}, 0, 0, PICTURE_REGN},
           CASE{"a picture with some text above", {300, 300, 500, 500}, 0, 900, PICTURE_REGN},
           CASE{"a picture with much text above", {300, 300, 500, 500}, 0, 1100, BOX_REGN},
           CASE{"a picture with much text beside", {500, 100, 700, 300}, 0, 1100, PICTURE_REGN},
           CASE{"rules", {300, 100, 500, 300}, PART_HORIZONTAL, 0, GRAPHIC_REGN},
       }) {
    POLY_LIST tree;
    POLY_REGN& box = region_from_rect({80, 80, 1000, 700}, tree);
    box.type = BOX_REGN;
    if (!c.picture.is_empty()) {
      BOXED_CLUMPS drawn({c.picture});
      POLY_BASE* outline = drawn.region.children.front();
      // Unlinked so that the outline is not freed with the helper at the end of this block. The
      // box or the picture takes it over.
      drawn.region.children.unlink(outline);
      poly_set_shape_class(*outline, c.shape_class);
      // An outline with a shape class, such as a rule, hangs directly in the box. One without is
      // wrapped in a picture region first.
      if (c.shape_class) {
        poly_add_child(box, outline);
      } else {
        auto* picture = new POLY_REGN;
        picture->type = PICTURE_REGN;
        vect_set_box(*picture, c.picture);
        poly_add_child(*picture, outline);
        poly_add_child(box, picture);
      }
    }
    POLY_REGN* text = nullptr;
    if (c.textline > 0) {
      text = new POLY_REGN;
      text->type = TEXT_REGN;
      text->textline = c.textline;
      vect_set_box(*text, {100, 100, 400, 200});
      // Only a region that stays a box may take this flag over from its text, which the check
      // below compares with the resulting type.
      region_set_flags(*text, POLY_REGN::INVERSE);
      poly_add_child(box, text);
    }
    type_boxes(job_, box, 0);
    EXPECT_EQ(box.type, c.result) << c.what;
    EXPECT_EQ(region_test_flags(box, POLY_REGN::INVERSE), c.result == BOX_REGN) << c.what;
    if (text) {
      // Text in a box that became a picture or drawing is no longer a text region of its own but
      // content of the graphic.
      EXPECT_EQ(text->type, c.result == BOX_REGN ? TEXT_REGN : CONT_GR_REGN) << c.what;
    }
  }
}

}  // namespace
}  // namespace zenk
