// Text regions that hold no text: dirt, the ticks of a chart, dots of a halftone, and letters of the next page that the
// edge of the scan cuts off.
#pragma once

namespace zenk {

struct BlockingJob;

// Of the regions that have a blocking record. They become noise and leave the job's list. To be called when texts are
// joined: a dash or a bullet alone looks like dirt. Whether there are any.
bool remove_stray_marks(BlockingJob& job);

}  // namespace zenk
