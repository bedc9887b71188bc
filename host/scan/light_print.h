// Letters on boxes of a middle grey, as print on colour is in a grey scan. Private to host/.
#pragma once

#include "host/scan/grey_cells.h"

namespace zenk {

// Finds boxes that are darker than the page's paper and hold lighter letters and hardly any darker ones. Their ground
// becomes ink, so that the letters are holes in it, as on black. The ground of dark letters becomes paper. Both without
// the dots that a ground was printed with. `means` has the mean grey of each cell, `white` is that of all paper, and
// `limits` the grey below which a pixel became `ink`. False without memory.
bool cut_print_on_grey(const CImage& grey, const GREY_CELLS& cells, const CImage& means, f32 white, i32 resolution,
                       CImage& limits, CImage& ink);

}  // namespace zenk
