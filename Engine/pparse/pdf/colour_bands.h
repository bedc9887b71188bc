// Whether a coloured area of a drawn page has one colour, or is a gradient that few colours turn into bands.
#pragma once

#include "host/image/image.h"

namespace zenk {

// The box of an outline on an image with a palette; `colour` is the outline's index.
bool has_one_colour(const PIXELS& image, const I2BOX& box, i32 colour);

// Whether the areas of one index, in an image with a palette, are free of bands. `colours`: the same area in 24 bits.
bool passes_colour_transition_test(const CImage& indices, const CImage& colours, i32 colour);

}  // namespace zenk
