// Page parse: from the outlines of a page image to typed regions.
//
//   ParseJob job{.image = image, .tree = tree, .flags = flags};
//   if (const RECERR code = text_decomp_image(job)) return code;
//   ... job.text_regions, job.nontext_regions
#pragma once

#include "Engine/pparse/records/parse_job.h"

namespace zenk {

// 0, or the code with which the job was stopped: ERR_TIMEOUT when the parse took longer than job.time_out. The tree is
// then as far as it got, and both lists are empty. The wish to stop stays set, so that the caller's callers end as
// well.
RECERR text_decomp_image(ParseJob& job);

}  // namespace zenk
