// Text by the outlines of a page alone, for a selector without a parse of the page or with what was read of it.
#pragma once

#include <vector>

#include "Core/ocrclass/places/box_grid.h"
#include "Core/ocrclass/records/outline_node.h"
#include "Core/ocrclass/records/region.h"
#include "host/image/image.h"

namespace zenk {

// The tree owns the blocks. Its clumps belong into the selector.
struct SELECTOR_BLOCKS {
  POLY_LIST outlineTree;
  std::vector<POLY_REGN*> textBlocks, nonTextBlocks;
};

// `eroded` and `dilated` are those of selector_morphology_analysis.
RECERR mrc_selector_outline_analysis(const CImage& image, const CImage& eroded, const CImage& dilated,
                                     SELECTOR_BLOCKS& found);

// Makes clumps of all outlines in text regions that are larger than so many pixels, with all around them; of others
// none.
void mrc_mark_selector_outlines(const POLY_LIST& tree, i32 least_area);

// Whether no letter explains a clump. Then it is none, nor is anything below it.
bool collect_letter_objects(POLY_BASE& clump, const BOX_GRID<const KNOWN_LETTER_BOX>& letters, i32 resolution);

}  // namespace zenk
