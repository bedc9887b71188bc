// The page's zones after recognition: text zones fitted to their letters, and no two over the same place.
#pragma once

#include <optional>

#include "host/page/page.h"

namespace zenk {

inline constexpr u32 POSTPROCESS_KEEP_ZONES = 0x80;  // zones keep their regions, and may overlap

// Narrows the rectangles of text zones to their letters. What stands above the first line or below the last one goes.
RECERR AdjustZoneCoord(CPage& page, u32 flags);

// Cuts what two zones share out of the one that has no letter there. Zones that end without a rectangle go.
void remove_zone_overlaps(CPage& page);
// False, and nothing changes, when a letter belongs to the zone.
bool delete_empty_zone(CPage& page, int zone);
// Of two zones the one that has no letter in the rectangle; none when both have.
std::optional<int> choose_letterless_zone(const CPage& page, int a, int b, const tagRECT& rect);

}  // namespace zenk
