// Regroups lines of fixed pitch: what stands in one cell becomes one letter, and letters that touch are cut apart where
// their cells end.
#pragma once

#include <span>

#include "Engine/blocking/records/region_blocking.h"
#include "Engine/pparse/records/parse_job.h"
#include "host/base/types.h"

namespace zenk {

// For the regions that are marked (POLY_REGN::FIXED_PITCH). The lines hold their letters, and have cell cuts. New
// letters are read when there is a reader.
void eggslice_regions(std::span<POLY_REGN* const> regions, const CLUMP_READER& reader = {});
void eggslice_dot_matrix(LINE_REC& line, const CLUMP_READER& reader);

}  // namespace zenk
