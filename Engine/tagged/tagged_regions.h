// What the tags name becomes regions of the page's outline tree.
#pragma once

#include "Core/ocrclass/records/outline_node.h"
#include "Engine/tagged/records/tag_records.h"

namespace zenk {

// Regions for all that has a place by now: groups, tables with their cells, figures and paragraphs, each with the order
// of its tag.
void make_tagged_regions(TaggedPdfParse& parse);

}  // namespace zenk
