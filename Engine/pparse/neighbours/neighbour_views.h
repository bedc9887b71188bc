// Pictures of the neighbourhood step, and its single judgements run again for one clump.
#pragma once

#include "Core/ocrclass/records/region.h"
#include "Engine/pparse/neighbours/neighbour_grid.h"
#include "Engine/pparse/records/parse_views.h"

namespace zenk {

// The ink of the clumps in each pixel row of the buckets, and where specks are.
void nhood_show_profile(const NHOOD_GRAPH& graph, ParseView& view);
void show_buckets_window(const NHOOD_GRAPH& graph);   // the clumps that are filed
void show_bodies_window(const DLIST<CLUMP>& clumps);  // and where the bodies of their lines lie

// What is known of directions so far, in a view of that title, while pparse_display_clumpdirs is set. From 2 on it
// shows the links to the neighbours, at 3 the free boxes.
void show_directions_window(const char* title, std::span<NHOOD_LINK* const> links);
// Frames: horizontal text green, vertical red, undecided blue; with the strength of each decision.
void show_clump_directions(ParseView& view, std::span<NHOOD_LINK* const> links);
void show_clump_links(ParseView& view, std::span<NHOOD_LINK* const> links, bool free_boxes);

enum NHOOD_VIEW {
  nhood_view_line_vote,
  nhood_view_greenbelt,
  nhood_view_row_repeats,
  nhood_view_column_repeats,
  nhood_view_profile,
};
// Files the region's clumps, makes their line bodies and shows one judgement. Afterwards the list is as before, but its
// clumps have the fields and flags that were made anew.
void show_neighbourhood(ParseView& view, POLY_REGN& region, CLUMP& clump, i32 dpi, NHOOD_VIEW what);
// A clump in a colour; nothing without a view.
void show(ParseView* view, const NHOOD_ENTRY& entry, ViewColour colour);

}  // namespace zenk
