// Windows that show what the engine has written into the host's page: zones, cells, frames and rules.
#pragma once

#include <span>

#include "host/base/lists.h"
#include "host/page/page.h"

namespace zenk {

class MANWIN;
struct POLY_BASE;

i32 zone_pen(i32 type);                                       // the colour of a ZONETYPE
void draw_zone_outline(const CZone& zone, MANWIN& window);    // closed, in the pen's colour
void display_table_cells(const CZone& zone, MANWIN& window);  // sides by their style

// The regions of a tree, and the cells of the user's tables.
void display_user_zones(const CImage& image, const DLIST<POLY_BASE>& tree);
// The OCR zones with their numbers, and the page's description in the log.
enum ZONE_VIEW : u32 { PLAIN_ZONES = 0, WITH_LINES = 1 };  // rules and frames, too
void display_zones(CPage& page, const CImage* image, u32 flags, const char* title);
void display_zones_on_image(CPage& page);  // over image 2: the scan in its colours
// The page as it will look: colours of the page, frames and zones; again with its text zones alone. What was drawn is
// told in a file of the debug folder, "scan.txt" for "scan.png".
void display_zones_with_file(CPage& page);

}  // namespace zenk
