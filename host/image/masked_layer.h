// A picture of what lies on one side of a mask, reduced; the rest is filled with the colours around, so that no edge is
// left to be stored.
#pragma once

#include "host/image/image.h"

namespace zenk {

enum class MASK_SIDE : bool { PAPER, INK };

// `source` is grey or colour and as large as the 1-bit mask. Each pixel of `out` is the mean of those source pixels
// below it that lie on that side. Where the side is empty all over, `out` is a middle grey. Costs O(source pixels).
RECERR CreateLayer(const CImage& mask, const CImage& source, tagSIZE size, MASK_SIDE side, CImage& out);

// The same without a source: where the mask is not set, pixels become the mean of known ones beside them, row by row,
// and count as known from then on. The mask ends full, unless it was empty: then the image is a middle grey.
RECERR fill_from_neighbours(CImage& image, CImage& known);

// Each pixel becomes the sum of both, weighed in 1024ths. The images are of one kind and size.
RECERR MergeImages(CImage& image, i32 weight, const CImage& other, i32 other_weight);

// Evens out the grain of paper, which is most of what a packed picture of it holds; what differs by clearly more than
// `noise` greys, such as folds and stains, stays. Grey or colour, in place.
RECERR Bilateral(CImage& image, f32 noise);

}  // namespace zenk
