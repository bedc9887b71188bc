// Thin strokes of worn or pale print, which are too light for the threshold that suits the stems. Private to host/.
#pragma once

#include "host/scan/grey_cells.h"

namespace zenk {

// `bits` is the ink of `grey`. Where letters have fallen to pieces, it gets the thin light strokes that go on from its
// ink; elsewhere it stays, as there such strokes would join letters that only stand close, unless they are wanted
// `everywhere`. False without memory.
bool restore_hairlines(const CImage& grey, const GREY_CELLS& cells, i32 resolution, bool everywhere, CImage& bits);

}  // namespace zenk
