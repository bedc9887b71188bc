// Outlines of text regions that follow their lines.
//
// A region is as wide as its widest line, but where others stand beside its lines: there each line leaves them their
// room.
#pragma once

#include <span>

namespace zenk {

struct BlockingJob;
struct POLY_REGN;

// Of the regions that have a blocking record.
void outline_text_regions(BlockingJob& job);

// The same for texts whose lines are made and boxed up.
void outline_text_lines(BlockingJob& job, std::span<POLY_REGN* const> texts);

}  // namespace zenk
