// The outline tree of a page image: root regions, and below them the outlines of all ink, traced from the pixels.
#pragma once

#include <memory>

#include "Core/ocrclass/records/outline_node.h"
#include "host/base/geometry.h"
#include "host/base/types.h"

namespace zenk {

class PIXELS;
struct CLUMP;
struct JOINED_CLUMP;
struct POLY_REGN;

// A region over the whole image, which takes over all nodes of the list and becomes its only one.
POLY_REGN& region_from_box(i32 width, i32 height, POLY_LIST& list);
// Appends a region of that box.
POLY_REGN& region_from_rect(const I2BOX& box, POLY_LIST& list);

// Traces the ink of a 1-bit image inside the regions of the list, and inside regions below them, and hangs the outlines
// there in reading order, ahead of what hangs there already: holes below their outline, islands below the hole. Regions
// that may hold nothing are left out; a region that is no rectangle, or has regions inside, gets nothing from outside
// its own area. With `zone_mask`, what the page's zones leave out does not count. Ends early when the job is cancelled;
// of more than two million outlines in a region, the smallest are left out. Of an 8-bit image, the first region gets
// the outlines of all areas of one colour, paper as well; those have their colour, and holes have none.
void load_outlines_into_tree(const PIXELS& bitmap, DLIST<POLY_BASE>& list, bool zone_mask);

// One clump of everything in a 1-bit bitmap, whose pixel (0, 0) lies at `offset`; flags and levels come from the source
// (or null).
std::unique_ptr<JOINED_CLUMP> clump_from_bitmap(const PIXELS& bitmap, I2COORD offset, const CLUMP* source);

// ORs the source's pixels inside the box into the target; both are 1-bit bitmaps with rows of `stride` bytes.
void copy_bit_rect(u8* target, const u8* source, i32 stride, const I2BOX& box);

}  // namespace zenk
