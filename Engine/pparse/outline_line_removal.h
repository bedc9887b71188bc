// Takes one outline apart into its lines, the characters that touched them, and what is neither.
#pragma once

#include <memory>

#include "Core/ocrclass/owned_list.h"
#include "Engine/pparse/line_removal.h"

namespace zenk {

// The pieces of one outline on their way back into the tree. Each stands in exactly one list.
struct OutlineParts {
  POLY_LIST line_outlines;            // POLY_PART_OF_LINE
  OWNED_DLIST<ZONE_PART> rule_lines;  // that they form
  POLY_LIST characters;               // cut free of lines; former children too
  POLY_LIST done;                     // no lines
  POLY_LIST unchanged;                // as large as the outline itself

  // Makes a line of a piece that is one; p1 and p2 lie on one row or column.
  void add_line(std::unique_ptr<POLY_STEP> piece, F4COORD p1, F4COORD p2, ZONE_PART_KIND kind, POLY_BASE* parent);
};

// Replaces the iterator's outline by its parts and goes on to what follows it; without lines the outline stays, and its
// children are searched. `vertical` lines are tried first, or horizontal ones. `parent_lines`: those of the outline
// that this one is a piece of, which get its own, or null.
void remove_lines_from_outline(LineScan& scan, DLIST_ITERATOR<POLY_BASE>& at, bool vertical, LineCollection* lines,
                               bool under_pdf_text, DLIST<ZONE_PART>* parent_lines);

// A piece with the outline's own box, and its area or the box of the outline's parent.
bool roughly_equal(const POLY_BASE& piece, const POLY_BASE& outline);

}  // namespace zenk
