// Services on an image or a part of it, without a page: rule lines, clumps, objects cut by a border.
#pragma once

#include "host/page/recognition.h"

namespace zenk {

inline constexpr u32 LINES_STAY = 0x10;  // line_removal_main only reports what it finds

// Finds rule lines in a 1-bit or 8-bit image and erases them from a 1-bit one. They are appended to `lines`, an array
// of D_RmAlloc that grows; it may be null, with `count`. Of `flags`, the rest goes to remove_lines_in_tree as its mode,
// and `parameter` as the line width. With lines of the caller's only those along one of them count.
RECERR line_removal_main(CImage& image, const IMAGE_AREA* area, RLINE** lines, i32* count, u32 flags, u32 parameter,
                         const RLINE* user_lines, i32 user_count);
// Reports the box of every clump, in pixels of the area. Clears an earlier wish to stop.
RECERR segment_image(CImage& image, const IMAGE_AREA* area, CLUMP_CALLBACK callback, void* context);
// Erases the objects that the area's border cuts. Their holes go along when all are up to `max_hole` pixels wide and
// high; else each becomes ink, as light letters do when the dark ground around them goes.
RECERR remove_incomplete_objects(CImage& image, const tagRECT& area, u32 max_hole);

}  // namespace zenk
