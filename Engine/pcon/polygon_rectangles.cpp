/*
 * Gives no rectangles: returns 0 and leaves the caller's pointer untouched.
 */
#include "Engine/pcon/polygon_rectangles.h"

namespace zenk {

int Poly2Shape(const POLY_VECT&, tagRECT*&) { return 0; }

}  // namespace zenk
