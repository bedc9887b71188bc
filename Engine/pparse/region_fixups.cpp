#include "Engine/pparse/region_fixups.h"

namespace zenk {

void remove_region_edge_slivers(DLIST<POLY_BASE>&) {}

void clip_region_polygon(POLY_BASE&, const I2BOX&) {}
void clip_tree_polygons(DLIST<POLY_BASE>&, const I2BOX&) {}

void dissolve_frames(DLIST<POLY_BASE>&, const std::vector<POLY_REGN*>&) {}
void retype_thin_regions(std::vector<POLY_REGN*>&, std::vector<POLY_REGN*>&, i32) {}
void consolidate_big_graphics(std::vector<POLY_REGN*>&, const std::vector<POLY_REGN*>&) {}
void clear_region_clump_marks(const std::vector<POLY_REGN*>&) {}

}  // namespace zenk
