// The shape of a paragraph from its lines: bridges join them, as far as nothing else lies there.
#pragma once

#include "Engine/tagged/records/tag_records.h"

namespace zenk {

// Makes the box's shape of its lines anew. Where no bridge leads on, the rest becomes a box of its own at the end of
// the list, to be rebuilt in its turn.
void rebuild_from_lines(TaggedPdfParse& parse, PARAGBOX& box, const SSFT_Shape& obstacles);

// Fills the notches along the left and the right side where nothing is in the way.
void FillHoles(PARAGBOX& box, const SSFT_Shape& obstacles);

}  // namespace zenk
