// Gives lines whose own letters do not show their baseline that of a neighbour.
//
// A line beside it goes on at the same height, one above or below lies a whole number of line distances away. The
// readings of the letters decide whether that baseline suits them better than their own.
#pragma once

#include <span>

#include "Engine/blocking/records/region_blocking.h"

namespace zenk {

void refit_flagged_lines(std::span<POLY_REGN* const> text_regions);  // LINE_REC::REFIT, which stays set
// Fits the baselines of a region again whose letters have changed. Short lines keep what others have told.
void refit_region_sublines(POLY_REGN& region);

}  // namespace zenk
