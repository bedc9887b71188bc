// Takes one outline apart into its lines, the characters that touched them, and what is neither.
#pragma once

#include <memory>

#include "Engine/pparse/rules/line_scan.h"

namespace zenk {

// Replaces the iterator's outline by its parts and goes on to what follows it; without lines the outline stays, and its
// children are searched. `vertical` lines are tried first, or horizontal ones. `parent_lines`: those of the outline
// that this one is a piece of, which get its own, or null.
void remove_lines_from_outline(LineScan& scan, DLIST_ITERATOR<POLY_BASE>& at, bool vertical, LineCollection* lines,
                               DLIST<ZONE_PART>* parent_lines);
// The record of an outline that is a line by itself.
std::unique_ptr<ZONE_PART> rule_line_of(POLY_STEP& outline, bool vertical);
// Makes it a line where it stands.
void outline_to_rule_line(LineScan& scan, POLY_STEP& outline, bool vertical);

// Makes an outline that is a piece of known rules (the last one asked for) part of the longest of them. What lies in
// its holes goes to `content`.
void add_to_rule(const RULE_MAP& rules, POLY_STEP& piece, POLY_LIST& content);

// A piece with the outline's own box, and its area or the box of the outline's parent.
bool roughly_equal(const POLY_BASE& piece, const POLY_BASE& outline);

}  // namespace zenk
