// Sublines: gives every text line its baseline and the sizes of its letters.
//
// Runs once the lines of all regions are made, and again for regions whose lines have changed since. In the end each
// clump of a line knows its four levels: baseline, x-line, cap line and descender line.
#pragma once

#include <span>

#include "Engine/blocking/records/line_blocking.h"
#include "Engine/blocking/records/region_blocking.h"
#include "host/image/image.h"

namespace zenk {

struct SUBLINE_JOB {
  const PIXELS& image;
  std::span<POLY_REGN* const> text_regions;
  TEXT_SIZES& page_sizes;  // grows by what is measured
  i32 classifier = 16;     // reads what is joined; 16 none
  u32 flags = 0;           // DECOMP_FLAG
  bool one_line_regions = false;
};
void make_sublines(const SUBLINE_JOB& job);

}  // namespace zenk
