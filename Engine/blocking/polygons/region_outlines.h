// Outlines of text regions that follow their lines.
//
// A region is as wide as its widest line, but where others stand beside its lines: there each line leaves them their
// room.
#pragma once

namespace zenk {

struct BlockingJob;

// Of the regions that have a blocking record.
void outline_text_regions(BlockingJob& job);

}  // namespace zenk
