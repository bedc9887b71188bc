// Sharpens the letters of soft scans. Private to host/.
#pragma once

#include "host/image/image.h"
#include "host/scan/grey_cells.h"
#include "host/scan/mended_ink.h"

namespace zenk {

// Small print of a soft lens or a coarse scan is grey all over: its full stops and thin strokes come out as paper, and
// the eyes of its letters as ink. Where `grey` is such a scan, its ink is cut once more, from sharper greys. `limits`:
// the grey below which each cell has ink. False without memory.
bool sharpen_soft_print(const CImage& grey, const GREY_CELLS& cells, const CImage& limits, i32 resolution,
                        MENDED_INK& ink);

}  // namespace zenk
