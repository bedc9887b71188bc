// The colour outline tree: areas of one colour that matter for a page's layout, each below the one that holds it.
//
// Areas of one palette index are traced in the indexed image. What is no larger than a letter goes, before it costs a
// node; the rest become polygons, and those that are rectangles are found and marked (POLY2_RECTANGULAR). A hole takes
// the colour of what it holds and is turned, so that all areas are positive in the end.
#pragma once

#include "Core/ocrclass/records/outline_node.h"
#include "Engine/cpparse/palettes/colour_distance.h"
#include "host/image/image.h"

namespace zenk {

struct POLY_VECT;

struct ColourPage {
  const CImage& indexed;
  const PALETTE& palette;
  bool textual_pdf = false, is_palette = false;
};

// The tree has one top node, the whole image, and its pixels as unit. The outlines of rectangles leave `edges` (or
// null).
void segment_color_outlines(const ColourPage& page, POLY_LIST& tree, CImage* edges);

// Sets the parents of all nodes below the list's.
void relink_outline_tree(const POLY_LIST& tree);
// Scales all polygons; points are rounded towards zero.
void scale_outline_tree(const POLY_LIST& tree, f32 x_factor, f32 y_factor);
// The same outline, walked the other way.
void reverse_vect_polygon(POLY_VECT& polygon);
inline bool is_rectangle(const POLY_BASE& node) { return poly_test_flag2(node, POLY2_RECTANGULAR); }

}  // namespace zenk
