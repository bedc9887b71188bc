// Operations on the records of rule lines: kinds, joining, and their way to the regions around them.
#pragma once

#include "Core/ocrclass/region.h"
#include "Engine/pparse/outline_line_removal.h"

namespace zenk {

// Lines that cross several characters get their own kind.
void mark_crossing_rules(DLIST<ZONE_PART>& lines, const DLIST<POLY_BASE>& pieces);
// Joins collinear lines whose ends meet.
void merge_rule_lines(OWNED_DLIST<ZONE_PART>& lines);
// Lines along the border of a rectangular outline are its sides.
void mark_frame_sides(const LineScan& scan, const I2BOX& box, DLIST<ZONE_PART>& lines);
// Hands lines and their outlines to the regions from `node` upwards; what none takes stays in the lists.
void give_lines_to_regions(const LineScan& scan, POLY_BASE* node, OWNED_DLIST<ZONE_PART>& lines,
                           POLY_LIST& line_outlines);

// Joins the line to one of the region's when their ends meet, across small outlines if need be. True: it may be
// deleted.
bool connect_rule_line(const ZONE_PART& line, DLIST<ZONE_PART>& region_lines);

// Whether the way between the points lies on one of the lines.
bool along_given_rule_line(F4COORD p1, F4COORD p2, const DLIST<ZONE_PART>& lines);
// Deletes the small outlines that a cut leaves at the ends of lines.
void drop_blobs_at_line_ends(POLY_LIST& outlines, const DLIST<ZONE_PART>& lines);

}  // namespace zenk
