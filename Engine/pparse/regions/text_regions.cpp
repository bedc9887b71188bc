/*
 * Finds the text in the parsed region and hands it the clumps that lie there. A region that is
 * surely text takes them itself, a sure table gets one text child of its own shape, and others are
 * searched for areas in the cell map, after column cuts unless the tree is ready. All these ways
 * share the map and keep one order: the direction bits are cleared, clumps are gathered, and then
 * the accepted text is written back into the cells, by the evidence that gathering has set.
 */
#include "Engine/pparse/regions/text_regions.h"

#include <algorithm>
#include <memory>
#include <utility>
#include <vector>

#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/zone_part.h"
#include "Engine/pparse/columns/column_cuts.h"
#include "Engine/pparse/columns/u_shaped_areas.h"
#include "Engine/pparse/records/cell_areas.h"
#include "Engine/pparse/records/parse_views.h"
#include "Engine/pparse/regions/box_typing.h"
#include "Engine/pparse/regions/nontext_regions.h"
#include "Engine/pparse/regions/region_fixups.h"
#include "host/page/page.h"
#include "thresholds/page_parse_thresholds.h"

namespace zenk {

namespace {

constexpr u8 DIRECTIONS = CELL_HTEXT | CELL_VTEXT;
constexpr u8 TEXT_AREA = CELL_MAYBE | CELL_SPREAD;

// The nearest region above, past nodes of other kinds; null at the top.
const POLY_REGN* region_above(const POLY_REGN& region) {
  const POLY_BASE* above = region.parent;
  while (above && !as_region(above)) above = above->parent;
  return as_region(above);
}

// A tagged PDF tells its texts by itself, unless a zone asks for them.
bool is_left_to_tags(const StageContext& stage) {
  constexpr TAGGED_PDF_INFO TAGS_COUNT = 2;
  const CPage* page = stage.job.image.get_cpage();
  if (!page || page->GetTaggedPdfInfo() != TAGS_COUNT) return false;
  const POLY_REGN* region = &stage.region;
  // The nearest region that is decided or comes from tags gives the answer. An undecided region
  // below a tagged one with STATE_NO is left to the tags, but a STATE_YES in between keeps it
  // here.
  while (region->text_state == STATE_UNDECIDED && !region_test_flags(*region, POLY_REGN::FROM_TAGS)) {
    const POLY_REGN* above = region_above(*region);
    if (!above) return false;
    region = above;
  }
  return region->text_state == STATE_NO;
}

// --- Cells ---

void fill_region_spread(const POLY_REGN& region, CellMap& map) {
  for (const CELL_RUN& run : polygon_cells(map, region))
    for (i32 x = run.x0; x < run.x1; ++x) map.row(run.y)[x] |= CELL_SPREAD;
}
void fill_region_htext(const POLY_REGN& region, CellMap& map) {
  for (const CELL_RUN& run : polygon_cells(map, region))
    for (i32 x = run.x0; x < run.x1; ++x) {
      u8& cell = map.row(run.y)[x];
      cell = static_cast<u8>((cell & ~CELL_MAYBE) | CELL_HTEXT | CELL_SPREAD);
    }
}
// Only text with much evidence tells rule lines from drawings.
void fill_region(const POLY_REGN& region, CellMap& map) {
  constexpr i32 MUCH_TEXT = 750;
  (region.textline > MUCH_TEXT ? fill_region_htext : fill_region_spread)(region, map);
}

// --- Cuts ---

// Vertical text is mended in a turned copy of its cells.
void cleanup_u_shapes(TTBK_INFO& maps, DLIST<ZONE_PART>& cuts, bool vertical_text, std::vector<CUT_RUN>& runs) {
  constexpr u8 MASK = CELL_TEXT | TEXT_AREA;
  CellMap& map = maps.cells;
  if (!vertical_text) return u_shape_pass(map, maps.levels, MASK, cuts, runs);

  // Vertical cells move to a map of their own, so that neither pass takes text of the other
  // direction for its own. They keep CELL_VTEXT in the first map.
  CellMap upright(map.width(), map.height(), map.origin());
  for (std::size_t i = 0; i < map.cells().size(); ++i) {
    u8& cell = map.cells()[i];
    if (!(cell & CELL_VTEXT)) continue;
    upright.cells()[i] = cell & MASK;
    cell = static_cast<u8>(cell & ~MASK);
  }
  u_shape_pass(map, maps.levels, MASK, cuts, runs);

  CellMap turned = rotate_map_left(upright);
  const I2COORD extent{static_cast<i16>(map.width()), static_cast<i16>(map.height())};
  const I2COORD turned_extent{extent.y, extent.x};
  // These runs are in turned coordinates, so they do not join `runs`, which are only for display.
  std::vector<CUT_RUN> turned_runs;
  for (ZONE_PART* cut : cuts) zone_part_rotate_left(*cut, extent);
  u_shape_pass(turned, rotate_map_left(maps.levels), MASK, cuts, turned_runs);
  // The way back needs the size of the turned map: for a map of 200 by 300 cells that is 300 by
  // 200.
  for (ZONE_PART* cut : cuts) zone_part_rotate_right(*cut, turned_extent);

  upright = rotate_map_right(turned);
  for (std::size_t i = 0; i < map.cells().size(); ++i) {
    u8& cell = map.cells()[i];
    cell |= upright.cells()[i];
    // A cell that has lost its text in both passes must not keep its direction.
    if (!(cell & MASK)) cell = static_cast<u8>(cell & ~CELL_VTEXT);
  }
}

// From cells of the map to pixels of the page.
void scale_cut(ZONE_PART& cut, I2COORD origin) {
  const auto scale = [origin](F4COORD& p) {
    p = {p.x * CELL_SIZE + static_cast<f32>(origin.x), p.y * CELL_SIZE + static_cast<f32>(origin.y)};
  };
  // Only the points are moved by the origin; thickness and length are just scaled.
  scale(cut.p1);
  scale(cut.p2);
  cut.thickness *= CELL_SIZE;
  cut.length *= CELL_SIZE;
}

// Takes CELL_SPREAD from the lanes between columns, and mends what winds around other text.
void cut_columns(StageContext& stage, POLY_LIST& regions) {
  const ParseJob& job = stage.job;
  TTBK_INFO& maps = stage.maps;
  const POLY_REGN* outermost = &stage.region;
  while (const POLY_REGN* above = region_above(*outermost)) outermost = above;
  // Sure text, here or in the outermost region, is not to be split into columns.
  const bool is_one_column = stage.region.text_state == STATE_YES || outermost->text_state == STATE_YES;
  const CUT_OPTIONS options{.vertical_cuts = !is_one_column, .flags = job.flags};

  OWNED_DLIST<ZONE_PART> cuts;
  // Looked up before the cuts change the cells, and used for both steps that treat vertical text.
  const bool has_vertical_text = std::ranges::any_of(maps.cells.cells(), [](u8 cell) { return cell & CELL_VTEXT; });
  cut_region_columns(maps.cells, maps.levels, regions, cuts, options);
  if (has_vertical_text) cut_vertical_text_columns(maps.cells, maps.levels, regions, cuts, options);
  if (pparse_display_colcuts) show_colcuts(cuts, maps.cells.origin());
  if (zenk_show_page) show_map_cells("Columns cut", maps.cells);

  std::vector<CUT_RUN> runs;
  cleanup_u_shapes(maps, cuts, has_vertical_text, runs);
  if (pparse_display_cuts) show_cuts(runs, maps.cells.origin());

  // Until here the cuts are in cells, as the mending and the display expect. Scaling comes before
  // the older cuts join the list, which would otherwise be scaled again.
  for (ZONE_PART* cut : cuts) scale_cut(*cut, maps.cells.origin());
  // The older cuts go behind the new ones, and then the whole list goes back to the region.
  cuts.append_list(stage.region.column_cuts);
  stage.region.column_cuts.append_list(cuts);
}

// A text region for each area that holds clumps.
void find_text_areas(StageContext& stage) {
  POLY_REGN& parent = stage.region;
  CellMap& map = stage.maps.cells;
  POLY_LIST regions;
  // The first areas serve the column cuts. These change the cells, so the areas are formed again
  // below.
  if (!stage.job.tree_ready) {
    regions_from_map(map, true, regions);
    cut_columns(stage, regions);
  }
  regions_from_map(map, false, regions);
  clear_map_bits(map, DIRECTIONS);
  // The largest area picks first; clumps it takes are gone for the smaller ones.
  regions.sort(poly_compare_abs_area_desc);
  PICKING_GRID<CLUMP> clumps(parent.clumps);
  while (POLY_BASE* node = regions.front()) {
    if (stage.job.cancelled()) return;
    POLY_REGN& text = *as_region(node);
    regions.unlink(node);
    // Tests whether there is a result, not its value: a `textline` of 0 still makes a text region.
    if (gather_region_clumps(clumps, text, false)) {
      // Clipped before it is filled, so that no cells beyond the parent's right or bottom edge are
      // marked.
      clip_region_polygon(text, parent.box);
      poly_add_child(parent, node);
      fill_region(text, map);
    } else {
      delete node;
    }
  }
}

}  // namespace

void Decolumn_text_regions(StageContext& stage) {
  if (is_left_to_tags(stage)) return;
  POLY_REGN& region = stage.region;
  CellMap& map = stage.maps.cells;
  const bool is_sure = region.text_state == STATE_YES;
  if (is_sure && region.type == TEXT_REGN) {
    clear_map_bits(map, DIRECTIONS);
    // Takes the clumps even if they are all specks, since the region is text in any case.
    gather_region_clumps(region.clumps, region, true);
    fill_region(region, map);
    // Replaces what gathering has set: here the balance of the region decides.
    region_set_flags(region, POLY_REGN::INVERSE, region_inverse_balance(region) > 0);
  } else if (is_sure && region.type == TABLE_REGN && region.table_state == STATE_YES) {
    clear_map_bits(map, DIRECTIONS);
    auto text = std::make_unique<POLY_REGN>();
    region_copy(*text, region);
    // Must follow the copy, which brings the table's type along.
    text->type = TEXT_REGN;
    // The copy ends here, and the clumps are back with the table.
    if (!gather_region_clumps(region.clumps, *text, false)) return;
    fill_region(*text, map);
    // From here the tree owns the text.
    poly_add_child(region, text.release());
  } else if (region.text_state != STATE_NO) {
    find_text_areas(stage);
  }
}

}  // namespace zenk
