#include "Engine/pparse/neighbours/neighbour_search.h"

#include <algorithm>

#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Engine/pparse/neighbours/clump_directions.h"
#include "Engine/pparse/neighbours/fragment_merging.h"
#include "Engine/pparse/neighbours/line_bodies.h"
#include "Engine/pparse/neighbours/line_body_checks.h"
#include "Engine/pparse/neighbours/neighbour_grid.h"
#include "Engine/pparse/neighbours/neighbour_views.h"
#include "Engine/pparse/neighbours/repeat_bands.h"
#include "Engine/pparse/neighbours/repeated_clumps.h"
#include "Engine/pparse/neighbours/rules_beside_text.h"
#include "Engine/pparse/neighbours/upright_lines.h"
#include "Engine/pparse/neighbours/worn_column_rules.h"
#include "Engine/pparse/neighbours/worn_runs.h"
#include "Engine/pparse/records/decomp_flags.h"
#include "thresholds/page_parse_thresholds.h"

namespace zenk {

namespace {

bool cancelled() { return engine_state().cancelled(); }

// Letters settle the lines; specks then take the score of what stands around them. False when the job is cancelled.
bool find_lines(DLIST<CLUMP>& clumps, NHOOD_GRAPH& graph, u32 flags) {
  nhood_insert_clumps(clumps, graph, flags);
  if (cancelled()) return false;
  nhood_strip_profile(graph);
  nhood_make_lines(graph);
  if (cancelled()) return false;
  nhood_check_lines(graph);
  if (cancelled()) return false;
  nhood_bucket_means(graph);
  nhood_reinsert_clumps(clumps, graph);
  if (cancelled()) return false;
  nhood_strip_profile(graph);
  nhood_make_lines(graph);
  return !cancelled();
}

// --- The turned search ---

I2BOX turned(const I2BOX& box) { return {box.y0, box.x0, box.y1, box.x1}; }

// A copy of the clump for the turned grid, where columns are lines. The link joins the two until one of them ends.
std::unique_ptr<CLUMP> make_twin(CLUMP& clump) {
  std::unique_ptr<CLUMP> twin = clump_copy(clump);
  twin->box = turned(clump.box);
  twin->outlines.push_back(clump.outlines.front());
  // Its outline is not turned, so its robust rows cannot be taken from it.
  twin->robust_top = twin->box.y0;
  twin->robust_bottom = twin->box.y1;
  auto* link = new NHOOD_LINK;
  link->clump = &clump;
  link->twin = twin.get();
  clump.neighbour_link = twin->neighbour_link = link;
  return twin;
}

// Fills the turned grid with twins, and finds the columns that they stand in. Specks have none and go back to the
// region.
void nhood_build_transposed(NHOOD_GRAPH& graph, NHOOD_GRAPH& columns, DLIST<CLUMP>& clumps, u32 flags) {
  OWNED_DLIST<CLUMP> twins;
  for (NHOOD_ENTRY& entry : graph.entries) {
    CLUMP& clump = *entry.clump;
    const bool became_line = !clump.outlines.empty() && !poly_test_flag(*clump.outlines.front(), POLY_CLUMP);
    if (!became_line && !is_speck(clump)) {
      twins.append_at_end(make_twin(clump).release());
      continue;
    }
    graph.clumps.unlink(&clump);
    entry.clump = nullptr;
    if (became_line) {
      delete &clump;
    } else {
      clump.nhood_mark = -1;
      clump_set_flags(clump, CLUMP::NO_DIRECTION);
      clumps.append_at_end(&clump);
    }
  }
  find_lines(twins, columns, flags);
}

// Where a link keeps what stands before and after its clump, along the lines of one of the grids.
struct LINK_ENDS {
  NHOOD_LINK *NHOOD_LINK::*before, *NHOOD_LINK::*after;
  i16 I2BOX::*free_lo, I2BOX::*free_hi;
};
constexpr LINK_ENDS IN_LINE{&NHOOD_LINK::left, &NHOOD_LINK::right, &I2BOX::x0, &I2BOX::x1};
constexpr LINK_ENDS IN_COLUMN{&NHOOD_LINK::up, &NHOOD_LINK::down, &I2BOX::y0, &I2BOX::y1};

void nhood_fill_links(const NHOOD_GRAPH& graph, const LINK_ENDS& ends) {
  for_each_clump(graph, [&](const CLUMP& clump) {
    NHOOD_LINK& link = *clump_link(clump);
    const SIDE_NEIGHBOURS sides = nhood_side_neighbours(graph, clump);
    link.*ends.before = sides.left ? clump_link(*sides.left) : nullptr;
    link.*ends.after = sides.right ? clump_link(*sides.right) : nullptr;
    constexpr SIDE_NEIGHBOURS NONE;
    link.free_box.*ends.free_lo = sides.lo == NONE.lo ? clump.box.x0 : clamp_i16(sides.lo);
    link.free_box.*ends.free_hi = sides.hi == NONE.hi ? clump.box.x1 : clamp_i16(sides.hi);
  });
}

// Tells vertical text from horizontal, with both grids filled. Whether there is any.
bool search_neighbourhood_transposed(POLY_REGN& region, NHOOD_GRAPH& graph, const NHOOD_OPTIONS& options, u32 flags) {
  NHOOD_GRAPH columns(turned(region.box), graph.dpi, options.weak_peaks, flags);
  nhood_build_transposed(graph, columns, region.clumps, flags);
  if (cancelled()) return false;
  nhood_fill_links(graph, IN_LINE);
  nhood_fill_links(columns, IN_COLUMN);
  clump_directions(region, graph);
  return nhood_return_clumps_flagged(graph, region.clumps);
}

// Marks the lines that stand upright on a page of ordinary text. The turned search must see text in them.
void search_upright_lines(const NHOOD_GRAPH& graph, const NHOOD_OPTIONS& options) {
  constexpr i32 TEXT_SCORE = 2;
  for (const std::vector<CLUMP*>& line : find_upright_lines(graph)) {
    OWNED_DLIST<CLUMP> twins;
    std::vector<const NHOOD_LINK*> links;
    I2BOX area;
    for (CLUMP* clump : line) {
      if (clump->outlines.empty()) continue;
      twins.append_at_end(make_twin(*clump).release());
      links.push_back(clump_link(*clump));
      area |= clump->box;
    }
    NHOOD_GRAPH column(turned(area), graph.dpi, options.weak_peaks, options.flags);
    if (!find_lines(twins, column, options.flags)) return;
    const auto letters =
        std::ranges::count_if(links, [](const NHOOD_LINK* link) { return link->twin->line_score >= TEXT_SCORE; });
    if (3 * letters < 2 * std::ssize(links)) continue;
    for (const NHOOD_LINK* link : links) mark_vertical(*link);
  }
}

}  // namespace

bool search_neighbourhood(POLY_REGN& region, i32 dpi, const NHOOD_OPTIONS& options) {
  DLIST<CLUMP>& clumps = region.clumps;
  const u32 flags = options.flags | (options.force_vertical ? u32{DECOMP_VERTICAL} : 0);
  if (flags & (DECOMP_VERTICAL | DECOMP_WHOLE_LETTERS)) merge_fragments(region.box, clumps, dpi, flags);

  NHOOD_GRAPH graph(region.box, dpi, options.weak_peaks, options.flags);  // its limits follow the page's own flags
  if (!find_lines(clumps, graph, flags)) return false;
  find_bucket_repeats(graph);
  if (cancelled()) return false;
  retype_text_rule_lines(region, graph);
  nhood_repeats(graph);
  if (pparse_display_clumpdirs) show_buckets_window(graph);
  if (!(flags & DECOMP_NO_TURNED_SEARCH)) {
    if (flags & DECOMP_VERTICAL) {
      const bool has_vertical = search_neighbourhood_transposed(region, graph, options, flags);
      if (!cancelled()) find_worn_column_rules(region, dpi);
      return has_vertical;
    }
    search_upright_lines(graph, options);
  }
  nhood_return_clumps(graph, clumps);
  join_runs_of_rules(region, dpi);
  find_worn_column_rules(region, dpi);
  if (pparse_display_clumpdirs) show_bodies_window(clumps);
  return false;
}

void cells_left_out_direction(POLY_REGN& table) {
  std::vector<CLUMP*> left_out;
  i32 vertical = 0, horizontal = 0;
  for (POLY_BASE* cell : table.children) {
    if (const POLY_REGN* region = as_region(cell); !region || region->type != CELL_REGN) continue;
    for (POLY_BASE* node : cell->children) {
      const POLY_REGN* text = as_region(node);
      if (!text || text->type != TEXT_REGN) continue;
      for (CLUMP* clump : text->clumps) {
        if (clump_test_flags(*clump, CLUMP::NO_DIRECTION)) {
          left_out.push_back(clump);
        } else {
          ++(clump_test_flags(*clump, CLUMP::VERTICAL) ? vertical : horizontal);
        }
      }
    }
  }
  for (CLUMP* clump : left_out) clump_set_flags(*clump, CLUMP::VERTICAL, vertical > horizontal);
}

}  // namespace zenk
