// Plain grey pixels of any image: what the binariser and the changes of depth start from. Private to host/.
#pragma once

#include "host/image/image.h"

namespace zenk {

// Luminance, 0 for black: of 1-bit ink 0 and paper 255, of palettes the colours they stand for. `out` may be `in`.
// False, with the reason in GetImgErrorCode, without pixels or memory.
bool make_grey(const CImage& in, CImage& out);
// The same pixels where they are: `in` itself when it is plain grey, else `made`; null on failure.
const CImage* grey_pixels(const CImage& in, CImage& made);

// Writes `count` pixels of a 1-bit row that begins at `to`: ink where the grey value is below its limit.
void write_ink(const u8* grey, const u8* limits, i32 count, u8* to);
// The same for a whole image with one limit.
bool cut_grey(const CImage& grey, int limit, CImage& out);

}  // namespace zenk
