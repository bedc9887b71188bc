// Services on an image or a part of it, without a page: rule lines, clumps, objects cut by a border.
#pragma once

#include "host/recognition.h"

namespace zenk {

// Finds rule lines and erases them from a 1-bit image. They are appended to `lines`, an array of D_RmAlloc that grows.
RECERR line_removal_main(CImage& image, const IMAGE_AREA* area, RLINE** lines, i32* count, u32 flags, u32 parameter,
                         const RLINE* user_lines, i32 user_count);
// Reports the box of every clump.
RECERR segment_image(CImage& image, const IMAGE_AREA* area, CLUMP_CALLBACK callback, void* context);
// Erases the objects that the area's border cuts, with their holes up to `max_hole` pixels wide and high.
RECERR remove_incomplete_objects(CImage& image, const tagRECT& area, u32 max_hole);

}  // namespace zenk
