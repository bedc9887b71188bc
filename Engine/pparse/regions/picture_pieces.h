// Pieces of pictures among the texts.
//
// Hair, hatching and the dots of a halftone stand in rows here and there, and the text stages take such places for
// text. Only when all texts are known can one see that a picture goes on around them.
#pragma once

#include "Engine/pparse/records/parse_job.h"

namespace zenk {

// Ends text regions that are pieces of a picture: their clumps and outlines go back to the parsed region, and the map
// says graphic there, so that the search for non-text finds one whole picture.
void return_picture_pieces(StageContext& stage);

}  // namespace zenk
