// Rebuilds a recognised page around its true text, so that it can serve as the truth of later runs.
//
// Letters get their true characters (see reference_segmentation), words that have no place in the truth are marked as
// noise, and what is left is read again with the dirt taken out of it.
#pragma once

#include <span>

#include "Core/ocrclass/records/region.h"

namespace zenk {

struct DIFF_ALL;

// The comparison must have been run. Its counters of words that this reading made better or worse are set; the letters
// that its engine page names are gone afterwards.
void refine_page(DIFF_ALL& set, std::span<POLY_REGN* const> regions);

}  // namespace zenk
