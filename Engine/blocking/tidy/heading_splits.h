// Parts headings that stand side by side above their columns.
//
// Their letters are large, and so is what page parse takes for the space between two words. The columns below tell
// where one heading ends and the next one begins.
#pragma once

namespace zenk {

struct BlockingJob;

// Of the regions that have a blocking record. New ones follow theirs in the job's list and have a record, too. Whether
// there are any.
bool split_headings(BlockingJob& job);

}  // namespace zenk
