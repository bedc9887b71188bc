// Base boxes: the letters of a line as its baseline and x-height see them. A clump has one, a wide one a box for each
// letter that it may hold.
#pragma once

#include <memory>

#include "Core/ocrclass/letters/line_piece.h"
#include "Engine/blocking/records/blocking_job.h"
#include "Engine/blocking/records/line_blocking.h"

namespace zenk {

// Makes the line's base boxes anew. Rules, tall pieces and wide ones that overlap letters go to `set_apart` first, and
// clumps that overlap are joined. `med_size` is the region's. Returns the number of slices into which wide clumps were
// cut.
i32 bk_line_make_baseboxes(BK_LINE& line, i32 med_size, const BlockingJob& job);
// The box of a letter whose levels are set, with these and with what its reading says; null for spaces and others.
std::unique_ptr<LineGapRecord> basebox_by_levels(CLUMP& clump);
// One for each clump of the line.
void bk_line_build_baseboxes(BK_LINE& line);

// The base box that overlaps the clump most, its own first; null only when the line has none.
LineGapRecord* bk_line_piece_for_clump(const BK_LINE& line, const CLUMP& clump);
// Puts the base box where its clump's place in the line wants it.
void bk_line_reposition_basebox(BK_LINE& line, LineGapRecord& basebox);

}  // namespace zenk
