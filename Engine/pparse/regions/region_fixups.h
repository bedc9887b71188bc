// What is put right in the region tree before the regions are parsed and after they are sorted.
#pragma once

#include <vector>

#include "Core/ocrclass/records/region.h"

namespace zenk {

// Deletes the thin outlines that a cut along the edge of a framed region left there.
void remove_region_edge_slivers(DLIST<POLY_BASE>& tree);

// Clips the polygon of a region that reaches beyond the right or bottom edge of a box.
void clip_region_polygon(POLY_BASE& node, const I2BOX& box);
void clip_tree_polygons(DLIST<POLY_BASE>& tree, const I2BOX& page);

// Gives the content of large outlines around text to the region that holds them, and deletes those outlines.
void dissolve_frames(DLIST<POLY_BASE>& tree, const std::vector<POLY_REGN*>& text);
// Text too thin to be any becomes a graphic and changes the list.
void retype_thin_regions(std::vector<POLY_REGN*>& text, std::vector<POLY_REGN*>& others, i32 x_res);
// A large picture with hundreds of pieces of text takes them in; they leave the list.
void consolidate_big_graphics(std::vector<POLY_REGN*>& text, const std::vector<POLY_REGN*>& others);
// clump_clear_marks for all clumps.
void clear_region_clump_marks(const std::vector<POLY_REGN*>& regions);

}  // namespace zenk
