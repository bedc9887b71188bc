// Joins text regions that page parse has cut apart though they are one text.
//
// Page parse connects lines that stand close together. Here it counts how the lines follow each other: double-spaced
// text, a paragraph after a short line, the numbers and bullets of a list. What a rule, a picture or other text parts
// stays apart.
#pragma once

namespace zenk {

struct BlockingJob;

// Takes the regions that have a blocking record. Those that are joined leave the tree and the job's list. Whether there
// are any.
bool join_text_regions(BlockingJob& job);

}  // namespace zenk
