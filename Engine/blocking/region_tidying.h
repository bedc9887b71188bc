// Region tidying: makes of the text regions what a reader takes for one text each.
//
// Page parse cuts between what stands apart. By now the lines are made and measured, so their distances, sizes and
// heights tell what goes on below, what is read across, and where two texts were taken for one.
#pragma once

#include "Engine/blocking/records/blocking_job.h"
#include "Engine/blocking/records/text_size.h"
#include "Engine/blocking/tidy/regions/boxup.h"

namespace zenk {

// `texts` are those of the job's text regions whose lines are made; whatever else is there stands in their way. Regions
// that changed need their sublines anew. Whether any did: the job's text regions are in no order then.
bool RegnTidy(BlockingJob& job, REGION_LIST& texts, TEXT_SIZES& page_sizes);

}  // namespace zenk
