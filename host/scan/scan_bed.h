// What a scan shows beside the sheet: the mottled lid or bed of the scanner. Its specks would pass for lines of text.
#pragma once

#include "host/image/image.h"

namespace zenk {

// Removes bands of specks that run along a whole side of a 1-bit page, with clean paper between them and the print.
// Letters that stand in a few loose specks stay.
void remove_scan_bed(CImage& bw, i32 resolution);

}  // namespace zenk
