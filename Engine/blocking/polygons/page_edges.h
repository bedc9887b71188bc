// The dark strips that a scanner leaves where the sheet ends.
//
// They grow together with what touches them: a photograph at the edge of its page. Block boxes that are such a strip
// leave their region, which is then the photograph alone.
#pragma once

#include "Engine/blocking/polygons/polygon_job.h"
#include "host/image/image.h"

namespace zenk {

void drop_page_edges(POLYGON_JOB& job, const PIXELS& image);

}  // namespace zenk
