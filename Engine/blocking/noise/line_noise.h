// Throws away lines that are made of dirt: what is too flat for text, and is no rule either.
#pragma once

#include <span>
#include <vector>

#include "Engine/blocking/records/region_blocking.h"

namespace zenk {

// The regions count what they lost (removed_noise). Those without lines leave the list: they end, or become graphics of
// the picture around them.
void RemoveNoise(std::vector<POLY_REGN*>& regions);

// Letters that stand one below the other, one to a line; their lines look like noise.
bool region_is_vertical_stack(const POLY_REGN& region, std::span<POLY_REGN* const> regions);

// Counts a clump that is taken away by its ink.
void count_removed(REMOVED_PIECES& counts, const CLUMP& clump);

}  // namespace zenk
