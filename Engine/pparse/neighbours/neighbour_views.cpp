/*
 * Draws the data of the neighbourhood search into parse views and runs its single judgements again
 * for one clump. The window functions ask for a view by title and draw nothing when they get none,
 * while the others draw into the view they are handed. show_directions_window passes its links on
 * to show_clump_directions or show_clump_links, as pparse_display_clumpdirs says.
 * show_neighbourhood works on a grid of its own: it files the clumps, makes the strip profile,
 * then the lines, and only then runs the judgement with the view.
 */
#include "Engine/pparse/neighbours/neighbour_views.h"

#include <algorithm>
#include <vector>

#include "Core/ocrclass/records/chain_outline.h"
#include "Engine/pparse/neighbours/line_bodies.h"
#include "Engine/pparse/neighbours/line_body_checks.h"
#include "Engine/pparse/neighbours/repeated_clumps.h"
#include "Engine/pparse/records/parse_views.h"
#include "thresholds/page_parse_thresholds.h"

namespace zenk {

namespace {

ViewColour direction_colour(const NHOOD_LINK& link) {
  return link.kind == NHOOD_LINK::HORIZONTAL ? ViewColour::green
         : link.kind == NHOOD_LINK::VERTICAL ? ViewColour::red
                                             : ViewColour::blue;
}

}  // namespace

void nhood_show_profile(const NHOOD_GRAPH& graph, ParseView& view) {
  // Runs through the profile without being reset: BUCKET_SIZE values for each bucket, buckets from
  // left to right and row by row. The loops must keep this order.
  const u8* ink = graph.strip_profile.data();
  for (i32 row = 0; row < graph.rows; ++row)
    for (i32 col = 0; col < graph.cols; ++col) {
      const i32 x = graph.box.x0 + col * BUCKET_SIZE, y = graph.box.y0 + row * BUCKET_SIZE;
      // One line for each pixel row, a fifth of the ink long: 50 gives 10 pixels, and less than 5
      // has no length.
      for (i32 i = 0; i < BUCKET_SIZE; ++i, ++ink)
        if (*ink)
          view.line({clamp_i16(x), clamp_i16(y + i)}, {clamp_i16(x + *ink / 5), clamp_i16(y + i)}, ViewColour::orange);
      i32 specks = 0;
      for (const NHOOD_ENTRY& entry : graph.entries_in(col, col, row)) specks += is_speck(*entry.clump);
      // One speck gives colour number 2, and nine or more share number 10, so the cast stays
      // within a fixed range.
      const auto colour = static_cast<ViewColour>(std::min(specks, 9) + 1);
      if (specks > 0) view.fill({x + BUCKET_SIZE / 2, y, x + BUCKET_SIZE, y + BUCKET_SIZE / 2}, colour);
    }
}

void show_buckets_window(const NHOOD_GRAPH& graph) {
  ParseView* view = show_parse_image_window("buckets");
  if (!view) return;
  for (const CLUMP* clump : graph.clumps) view->rectangle(clump->box, ViewColour::orange);
}

void show_bodies_window(const DLIST<CLUMP>& clumps) {
  ParseView* view = show_parse_image_window("bodies");
  if (!view) return;
  for (const CLUMP* clump : clumps) {
    const I2BOX& box = clump->box;
    view->rectangle(box, ViewColour::cyan);
    // Equal edges mean that no body is set.
    if (clump->band_top == clump->band_bottom) continue;
    const bool vertical = clump_test_flags(*clump, CLUMP::VERTICAL);
    // For vertical text the two edges are x positions, so the lines run down the box instead of
    // across it.
    for (const i16 edge : {clump->band_top, clump->band_bottom})
      vertical ? view->line({edge, box.y0}, {edge, box.y1}, ViewColour::orange)
               : view->line({box.x0, edge}, {box.x1, edge}, ViewColour::orange);
  }
}

void show_directions_window(const char* title, std::span<NHOOD_LINK* const> links) {
  constexpr i32 LINKS = 2, FREE_BOXES = 3;
  const i32 what = pparse_display_clumpdirs;
  if (what == 0) return;
  ParseView* view = show_parse_image_window(title);
  if (!view) return;
  // Only 3 selects the free boxes; larger values show the links as 2 does.
  if (what < LINKS) {
    show_clump_directions(*view, links);
  } else {
    show_clump_links(*view, links, what == FREE_BOXES);
  }
}

void show_clump_directions(ParseView& view, std::span<NHOOD_LINK* const> links) {
  for (const NHOOD_LINK* link : links) {
    view.rectangle(link->clump->box, direction_colour(*link));
    view.number(link->clump->box.top_left(), link->strength, direction_colour(*link));
  }
}

void show_clump_links(ParseView& view, std::span<NHOOD_LINK* const> links, bool free_boxes) {
  for (const NHOOD_LINK* link : links) {
    const ViewColour colour = direction_colour(*link);
    const I2BOX& box = link->clump->box;
    view.rectangle(free_boxes ? link->free_box : box, colour);
    if (free_boxes) continue;
    // An undecided clump passes this test and the one for up and down, so it can show links on all
    // four sides.
    if (link->kind != NHOOD_LINK::VERTICAL) {
      if (link->left) view.line(box.bottom_left(), link->left->work_box.top_right(), colour);
      if (link->right) view.line(box.bottom_right(), link->right->work_box.top_left(), colour);
    }
    if (link->kind != NHOOD_LINK::HORIZONTAL) {
      if (link->up) view.line(box.top_left(), link->up->work_box.bottom_right(), colour);
      if (link->down) view.line(box.bottom_left(), link->down->work_box.top_right(), colour);
    }
  }
}

void show_neighbourhood(ParseView& view, POLY_REGN& region, CLUMP& clump, i32 dpi, NHOOD_VIEW what) {
  // Taken before filing, because the region's list is rebuilt from it at the end.
  std::vector<CLUMP*> order;
  for (CLUMP* c : region.clumps) order.push_back(c);
  NHOOD_GRAPH graph(region.box, dpi, false, 0);
  if (what == nhood_view_line_vote || what == nhood_view_greenbelt) {
    nhood_insert_clumps(region.clumps, graph, 0);
  } else {
    nhood_reinsert_clumps(region.clumps, graph);
  }
  nhood_strip_profile(graph);
  nhood_make_lines(graph);
  switch (what) {
    case nhood_view_line_vote:
      line_vote_neighbours(graph, clump, &view);
      break;
    case nhood_view_greenbelt:
      line_greenbelt_check(graph, clump, &view);
      break;
    case nhood_view_row_repeats:
      find_row_repeats(graph, clump, &view);
      break;
    case nhood_view_column_repeats:
      find_column_repeats(graph, clump, &view);
      break;
    case nhood_view_profile:
      nhood_show_profile(graph, view);
      break;
  }
  // Both lists are emptied before the clumps are appended again in their old order. The pointers
  // are used after this, so clearing must not free the clumps.
  graph.clumps.clear();
  region.clumps.clear();
  for (CLUMP* c : order) region.clumps.append_at_end(c);
}

// The searches for repeats call this for a seed they turn down, and the colour tells why: green is
// too thick, orange has no five alike at an even pitch, blue has the wrong shape, violet does not
// stand clear, and red, in rows only, has no saved body. A seed that passes is not drawn.
void show(ParseView* view, const NHOOD_ENTRY& entry, ViewColour colour) {
  if (!view) return;
  for (const POLY_STEP* outline : entry.clump->outlines) view->outline(*outline, colour);
}

}  // namespace zenk
