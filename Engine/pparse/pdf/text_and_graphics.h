// The text and the figures of a drawn page: what its file and its zones tell, and what the drawing shows besides.
#pragma once

#include <functional>

#include "Engine/pparse/records/parse_job.h"

namespace zenk {

// Makes regions of zones, tables and drawings in the page's tree, with the letters of image 3 below those of text.
void make_text_and_graphics(ParseJob& job, CPage& page);

}  // namespace zenk
