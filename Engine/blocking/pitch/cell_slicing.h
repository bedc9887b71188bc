// Regroups lines of fixed pitch: what stands in one cell becomes one letter, and letters that touch are cut apart where
// their cells end.
#pragma once

#include <memory>
#include <span>

#include "Engine/blocking/records/region_blocking.h"
#include "Engine/pparse/records/parse_job.h"
#include "host/base/types.h"

namespace zenk {

// For the regions that are marked (POLY_REGN::FIXED_PITCH). The lines hold their letters, and have cell cuts. New
// letters are read when there is a reader.
void eggslice_regions(std::span<POLY_REGN* const> regions, const CLUMP_READER& reader = {});
// The same once the lines have baselines, which are fitted to the new letters.
void eggslice_dot_matrix_regions(std::span<POLY_REGN* const> regions, const CLUMP_READER& reader = {});
void eggslice_dot_matrix(LINE_REC& line, const CLUMP_READER& reader);

// Takes over an outline that stands in no list, and puts it on one side of x, or parts it there: at its best chop point
// close by, else straight down. Returns the strength of that chop, or 0.
u8 eggslice_cut_outline(std::unique_ptr<POLY_STEP> outline, i32 x, POLY_LIST& left, POLY_LIST& right);

}  // namespace zenk
