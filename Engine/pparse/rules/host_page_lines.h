// The rule lines that the host page has found: they confirm separators, and tell which strokes are stubs.
#pragma once

#include "Core/ocrclass/records/outline_node.h"
#include "host/image/image.h"
#include "host/page/page.h"

namespace zenk {

// Whether the page's lines make a narrow, tall piece a separator between table columns. Only where the settings ask for
// it (sts_DecompTableFlags); the page may be null.
bool host_confirmed_separator(const POLY_BASE& piece, const CPage* page, i32 x_res, i32 y_res);

// Erases from `target` the short upright strokes of `searched` that stand on a line of the page with nothing beside
// them. Both images are of the same size.
void clear_line_stubs_on_page_lines(const CPage& page, const CImage& searched, CImage& target);

// Whether the line crosses no part of the page that is marked as noise.
bool line_clear_of_noise(const RLINE& line, const CPage& page);

}  // namespace zenk
