// Reads image files into Leptonica's images. Only sources of this directory include it.
//
// Whatever a file holds, it answers an error code: nothing is allocated on the word of a header alone, and no codec
// prints to the host's streams. PNG and JPEG go to their own libraries for that, and the kinds of TIFF that Leptonica
// does not read well; all else to Leptonica, which keeps silent there.
#pragma once

#include "host/image/leptonica_bridge.h"

namespace zenk {

// Depth 1 (set = ink), 8 (grey, no colour map), or 32 where `colour` is asked for and there is some. The resolution is
// the file's, 0 where it names none. Pages count from 0. Pictures that a camera or scanner marked as turned come
// upright. `stopped` (null: never) is asked while a JPEG is unpacked; after a yes: ERR_CANCELLED.
RECERR read_image_file(const char* path, int page, bool colour, bool (*stopped)(), PixPtr& out);
// Depth 1, 8 or 32 as above, out of any depth, palette or transparency. Null without memory.
PixPtr plain_depth(PixPtr pix, bool colour);

}  // namespace zenk
