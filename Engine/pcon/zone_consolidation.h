// Zones by what was read in them: those that hold no text go, and noise in a picture becomes part of it.
//
// A page that has an image 0 keeps its text zones unless they are empty, or a few letters that another engine doubts.
// On all others each text zone is judged by its letters; where these leave a doubt, what stands around it decides.
#pragma once

#include <span>
#include <vector>

#include "Engine/pcon/zone_letter_rules.h"
#include "host/page/page.h"

namespace zenk {

RECERR ConsolidatePage(CPage& page, u32 descriptor);

// The first rule of pages with an image 0: text zones without a letter go, but for the user's and those of a known
// sort.
void delete_letterless_zones(CPage& page);
// Copies what image 0 shows in the zone into image 2; does nothing without image 0.
void copy_zone_to_image2(CPage& page, int zone);

// One for each zone, in their order, with the letters of each counted.
using ZONE_STAT_SET = std::vector<ZONE_STAT>;
ZONE_STAT_SET zone_statistics(CPage& page);

}  // namespace zenk
