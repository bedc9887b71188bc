// Upkeep of the chop points of outlines, so that cuts stay whole while outlines are rebuilt, copied and cut.
#pragma once

#include "Core/ocrclass/records/chain_outline.h"
#include "host/base/lists.h"
#include "host/base/types.h"

namespace zenk {

inline OWNED_DLIST<CHOP_PT>& outline_chop_list(POLY_STEP& outline) { return outline.chops; }
inline const OWNED_DLIST<CHOP_PT>& outline_chop_list(const POLY_STEP& outline) { return outline.chops; }

// Moves the points into the outline's list, best first. The outline's chain may have lost up to `removed` steps since
// the points were numbered; a point that is not found again gets CHOP_PT::DROPPED.
void outline_sort_chops(POLY_STEP& outline, DLIST<CHOP_PT>& points, i32 removed);
// Marks with CHOP_PT::DROPPED all points of cuts that are no longer whole, in the outline and below it. Partners may
// lie on the outline, and on its parent and siblings (`with_parent`) or on its children.
void segment_check_chop_partners(POLY_STEP& outline, bool with_parent);
// Deletes the points marked so, in the outline and below it.
void outline_tree_drop_chops(POLY_STEP& outline);
// Clears the links to copies that outline_copy has left on its source and on what lies below it.
void outline_chops_unlink(POLY_STEP& outline);
// Logs every inconsistent link of the outline's points and of its holes'; changes nothing.
void check_outline_chops(const POLY_STEP& outline);

}  // namespace zenk
