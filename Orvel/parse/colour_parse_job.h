// Work beside the parse of the 1-bit image: the colour parse, and a first look that tells how the page was printed.
#pragma once

#include <vector>

#include "Core/ocrclass/records/outline_node.h"
#include "Engine/pparse/records/cell_map.h"
#include "host/page/page.h"

namespace zenk {

// What the colour parse finds beside its outlines.
struct ColourParse {
  CellMap edges;            // of the whole page: where colours change; empty: not sought
  std::vector<u8> palette;  // of the outlines, 256 x (R, G, B)
};

// For a worker: reads the page's images and state, but neither its zones nor its lines, which change meanwhile.
RECERR run_colour_parse(const CPage& page, const CImage& colour_image, POLY_LIST& outlines, ColourParse& result);
// For the caller, once the worker has ended: leaves out what zones and rules explain.
void clear_edge_map_in_zones(const CPage& page, CellMap& edges);

// For a worker: the page's filling method, as CZone's.
RECERR fast_zone_location_fork(const CImage& page_image, i32& filling_method);

}  // namespace zenk
