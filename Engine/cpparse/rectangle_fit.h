// Clean rectangles for areas of one colour that are nearly such, arranged by which holds which.
//
// Each side is fitted to the long steps of the area's outline, so that letters and noise at the edge do not move it.
// Frames that the page's rules draw, and light holes in dark surroundings, are no areas of their own.
#pragma once

#include "Core/ocrclass/records/outline_node.h"
#include "host/base/geometry.h"

namespace zenk {

class CLetterCont;
class CPage;
struct POLY_REGN;
struct POLY_VECT;

struct RectangleFit {
  const CPage& page;
  POLY_REGN& root;                       // what is accepted is hung below it
  const u8* palette = nullptr;           // 256 x (R, G, B), or null
  const CLetterCont* letters = nullptr;  // of a drawn page: they lie on one side of each edge
};
// Fits the rectangular areas (POLY2_RECTANGULAR) among these and below them. An accepted region knows its area as
// `colour_region`; a refused area is no longer marked as a rectangle.
void fit_rect(const RectangleFit& fit, const POLY_LIST& areas);

// The rectangle that the polygon's long steps draw.
I2BOX fit_rect_sides(const POLY_VECT& polygon);

}  // namespace zenk
