// Windows that show outlines, clumps and whole trees in colours that tell their flags; and setters of these flags.
#pragma once

#include <memory>
#include <span>

#include "Core/ocrclass/records/outline_node.h"
#include "Core/ocrclass/records/region.h"
#include "host/image/debug_window.h"

namespace zenk {

class PIXELS;

// Over the image; null while there are no windows.
std::unique_ptr<MANWIN> display_outline_window(const PIXELS& image, const DLIST<POLY_BASE>& outlines, i32 colour,
                                               const char* title);
std::unique_ptr<MANWIN> display_clumps(const PIXELS& image, const DLIST<CLUMP>& clumps, const char* title = "clumps");
std::unique_ptr<MANWIN> display_line_objects(const PIXELS& image, std::span<POLY_REGN* const> regions);

// Draw a tree by what its nodes are: clumps or pieces of rules, characters of text, pieces of rules alone.
void display_tree_flags(MANWIN& window, const DLIST<POLY_BASE>& tree, bool in_clump = false);
void display_tree_text(MANWIN& window, const DLIST<POLY_BASE>& tree, bool in_clump = false);
void display_tree_parts(MANWIN& window, const DLIST<POLY_BASE>& tree);

// Set POLY_CLUMP and POLY_PART_OF_LINE in a whole tree.
void tree_mark_part_of_line(DLIST<POLY_BASE>& tree);
void tree_clear_marks(DLIST<POLY_BASE>& tree);
void tree_mark_text(DLIST<POLY_BASE>& tree, bool is_text);  // outlines below anything but a region are text
void tree_mark_unlined_clumps(DLIST<POLY_BASE>& tree);      // the uppermost outlines that are of no line
void tree_unmark_clumps(DLIST<POLY_BASE>& tree);            // what lies below a node is of a line, but for whole clumps

// Whether nine tenths of the region's pixels are of one colour. Of 1-bit images.
bool region_background_uniform(const POLY_REGN& region, const PIXELS& image);

}  // namespace zenk
