// Texts that hold no letter: specks, strokes of a pen, the arcs of a punch hole, pieces of a drawing.
//
// Before anything is read, three things tell them from a page number or a word that stands alone: letters have the size
// of the page's letters, their strokes are neither hair-thin nor as thick as the letter, and letters stand in line.
#pragma once

#include <vector>

#include "Core/ocrclass/records/region.h"

namespace zenk {

// Such texts leave the list and become noise. Lines hold their clumps.
void remove_lone_marks(std::vector<POLY_REGN*>& texts);

}  // namespace zenk
