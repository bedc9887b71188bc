// The part of a page that holds its content, without the edges of the scanner, punch holes and strips of another page.
//
// It grows from what is text beyond doubt: to texts of the same size beside it, to single lines such as headings and
// page numbers, and to pictures. What stays outside is noise.
#pragma once

#include <vector>

#include "Core/ocrclass/records/region.h"
#include "Engine/blocking/records/blocking_job.h"

namespace zenk {

// Finds the content box, appends it to the job's columns as a NOISE_REGN, and takes out of the page what lies outside:
// texts become noise, or graphics that may be text standing upright; so do pictures that hold no text. To be called
// once, when all lines are made and the regions have their letters.
void reconcile_regions(BlockingJob& job);

// What is asked about the page while the box grows. Lines hold their clumps.
struct CONTENT_SEARCH {
  i32 width = 0, height = 0, dpi = 0;
  const std::vector<POLY_REGN*>& texts;
  const std::vector<POLY_REGN*>& others;
  u32 flags = 0;  // DECOMP_FLAG
};
void estimate_content_box(const CONTENT_SEARCH& page, I2BOX& box);

// Whether the region is one row, as a page number or a running title is: at the top or the bottom of the box, and in
// its middle or that of the page when it reaches neither side. `near` and `far` are pixels.
bool region_lines_one_row(const POLY_REGN& region, const I2BOX& box, i32 page_width, i32 near, i32 far);

struct OUTLINE_COUNTS {
  i32 all = 0, fairly_straight = 0;  // the second: of shape class 1
};
OUTLINE_COUNTS count_outline_classes(const POLY_BASE& node);

// Whether at least `least` of its clumps, and half of them, are letters: by their readings, or by their shapes alone.
bool region_looks_textual(const POLY_REGN& region, i32 least, bool by_shape);

}  // namespace zenk
