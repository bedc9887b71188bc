// The stages that tell text from everything else in one region, in their order.
#pragma once

#include "Engine/pparse/records/parse_job.h"

namespace zenk {

// Runs all stages on a region and its clumps. It comes back with text and non-text regions as children, which have
// taken over their clumps. Returns between two stages when the job is cancelled.
void parse_region_stages(ParseJob& job, POLY_REGN& region);

// What the stage table does itself.

// Frees what text of one direction has taken inside blocks of the other, but for text cells.
void apply_block_map(CellMap& map, const CellMap& blocks);
// Noisy cells of the enclosing map, as far as it holds for the region, are graphic.
void project_enclosing_map(CellMap& map, const CellMap& page);
// Bridged gaps over noise of at least that value are noise.
void noise_map_to_cells(CellMap& map, const CImage& noise_map, i32 noise_scale, u8 least = 1);

}  // namespace zenk
