// Puts drawings together: a chart or a machine is one picture, though its lines pass for rules and its wheels for
// letters.
//
// A picture grows over what touches it as long as it meets no running text. Its outline becomes a rectangle; one that
// text flows around keeps its own.
#pragma once

#include "Engine/blocking/tidy/regions/boxup.h"
#include "Engine/blocking/tidy/text_blocks.h"

namespace zenk {

// Solid blocks are no letters: the bars of a chart, what was blacked out, hatching. To be called before lines are made.
void find_solid_blocks(REGION_LIST& texts, REGION_LIST& others, i32 dpi);
// `texts` have their lines. What has gone into a picture leaves the lists.
DISSOLVED join_drawings(REGION_LIST& texts, const ROWS_OF_TEXTS& rows, REGION_LIST& others, i32 dpi);

}  // namespace zenk
