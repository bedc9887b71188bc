// The sizes of the letters in every line, and with them the levels that each letter is read against.
#pragma once

#include <span>

#include "Core/ocrclass/records/text_line.h"
#include "Engine/blocking/records/region_blocking.h"
#include "Engine/blocking/records/text_size.h"

namespace zenk {

// Measures lines, regions and the page, completes what too few letters tell, and sets the levels. Regions whose
// sublines are done stay as they are; all are done afterwards.
void make_xheights(std::span<POLY_REGN* const> text_regions, TEXT_SIZES& page_sizes);

// Set baseline, x-line, cap line and descender line of every letter by its line's curve and size.
void apply_line_positions(std::span<POLY_REGN* const> text_regions);
void apply_line_positions_to_line(LINE_REC& line);

// Gives lines whose x-height came out as 0 a size from around them.
void repair_zero_xheights(std::span<POLY_REGN* const> text_regions, TEXT_SIZES& page_sizes);

}  // namespace zenk
