// Tells letters which underline runs below them.
#pragma once

#include <span>
#include <vector>

#include "Core/ocrclass/records/region.h"

namespace zenk {

// For each underline of the regions, finds the line that it belongs to, and tells its letters (CLUMP::underline_size,
// underline_gap) and the spaces between them. Rules below no letter are PART_HORIZONTAL afterwards, the others
// PART_UNDERLINE. Takes underlines of the regions' parents that lie in the text. The lines have their words.
void assign_underlines_to_lines(std::span<POLY_REGN* const> regions);

// Short underlines and the like, which never became rules: line making has dropped them from the text, and their
// outlines are nobody's now.
std::vector<const POLY_STEP*> loose_strokes(const POLY_REGN& region);

}  // namespace zenk
