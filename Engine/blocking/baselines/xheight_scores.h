// Text sizes measured word by word, and how well a known size explains the letters of a word.
#pragma once

#include <span>

#include "Engine/blocking/baselines/xheight_measure.h"
#include "Engine/blocking/records/region_blocking.h"

namespace zenk {

// How well the size explains the heights; readings that it contradicts cost most. With `weighted` readings count half
// as much.
i32 score_text_size(const HEIGHT_HISTOGRAMS& heights, const XheightRecord& size, bool weighted);

// Move the size to the heights that occur most near it, the nearest first.
void measure_x_weighted(const HEIGHT_HISTOGRAMS& heights, XheightRecord& size);
void measure_cap_weighted(const HEIGHT_HISTOGRAMS& heights, XheightRecord& size);

// Leave the size of each word in BK_LINE::size_candidates, and set the levels of its letters.
void refine_by_words(std::span<POLY_REGN* const> text_regions);
void refine_by_scores(std::span<POLY_REGN* const> text_regions, TEXT_SIZES& page_sizes, bool weighted);

}  // namespace zenk
