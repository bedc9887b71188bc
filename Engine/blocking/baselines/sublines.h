// Sublines: gives every text line its baseline and the sizes of its letters.
//
// Runs once the lines of all regions are made, and again for regions whose lines have changed since. In the end each
// clump of a line knows its four levels: baseline, x-line, cap line and descender line.
#pragma once

#include <span>

#include "Engine/blocking/records/blocking_job.h"
#include "Engine/blocking/records/text_size.h"

namespace zenk {

// `page_sizes` are the text sizes of the page, and grow by what is measured.
void make_sublines(const BlockingJob& job, std::span<POLY_REGN* const> text_regions, TEXT_SIZES& page_sizes);

}  // namespace zenk
