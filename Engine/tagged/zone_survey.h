// Lays out a page by its tags: finds a place for each block that they name, and makes regions of them.
//
// It runs when the page's outline tree has the regions of the host's zones and nothing else. Page parse then works
// inside the regions that are made here.
#pragma once

#include "Core/ocrclass/records/outline_node.h"
#include "Engine/tagged/records/tag_records.h"

namespace zenk {

// `parse` comes from project_tags_to_zones. Blocks that have no place are dropped, and nothing fails. A page whose root
// may hold neither text nor tables, and that has no container, gets no region.
void survey_tagged_zones(TaggedPdfParse& parse, POLY_LIST& tree);

}  // namespace zenk
