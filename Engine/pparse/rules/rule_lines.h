// Operations on the records of rule lines: kinds, joining, and their way to the regions around them.
#pragma once

#include "Engine/pparse/rules/line_scan.h"

namespace zenk {

// By kind; merging never mixes them. What is neither counts as vertical, but is a family of its own.
enum class LINE_FAMILY : u8 { HORIZONTAL, VERTICAL, OTHER };
constexpr LINE_FAMILY line_family(const ZONE_PART& line) {
  if (line.kind < PART_HORIZONTAL || line.kind > PART_GRID_VERTICAL) return LINE_FAMILY::OTHER;
  return line.kind % 2 != 0 ? LINE_FAMILY::HORIZONTAL : LINE_FAMILY::VERTICAL;
}

// Lines that cross several characters get their own kind.
void mark_crossing_rules(DLIST<ZONE_PART>& lines, const DLIST<POLY_BASE>& pieces);
// Joins collinear lines whose ends meet.
void merge_rule_lines(OWNED_DLIST<ZONE_PART>& lines);
// Lines along the border of a rectangular outline are its sides.
void mark_frame_sides(const LineScan& scan, const I2BOX& box, DLIST<ZONE_PART>& lines);

// Hands lines to the regions from `node` upwards, through LineScan::found, and line outlines to the nodes that they lie
// in. What none takes stays in the lists.
void give_lines_to_regions(LineScan& scan, POLY_BASE* node, OWNED_DLIST<ZONE_PART>& lines, POLY_LIST& line_outlines);
// Joins the found lines to those of their regions where ends meet, also across the small outlines of a worn line, and
// adds all others. The regions that got lines, each once.
std::vector<POLY_REGN*> connect_found_lines(LineScan& scan);

// Whether the way between the points lies on one of the lines.
bool along_given_rule_line(F4COORD p1, F4COORD p2, const DLIST<ZONE_PART>& lines);
// Deletes the small outlines that a cut leaves at the ends of lines.
void drop_blobs_at_line_ends(POLY_LIST& outlines, const DLIST<ZONE_PART>& lines);

}  // namespace zenk
