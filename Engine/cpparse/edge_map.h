// Where colours meet: first as pixels of an image in few colours, then as cells of the page.
//
// Strokes and specks are painted over before the edges are taken, so that print hardly shows and pictures do.
#pragma once

#include "Engine/pparse/records/cell_map.h"
#include "host/image/image.h"

namespace zenk {

struct POLY_VECT;

// --- Filters on an 8-bit image of indices, in place ---

// Paints over stripes of two or three pixels between areas of one colour.
void fill_thin_stripes(CImage& indexed);
// A pixel becomes what five of the nine around it are.
void majority_filter_3x3(CImage& indexed);
// Both filters; `edges` (or null) becomes an image of the same size in which edges are EDGE_PIXEL and all else is 0.
RECERR make_edge_image(CImage& indexed, CImage* edges);

inline constexpr u8 EDGE_PIXEL = 125;
inline constexpr u8 EDGE_BIT = CELL_GRAPHIC;  // of an edge's pixel or cell; without it, it is none
RECERR edge_pixels(const CImage& indexed, CImage& edges);

// Takes the polygon's own line out of the edges, two pixels wide.
void clear_outline_in_map(const POLY_VECT& polygon, CImage& edges);

// --- The page's cells ---

// Marks the cells that hold an edge.
void edge_image(const CImage& edges, CellMap& map);
// Clears those that only follow a rule line. `resolution` is the map's own, in cells to the inch.
void remove_lines_from_edge_map(CellMap& map, tagSIZE resolution);

}  // namespace zenk
