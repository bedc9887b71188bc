// Lines for the page out of what the engine knows: the rules of its regions, and the sides of its boxes.
#pragma once

#include <span>
#include <vector>

#include "Core/ocrclass/records/outline_node.h"
#include "host/page/page.h"

namespace zenk {

struct POLY_REGN;
struct ZONE_PART;

// A rule of a region as a line of the page, with style, kind and colour. `palette`: 256 colours of three bytes, or null
// for that of the page's image 2; without any, indices are greys.
RLINE line_of_part(const ZONE_PART& part, const CPage& page, const u8* palette);
// Those of all regions from a node down.
std::vector<RLINE> engine_lines(const POLY_BASE& node, const CPage& page, const u8* palette);

// Appends them to the page's lines. A frame's line that starts in a table is an ordinary one.
void insert_engine_lines(CPage& page, const POLY_BASE& node, const u8* palette);
// The same for a whole tree, into a page that only serves to compare: unknown styles are left out, and unknown colours
// stay unknown.
void engine_lines_to_page(const DLIST<POLY_BASE>& tree, CPage& page, const u8* palette);

// Appends the four sides of each box and frame, marked as such. Those that enclose the whole page are none.
void add_box_sides(CPage& page, std::span<POLY_REGN* const> nontext_blocks);

bool point_in_type1_zone(const CPage& page, i32 x, i32 y);  // in a table
inline bool line_is_not_point(const RLINE& line) { return line.x1 != line.x2 || line.y1 != line.y2; }

}  // namespace zenk
