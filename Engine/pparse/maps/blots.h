// Blots in a line of text: smeared ink that is no picture, though it looks like one.
#pragma once

#include "Engine/pparse/records/parse_job.h"

namespace zenk {

// A small area of specks and blots with text close on both sides becomes text in the rows of that line, so that the
// line goes on across it, and paper in all others. Its specks go; what is as high as letters may be some.
void take_blots_into_lines(StageContext& stage);

}  // namespace zenk
