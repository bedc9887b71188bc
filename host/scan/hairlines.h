// Thin strokes of worn or pale print, which are too light for the threshold that suits the stems. Private to host/.
#pragma once

#include "host/scan/grey_cells.h"
#include "host/scan/mended_ink.h"

namespace zenk {

// Where letters of `grey` have fallen to pieces, its ink gets the thin light strokes that go on from them; elsewhere it
// stays, as there such strokes would join letters that only stand close, unless they are wanted `everywhere`. False
// without memory.
bool restore_hairlines(const CImage& grey, const GREY_CELLS& cells, i32 resolution, bool everywhere, MENDED_INK& ink);

}  // namespace zenk
