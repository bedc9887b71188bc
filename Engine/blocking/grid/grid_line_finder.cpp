#include "Engine/blocking/grid/grid_line_finder.h"

#include <cmath>
#include <unordered_map>

#include "Engine/blocking/grid/grid_gutters.h"
#include "Engine/blocking/grid/grid_margins.h"
#include "Engine/blocking/grid/grid_rules.h"
#include "Engine/blocking/records/region_blocking.h"

namespace zenk {

void GridLineFinder(std::span<POLY_REGN* const> regions, GRID_RESULT_LISTS& found, i32 x_resolution, ParseView* view) {
  if (regions.empty()) return;
  I2BOX area;
  DLIST<CLUMP> clumps;
  std::unordered_map<const CLUMP*, POLY_REGN*> homes;
  for (POLY_REGN* region : regions) {
    area |= region->box;
    for (const CLUMP* clump : region->clumps) homes.emplace(clump, region);
    clumps.append_list(region->clumps);
  }

  LINE_GRID grid(area, x_resolution);
  line_grid_fill(grid, clumps);
  line_grid_remove_crowded(grid);
  line_grid_mark_rules(grid, regions);
  line_grid_mark_dotted_cells(grid);
  line_grid_build_rule_rows(grid);
  line_grid_claim_rule_rows(grid);
  line_grid_attach_small(grid);
  grid.loose_text = grid.attached_count - grid.piece_count > grid.piece_count + grid.letter_count;

  line_grid_mark_margins(grid);
  for (const ALIGNMENT_KIND kind : {LEFT_MARGINS, RIGHT_MARGINS, GAP_LINES})
    line_grid_build_alignments(grid, kind, found);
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
  for (const ALIGNMENT_KIND kind : {GAP_LINES, LEFT_MARGINS, RIGHT_MARGINS, VERTICAL_BARS})
    for (const LSQ_ROW* line : found[kind])
      for (const i32 beside : {0, 1, 2})
        view.line(at(line->slope * line->start + line->offset + beside, line->start),
                  at(line->slope * line->end + line->offset + beside, line->end), LINES[kind]);
}

void grid_filter_clumps(std::span<POLY_REGN* const> regions, i32 x_resolution) {
  for (POLY_REGN* region : regions) {
    BK_REGN& text = make_blocking_record(*region);
    LINE_GRID grid(region->box, x_resolution);
    text.med_size = line_grid_fill(grid, region->clumps);
    text.min_size = grid.small_height;
    line_grid_attach_small(grid);
    line_grid_return_clumps(grid, region->clumps);
  }
}

}  // namespace zenk
