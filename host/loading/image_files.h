// Reads image files into Leptonica's images. Only sources of this directory include it.
//
// Whatever a file holds, it answers an error code: nothing is allocated on the word of a header alone, and no codec
// prints to the host's streams. PNG and JPEG go to their own libraries for that, and the kinds of TIFF that Leptonica
// does not read well; all else to Leptonica, which keeps silent there.
#pragma once

#include "host/image/leptonica_bridge.h"

namespace zenk {

struct READ_PICTURE {
  PixPtr pix;            // depth 1 (set = ink) or 8 (grey, no colour map)
  PixPtr colours;        // the same with 32 bits, where that was asked for and there are some
  i32 codec_errors = 0;  // met in the pixels: some may be missing, and the codec has filled their place
};

// The resolution is the file's, 0 where it names none. Pages count from 0. Pictures that a camera or scanner marked as
// turned come upright. The greys are the same with colours and without. `stopped` (null: never) is asked while a JPEG
// is unpacked; after a yes: ERR_CANCELLED.
RECERR read_image_file(const char* path, int page, bool colour, bool (*stopped)(), READ_PICTURE& out);
// Takes a picture of any depth, palette or transparency apart into greys and colours. False without memory.
bool take_picture(PixPtr pix, bool colour, READ_PICTURE& out);

// --- For the readers of single kinds ---

inline constexpr i64 MAX_PIXELS = 400'000'000;
inline constexpr f64 CM_PER_INCH = 2.54;

// What a header claims, against what can be.
RECERR check_size(i64 width, i64 height, i64 bits_per_pixel, i64 file_size);
// Turned as an orientation of 1 to 8 says, by the numbers of TIFF and Exif. Null without memory.
PixPtr upright(PixPtr pix, int orientation);

}  // namespace zenk
