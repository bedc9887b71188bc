// Text sizes once more, word by word, now that the letters are read.
//
// A line may hold several sizes: a word in capitals, or one in larger print. Each run of letters gets the size that
// suits it best, and with it new levels. Letters whose levels change lose their readings, and are to be read again.
#pragma once

#include <span>

#include "Engine/blocking/records/region_blocking.h"

namespace zenk {

enum class REFINEMENT {
  by_scores,           // each word is measured, and keeps that or takes a known size that explains it as well
  by_words,            // each word is measured
  by_weighted_scores,  // as by_scores, and readings that are not sure count, too
  by_votes,            // the letters of a run vote for the sizes that the line, the region and the page know
};
// The lines' base boxes must be those of the readings: reset_line_gaps.
void refine_xheights(std::span<POLY_REGN* const> text_regions, TEXT_SIZES& page_sizes,
                     REFINEMENT refinement = REFINEMENT::by_votes);

}  // namespace zenk
