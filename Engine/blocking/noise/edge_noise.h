// Noise at edges: what lies beyond the source scan of a page that was straightened, and specks in the round corners of
// frames.
#pragma once

#include <vector>

#include "Core/ocrclass/records/region.h"
#include "host/image/image.h"

namespace zenk {

// A page that was turned a little shows corners that no scanner has seen. Pictures that reach there become noise, texts
// lose their lines there, and small texts that mostly lie there become noise. Large ones stay: photographs may run off
// the sheet. Lines hold their clumps.
void EdgeNoise(const PIXELS& image, std::vector<POLY_REGN*>& texts, std::vector<POLY_REGN*>& others);
// Both lines included.
void region_remove_lines(POLY_REGN& region, LINE_REC* first, const LINE_REC* last);

struct RESOLUTION {
  i32 x = 0, y = 0;
};
// The corner of a frame leaves small regions when it is round. They become noise, in all frames of the tree.
void clean_box_corners(RESOLUTION dpi, const POLY_LIST& tree, std::vector<POLY_REGN*>& texts,
                       std::vector<POLY_REGN*>& others);
void clean_box_corner_specks(RESOLUTION dpi, const POLY_REGN& frame, std::vector<POLY_REGN*>& texts,
                             std::vector<POLY_REGN*>& others);

}  // namespace zenk
