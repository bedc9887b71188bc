// Which outlines of a page are letters, which are lines or drawings: for the selector of the mixed-raster layers.
//
// Outlines start out as clumps (POLY_CLUMP) or not; what turns out to be something else loses that mark, and lines get
// POLY_PART_OF_LINE.
#pragma once

#include <functional>

#include "Core/ocrclass/places/box_grid.h"
#include "Core/ocrclass/records/outline_node.h"
#include "host/image/image.h"
#include "host/page/page.h"

namespace zenk {

class MANWIN;

// Hands a 1-bit image on with two more, a quarter as wide and high: what stays ink when strokes are worn away, and what
// stays paper when they are spread.
using SELECTOR_ANALYSIS = std::function<void(const CImage& image, const CImage& eroded, const CImage& dilated)>;
RECERR selector_morphology_analysis(const CImage& image, const SELECTOR_ANALYSIS& analyse);

// Large clumps with a solid core are none, and thin, long-winded outlines are lines, unless they lie in such a drawing.
void examine_objects(const POLY_LIST& tree, const CImage& eroded, const CImage& dilated, i32 resolution);

// Looks at the clumps of a tree by the letters that were read. `explains` false: what lies inside the clump is looked
// at, too.
using LETTER_TEST = std::function<bool(POLY_BASE& clump, const BOX_GRID<const KNOWN_LETTER_BOX>& letters)>;
void letters_to_clumps(const CLetterCont& letters, const POLY_LIST& tree, const LETTER_TEST& explains);

// --- Marks of whole trees ---

void flag_step_outlines(const POLY_LIST& tree);  // outlines that are no lines become clumps
void clear_outline_marks(const POLY_LIST& tree);
void flag_subtree_part_of_line(const POLY_LIST& tree);

// Whether the engine knows the zone of text that the box lies in. The search begins with `zone`, and leaves the zone's
// index there; false without any.
bool zone_for_rect(const I2BOX& box, const CPage& page, int& zone);

// --- Debug views ---

void display_object_list(MANWIN& window, const POLY_LIST& tree);        // by their marks
void display_outlines_by_shape(MANWIN& window, const POLY_LIST& tree);  // by their shape classes

}  // namespace zenk
