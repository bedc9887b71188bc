// The page's zones after recognition: fitted to their letters, simpler, and without overlaps.
//
// To be written; until then they stay as zone location has made them.
#pragma once

#include <span>

#include "Core/ocrclass/records/outline_node.h"
#include "host/page/page.h"

namespace zenk {

struct POLY_REGN;

inline constexpr u32 POSTPROCESS_KEEP_ZONES = 0x80;  // zones keep their regions, and may overlap

// Pictures inside the text and the tables of a PDF page get a place among its letters.
void place_pictures_in_text(CPage& page, POLY_LIST& outline_tree, std::span<POLY_REGN* const> text_blocks,
                            std::span<POLY_REGN* const> nontext_blocks);
RECERR AdjustZoneCoord(CPage& page, u32 flags);        // text zones
void SimplifyZones(CPage& page, const PIXELS& image);  // pictures
void remove_zone_overlaps(CPage& page);

}  // namespace zenk
