// Graphics that are too small, or too empty, to be pictures.
#pragma once

#include <vector>

#include "host/base/types.h"

namespace zenk {

struct POLY_REGN;

// Small boxes are dissolved into what holds them; small graphics become noise, and so do those of nothing but specks.
// They leave the list. Slices of a picture stay while another one lies above or below.
void cleanup_small_regions(std::vector<POLY_REGN*>& regions, i32 x_res, i32 y_res);

}  // namespace zenk
