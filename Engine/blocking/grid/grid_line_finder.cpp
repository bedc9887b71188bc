/*
 * Runs the grid studies of a page from start to finish. One path pools the clumps of all regions
 * on a single grid, finds rules, margins and bars there, and hands the clumps back. The other
 * gives each region a grid of its own, measures its letters and builds its text lines in two
 * rounds. Clumps move between lists and grid cells, so each path ends by emptying the grid into
 * lists again. The order of calls matters, because later steps read heights, marks and counts that
 * earlier ones leave in the grid.
 */
#include "Engine/blocking/grid/grid_line_finder.h"

#include <cmath>
#include <unordered_map>

#include "Engine/blocking/grid/grid_gutters.h"
#include "Engine/blocking/grid/grid_line_assignment.h"
#include "Engine/blocking/grid/grid_margins.h"
#include "Engine/blocking/grid/grid_rules.h"
#include "Engine/blocking/lines/line_fit.h"
#include "Engine/blocking/records/region_blocking.h"
#include "host/base/threshold.h"

namespace zenk {

void GridLineFinder(std::span<POLY_REGN* const> regions, GRID_RESULT_LISTS& found, i32 x_resolution, ParseView* view) {
  if (regions.empty()) return;
  I2BOX area;
  DLIST<CLUMP> clumps;
  std::unordered_map<const CLUMP*, POLY_REGN*> homes;
  for (POLY_REGN* region : regions) {
    area |= region->box;
    // The owner is noted before append_list hands the clumps over, as the pooled list no longer
    // tells which region a clump came from. At the end homes.at() looks each one up by address, so
    // no step in between may bring a new clump into the pool.
    for (const CLUMP* clump : region->clumps) homes.emplace(clump, region);
    clumps.append_list(region->clumps);
  }

  LINE_GRID grid(area, x_resolution);
  line_grid_fill(grid, clumps);
  line_grid_remove_crowded(grid);
  // Drawn rules are marked before dotted cells, since a cell that already has a rule is not tested
  // for dots. The rule rows are then chained from both sorts of mark.
  line_grid_mark_rules(grid, regions);
  line_grid_mark_dotted_cells(grid);
  line_grid_build_rule_rows(grid);
  line_grid_claim_rule_rows(grid);
  line_grid_attach_small(grid);
  // With 100 attached, 10 pieces and 50 letters, 90 > 60 makes the text loose. This must be
  // settled before the margins are marked, because MarginMarker picks its gap limits by it.
  grid.loose_text = grid.attached_count - grid.piece_count > grid.piece_count + grid.letter_count;

  line_grid_mark_margins(grid);
  for (const ALIGNMENT_KIND kind : {LEFT_MARGINS, RIGHT_MARGINS, GAP_LINES})
    line_grid_build_alignments(grid, kind, found);
  // Each build starts again from slope 0, so the slope shared by the lines of all three kinds is
  // worked out only when the last one is done.
  line_grid_common_slope(grid, found);
  if (line_grid_find_pitch(grid, found)) line_grid_prune_margins(found);
  line_grid_find_bars(grid, found);
  line_grid_pair_margins(grid, found);
  if (view) line_grid_display(grid, found, *view);

  line_grid_return_clumps(grid, clumps);
  while (CLUMP* clump = clumps.pop_front()) homes.at(clump)->clumps.append_at_end(clump);
}

void line_grid_display(const LINE_GRID& grid, const GRID_RESULT_LISTS& found, ParseView& view) {
  constexpr ViewColour FRAMES[] = {ViewColour::pink, ViewColour::grey, ViewColour::yellow, ViewColour::cyan};
  constexpr ViewColour LINES[] = {ViewColour::none, ViewColour::blue, ViewColour::green, ViewColour::orange,
                                  ViewColour::red};
  for (const GRID_CELL& cell : grid.cells)
    for (int list = 0; list < CELL_LISTS; ++list)
      for (const CLUMP* clump : (*cell.clumps)[list])
        if (!is_grid_piece(*clump))
          view.rectangle({clump->box.x0, clump->band_top, clump->box.x1, clump->band_bottom}, FRAMES[list]);
  const auto at = [](f64 x, f64 y) { return I2COORD{clamp_i16(std::lround(x)), clamp_i16(std::lround(y))}; };
  for (i32 row = 0; row < grid.rows; ++row)
    for (i32 column = 0; column < grid.columns; ++column) {
      const GRID_CELL& cell = line_grid_cell_at(grid, column, row);
      const i32 x = line_grid_x_of_col(grid, column), y = line_grid_y_of_row(grid, row);
      if (cell.rule_y >= 0) view.line(at(x, cell.rule_y), at(x + GRID_CELL_SIZE, cell.rule_y), ViewColour::brown);
      for (const ALIGNMENT_KIND kind : {LEFT_MARGINS, RIGHT_MARGINS})
        if (const i32 mark = cell.marks[kind - 1].x; mark >= 0)
          view.line(at(mark, y), at(mark, y + GRID_CELL_SIZE), LINES[kind]);
    }
  for (const auto& rule : grid.rule_rows)
    if (rule)
      view.line(at(rule->start, rule->slope * rule->start + rule->offset),
                at(rule->end, rule->slope * rule->end + rule->offset), ViewColour::violet);
  // These lines run down the page and give x for a y: start and end are heights. Three strokes
  // side by side make them stand out from the marks of single cells.
  for (const ALIGNMENT_KIND kind : {GAP_LINES, LEFT_MARGINS, RIGHT_MARGINS, VERTICAL_BARS})
    for (const LSQ_ROW* line : found[kind])
      for (const i32 beside : {0, 1, 2})
        view.line(at(line->slope * line->start + line->offset + beside, line->start),
                  at(line->slope * line->end + line->offset + beside, line->end), LINES[kind]);
}

void grid_filter_clumps(std::span<POLY_REGN* const> regions, i32 x_resolution) {
  // A grid for each region keeps large print in one from shifting the heights measured in another.
  for (POLY_REGN* region : regions) {
    BK_REGN& text = make_blocking_record(*region);
    LINE_GRID grid(region->box, x_resolution);
    text.med_size = line_grid_fill(grid, region->clumps);
    text.min_size = grid.small_height;
    line_grid_attach_small(grid);
    line_grid_return_clumps(grid, region->clumps);
  }
}

// --- Lines on the grid ---

f64 grid_make_lines(std::span<POLY_REGN* const> regions, i32 x_resolution) {
  struct REGION_GRID {
    POLY_REGN* region;
    std::unique_ptr<LINE_GRID> grid;
    GRID_SKEW skew;
  };
  std::vector<REGION_GRID> grids;
  f64 sum = 0, all = 0;
  for (POLY_REGN* region : regions) {
    BK_REGN& text = make_blocking_record(*region);
    const I2BOX box = region->box;
    auto grid = std::make_unique<LINE_GRID>(box, x_resolution);
    text.left_x = box.x0;
    text.med_size = line_grid_fill(*grid, region->clumps);
    text.min_size = grid->small_height;
    line_grid_attach_small(*grid);
    const GRID_SKEW skew = grid_assign_first(*grid);
    sum += static_cast<f64>(skew.weight) * skew.slope, all += skew.weight;
    grids.push_back({region, std::move(grid), skew});
  }
  // Weights 30 and 10 with slopes 0.01 and 0.03 give 0.6 / 40 = 0.015. This needs the first round
  // of all regions, which is why the grids are kept until the second.
  const f64 page_skew = all > 0 ? sum / all : 0;
  for (const REGION_GRID& entry : grids) {
    POLY_REGN& region = *entry.region;
    LINE_GRID& grid = *entry.grid;
    BK_REGN& text = *blocking_of(region);
    // A region whose first round gave no weight has no slope of its own and borrows the page's.
    text.skew = entry.skew.weight > 0 ? entry.skew.slope : page_skew;
    grid_set_skew(grid, text.skew);
    text.grid_split = static_cast<u32>(grid_split_merge(grid));
    grid_assign_second(grid, text.skew);
    if (ParseView* view = zenk_show_page ? show_parse_image_window("Line grid") : nullptr)
      display_line_grid(grid, *view);
    // Popping hands each line over from its row to the region. A line left without clumps is
    // deleted here, as nothing else would own it.
    for (const auto& row : grid.row_lines)
      while (LINE_REC* record = row ? row->lines.pop_front() : nullptr) {
        BK_LINE& line = blocking_of(*record);
        record->region = &region;
        bk_line_drop_empty_clumps(line);
        if (line.clumps.empty()) {
          delete record;
          continue;
        }
        bk_line_fit(line, text.min_size);
        // Sloping lines are comparable only at one x, so all take their heights at the region's
        // left edge, wherever they begin.
        line.top = line.top_at(text.left_x), line.bottom = line.bottom_at(text.left_x);
        region.lines.append_at_end(record);
      }
    line_grid_return_clumps(grid, region.reference_clumps);  // what no line has taken
    bk_regn_line_stats(text, region);
  }
  return page_skew;
}

void display_line_grid(const LINE_GRID& grid, ParseView& view) {
  constexpr ViewColour COLOURS[] = {ViewColour::orange, ViewColour::violet, ViewColour::cyan, ViewColour::pink};
  std::size_t number = 0;
  for (const auto& row : grid.row_lines) {
    if (!row) continue;
    for (const LINE_REC* record : row->lines) {
      const BK_LINE& line = blocking_of(*record);
      // The number runs on across rows, so two lines drawn in succession never share a colour.
      const ViewColour colour = COLOURS[number++ % std::size(COLOURS)];
      for (const CLUMP* clump : line.clumps) view.rectangle(clump->box, colour);
      const auto end = [&line](i32 x) { return I2COORD{clamp_i16(x), clamp_i16(std::lround(line.bottom_at(x)))}; };
      view.line(end(line.left), end(line.right), ViewColour::green);
    }
  }
  for (const GRID_CELL& cell : grid.cells)
    for (const DLIST<CLUMP>& clumps : *cell.clumps)
      for (const CLUMP* clump : clumps) view.rectangle(clump->box, ViewColour::red);
}

}  // namespace zenk
