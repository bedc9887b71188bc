// The zones that a page brings along, as regions for page parse: those that the user drew, and gridded tables.
//
// A region says what may become of its area: text, a picture, anything, or nothing. Zones that this engine does not
// read become OCR zones as they are.
#pragma once

#include <memory>
#include <vector>

#include "Core/ocrclass/records/outline_node.h"
#include "Core/ocrclass/records/region.h"
#include "host/page/page.h"

namespace zenk {

// Blocking joins regions and ends some that zones of the page name: those zones stand without one from then on.
void forget_ended_regions(CPage& page, const POLY_LIST& tree);

// Hangs a region over the whole page on top of the tree, and one for each zone below it. Text zones found by the host
// go: page parse will find their text again. `colour_tree` may be null, and so may the palette of 256 x (R, G, B).
// Calling it again for an emptied tree changes nothing on the page.
void AddUserAndGridZones(CPage& page, POLY_LIST& tree, POLY_LIST* colour_tree, u32 descriptor, bool zone_marks_only,
                         const u8* palette);

// Deletes the host's tables that lie wholly in a picture, but for the user's own.
void ValidateGriddedTable(CPage& page, const std::vector<POLY_REGN*>& nontext_blocks);

// Gives table zones the colour of the area that covers more than nine tenths of them.
void set_tablezone_colors(CPage& page, const POLY_LIST& colour_tree, const u8* palette);

// --- Single steps ---

// What a zone hands to its regions.
struct ZONE_ORIGIN {
  i32 type = WT_FLOW;  // ZONETYPE
  i32 user_zone = -1;
  i32 value = 0;  // carried back to the OCR zone
};

// Type and states of a region, by the type of its zone.
void zone_type_to_region(i32 zone_type, POLY_REGN& region);
// Puts the region where it belongs in the tree: tables and areas for anything or nothing inside what holds them, all
// others, and `below_root` any, directly below the root.
void insert_zone_region(std::unique_ptr<POLY_REGN> region, const ZONE_ORIGIN& zone, POLY_LIST& tree, bool below_root);
void insert_region_below(std::unique_ptr<POLY_REGN> region, POLY_BASE& node);
// The same for the outlines of a zone of several rectangles; its holes may hold nothing.
void insert_zone_outlines(POLY_LIST& outlines, const ZONE_ORIGIN& zone, POLY_LIST& tree);
std::unique_ptr<POLY_REGN> new_rect_region(const I2BOX& box);

// On a page without a colour: zones of text become white, or black where they are inverse.
void set_default_zone_colors(CPage& page);
// For pages that are read in their user zones alone: zones to ignore cover all the rest.
void fill_outside_user_zones(CPage& page, u32 descriptor);
// Whether one of the page's frames runs along the rectangle.
bool frame_matches_rect(const CPage& page, const tagRECT& rect);

}  // namespace zenk
